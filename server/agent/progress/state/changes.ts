/*
 * Appends an entry to the state's change history, numbered by the state's event count, and drops
 * the oldest beyond a hundred.
 */
import type { ProgressEvent } from './progressEvent.ts'
import type { ProgressState } from './progressState.ts'

const CHANGE_HISTORY_LIMIT = 100

export function logChange(
  state: ProgressState,
  { runId, at }: ProgressEvent,
  op: string,
  fields: Record<string, unknown> = {},
): void {
  state.changes.push({ seq: state.seq, runId, at, op, ...fields })
  if (state.changes.length > CHANGE_HISTORY_LIMIT) state.changes.shift()
}
