/*
 * Keeps a queue of delivery events in the workspace's database. Announcing adds a row with the
 * delivery's current state number and the sessions concerned; a consumer lists the pending rows,
 * oldest first, and marks each as processed or counts a failed attempt. No transaction is opened
 * here, so a caller that wants change and event to stand or fall together has to wrap both.
 */
import type { Occurrences } from './occurrences.ts'
import { now, readJson, toJson, type WorkspaceDatabase } from './workspaceDatabase.ts'

type EventType = 'published' | 'withdrawn' | 'restored' | 'occurrence'

export interface OutboxEvent {
  eventId: number
  deliveryId: string
  stateSeq: number
  eventType: EventType
  sessionIds: string[]
  createdAt: string
}

/** What the pages still have to hear. An event is written together with the change that it tells of. */
export interface Outbox {
  /** Tells every session that knows the delivery. */
  announce(deliveryId: string, eventType: EventType, sessionIds?: string[]): void
  listPendingOutbox(options?: { limit?: number }): OutboxEvent[]
  markOutboxProcessed(eventId: number): void
  markOutboxAttemptFailed(eventId: number): void
  /** Grows with every event: who reads a list page by page sees that it has changed. */
  getEventWatermark(): number
}

export function createOutbox(
  { prepare }: WorkspaceDatabase,
  { listSessionsOf }: Pick<Occurrences, 'listSessionsOf'>,
): Outbox {
  return {
    // A list that is passed in, even an empty one, replaces the lookup of sessions.
    announce(deliveryId, eventType, sessionIds = listSessionsOf(deliveryId)) {
      // The state number is read at the moment of insertion, so the delivery has to be changed
      // first for its event to carry the new number. Without a row for the delivery it is 0.
      prepare(`
        INSERT INTO delivery_outbox (delivery_id, state_seq, event_type, session_ids_json, created_at)
        VALUES (@deliveryId, ifnull((SELECT state_seq FROM deliveries WHERE id = @deliveryId), 0), @eventType,
          @sessionIds, @now)`).run({ deliveryId, eventType, sessionIds: toJson(sessionIds), now: now() })
    },

    listPendingOutbox: ({ limit = 100 } = {}) =>
      prepare<Omit<OutboxEvent, 'sessionIds'> & { sessionIds: string | null }>(`
        SELECT outbox_seq AS eventId, delivery_id AS deliveryId, state_seq AS stateSeq, event_type AS eventType,
          session_ids_json AS sessionIds, created_at AS createdAt
        FROM delivery_outbox WHERE status = 'pending' ORDER BY outbox_seq LIMIT ?`)
        .all(limit)
        .map((event) => ({ ...event, sessionIds: readJson<string[]>(event.sessionIds) ?? [] })),

    markOutboxProcessed(eventId) {
      prepare("UPDATE delivery_outbox SET status = 'processed', processed_at = ? WHERE outbox_seq = ?").run(
        now(),
        eventId,
      )
    },

    // The status stays pending, so the event is listed again at its old place, before newer ones.
    markOutboxAttemptFailed(eventId) {
      prepare('UPDATE delivery_outbox SET attempts = attempts + 1 WHERE outbox_seq = ?').run(eventId)
    },

    // Processed rows count as well, so working off the queue doesn't lower the number; an empty
    // table gives 0.
    getEventWatermark: () =>
      prepare<number>('SELECT ifnull(max(outbox_seq), 0) FROM delivery_outbox').pluck().get()!,
  }
}
