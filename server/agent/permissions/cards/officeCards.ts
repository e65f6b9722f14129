/*
 * Turns the stored preview of a workspace administration call into the texts of its permission
 * card. `officeCopy` picks a builder by the exact tool name, and the builder fills its sentences
 * from the plan's summary, so the card shows what the preview found. The lifecycle and tool server
 * builders can still answer null when the summary lacks what they need. `getPermissionCardCopy`
 * then goes on to its texts by category.
 */
import { toToolInput } from '../approval/toolInput.ts'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'
import { playbookNameOf, toolServersOf, UPDATE_PLAYBOOK_TOOL } from './mcpCardLabels.ts'
import type { PermissionCardCopy } from './permissionCards.ts'

const LIFECYCLE_TOOL = 'mcp__workspace-admin__manage_workspace_lifecycle'
const DISTIL_TOOL = 'mcp__workspace-admin__distill_org_playbook'
const TOOL_SERVER_TOOL = 'mcp__workspace-admin__configure_workspace_mcp'

/**
 * What becomes of workspaces, their tool servers and playbooks, as the preview has found it; null for other tools, or
 * without a preview.
 */
export function officeCopy(
  toolName: string | undefined,
  input: unknown,
  plan: ConfirmationPlan | null | undefined,
): PermissionCardCopy | null {
  if (!plan) return null
  if (toolName === UPDATE_PLAYBOOK_TOOL) return updateCopy(input, plan)
  if (toolName === DISTIL_TOOL) return distilCopy(plan)
  if (toolName === TOOL_SERVER_TOOL) return toolServerCopy(plan)
  return toolName === LIFECYCLE_TOOL ? lifecycleCopy(plan) : null
}

function updateCopy(input: unknown, plan: ConfirmationPlan): PermissionCardCopy {
  const { targetVersion, plan: planned } = plan.summary
  // `targetVersion` lies in the summary itself, but the changes and options lie one level down, in
  // its `plan`.
  const { changes, options } = toToolInput(planned)
  // Anything but a list counts as 0 changes, and the card still appears.
  const count = Array.isArray(changes) ? changes.length : 0
  const servers = toolServersOf(plan)
  const started =
    servers.length > 0 ? `。会添加或改动这些工具程序，员工用到时就会运行：${servers.join('；')}` : ''
  const name = playbookNameOf(input, plan)
  // A recovery takes back an unfinished update, so it names no version. Otherwise a
  // `targetVersion` of 3 with two changes reads 更新到 3，共 2 处改动.
  const way = toToolInput(options).recovery
    ? `撤回蓝图「${name}」没有完成的更新`
    : `把蓝图「${name}」更新到 ${targetVersion}`
  return {
    what: `${way}，共 ${count} 处改动${started}`,
    worstCase: '相关的工作空间和员工以后会按新的内容工作；你们自己改过的地方按预览里的选择处理',
    ifDenied: '停在预览，什么都不会改变',
  }
}

function distilCopy({ summary }: ConfirmationPlan): PermissionCardCopy {
  const { summaryLine, warnings, toolServers } = summary
  const started =
    Array.isArray(toolServers) && toolServers.length > 0
      ? `。一起带走的工具程序和它们的启动参数：${toolServers.join('；')}`
      : ''
  const told = Array.isArray(warnings) && warnings.length > 0 ? `。请留意：${warnings.join('；')}` : ''
  return {
    what: `${summaryLine}，并在本机打成可以带走的包${started}${told}`,
    worstCase: '包里的内容，拿到它的人都看得到；包只留在本机，不会自己发出去，同名的旧蓝图会先备份',
    ifDenied: '停在预览，什么都不会写入',
  }
}

/** The call names only what changes, and the rest may have come with the folder: a yes is one to the whole program. */
function toolServerCopy({ summary }: ConfirmationPlan): PermissionCardCopy | null {
  const { type, command, args, url, envNames, headerNames } = toToolInput(summary.after)
  // Without a type there is no telling a program from an address, so the general text of the
  // category has to serve.
  if (!type) return null
  const textsOf = (list: unknown) => (Array.isArray(list) ? list.map(String) : [])
  const isProgram = type === 'stdio'
  const start = isProgram ? `运行：${[command, ...textsOf(args)].join(' ')}` : `连接：${url}`
  // Names only, no values. They survive in the stored summary because `redactConfirmationPreview`
  // hides members called exactly `env` or `headers`, which `envNames` and `headerNames` are not.
  const given = textsOf(isProgram ? envNames : headerNames)
  const verb = summary.change === 'add' ? '添加' : '修改'
  return {
    what: `${verb}工具服务「${summary.name}」，员工用到时就会${start}${given.length > 0 ? `（会交给它：${given.join('、')}）` : ''}`,
    worstCase: '工具程序能读写这个工作空间里的内容，也可能把它们发到外部；不认识它就不要同意',
    ifDenied: '配置保持原样',
  }
}

const LIFECYCLE_TEXTS: Readonly<Record<string, readonly [verb: string, worstCase: string]>> = {
  archive: ['归档', '归档期间谁都不能在那里工作，例行工作也不运行；文件和会话都在，随时可以恢复'],
  restore: ['恢复', '那里的例行工作会按原来的时间继续运行'],
  delete: ['彻底删除', '文件夹里的全部文件、会话和保护点都会删除，无法恢复'],
}

function lifecycleCopy({ summary }: ConfirmationPlan): PermissionCardCopy | null {
  const { action, displayName, message } = toToolInput(summary.plan)
  // A missing action becomes the text "undefined", which has no row here and so ends in null.
  const texts = LIFECYCLE_TEXTS[String(action)]
  if (!texts) return null
  const [verb, worstCase] = texts
  return {
    what: `${verb}工作空间「${displayName}」：${message}`,
    worstCase,
    ifDenied: '停在预览，工作空间保持原样',
  }
}
