import type { Variables } from '../../../../base/processes.ts'
import { LONGEST_TIMER_MS, wholeMilliseconds } from './interactionSettings.ts'

/** Longer than any command of the agent may take: whatever is silent for so long has hung. */
const TOOL_SILENCE_MS = 30 * 60_000

/** How long the agent may say nothing, and how long a running tool may. */
export function watchdogLimits(livenessTimeoutMs: number, variables: Variables) {
  const toolTimeoutMs = wholeMilliseconds(variables.MCP_TOOL_TIMEOUT) ?? 0
  const longest = Math.max(TOOL_SILENCE_MS, 3 * livenessTimeoutMs, toolTimeoutMs + livenessTimeoutMs)
  return { livenessTimeoutMs, toolSilenceTimeoutMs: Math.min(longest, LONGEST_TIMER_MS) }
}
