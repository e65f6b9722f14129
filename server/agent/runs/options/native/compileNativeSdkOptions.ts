import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { Options, ThinkingConfig } from '../../agentSdk.ts'
import { isUnattendedChannel, type RunChannel } from '../../request/channels/runChannel.ts'
import { PER_TASK_STOP_AFFORDANCE } from '../startup/startupContract.ts'
import { CHANNEL_DEFAULT_EFFORT, normalizeEffort } from './effort.ts'
import { normalizeStructuredTaskSpec, positiveNumber } from './structuredTask.ts'

/** One segment of a run that nobody follows; its executor resumes the session for the next. */
export const ROUTINE_NATIVE_LIMITS = Object.freeze({ maxTurns: 150 })

/** What a run asks of the engine; other fields of its policy mean nothing here. */
export interface NativeRunPolicy {
  channel?: RunChannel | null
  maxTurns?: unknown
  maxBudgetUsd?: unknown
  thinking?: ThinkingConfig | null | undefined
  effort?: unknown
}

/** The one place that writes fields only this engine knows. The given options stay as they are. */
export function compileNativeSdkOptions(
  options: Options,
  { runPolicy = {}, structuredTask }: { runPolicy?: NativeRunPolicy; structuredTask?: unknown } = {},
): Options {
  const { sessionStore: _, sessionStoreFlush: __, ...given } = options
  const compiled: Options = {
    ...given,
    // Without a mode the agent takes one from its own settings, perhaps one that approves by itself.
    permissionMode: given.permissionMode ?? 'default',
    perTaskStopAffordance: PER_TASK_STOP_AFFORDANCE,
    ...withoutPromptRecord(given.systemPrompt),
  }

  const task = normalizeStructuredTaskSpec(structuredTask)
  if (task) {
    const { id: _, schemaVersion: __, ...fields } = task
    Object.assign(compiled, fields)
  }

  const channel = runPolicy.channel ?? null
  const maxTurns =
    positiveNumber(runPolicy.maxTurns) ??
    compiled.maxTurns ??
    (isUnattendedChannel(channel) ? ROUTINE_NATIVE_LIMITS.maxTurns : undefined)
  const maxBudgetUsd = positiveNumber(runPolicy.maxBudgetUsd) ?? compiled.maxBudgetUsd
  const effort =
    normalizeEffort(runPolicy.effort) ?? (channel && CHANNEL_DEFAULT_EFFORT[channel]) ?? compiled.effort
  return {
    ...compiled,
    ...(maxTurns !== undefined && { maxTurns }),
    ...(maxBudgetUsd !== undefined && { maxBudgetUsd }),
    ...(isRecord(runPolicy.thinking) && { thinking: runPolicy.thinking }),
    ...(effort && { effort }),
  }
}

/** A recorded prompt would keep the directives that an employee had when the session began. */
function withoutPromptRecord(prompt: Options['systemPrompt']): Pick<Options, 'systemPrompt'> {
  if (prompt === undefined) return {}
  const hasRecord = isRecord(prompt) && (prompt.type === 'preset' || prompt.type === 'custom')
  return { systemPrompt: hasRecord ? { ...prompt, snapshot: prompt.snapshot ?? false } : prompt }
}
