import { isRecord } from '../../../../contracts/isRecord.ts'
import { addMissingColumns, type Database } from '../../../base/databases.ts'
import { readRecord } from '../storedJson.ts'
import { addDelivery } from './deliveryFigures.ts'
import { MESSAGE_INDEXES, messagesTable, OTHER_TABLES } from './schema.ts'

/**
 * What each number added: 2 delivery figures at the cursors, 3 the record of deleted rooms, 4 the reasoning
 * of an answer, 5 a cursor for the cards that the assistant hears of. Which message kinds the table takes
 * is no matter of the number but read from its structure.
 */
export const SESSION_ROOM_SCHEMA_VERSION = 5

/** Creates what is missing and brings files of earlier releases forward, all of it or nothing. */
export function updateLayout(database: Database): void {
  const version = database.pragma('user_version', { simple: true }) as number
  const update = database.transaction(() => {
    database.exec(`${messagesTable('room_messages')}; ${MESSAGE_INDEXES}; ${OTHER_TABLES}`)
    addMissingColumns(database, 'room_messages', { reasoning_content: "TEXT NOT NULL DEFAULT ''" })
    addMissingColumns(database, 'room_participant_cursors', {
      delivery_metrics_json: "TEXT NOT NULL DEFAULT '{}'",
    })
    if (version < 2) copyDeliveryFigures(database)
    if (version < 5) copyCardCursors(database)
    database.pragma(`user_version = ${SESSION_ROOM_SCHEMA_VERSION}`)
    endInterruptedReplies(database)
  })
  update.immediate()
}

/** They used to stand in the usage of the answers that were delivered. */
function copyDeliveryFigures(database: Database): void {
  const answers = database
    .prepare<[], { conversation: string; usage: string; at: string }>(
      `SELECT conversation_id AS conversation, usage_json AS usage, COALESCE(relayed_at, created_at) AS at
       FROM room_messages WHERE usage_json LIKE '%catchup_deliveries%'`,
    )
    .all()
  const readCursor = database.prepare<[string, string], { figures: string }>(
    `SELECT delivery_metrics_json AS figures FROM room_participant_cursors
     WHERE conversation_id = ? AND participant_key = ?`,
  )
  const writeCursor = database.prepare(
    `UPDATE room_participant_cursors SET delivery_metrics_json = ?
     WHERE conversation_id = ? AND participant_key = ?`,
  )
  for (const { conversation, usage, at } of answers) {
    const deliveries = readRecord(usage).catchup_deliveries
    for (const [participant, delivery] of Object.entries(isRecord(deliveries) ? deliveries : {})) {
      const cursor = readCursor.get(conversation, participant)
      if (!cursor || !isRecord(delivery) || !Number.isFinite(delivery.chars)) continue
      const figures = { chars: delivery.chars as number, truncated: Boolean(delivery.truncated) }
      writeCursor.run(addDelivery(cursor.figures, at.slice(0, 10), figures), conversation, participant)
    }
  }
}

/** While the assistant had one cursor for everything, it had heard of every card before it. */
function copyCardCursors(database: Database): void {
  database.exec(
    `INSERT OR IGNORE INTO room_participant_cursors
       (conversation_id, participant_key, last_delivered_seq, updated_at)
     SELECT conversation_id, 'mivo:cards', last_delivered_seq, updated_at
     FROM room_participant_cursors WHERE participant_key = 'mivo:'`,
  )
}

/** What still streams was cut off when the last process ended, or its end could not be saved. */
function endInterruptedReplies(database: Database): void {
  const now = new Date().toISOString()
  const streaming = database
    .prepare<[], { id: string; usage: string | null }>(
      `SELECT message_id AS id, usage_json AS usage FROM room_messages WHERE status = 'streaming'`,
    )
    .all()
  const end = database.prepare(
    `UPDATE room_messages SET status = 'degraded', completed_at = ?, usage_json = ?
     WHERE message_id = ? AND status = 'streaming'`,
  )
  for (const { id, usage } of streaming) {
    end.run(now, JSON.stringify({ ...readRecord(usage), degraded_reason: 'interrupted' }), id)
  }
}
