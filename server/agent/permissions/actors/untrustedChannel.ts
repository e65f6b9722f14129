import type { ToolRule } from '../approval/approvalOptions.ts'
import { toToolInput } from '../approval/toolInput.ts'
import { isQuestionTool } from '../approval/toolLists.ts'
import { toolRuleMatches } from '../approval/toolRules.ts'

/** The channel of runs that an inbound mail starts. */
export const UNTRUSTED_CHANNEL_EMAIL = 'email'

/** Whether the run's words come from an outside party, who must not widen what the run may do. */
export function isUntrustedExternalChannel(context: unknown): boolean {
  return toToolInput(context).untrustedChannel === true || channelNameOf(context) !== ''
}

/** For logs; null for a trusted run. */
export function getUntrustedChannelName(context: unknown): string | null {
  return isUntrustedExternalChannel(context) ? channelNameOf(context) || 'unknown' : null
}

function channelNameOf(context: unknown): string {
  const { externalChannel } = toToolInput(context)
  return typeof externalChannel === 'string' ? externalChannel.trim() : ''
}

export interface ToolDenial {
  behavior: 'deny'
  message: string
}

/**
 * Holds a run from an untrusted channel to the tools that it declared itself; without a list it has none.
 * Null when nothing speaks against the call. The engine only takes its list of allowed tools for approvals
 * in advance, so every call has to be asked about here.
 */
export function untrustedToolDenial(call: {
  /** The run request, or whatever of it names the channel. */
  run: unknown
  /** The run's own list, before anything was added to it. */
  allowedTools: readonly ToolRule[] | null | undefined
  toolName: string
  input?: unknown
}): ToolDenial | null {
  const { run, allowedTools, toolName, input } = call
  if (!isUntrustedExternalChannel(run) || isQuestionTool(toolName)) return null
  if (allowedTools?.some((rule) => toolRuleMatches(rule, toolName, input, 'allow'))) return null
  const reason = '这次运行由外部渠道触发，只能使用为它限定的工具。'
  return {
    behavior: 'deny',
    message: JSON.stringify({ executed: false, code: 'UNTRUSTED_CHANNEL', tool: toolName, reason }),
  }
}
