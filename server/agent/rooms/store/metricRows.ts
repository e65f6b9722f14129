/*
 * Gathers the raw rows behind a user's room figures, reading chat messages without their text and
 * the delivery figures kept at the participant cursors.
 */
import type { UserId } from '../vocabulary.ts'
import { type DeliveryFigures, listFigures } from './deliveryFigures.ts'
import type { RoomMessageRow } from './messageRows.ts'
import { requireText } from './refusals.ts'
import type { RoomDatabase } from './roomDatabase.ts'

/** A question or an answer without its words. */
export type RoomMetricRow = Pick<
  RoomMessageRow,
  | 'conversation_id'
  | 'author_kind'
  | 'author_id'
  | 'status'
  | 'created_at'
  | 'model'
  | 'persona_version'
  | 'usage_json'
  | 'latency_ms'
  | 'relayed_at'
>

/** What the figures of a user's rooms are made of, from a time on. */
export function listMetricRows(room: RoomDatabase, input: { userId: UserId; since: string }) {
  // Without the fallback a missing id would become the text 'undefined' and pass requireText.
  const userId = requireText(String(input.userId ?? ''))
  const since = requireText(input.since)
  // created_at is compared as text, so since needs the same ISO form.
  const rows = room
    .prepare<RoomMetricRow>(
      `SELECT conversation_id, author_kind, author_id, status, created_at, model, persona_version, usage_json,
         latency_ms, relayed_at
       FROM room_messages
       WHERE user_id = ? AND created_at >= ? AND mirror_of IS NULL
         ${room.kinds.hasKinds ? "AND message_kind = 'chat'" : ''}
       ORDER BY created_at, seq`,
    )
    .all(userId, since)
  // Cursors carry no user id, hence the way through the user's conversations. Delivery figures are
  // kept by day, so 2024-05-03T10:00 is cut to 2024-05-03.
  const deliveries: DeliveryFigures[] = room
    .prepare<{ figures: string }>(
      `SELECT delivery_metrics_json AS figures FROM room_participant_cursors
       WHERE conversation_id IN (SELECT conversation_id FROM room_messages WHERE user_id = ?)`,
    )
    .all(userId)
    .flatMap(({ figures }) => listFigures(figures, since.slice(0, 10)))
  return { ok: true as const, rows, deliveries }
}
