import { parseMcpToolName } from '../../tools/registry/mcpToolName.ts'
import type { ConfirmationPlan } from '../confirmation/confirmationPlan.ts'
import { APPLY_PLAYBOOK_TOOL, playbookNameOf } from './playbookName.ts'

export interface McpCardNeeds {
  tools: { getSystemToolUserLabel(toolName: string): string | null }
}

/** How a permission card names an MCP tool and what it works on. A tool's identifier never reaches the user. */
export function createMcpCardLabels(needs: McpCardNeeds) {
  const labelOf = (toolName: string) => needs.tools.getSystemToolUserLabel(toolName)

  return {
    describeMcpPermissionAction(toolName: string, _input?: unknown, _plan?: ConfirmationPlan | null) {
      return { kind: 'mcp' as const, summary: labelOf(toolName) ?? '使用外部扩展工具' }
    },

    describeMcpPermissionTarget(toolName: string, input?: unknown, plan?: ConfirmationPlan | null) {
      const playbook = toolName === APPLY_PLAYBOOK_TOOL ? playbookNameOf(input, plan) : ''
      // An external server bears the name that the user gave it.
      const { server = '', tool = '' } = parseMcpToolName(toolName) ?? {}
      // What it does there only its own name tells, and deleting is not listing.
      const external = server ? `外部扩展「${server}」的「${tool.replaceAll('_', ' ')}」` : '外部扩展工具'
      return { kind: 'mcp' as const, label: playbook || (labelOf(toolName) ?? external) }
    },
  }
}
