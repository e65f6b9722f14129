import type { Tools } from '../../tools/index.ts'
import { parseMcpToolName } from '../../tools/registry/mcpToolName.ts'
import { toToolInput } from '../approval/toolInput.ts'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'
import { mailOfPlan, recipientsOf } from './sentMail.ts'

export interface McpCardNeeds {
  tools: Pick<Tools, 'getSystemToolUserLabel'>
}

/** How a permission card names an MCP tool and what it works on. A tool's identifier never reaches the user. */
export function createMcpCardLabels(needs: McpCardNeeds) {
  const labelOf = (toolName: string) => needs.tools.getSystemToolUserLabel(toolName)

  return {
    describeMcpPermissionAction(toolName: string, _input?: unknown, _plan?: ConfirmationPlan | null) {
      return { kind: 'mcp' as const, summary: labelOf(toolName) ?? '使用外部扩展工具' }
    },

    describeMcpPermissionTarget(toolName: string, input?: unknown, plan?: ConfirmationPlan | null) {
      const mail = mailOfPlan(plan)
      if (mail) return { kind: 'mcp' as const, label: `${mail.from} → ${recipientsOf(mail)}` }
      const isPlaybook = toolName === APPLY_PLAYBOOK_TOOL || toolName === UPDATE_PLAYBOOK_TOOL
      const playbook = isPlaybook ? playbookNameOf(input, plan) : ''
      // An external server bears the name that the user gave it.
      const { server = '', tool = '' } = parseMcpToolName(toolName) ?? {}
      // What it does there only its own name tells, and deleting is not listing.
      const external = server ? `外部扩展「${server}」的「${tool.replaceAll('_', ' ')}」` : '外部扩展工具'
      return { kind: 'mcp' as const, label: playbook || (labelOf(toolName) ?? external) + concernedIn(plan) }
    },
  }
}

/** Whom and what a change concerns, as its preview named them: of many the input has only the identifiers. */
function concernedIn(plan: ConfirmationPlan | null | undefined): string {
  const { employee, employeeName, displayName, name, workspaceDisplayName } = toToolInput(plan?.summary)
  const concerned = employeeName ?? toToolInput(employee).name ?? displayName ?? name
  return [concerned, workspaceDisplayName].map((each) => (each ? `「${each}」` : '')).join('')
}

export const APPLY_PLAYBOOK_TOOL = 'mcp__workspace-admin__apply_org_playbook'
export const UPDATE_PLAYBOOK_TOOL = 'mcp__workspace-admin__update_org_playbook'

/** The programs and addresses that come with a playbook, as its preview named them: the yes is for these, too. */
export function toolServersOf(plan: ConfirmationPlan | null | undefined): string[] {
  const planned = toToolInput(toToolInput(plan?.summary).plan)
  // Of an update they stand in the plan itself.
  const toolServers = planned.toolServers ?? toToolInput(planned.summary).toolServers
  return Array.isArray(toolServers) ? toolServers.map(String) : []
}

/** The name of the playbook that a call applies, as its preview gave it; empty when nobody knows. */
export function playbookNameOf(input: unknown, plan: ConfirmationPlan | null | undefined): string {
  const summary = toToolInput(plan?.summary)
  const planned = toToolInput(toToolInput(summary.plan).summary)
  const { name } = toToolInput(summary.playbook ?? planned.playbook)
  return String(name || toToolInput(input).playbookId || '').trim()
}
