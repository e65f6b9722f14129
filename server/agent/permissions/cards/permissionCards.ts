import { toToolInput } from '../approval/toolInput.ts'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'
import { CARD_TEXTS, type PermissionCardCopy } from './cardTexts.ts'
import { APPLY_PLAYBOOK_TOOL, playbookNameOf } from './playbookName.ts'

const UPDATE_BEHAVIOR_TOOL = 'mcp__employee-admin__update_employee_behavior'

/** Calls that recur often and can't do much each time. */
export const SESSION_GRANT_RECOMMENDED_CATEGORIES: readonly string[] = Object.freeze([
  'bash-unknown',
  'git-write',
  'network',
  'workspace-write',
  'mcp-unknown',
  'engine-tool',
])

/** Whether the card offers to allow this kind of call for the rest of the session. */
export const shouldRecommendSessionGrant = (category: string | null | undefined) =>
  SESSION_GRANT_RECOMMENDED_CATEGORIES.includes(category ?? '')

export interface CardCall {
  toolName?: string
  input?: unknown
  /** How the tool says its change is taken back. */
  undo?: string | null
  plan?: ConfirmationPlan | null
}

/** The three sentences of a permission card; null for a category that has none. */
export function getPermissionCardCopy(
  category: string | null | undefined,
  { toolName, input, undo, plan }: CardCall = {},
): PermissionCardCopy | null {
  if (toolName === APPLY_PLAYBOOK_TOOL) return playbookCopy(playbookNameOf(input, plan))
  const isKnown = typeof category === 'string' && Object.hasOwn(CARD_TEXTS, category)
  const copy = isKnown ? CARD_TEXTS[category as keyof typeof CARD_TEXTS] : null
  if (copy && category === 'mcp-reversible-write' && undo?.trim()) {
    return { ...copy, worstCase: `改动可以撤销（${undo.trim()}），不会对外发送` }
  }
  if (copy && category === 'mcp-config-change' && toolName === UPDATE_BEHAVIOR_TOOL) {
    return behaviorCopy(toToolInput(input).changes)
  }
  return copy
}

/** Nothing leaves the machine here, which the general words for great changes would suggest. */
const playbookCopy = (name: string): PermissionCardCopy => ({
  what: `按${name ? `蓝图「${name}」` : '组织蓝图'}组建团队：新建工作空间、为数字员工办理入职并授予技能、启用蓝图里的企业连接器，按上面的方案逐步落地`,
  worstCase:
    '会在你这里新建工作空间和数字员工；已存在的内容会复用、不会被覆盖，但新建的部分之后要撤掉需要手动归档工作空间或让员工离职',
  ifDenied: '停在预览，什么都不会组建；蓝图仍留在列表里，随时可以再让 Oza 组建',
})

const CHANGES: Readonly<Record<string, string>> = { add: '新增', update: '修改', remove: '移除' }

function behaviorCopy(changes: unknown): PermissionCardCopy {
  const lines = (Array.isArray(changes) ? changes : []).map((change) => {
    const { op, content, id } = toToolInput(change)
    return `${CHANGES[String(op)] ?? '调整'}：${content || id || '一条准则'}`
  })
  return {
    what: `更新所选员工的行为准则，仅影响该员工以后的工作。${lines.join('；')}`,
    worstCase: '新准则可能改变这位员工在各工作空间的输出；可请 Oza 恢复历史版本',
    ifDenied: '本次准则不写入。前一步核对了修改内容，这一步授权实际执行',
  }
}
