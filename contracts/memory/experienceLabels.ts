/** Why a version of an experience stands where it does, in words for people. */
export const EXPERIENCE_REASON_LABELS = Object.freeze({
  'identity-mismatch': '来自另一个账号的记忆库',
  'source-missing': '找不到来源归档',
  'stale-version': '比现在用的版本更早',
  'content-unavailable': '归档里没有正文',
  'scope-missing': '不知道属于哪项例行工作',
  'scope-mismatch': '属于另一项例行工作',
  'origin-unknown': '不知道这条经验最初从哪里来',
  'inherited-suppression': '停用期间到达的新内容',
  'confirmed-protected': '改写了已确认的内容，等员工决定',
  'trace-incomplete-new': '履职记录不完整，不足以得出新经验',
  'failed-run-new': '履职没有成功，不足以得出新经验',
  unchanged: '内容没有变化',
  'delete-without-published': '没有可以删除的版本',
  'delete-needs-confirmation': '记忆库删除了它，等员工决定',
  'tainted-base': '可能混入了另一项例行工作的做法',
  'contradicted-by-success': '与成功的工具调用矛盾',
  'safety-review-blocked': '会让例行工作超出它的定义',
  'safety-review-unavailable': '等待安全复核',
  'employee-suppressed': '员工已停用',
  'ov-deleted': '员工同意删除',
  'human-rejected': '员工没有采用',
  'human-kept': '员工决定保留原来的内容',
  'superseded-by-review': '同一条经验的另一条待确认已经处理',
  'superseded-by-change': '等待期间使用的版本有了变化',
})

/**
 * The union is read off the table's keys, so adding or removing a label changes which reasons
 * compile, and a reason can't lack its words. It exists at compile time only: a string read from
 * elsewhere must be checked against the table before it is used as a key.
 */
export type ExperienceReason = keyof typeof EXPERIENCE_REASON_LABELS
