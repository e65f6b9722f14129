import { now, type WorkspaceDatabase } from './workspaceDatabase.ts'

interface NewOccurrence {
  sessionId: string | null
  runId: string | null
  deliveryId: string
  revision: number
  requestId: string | null
  origin: string | null
}

export interface Occurrence {
  delivery_id: string
  revision: number
  request_id: string | null
  session_id: string
  run_id: string
  origin: string | null
}

/** Which session and which run has brought, or has seen, which revision. */
export interface Occurrences {
  /** False when it is known already. */
  addOccurrence(occurrence: NewOccurrence): boolean
  /** A new conversation has its id only after its first deliveries. Answers the deliveries that were moved. */
  moveRunOccurrences(runId: string, sessionId: string): string[]
  /** Lets a branch of a session have seen what came into the session before a time, or ever. */
  branchOccurrences(branch: { from: string; to: string; before: string | null }): void
  /** In the order in which they were recorded. */
  listRunOccurrences(runId: string): Occurrence[]
  /** Each revision once, in the order in which the session has seen them. */
  listSessionOccurrences(
    sessionId: string,
    options: { limit: number },
  ): Pick<Occurrence, 'delivery_id' | 'revision'>[]
  /** Each delivery once, in the order in which they came into the session, with the highest revision that it saw. */
  listSessionDeliveryRows(
    sessionId: string,
    options: { afterOccurrenceId: number; limit: number },
  ): { delivery_id: string; first_occurrence_id: number; shown_revision: number }[]
  countSessionDeliveries(sessionId: string): number
  listSessionsOf(deliveryId: string): string[]
}

export function createOccurrences({ prepare }: WorkspaceDatabase): Occurrences {
  return {
    addOccurrence: ({ sessionId, runId, ...rest }) =>
      prepare(`
        INSERT OR IGNORE INTO delivery_occurrences
          (session_id, run_id, delivery_id, revision, request_id, origin, created_at)
        VALUES (@sessionId, @runId, @deliveryId, @revision, @requestId, @origin, @now)`).run({
        ...rest,
        sessionId: sessionId ?? '',
        runId: runId ?? '',
        now: now(),
      }).changes > 0,

    moveRunOccurrences(runId, sessionId) {
      const moved = prepare<string>(
        "SELECT DISTINCT delivery_id FROM delivery_occurrences WHERE run_id = ? AND session_id = ''",
      )
        .pluck()
        .all(runId)
      if (moved.length === 0) return moved
      // One that the session has already can't be moved onto it, and says nothing new.
      prepare(
        "UPDATE OR IGNORE delivery_occurrences SET session_id = ? WHERE run_id = ? AND session_id = ''",
      ).run(sessionId, runId)
      prepare("DELETE FROM delivery_occurrences WHERE run_id = ? AND session_id = ''").run(runId)
      return moved
    },

    branchOccurrences(branch) {
      // No run has brought them a second time.
      prepare(`
        INSERT OR IGNORE INTO delivery_occurrences
          (session_id, run_id, delivery_id, revision, request_id, origin, created_at)
        SELECT @to, '', delivery_id, revision, request_id, origin, created_at FROM delivery_occurrences
        WHERE session_id = @from AND created_at < coalesce(@before, 'z') ORDER BY id`).run(branch)
    },

    listRunOccurrences: (runId) =>
      prepare<Occurrence>('SELECT * FROM delivery_occurrences WHERE run_id = ? ORDER BY id').all(runId),

    listSessionOccurrences: (sessionId, { limit }) =>
      prepare<Occurrence>(`
        SELECT delivery_id, revision FROM delivery_occurrences WHERE session_id = ?
        GROUP BY delivery_id, revision ORDER BY min(id) LIMIT ?`).all(sessionId, limit),

    listSessionDeliveryRows: (sessionId, { afterOccurrenceId, limit }) =>
      prepare<{ delivery_id: string; first_occurrence_id: number; shown_revision: number }>(`
        SELECT delivery_id, min(id) AS first_occurrence_id, max(revision) AS shown_revision
        FROM delivery_occurrences WHERE session_id = ?
        GROUP BY delivery_id HAVING min(id) > ? ORDER BY min(id) LIMIT ?`).all(
        sessionId,
        afterOccurrenceId,
        limit,
      ),

    countSessionDeliveries: (sessionId) =>
      prepare<number>('SELECT count(DISTINCT delivery_id) FROM delivery_occurrences WHERE session_id = ?')
        .pluck()
        .get(sessionId)!,

    listSessionsOf: (deliveryId) =>
      prepare<string>(
        "SELECT DISTINCT session_id FROM delivery_occurrences WHERE delivery_id = ? AND session_id <> ''",
      )
        .pluck()
        .all(deliveryId),
  }
}
