import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Tools } from '../../tools/index.ts'
import { isMcpTool } from '../approval/toolLists.ts'
import type { ToolDenial } from './untrustedChannel.ts'

/** The assistant's background duty to which a run belongs. */
export interface ProactiveRun {
  localEpoch: string
  /** The duty has been stopped. */
  expired?: boolean
}

export interface ProactiveDenialNeeds {
  identity: Pick<Identity, 'assertCurrentEpoch'>
  tools: Pick<Tools, 'classifySystemMcpToolImpact'>
}

const DUTY_TOOLS = new Set([
  ...['Read', 'Glob', 'Grep', 'LS'],
  ...['mcp__mivo-proactive__inspect_duty_work', 'mcp__mivo-proactive__decide_duty_contact'],
])

/** Holds a background duty to looking; null when nothing speaks against the call. */
export function proactiveToolDenial(
  needs: ProactiveDenialNeeds,
  duty: ProactiveRun | null | undefined,
  toolName: string,
): ToolDenial | null {
  if (!duty) return null
  if (duty.expired) return denial({ code: 'PROACTIVE_STOPPED' })
  try {
    needs.identity.assertCurrentEpoch(duty.localEpoch)
  } catch (error) {
    return denial({ code: codeOf(error) ?? messageOf(error) })
  }
  if (DUTY_TOOLS.has(toolName) || (isMcpTool(toolName) && onlyReads(needs, toolName))) return null
  const reason = '后台职责仅允许调查；业务写入、命令执行和未知副作用需回到交互会话确认。'
  return denial({ code: 'PROACTIVE_INVESTIGATION_ONLY', tool: toolName, reason })
}

function onlyReads(needs: ProactiveDenialNeeds, toolName: string): boolean {
  const impact = needs.tools.classifySystemMcpToolImpact(toolName, null)
  const declaredReading = impact.known && impact.metadata?.readOnly === true
  return declaredReading && !impact.highImpact && !impact.requiresConfirmation
}

const denial = (details: Record<string, string>): ToolDenial => ({
  behavior: 'deny',
  message: JSON.stringify({ executed: false, ...details }),
})
