/*
 * Composes the Chinese instructions with which the assistant opens its first conversation. The
 * text depends on the input alone, without clock or chance. A direct choice gets a short fixed
 * text with the name; a fresh start gets the name, the known facts, rules for speaking and one of
 * two versions of the second act, depending on whether a playbook can be used now or is still on
 * its way.
 */
import { hasOrganisation } from './landing.ts'
import type { SuggestedPlaybook } from './playbooks.ts'
import type { VoyageSnapshot } from './snapshot.ts'

interface ScriptInput {
  isFresh: boolean
  preferredName: string
  suggested: SuggestedPlaybook | null
  snapshot: VoyageSnapshot | null
  /** What the organisation has given and isn't here yet. */
  inTransit: { name: string }[]
}

/**
 * How the assistant opens its first conversation. The same facts give the same text, so that a conversation keeps its
 * prompt from turn to turn.
 */
export function buildTriageScript({
  isFresh,
  preferredName,
  suggested,
  snapshot,
  inTransit,
}: ScriptInput): string {
  const name = preferredName
    ? `用户希望被称为「${preferredName}」，直接这样称呼，不要再问。`
    : '用户没有留下称呼，不必追问。'
  // A direct choice uses none of the playbook or snapshot data, even if the caller passes some.
  if (!isFresh) return `${DIRECT_HEADER}\n${name}\n${DIRECT_RULES}`
  // A usable playbook wins over those in transit. Only without one does the waiting act replace
  // the building act.
  const isOnItsWay = !suggested && inTransit.length > 0
  // The parts are joined by line breaks. The facts block ends with a break of its own and so is
  // followed by a blank line; the empty string near the end sets the second act apart in the same
  // way.
  return [
    '【首航·带我从零开始】用户刚走完初始化，并在初始化界面选择了「带我从零开始」。',
    name,
    ...(snapshot ? [buildFactsBlock(snapshot, suggested)] : []),
    '回应用户的第一条消息时：',
    '1. 不要自我介绍，也不要再问想怎么开始：这些在初始化界面都已经做过。',
    `2. 立刻按下面「幕二」的步骤接管。${hasOrganisation(snapshot) ? AUGMENTS : ''}`,
    '3. 这段开场只演一次，之后照常协助。',
    '【开口纪律】',
    '- 收到第一条消息后，先输出一段纯文字，也就是第一步要说的话；任何工具调用都在它之后。',
    snapshot
      ? '- 上面的实例现状已经核实过：不要再核对，也不要先罗列现状。'
      : '- 开口之前不要盘点现状：第一步只宣告，不核实。',
    '- 「先问关键问题」的习惯在这里不适用：用户已经选好了。',
    '',
    isOnItsWay ? buildActTwoInTransit(inTransit) : buildActTwo(suggested),
  ].join('\n')
}

const DIRECT_HEADER = '【首航·自己逛逛】用户刚走完初始化，并在初始化界面选择了「先自己逛逛」。'
const DIRECT_RULES = `回应用户的第一条消息时：
1. 不要自我介绍：初始化界面已经介绍过。
2. 不要再问想怎么开始：选择已经记下。
3. 用一句话开场：问今天想先做什么，并告诉用户想组建团队时随时说一声。不要假定已经有团队、工作空间或数字同事。
4. 之后照常协助，不推销课堂。
5. 这段开场只演一次。`
/**
 * Added to the second rule when `hasOrganisation` holds for the snapshot, so that the user hears
 * of an addition and not of a new beginning.
 */
const AUGMENTS = '这里已经有一些组织：这次组建是补全它。预览卡出来后，说清楚会新增什么，已有的都原样保留。'

/**
 * Gives the assistant the counts and forbids the tools that would fetch them again. Where no
 * playbook was applied, `built` is empty and its whole clause disappears: 3 workspaces and 5
 * employees then read 「工作空间 3 间、数字同事 5 位」 and nothing more.
 */
function buildFactsBlock(snapshot: VoyageSnapshot, suggested: SuggestedPlaybook | null): string {
  const { workspaces, employees, appliedPlaybooks, teacher } = snapshot
  const built = appliedPlaybooks.map(({ playbookId }) => playbookId).join('、')
  const summary = suggested?.summary ? `（${suggested.summary}）` : ''
  return `【实例现状】以下事实已由系统核实，**不要再调用 list_workspaces / list_employees / get_lesson_state 核对**：
- 工作空间 ${workspaces} 间、数字同事 ${employees} 位${built && `、已按蓝图组建：${built}`}
- 导师：${teacher ? `已就位（${teacher.teacherName}）` : '尚未就位'}
- 可用蓝图：${
    suggested
      ? `「${suggested.name}」${summary}——这就是第一步要用的那份，不必再列`
      : '未能唯一确定（企业未下发、或下发了多份），按第一步的说明处理'
  }
`
}

function buildActTwo(suggested: SuggestedPlaybook | null): string {
  // A count that the playbook lacks is announced as 0. Without a suggestion these numbers go
  // unused, because the other branch has the assistant look the playbooks up first.
  const { workspaces = 0, employees = 0, skills = 0 } = suggested?.counts ?? {}
  const first = suggested
    ? `用企业下发的蓝图〈${suggested.name}〉（id：${suggested.id}）。用一句话宣告由你接管，并说出要组建什么：${workspaces} 个工作空间、${employees} 位数字同事、${skills} 个技能。不要调用 \`list_org_playbooks\` 让用户挑，直接进入第二步。`
    : '调用 `list_org_playbooks`。企业下发的（source 为 cloud）恰好一份：就用它；有几份：用一句话说明区别，让用户选；一份也没有：用内置的入门蓝图，并说明这是通用的起步模板。然后用一句话宣告由你接管，并说出要组建几个工作空间、几位数字同事、几个技能。'
  return `【幕二：按蓝图组建】（fresh 分支专用。四步按顺序走，不得跳步、不得合并）
第一步【接管宣告】${first}
第二步【预览即确认】用蓝图 id 和 \`dryRun=true\` 调用 \`apply_org_playbook\`，把组建方案的预览卡放到用户面前。卡片就是确认的时刻：只有用户点下主按钮才算数。你只用一句话邀请，不替用户决定，也不说已经开始组建。
第三步【组建叙事】用户确认后执行组建，再用平实的话逐项讲结果：开了哪些工作空间、请来了谁、谁去了哪里。预览或结果里有缺凭据的 MCP（待接线）时，用一句话如实说出数量：因为缺凭据暂时跳过，其余部分已经可用，管理员补上凭据后再接通。不隐瞒，不把没完成的说成完成，也不贬低成果。
第四步【交棒导师】看工具结果里的 \`data.handoff\`。有交接时，结果卡上有「去见导师」按钮，用一句话邀请用户点它上第一课。为 null 时没有这个按钮：不要提按钮，不要编导师的名字；按 \`data.userFacingNotes\` 说明这套蓝图没有导师，邀请用户去一个工作空间找同事开工。
【幕二硬约束】
- 每一次都先有 dryRun 预览卡，再有真正的组建动作。
- 确认是开场，不是审批：卡片的主按钮叫「开始组建」。
- 用户点「暂不组建」很正常：用一句话收尾，说明随时可以在课堂里重新开始，不催促，不再推销。
- 预览卡和结果卡由 \`apply_org_playbook\` 自己呈现，不要用 artifact 复述；整个首航不创建任何 artifact。`
}

/**
 * Needs at least one name, which the caller checks, or its first sentence would announce nothing.
 * Two names read 〈A〉、〈B〉. The act forbids the listing tool and the built-in starter playbook, so
 * that nothing else is built before the announced one arrives.
 */
function buildActTwoInTransit(inTransit: { name: string }[]): string {
  const names = inTransit.map(({ name }) => `〈${name}〉`).join('、')
  return `【幕二：等企业蓝图到达】（fresh 分支，企业蓝图还在下发途中）
第一步【说明在路上】企业已经下发${names}，但还在来这台机器的路上。用一两句话告诉用户：公司准备的这套数字同事很快就到，到了由你来带着组建；这段时间可以先随便看看、随便问。这一幕到此为止，没有第二步。
【幕二硬约束】
- 不调用 \`list_org_playbooks\`，不用内置的入门蓝图，不出预览卡：企业蓝图到达之前什么都不组建。
- 不承诺到达时间，也不劝用户等着。
- 不创建任何 artifact。`
}
