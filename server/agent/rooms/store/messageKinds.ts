import { createHash } from 'node:crypto'
import { existsSync, renameSync, rmSync } from 'node:fs'
import { type Database, IN_MEMORY } from '../../../base/databases.ts'
import { codeOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { MESSAGE_INDEXES, messagesTable } from './schema.ts'

/** Which messages the table in force can hold. */
export interface KnownKinds {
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
export function widenMessageKinds(database: Database, filename: string, log: Log): KnownKinds {
  const kinds = readKnownKinds(database)
  if (kinds.hostCards && kinds.blockerCards && kinds.workNotices) return kinds
  const step = nameStep(kinds)
  try {
    if (filename !== IN_MEMORY) backUp(database, `${filename}.${step}.bak`)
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

/** The first backup of a step holds the oldest state, which later tries must not replace. */
function backUp(database: Database, path: string): void {
  if (existsSync(path)) return
  const unfinished = `${path}.tmp`
  rmSync(unfinished, { force: true })
  database.prepare('VACUUM INTO ?').run(unfinished)
  renameSync(unfinished, path)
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
