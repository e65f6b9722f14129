import {
  participantKey,
  type RoomMessageKind,
  type RoomParty,
  type RoomScope,
  type UserId,
} from '../vocabulary.ts'
import { addDelivery, type Delivery, type DeliveryFigures, listFigures } from './deliveryFigures.ts'
import { isDeleted, listRows, type RoomMessageRow, requireScope, requireText } from './messageRows.ts'
import type { RoomDatabase } from './roomDatabase.ts'
import { canStream } from './utterances.ts'

interface ConsumeCatchup {
  scope: RoomScope
  participant: RoomParty
  /** Only chat when none are given. */
  messageKinds?: readonly RoomMessageKind[] | undefined
  /** Chooses what is delivered; the rest is not offered again. Without it everything is. */
  selectMessages?: ((rows: RoomMessageRow[]) => { messages: RoomMessageRow[]; metrics: Delivery }) | undefined
  /** It is offered again until its delivery was noted. */
  isOffer?: boolean
}

/** What a participant gets of a room, and how far they know it then. */
export interface CatchupDelivery {
  scope: RoomScope
  cursorKey: string
  seq: number
  metrics: Delivery | undefined
  messages: RoomMessageRow[]
}

/** Hands a participant what happened in the room since they last looked, once. */
export function consumeCatchup(room: RoomDatabase, input: ConsumeCatchup) {
  const scope = requireScope(input.scope)
  requireText(input.participant?.kind)
  const kinds = room.kinds.hasKinds && input.messageKinds?.length ? input.messageKinds : (['chat'] as const)
  const cursorKey = cursorKeyOf(input.participant, kinds)

  return room.transaction(() => {
    const cursor = readCursor(room, scope, cursorKey)
    const rows = listRows(room, scope, cursor?.seq ?? 0).filter((row) => row.mirror_of === null)
    const settled = kinds.includes('chat') ? untilFirstStreaming(room, rows) : rows
    const last = settled.at(-1)
    if (!last) return { ok: true as const, messages: [], delivery: null }
    const known = listKnown(settled, input.participant)
    const offered = settled.filter((row) => kinds.includes(row.message_kind) && !known.has(row.message_id))

    const selected = offered.length > 0 ? input.selectMessages?.(offered) : undefined
    const messages = selected?.messages ?? offered
    const delivery = { scope, cursorKey, seq: last.seq, metrics: selected?.metrics, messages }
    if (!input.isOffer) noteCatchup(room, delivery)
    return { ok: true as const, messages, delivery }
  })
}

export function noteCatchup(room: RoomDatabase, delivery: CatchupDelivery) {
  const { scope, cursorKey, seq, metrics, messages } = delivery
  return room.transaction(() => {
    if (isDeleted(room, scope)) return { ok: true as const }
    const cursor = readCursor(room, scope, cursorKey)
    const today = new Date().toISOString().slice(0, 10)
    const figures = cursor?.figures ?? '{}'
    writeCursor(room, scope, cursorKey, {
      seq: Math.max(seq, cursor?.seq ?? 0),
      figures: metrics ? addDelivery(figures, today, metrics) : figures,
    })
    markRelayed(room, messages)
    return { ok: true as const }
  })
}

/** Notes of whole answers that somebody beside the user has got to know them. */
function markRelayed(room: RoomDatabase, messages: readonly RoomMessageRow[]): void {
  const mark = room.prepare(
    'UPDATE room_messages SET relayed_at = ? WHERE message_id = ? AND relayed_at IS NULL',
  )
  const now = new Date().toISOString()
  for (const { message_id, message_kind, author_kind, status } of messages) {
    if (message_kind === 'chat' && author_kind !== 'user' && status === 'complete') mark.run(now, message_id)
  }
}

/**
 * The assistant takes chat when it is asked in a room, and cards in a conversation of its own, which may be
 * the same room. With one place for both, a question would pass over the cards that it has not heard of.
 */
function cursorKeyOf(participant: RoomParty, kinds: readonly RoomMessageKind[]): string {
  const isCardsOfAssistant = participant.kind === 'mivo' && !kinds.includes('chat')
  return participantKey(isCardsOfAssistant ? { kind: 'mivo', id: 'cards' } : participant)
}

/**
 * What came before the question of the first answer that still streams. The rest is offered once the
 * answer has ended; passing over it would lose it.
 */
function untilFirstStreaming(room: RoomDatabase, rows: RoomMessageRow[]): RoomMessageRow[] {
  const reply = rows.find((row) => canStream(room, row))
  if (!reply) return rows
  const question = rows.find((row) => row.message_id === reply.reply_to_message_id)
  const end = (question ?? reply).seq
  return rows.filter((row) => row.seq < end)
}

/** What the participant has said, and what it has answered to the end. */
function listKnown(rows: readonly RoomMessageRow[], participant: RoomParty): Set<string | null> {
  const own = rows.filter((row) => {
    const author = participantKey({ kind: row.author_kind, id: row.author_id })
    return row.message_kind === 'chat' && author === participantKey(participant)
  })
  const answers = own.filter((row) => row.status === 'complete')
  return new Set([...own.map((row) => row.message_id), ...answers.map((row) => row.reply_to_message_id)])
}

interface Cursor {
  /** Up to which the participant knows the room. */
  seq: number
  figures: string
}

function readCursor(room: RoomDatabase, scope: RoomScope, key: string): Cursor | undefined {
  return room
    .prepare<Cursor>(
      `SELECT last_delivered_seq AS seq, delivery_metrics_json AS figures FROM room_participant_cursors
       WHERE conversation_id = ? AND participant_key = ?`,
    )
    .get(scope.conversationId, key)
}

function writeCursor(room: RoomDatabase, scope: RoomScope, key: string, { seq, figures }: Cursor): void {
  room
    .prepare(
      `INSERT INTO room_participant_cursors
         (conversation_id, participant_key, last_delivered_seq, updated_at, delivery_metrics_json)
       VALUES (?, ?, ?, ?, ?)
       ON CONFLICT (conversation_id, participant_key) DO UPDATE SET
         last_delivered_seq = excluded.last_delivered_seq, updated_at = excluded.updated_at,
         delivery_metrics_json = excluded.delivery_metrics_json`,
    )
    .run(scope.conversationId, key, seq, new Date().toISOString(), figures)
}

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
  const userId = requireText(String(input.userId ?? ''))
  const since = requireText(input.since)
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
  const deliveries: DeliveryFigures[] = room
    .prepare<{ figures: string }>(
      `SELECT delivery_metrics_json AS figures FROM room_participant_cursors
       WHERE conversation_id IN (SELECT conversation_id FROM room_messages WHERE user_id = ?)`,
    )
    .all(userId)
    .flatMap(({ figures }) => listFigures(figures, since.slice(0, 10)))
  return { ok: true as const, rows, deliveries }
}
