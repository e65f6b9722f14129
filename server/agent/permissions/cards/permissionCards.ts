/*
 * Chooses the wording of a permission card, from the most specific source to the most general.
 * `getPermissionCardCopy` looks at the tool's name first, then lets `officeCopy` try with the
 * preview, and last takes the text of the risk category, which two cases refine with the undo hint
 * or the input. Whether a session grant is offered is decided apart from this, by category alone.
 * The texts are shared constants, so a variant has to be a new object.
 */
import { toToolInput } from '../approval/toolInput.ts'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'
import type { PermissionCategory } from '../risk/toolRiskDecision.ts'
import { APPLY_PLAYBOOK_TOOL, playbookNameOf, toolServersOf } from './mcpCardLabels.ts'
import { officeCopy } from './officeCards.ts'

/**
 * Tools are matched by their full name, server included; a renamed server or tool would silently
 * get the general text of its category.
 */
const RESTORE_TOOL = 'mcp__snapshot__restore_protection_point'
const CREATE_ROUTINE_TOOL = 'mcp__routine-admin__create_routine'
const UPDATE_BEHAVIOR_TOOL = 'mcp__employee-admin__update_employee_behavior'

/** Calls that recur often and can't do much each time. */
const SESSION_GRANT_RECOMMENDED_CATEGORIES: readonly string[] = Object.freeze([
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

interface CardCall {
  toolName?: string
  /**
   * The behaviour card takes its changes from here, and a playbook its `playbookId` when the
   * preview gave no name.
   */
  input?: unknown
  /** How the tool says its change is taken back. */
  undo?: string | null
  /**
   * Without it `officeCopy` answers null, and the category decides.
   */
  plan?: ConfirmationPlan | null
}

/** The three sentences of a permission card; null for a category that has none. */
export function getPermissionCardCopy(
  category: string | null | undefined,
  { toolName, input, undo, plan }: CardCall = {},
): PermissionCardCopy | null {
  // The names come before the category, because a category's text can't say what this one tool
  // does. These three tools get their own card whatever the category is, and even without a plan.
  if (toolName === APPLY_PLAYBOOK_TOOL) return playbookCopy(playbookNameOf(input, plan), toolServersOf(plan))
  if (toolName === RESTORE_TOOL) return RESTORE_COPY
  if (toolName === CREATE_ROUTINE_TOOL) return ROUTINE_COPY
  // Null means that the tool isn't one of those, or that its preview lacked what the card needs;
  // either way the search goes on.
  const ofOffice = officeCopy(toolName, input, plan)
  if (ofOffice) return ofOffice
  // `Object.hasOwn` keeps a text such as "toString" from finding an inherited member instead of a
  // card.
  const isKnown = typeof category === 'string' && Object.hasOwn(CARD_TEXTS, category)
  const copy = isKnown ? CARD_TEXTS[category as keyof typeof CARD_TEXTS] : null
  // An undo hint of nothing but spaces counts as none and leaves the general sentence. With the
  // hint "恢复旧值" the worst case reads 改动可以撤销（恢复旧值），不会对外发送.
  if (copy && category === 'mcp-reversible-write' && undo?.trim()) {
    return { ...copy, worstCase: `改动可以撤销（${undo.trim()}），不会对外发送` }
  }
  // Both must hold: the same tool under another category keeps that category's text.
  if (copy && category === 'mcp-config-change' && toolName === UPDATE_BEHAVIOR_TOOL) {
    return behaviorCopy(toToolInput(input).changes)
  }
  return copy
}

/** Nothing leaves the machine here, which the general words for great changes would suggest. */
const playbookCopy = (name: string, toolServers: readonly string[]): PermissionCardCopy => ({
  what: `按${name ? `蓝图「${name}」` : '组织蓝图'}组建团队：新建工作空间、为数字员工办理入职并授予技能、启用蓝图里的企业连接器，按上面的方案逐步落地${toolServers.length > 0 ? `。会添加这些工具程序，员工用到时就会运行：${toolServers.join('；')}` : ''}`,
  worstCase:
    '会在你这里新建工作空间和数字员工；已存在的内容会复用、不会被覆盖，但新建的部分之后要撤掉需要手动归档工作空间或让员工离职',
  ifDenied: '停在预览，什么都不会组建；蓝图仍留在列表里，随时可以再让 Oza 组建',
})

/** Nothing is lost by it: the present state becomes a protection point first. */
const RESTORE_COPY: PermissionCardCopy = {
  what: '要把整个工作空间恢复到一个保护点',
  worstCase: '那之后的改动会从文件里消失；恢复前会先保存现在的状态，随时可以再恢复回来',
  ifDenied: '所有文件保持现在的样子',
}

/** Other new things wait until somebody uses them. */
const ROUTINE_COPY: PermissionCardCopy = {
  what: '要新建一项例行任务，到时间就自动执行',
  worstCase: '执行时没有人在旁边看着；不合适的话，可以随时停用或修改',
  ifDenied: '停在预览，什么都不会新建',
}

/**
 * Keyed by the `op` of a change; `behaviorCopy` falls back to 调整 for an operation without an
 * entry.
 */
const CHANGES: Readonly<Record<string, string>> = { add: '新增', update: '修改', remove: '移除' }

/**
 * Builds one phrase per change from the call's input, not from the preview. `{ op: 'add', content:
 * '先列提纲' }` becomes 新增：先列提纲, and a removal that carries only the id "r1" becomes 移除：r1. Where both
 * content and id are missing, 一条准则 stands in. If `changes` isn't a list or is empty, the first
 * sentence stands alone.
 */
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

/** What a permission card says in plain words. */
export interface PermissionCardCopy {
  /** What will happen. */
  what: string
  /** The worst that can come of it. */
  worstCase: string
  /** What happens when the user says no. */
  ifDenied: string
}

/**
 * The `Record` over `PermissionCategory` makes the type check fail when a new category has no text
 * here. This table and the constants above are read when a card is asked for, so their place below
 * `getPermissionCardCopy` does no harm, as long as nobody calls it while the module is still
 * loading.
 */
const CARD_TEXTS: Readonly<Record<PermissionCategory, PermissionCardCopy>> = {
  'external-path': {
    what: '要读取或修改工作空间以外的一个文件',
    worstCase: '工作空间以外的文件没有保护点，改错了可能找不回来',
    ifDenied: '不会碰这个文件，员工会改用工作空间里的内容继续',
  },
  'workspace-write': {
    what: '要修改工作空间里的文件',
    worstCase: '文件内容会变，改错了可以从保护点恢复',
    ifDenied: '文件保持原样，员工会先把修改内容说给你听',
  },
  'bash-unknown': {
    what: '要在你的电脑上运行一条命令',
    worstCase: '命令可能改动工作空间里的文件，也可能用到网络',
    ifDenied: '命令不会运行，员工会换一种做法或先向你说明',
  },
  'bash-destructive': {
    what: '要成批删除或修改工作空间里的文件',
    worstCase: '删掉的可能有还用得着的内容，不过可以从保护点恢复',
    ifDenied: '一个文件都不会删，员工会先和你核对清单',
  },
  'package-install': {
    what: '要下载并安装软件包',
    worstCase: '安装包来自外部，安装时会运行它自带的程序，也会改变你的运行环境',
    ifDenied: '什么都不会安装，依赖它的步骤可能做不下去',
  },
  'git-write': {
    what: '要改动代码仓库的记录，例如提交或切换分支',
    worstCase: '仓库的历史或当前分支会变，多数改动可以撤回',
    ifDenied: '仓库保持原样，你可以稍后自己提交',
  },
  'git-outbound': {
    what: '要把代码推送出去，或丢弃仓库里还没保存的改动',
    worstCase: '推送的内容别人马上能看到，丢弃的改动可能找不回来',
    ifDenied: '不会推送，也不会丢弃任何改动',
  },
  network: {
    what: '要访问网页或搜索网络',
    worstCase: '查询的内容会发给外部网站',
    ifDenied: '不会联网，员工只用已有的资料回答',
  },
  'engine-tool': {
    what: '要使用一项内置能力来完成这一步',
    worstCase: '可能改动工作空间里的内容，改错了可以从保护点恢复',
    ifDenied: '这一步不会执行，员工会换一种做法',
  },
  'mcp-unknown': {
    what: '要使用一个外部扩展工具',
    worstCase: '扩展工具由第三方提供，可能把你给它的内容发到外部，或改动它连接的系统',
    ifDenied: '不会调用这个扩展工具，员工会换一种做法',
  },
  'mcp-config-change': {
    what: '要修改系统里的一项配置',
    worstCase: '相关的工作空间或员工以后会按新的配置工作，改错了需要再改回来',
    ifDenied: '配置保持原样',
  },
  'mcp-reversible-write': {
    what: '要改动系统里的一项内容',
    worstCase: '内容会变，但可以撤销，不会对外发送',
    ifDenied: '内容保持原样',
  },
  'mcp-write': {
    what: '要写入工作空间或系统里的内容',
    worstCase: '写入的内容会被后续工作用到，写错了需要更正',
    ifDenied: '什么都不会写入',
  },
  'mcp-create': {
    what: '要在系统里新建一项内容',
    worstCase: '会多出一项新内容，已有的不受影响；以后不需要了，要另外停用或删除',
    ifDenied: '停在预览，什么都不会新建',
  },
  'mcp-high-impact': {
    what: '要执行一项影响较大的操作',
    worstCase: '做完以后，可能无法恢复成原来的样子',
    ifDenied: '停在预览，什么都不会改变',
  },
  'mcp-outbound': {
    what: '要以你的名义把内容发送出去',
    worstCase: '发出后收不回来，收件人会看到全部内容和附件',
    ifDenied: '什么都不会发出，草稿仍然保留',
  },
}
