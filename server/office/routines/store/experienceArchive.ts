/*
 * Works an outbox table, keyed by run, through two stages: handing a run to the memory, then
 * following up an extraction that was reported as pending. In both stages a claim picks due rows
 * and stamps them in one transaction, so a row isn't given out again before its lease ends. The
 * first stage closes with completion or with giving up after too many counted failures; other
 * failures release the row for a later try. The second stage closes when the extraction is
 * finished. Payloads can be cleared separately while the row itself stays.
 */
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { isoOf } from '../clock.ts'
import type { StoreParts } from './runRows.ts'

export interface ExperienceArchiveRow {
  run_id: string
  created_at: string
  /**
   * Start of the current lease in the first stage, null while the row is free. Follow-ups don't
   * use it; they lease through `extraction_next_check_at`.
   */
  claimed_at: string | null
  /**
   * Goes up when the row is claimed, not when it fails, so a process that dies halfway has used up
   * an attempt too.
   */
  attempts: number
  last_error: string | null
  /**
   * Set on success and also on giving up; `result` tells the two apart.
   */
  done_at: string | null
  next_attempt_at: string | null
  ov_session_id: string | null
  /** So many have arrived: a resumed archive sends none of them again. */
  messages_sent: number
  payload: string | null
  result: string | null
  /**
   * Null until the archive is completed, and afterwards too if the result names no extraction
   * status. Only 'pending' rows are followed up.
   */
  extraction_state: 'pending' | 'done' | 'skipped' | 'failed' | null
  extraction_next_check_at: string | null
  extraction_checks: number
}

/**
 * The executed runs of routines that the memory has still to take in. Whoever works on one holds it for a while; when
 * the process ends in the middle, it is given out again.
 */
export interface ExperienceArchive {
  claimExperienceArchives(options?: LeaseOptions): ExperienceArchiveRow[]
  saveExperienceArchiveProgress(
    runId: string,
    progress: { ovSessionId?: string | null; messagesSent?: number; payload?: string | null },
  ): boolean
  completeExperienceArchive(
    runId: string,
    result: unknown,
    options?: { extractionCheckAt?: string | null },
  ): boolean
  /** A failure that doesn't count is one of the memory service and not of this run. */
  failExperienceArchive(
    runId: string,
    error: unknown,
    options?: { retryAt?: string | null; maxAttempts?: number; countAttempt?: boolean },
  ): boolean
  /** What the memory still extracts from runs that it has taken in. */
  claimExtractionFollowUps(options?: LeaseOptions): ExperienceArchiveRow[]
  scheduleExtractionCheck(runId: string, at: string): void
  finishExtraction(runId: string, extraction: Record<string, unknown>): boolean
  /** How many projections were cleared because nobody needs them any more. */
  pruneExperienceArchivePayloads(options?: { retentionMs?: number; now?: number }): number
  /** What people have said in a session goes with it; what is known of the run itself stays. */
  forgetArchivedSessions(sessionIds: readonly string[]): void
  getExperienceArchive(runId: string): ExperienceArchiveRow | undefined
}

interface LeaseOptions {
  limit?: number
  leaseMs?: number
  now?: number
}

/**
 * Work that takes longer than this can be claimed a second time while the first worker is still
 * busy.
 */
const ARCHIVE_LEASE_MS = 10 * 60_000
const FOLLOW_UP_LEASE_MS = 5 * 60_000
const MAX_ATTEMPTS = 8
const RETENTION_MS = 30 * 24 * 3_600_000
const ERROR_LENGTH = 500

export function createExperienceArchive(
  { prepare, now: present }: StoreParts,
  inTransaction: <T>(work: () => T) => T,
): ExperienceArchive {
  const rowOf = (runId: string) =>
    prepare<ExperienceArchiveRow>('SELECT * FROM experience_archive_outbox WHERE run_id = ?').get(runId)
  const timeOf = (now: number | undefined) => now ?? Date.parse(present())
  // Reads each row again after stamping it, so the caller sees the new counter and times. The row
  // surely exists, as its id was selected in the same transaction.
  const takenRows = (ids: { run_id: string }[], take: (runId: string) => void) =>
    ids.map(({ run_id: runId }) => {
      take(runId)
      return rowOf(runId)!
    })

  return {
    getExperienceArchive: rowOf,

    claimExperienceArchives({ limit = 5, leaseMs = ARCHIVE_LEASE_MS, now } = {}) {
      const at = timeOf(now)
      return inTransaction(() => {
        // A row is due when it isn't done, its lease is absent or over, and its retry time is
        // absent or reached. With the default lease, a row claimed at 10:00 is still held at 10:10
        // sharp and free right after. The oldest come first.
        const due = prepare<{ run_id: string }>(`
          SELECT run_id FROM experience_archive_outbox
          WHERE done_at IS NULL AND (claimed_at IS NULL OR claimed_at < ?)
            AND (next_attempt_at IS NULL OR next_attempt_at <= ?)
          ORDER BY created_at, rowid LIMIT ?
        `).all(isoOf(at - leaseMs), isoOf(at), limit)
        return takenRows(due, (runId) => {
          prepare(
            'UPDATE experience_archive_outbox SET claimed_at = ?, attempts = attempts + 1 WHERE run_id = ?',
          ).run(isoOf(at), runId)
        })
      })
    },

    saveExperienceArchiveProgress(runId, { ovSessionId, messagesSent, payload }) {
      // The column names are fixed here, and only values come from the caller. Undefined leaves a
      // column as it is, while null is written: `{ messagesSent: 4, payload: null }` sets the
      // count and clears the payload. The lease isn't extended by saving progress.
      const fields = Object.entries({ ov_session_id: ovSessionId, messages_sent: messagesSent, payload })
      const given = fields.filter(([, value]) => value !== undefined)
      if (given.length === 0) return false
      const changes = given.map(([column]) => `${column} = ?`).join(', ')
      const statement = prepare(`UPDATE experience_archive_outbox SET ${changes} WHERE run_id = ?`)
      return statement.run(...given.map(([, value]) => value), runId).changes > 0
    },

    completeExperienceArchive(runId, result, { extractionCheckAt = null } = {}) {
      // A result of another shape is still stored; it just leaves the extraction state null, so no
      // follow-up happens.
      const extraction = isJsonObject(result) && isJsonObject(result.extraction) ? result.extraction : {}
      const state = typeof extraction.status === 'string' ? extraction.status : null
      // The condition on `done_at` lets only the first completion through. One that arrives after
      // the archive was given up answers false and changes nothing.
      return (
        prepare(`
          UPDATE experience_archive_outbox
          SET done_at = ?, claimed_at = NULL, last_error = NULL, result = ?, extraction_state = ?,
            extraction_next_check_at = ?, extraction_checks = 0
          WHERE run_id = ? AND done_at IS NULL
        `).run(
          ...[present(), JSON.stringify(result ?? null), state],
          ...[state === 'pending' ? extractionCheckAt : null, runId],
        ).changes > 0
      )
    },

    failExperienceArchive(runId, error, options = {}) {
      const { retryAt = null, maxAttempts = MAX_ATTEMPTS, countAttempt = true } = options
      const text = codeOf(error) || (error ? messageOf(error) : '') || 'archive-failed'
      const message = firstCharacters(text, ERROR_LENGTH)
      return inTransaction(() => {
        const row = rowOf(runId)
        if (!row || row.done_at) return false
        // The claim has already counted this attempt, so a failure that doesn't count takes it
        // back, never below zero. With the default limit, a row claimed for the eighth time is
        // given up on a counted failure; on an uncounted one it returns to 7 and stays open.
        const attempts = countAttempt ? row.attempts : Math.max(0, row.attempts - 1)
        const givesUp = countAttempt && attempts >= maxAttempts
        // These are the values for `done_at` and `result`, in the order of the statement below.
        // Without giving up, the row stays undone and keeps its earlier result.
        const end = givesUp ? [present(), JSON.stringify({ status: 'gave_up' })] : [null, row.result]
        // The claim is released in either case. A null `next_attempt_at` on an open row makes it
        // due at once.
        prepare(`
          UPDATE experience_archive_outbox
          SET done_at = ?, result = ?, claimed_at = NULL, last_error = ?, attempts = ?, next_attempt_at = ?
          WHERE run_id = ?
        `).run(...end, message, attempts, givesUp ? null : retryAt, runId)
        return true
      })
    },

    claimExtractionFollowUps({ limit = 10, leaseMs = FOLLOW_UP_LEASE_MS, now } = {}) {
      const at = timeOf(now)
      return inTransaction(() => {
        // Rows without a check time come first, since `IS NOT NULL` sorts as 0 for them; then
        // those whose check is longest due.
        const due = prepare<{ run_id: string }>(`
          SELECT run_id FROM experience_archive_outbox
          WHERE done_at IS NOT NULL AND extraction_state = 'pending'
            AND (extraction_next_check_at IS NULL OR extraction_next_check_at <= ?)
          ORDER BY extraction_next_check_at IS NOT NULL, extraction_next_check_at, done_at LIMIT ?
        `).all(isoOf(at), limit)
        // Moving the next check ahead is the lease. A row claimed at 12:00 comes due again at
        // 12:05 by default, unless it is finished or rescheduled before.
        return takenRows(due, (runId) => {
          prepare(`
            UPDATE experience_archive_outbox
            SET extraction_next_check_at = ?, extraction_checks = extraction_checks + 1 WHERE run_id = ?
          `).run(isoOf(at + leaseMs), runId)
        })
      })
    },

    // Replaces the time that the claim has set. A row whose extraction is no longer pending is
    // left untouched.
    scheduleExtractionCheck(runId, at) {
      prepare(`
        UPDATE experience_archive_outbox SET extraction_next_check_at = ?
        WHERE run_id = ? AND extraction_state = 'pending'
      `).run(at, runId)
    },

    finishExtraction: (runId, extraction) =>
      inTransaction(() => {
        const row = rowOf(runId)
        // Covers an unknown run as well. A second finish finds another state and so can't
        // overwrite the first.
        if (row?.extraction_state !== 'pending') return false
        const before = parseJson(row.result ?? '')
        // Other keys of the stored result survive, and `extraction` is replaced as a whole. A
        // stored result that isn't an object is dropped.
        const result = { ...(isJsonObject(before) && before), extraction }
        // Without a status the extraction counts as failed, so the row doesn't stay pending for
        // ever.
        const state = typeof extraction.status === 'string' ? extraction.status : 'failed'
        prepare(`
          UPDATE experience_archive_outbox
          SET extraction_state = ?, extraction_next_check_at = NULL, result = ? WHERE run_id = ?
        `).run(state, JSON.stringify(result), runId)
        return true
      }),

    forgetArchivedSessions(sessionIds) {
      // The link from session to run lies in the run's events. The ids travel as one JSON array,
      // so the statement needs a single parameter however many there are, and an empty list
      // matches nothing.
      prepare(`
        UPDATE experience_archive_outbox SET payload = NULL
        WHERE run_id IN (
          SELECT run_id FROM run_events
          WHERE event_type IN ('session-created', 'session-resumed')
            AND content IN (SELECT value FROM json_each(?))
        )
      `).run(JSON.stringify(sessionIds))
    },

    // An unfinished row has a null `done_at`, which this comparison never matches, so its payload
    // survives at any age. Archives that were given up are pruned like completed ones.
    pruneExperienceArchivePayloads: ({ retentionMs = RETENTION_MS, now } = {}) =>
      prepare(
        'UPDATE experience_archive_outbox SET payload = NULL WHERE payload IS NOT NULL AND done_at < ?',
      ).run(isoOf(timeOf(now) - retentionMs)).changes,
  }
}
