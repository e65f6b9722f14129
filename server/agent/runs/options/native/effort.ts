import type { EffortLevel } from '../../../live/agentSdk.ts'
import type { RunChannel } from '../../request/runChannel.ts'

/** How deeply the agent thinks, from shallow to deep. */
export const EFFORT_LEVELS = Object.freeze(['low', 'medium', 'high', 'xhigh', 'max'] as const)
export type { EffortLevel }

/** Deep thinking delays the first visible word by tens of seconds, which nobody at a chat wants to wait. */
export const INTERACTIVE_DEFAULT_EFFORT: EffortLevel = 'medium'

/** For runs of which neither the request nor a skill says anything. The other channels leave it to the agent. */
export const CHANNEL_DEFAULT_EFFORT: Readonly<Partial<Record<RunChannel, EffortLevel>>> = Object.freeze({
  interactive: INTERACTIVE_DEFAULT_EFFORT,
  routine: 'high',
  delegated: 'high',
  email: 'high',
})

/** Null for anything that names no level. */
export function normalizeEffort(value: unknown): EffortLevel | null {
  const name = typeof value === 'string' ? value.trim().toLowerCase() : null
  return EFFORT_LEVELS.find((level) => level === name) ?? null
}

/** Positive when the first is deeper. What names no level ranks below "low". */
export function compareEffort(first: unknown, second: unknown): number {
  return rankOf(first) - rankOf(second)
}

function rankOf(value: unknown): number {
  const level = normalizeEffort(value)
  return level ? EFFORT_LEVELS.indexOf(level) : -1
}
