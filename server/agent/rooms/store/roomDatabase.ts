import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import Sqlite from 'better-sqlite3'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { backUpOnce } from '../../../base/data/backUpOnce.ts'
import { addMissingColumns, type Database, emptyLog, IN_MEMORY } from '../../../base/data/databases.ts'
import { type Prepare, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { readRecord } from '../storedJson.ts'
import type { RoomMessageStatus, RoomScope } from '../vocabulary.ts'
import { addDelivery } from './deliveryFigures.ts'

/** What the store's operations work on. */
export interface RoomDatabase {
  prepare: Prepare
  /** All of it or nothing, also when an operation refuses in the middle. */
  transaction<T>(work: () => T): T
  emptyLog(): void
  kinds: KnownKinds
  log: Log
  /**
   * Replies that have ended although the file still says that they stream, because the write failed. Never
   * their text.
   */
  unsavedEnds: Map<string, RoomScope & { status: RoomMessageStatus }>
}

/** Null when the file can't be used, which then stays as it is. */
export function openRoomDatabase(env: Environment, filename: string): RoomDatabase | null {
  try {
    let kinds: KnownKinds | undefined
    const prepareFile = (file: Database) => {
      updateLayout(file)
      kinds = widenMessageKinds(file, filename, env.log)
    }
    refuseNewerFile(filename)
    const first = env.databases.open(filename, prepareFile)
    // Another store of this process may have opened the file before.
    kinds ??= widenMessageKinds(first, filename, env.log)
    const open = () => (filename === IN_MEMORY ? first : env.databases.open(filename, prepareFile))
    return {
      prepare: prepareOnce(open),
      transaction: (work) => open().transaction(work).immediate(),
      emptyLog: () => emptyLog(open()),
      get kinds() {
        return kinds!
      },
      log: env.log,
      unsavedEnds: new Map(),
    }
  } catch (error) {
    env.log.error('[SessionRoom] store unavailable', { reason: codeOf(error) ?? 'failed' })
    return null
  }
}

/** Looks before the file is opened for writing, which alone would change it. */
function refuseNewerFile(filename: string): void {
  if (filename === IN_MEMORY || !existsSync(filename)) return
  const file = new Sqlite(filename, { readonly: true })
  try {
    const version = file.pragma('user_version', { simple: true }) as number
    if (version <= SESSION_ROOM_SCHEMA_VERSION) return
  } finally {
    file.close()
  }
  throw Object.assign(new Error('The file is of a later release'), { code: 'newer-version' })
}

/**
 * What each number added: 2 delivery figures at the cursors, 3 the record of deleted rooms, 4 the reasoning
 * of an answer, 5 a cursor for the cards that the assistant hears of. Which message kinds the table takes
 * is no matter of the number but read from its structure.
 */
const SESSION_ROOM_SCHEMA_VERSION = 5

/** Creates what is missing and brings files of earlier releases forward, all of it or nothing. */
function updateLayout(database: Database): void {
  const version = database.pragma('user_version', { simple: true }) as number
  const update = database.transaction(() => {
    database.exec(`${messagesTable('room_messages')}; ${MESSAGE_INDEXES}; ${OTHER_TABLES}`)
    addMissingColumns(database, 'room_messages', { reasoning_content: "TEXT NOT NULL DEFAULT ''" })
    addMissingColumns(database, 'room_participant_cursors', {
      delivery_metrics_json: "TEXT NOT NULL DEFAULT '{}'",
    })
    addMissingColumns(database, 'room_deleted_sessions', { unfinished: 'INTEGER NOT NULL DEFAULT 0' })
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

/** Which messages the table in force can hold. */
interface KnownKinds {
  /** False for a table from before there was anything but chat. */
  hasKinds: boolean
  hostCards: boolean
  blockerCards: boolean
  workNotices: boolean
}

const TABLE = 'room_messages'
const COPY = 'room_messages_migrating'

/**
 * SQLite can't widen a column's check, so a table that lacks a kind is copied into a new one. When that
 * fails the room goes on with the old table, and the next start tries again.
 */
function widenMessageKinds(database: Database, filename: string, log: Log): KnownKinds {
  const kinds = readKnownKinds(database)
  if (kinds.hostCards && kinds.blockerCards && kinds.workNotices) return kinds
  const step = nameStep(kinds)
  try {
    if (filename !== IN_MEMORY) backUpOnce(database, `${filename}.${step}.bak`)
    database.transaction(() => rebuild(database, kinds.hasKinds)).immediate()
  } catch (error) {
    log.error('[SessionRoom] message kinds not migrated', { step, reason: codeOf(error) ?? 'failed' })
  }
  return readKnownKinds(database)
}

function readKnownKinds(database: Database): KnownKinds {
  const definition =
    database.prepare<[string], { sql: string }>('SELECT sql FROM sqlite_master WHERE name = ?').get(TABLE)
      ?.sql ?? ''
  const hasKinds = listColumns(database).includes('message_kind')
  const hostCards = hasKinds && definition.includes("'workspace'")
  return {
    hasKinds,
    hostCards,
    blockerCards: hostCards && definition.includes("'work_blocker'"),
    workNotices: hostCards && definition.includes("'work_notice'"),
  }
}

function nameStep({ hasKinds, blockerCards }: KnownKinds): string {
  if (!hasKinds) return 'before-message-kind'
  return blockerCards ? 'before-work-notice' : 'before-work-blocker'
}

function rebuild(database: Database, hasKinds: boolean): void {
  const columns = listColumns(database)
    .filter((name) => name !== 'message_kind')
    .map((name) => `"${name}"`)
    .join(', ')
  const before = fingerprint(database, TABLE, columns)
  database.exec(messagesTable(COPY))
  database.exec(
    `INSERT INTO ${COPY} (${columns}, message_kind)
     SELECT ${columns}, ${hasKinds ? 'message_kind' : "'chat'"} FROM ${TABLE}`,
  )
  if (fingerprint(database, COPY, columns) !== before) {
    throw Object.assign(new Error('The copy differs'), { code: 'migration-verify-failed' })
  }
  database.exec(`DROP TABLE ${TABLE}; ALTER TABLE ${COPY} RENAME TO ${TABLE}; ${MESSAGE_INDEXES}`)
}

function listColumns(database: Database): string[] {
  const columns = database.prepare<[string], { name: string }>('SELECT name FROM pragma_table_info(?)')
  return columns.all(TABLE).map((column) => column.name)
}

function fingerprint(database: Database, table: string, columns: string): string {
  const hash = createHash('sha256')
  const rows = database.prepare(`SELECT ${columns} FROM ${table} ORDER BY message_id`).raw()
  for (const row of rows.iterate()) hash.update(JSON.stringify(row))
  return hash.digest('hex')
}

/** The structure probe looks for the quoted kinds in this text. */
const messagesTable = (name: string) => `
  CREATE TABLE IF NOT EXISTS ${name} (
    message_id TEXT NOT NULL PRIMARY KEY,
    conversation_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    seq INTEGER NOT NULL CHECK (seq >= 1),
    author_kind TEXT NOT NULL CHECK (author_kind IN ('user', 'employee', 'mivo', 'workspace')),
    author_id TEXT,
    author_name TEXT,
    to_kind TEXT,
    to_id TEXT,
    content TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('streaming', 'complete', 'degraded', 'cancelled')),
    reply_to_message_id TEXT,
    run_ref TEXT,
    sources_json TEXT DEFAULT '[]',
    usage_json TEXT DEFAULT '{}',
    retrieved_at TEXT,
    model TEXT,
    persona_version TEXT,
    latency_ms INTEGER,
    created_at TEXT NOT NULL,
    completed_at TEXT,
    relayed_at TEXT,
    mirror_of TEXT,
    message_kind TEXT NOT NULL DEFAULT 'chat'
      CHECK (message_kind IN ('chat', 'work_result', 'work_blocker', 'work_notice')),
    reasoning_content TEXT NOT NULL DEFAULT '',
    CHECK ((author_kind = 'mivo') = (author_id IS NULL)),
    CHECK (CASE to_kind
      WHEN 'mivo' THEN to_id IS NULL
      WHEN 'employee' THEN to_id IS NOT NULL
      ELSE to_kind IS NULL AND to_id IS NULL END),
    CHECK (message_kind <> 'work_notice' OR author_kind = 'mivo'),
    CHECK (message_kind = 'chat' OR author_kind IN ('employee', 'workspace', 'mivo'))
  )`

const MESSAGE_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_room_messages_user ON room_messages (user_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_room_messages_conversation ON room_messages (conversation_id, seq)`

const OTHER_TABLES = `
  CREATE TABLE IF NOT EXISTS room_participant_cursors (
    conversation_id TEXT NOT NULL,
    participant_key TEXT NOT NULL,
    last_delivered_seq INTEGER NOT NULL,
    updated_at TEXT NOT NULL,
    delivery_metrics_json TEXT NOT NULL DEFAULT '{}',
    PRIMARY KEY (conversation_id, participant_key)
  );
  CREATE TABLE IF NOT EXISTS room_deleted_sessions (
    conversation_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    user_id TEXT NOT NULL,
    deleted_at TEXT NOT NULL,
    unfinished INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (conversation_id, workspace_id, user_id)
  );
  CREATE TABLE IF NOT EXISTS room_takeovers (
    takeover_id TEXT NOT NULL PRIMARY KEY,
    user_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    conversation_id TEXT NOT NULL,
    inbound_message_id TEXT NOT NULL,
    receipt_message_id TEXT,
    kind TEXT NOT NULL,
    trigger_kind TEXT NOT NULL,
    state TEXT NOT NULL,
    undo_until TEXT,
    hand_session_ref TEXT,
    question_message_id TEXT,
    committed INTEGER NOT NULL DEFAULT 0,
    committed_json TEXT NOT NULL DEFAULT '[]',
    failure_reason TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    finished_at TEXT
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_room_takeovers_active ON room_takeovers (conversation_id)
    WHERE state IN ('undo_window', 'running', 'awaiting_user');
  CREATE INDEX IF NOT EXISTS idx_room_takeovers_inbound ON room_takeovers (conversation_id, inbound_message_id)`
