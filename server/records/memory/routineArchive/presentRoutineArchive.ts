/*
 * Turns an archive row and its stored JSON result into the object shown for a run. `stateOf`
 * decides the state from the row and the parsed result, and the remaining fields are added beside
 * it.
 */
import { parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { ArchiveRow } from './routineRuns.ts'

/** How far the memory has taken in a run. `paused` says why nothing is sent at present; null when something is. */
export function presentRoutineArchive(row: ArchiveRow, paused: string | null): object {
  const result = recordOf(parseJson(row.result ?? ''))
  return {
    ...stateOf(row, result, paused),
    attempts: row.attempts,
    ovSessionId: row.ov_session_id ?? (stringOf(result.ovSessionId) || null),
    messagesSent: row.messages_sent,
    lastError: row.last_error && firstCharacters(row.last_error, 200),
    nextAttemptAt: row.next_attempt_at,
    createdAt: row.created_at,
    doneAt: row.done_at,
  }
}

/**
 * `done_at` parts the two halves: before it a pause hides a retry, after it the pause no longer
 * matters. A finished row that was neither skipped nor given up counts as archived.
 */
function stateOf(row: ArchiveRow, result: Record<string, unknown>, paused: string | null) {
  const { status, reason = null, archiveUri = null, messages, stats = null } = result
  if (!row.done_at) {
    if (paused) return { state: 'paused', reason: paused }
    return { state: row.attempts > 0 && row.last_error ? 'retrying' : 'pending', reason: null }
  }
  if (status === 'skipped') return { state: 'skipped', reason }
  if (status === 'gave_up') return { state: 'gave_up', reason: null }
  // The check count and the next date are laid over the stored extraction only while it is
  // pending.
  const extraction = {
    ...recordOf(result.extraction),
    ...(row.extraction_state === 'pending' && {
      checks: row.extraction_checks,
      nextCheckAt: row.extraction_next_check_at,
    }),
  }
  return { state: 'archived', reason: null, archiveUri, messages: messages || null, stats, extraction }
}
