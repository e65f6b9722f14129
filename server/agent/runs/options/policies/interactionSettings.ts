import { DECISION_TIMEOUT_MAX } from '../../../../../contracts/decisions/decisionTimeouts.ts'
import type { Variables } from '../../../../base/processes.ts'
import { fieldsOf } from '../../request/fieldsOf.ts'
import { normalizeInteractionPolicy } from '../../request/interactionPolicy.ts'
import type { InteractionSettings } from '../../types.ts'

/** How the agent's questions are handled in a run. */
export function buildInteractionSettings(
  { interactionPolicy }: { interactionPolicy?: unknown },
  variables: Variables,
): InteractionSettings {
  const { timeoutMs } = fieldsOf(interactionPolicy)
  return {
    ...normalizeInteractionPolicy(interactionPolicy, false, variables),
    timeoutMs: typeof timeoutMs === 'number' ? timeoutMs : null,
  }
}

/** How long the agent waits for its tool servers, as the program reads it from its environment. */
export interface RunMcpTimeouts {
  /** Until a server has connected. */
  mcpTimeoutMs: string
  /** Until a tool has answered. */
  mcpToolTimeoutMs: string
}

/** One that hangs must give up long before the silence of the agent ends a turn that waits for it. */
const CONNECT_TIMEOUT_MS = 60_000
const TOOL_TIMEOUT_MS = 300_000
/** Any question has ended by then, and its tool still has time to say so. */
const MANUAL_INTERACTION_TIMEOUT_MS = DECISION_TIMEOUT_MAX + 5 * 60_000
/** A timer that is set to more than this fires at once. */
export const LONGEST_TIMER_MS = 2 ** 31 - 1

/** A question to the user travels as a call of a tool, which must not time out before its answer. */
export function resolveRunMcpTimeoutEnv(
  { askUserQuestion }: Pick<InteractionSettings, 'askUserQuestion'>,
  variables: Variables,
): RunMcpTimeouts {
  const connecting = wholeMilliseconds(variables.MCP_TIMEOUT) ?? CONNECT_TIMEOUT_MS
  const answering = wholeMilliseconds(variables.MCP_TOOL_TIMEOUT) ?? TOOL_TIMEOUT_MS
  const asText = (milliseconds: number) => String(Math.min(milliseconds, LONGEST_TIMER_MS))
  return {
    mcpTimeoutMs: asText(connecting),
    mcpToolTimeoutMs: asText(
      askUserQuestion === 'manual' ? Math.max(answering, MANUAL_INTERACTION_TIMEOUT_MS) : answering,
    ),
  }
}

/** Null for anything but a positive whole number. */
export function wholeMilliseconds(value: string | undefined): number | null {
  const number = Number(value?.trim() || Number.NaN)
  return Number.isInteger(number) && number > 0 ? number : null
}
