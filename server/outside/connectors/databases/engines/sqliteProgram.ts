/*
 * Serves one SQLite connection over messages, inside the child process. The first request has to
 * be the one that opens the file, as the later ones use the connection it leaves in a variable of
 * the module. The driver works synchronously: requests are carried out one after the other, and
 * each is answered with a result or the text of an error.
 */
import Sqlite from 'better-sqlite3'
import { codeOf, messageOf } from '../../../../base/errors.ts'
import { collectRows, type RowLimits, type StatementResult, wholeNumber } from './engine.ts'

export type SqliteRequest =
  | { open: string; mode: 'read' | 'write' }
  | { sql: string; values: readonly unknown[]; limits: RowLimits }
  | { commit: true }

export type SqliteAnswer = { result: StatementResult | null } | { error: string }

const BUSY_TIMEOUT_MS = 5000

let database: Sqlite.Database

// The process for one transaction. Whoever started it ends it, in the middle of a statement if need be.
process.on('message', (request: SqliteRequest) => {
  let answer: SqliteAnswer
  try {
    answer = { result: carryOut(request) }
  } catch (error) {
    answer = { error: messageOf(error) }
  }
  process.send!(answer)
})
process.on('disconnect', () => process.exit())

function carryOut(request: SqliteRequest): StatementResult | null {
  if ('commit' in request) {
    database.exec('COMMIT')
    return null
  }
  if ('sql' in request) return run(request)
  database = open(request)
  // A plain BEGIN takes no lock yet. IMMEDIATE takes the one for writing at once, so waiting for
  // another writer happens here and not halfway through a change.
  database.exec(request.mode === 'read' ? 'BEGIN' : 'BEGIN IMMEDIATE')
  return null
}

function open({ open: path, mode }: { open: string; mode: 'read' | 'write' }): Sqlite.Database {
  const options = { fileMustExist: true, timeout: BUSY_TIMEOUT_MS }
  if (mode === 'write') return new Sqlite(path, options)
  const reader = new Sqlite(path, { ...options, readonly: true })
  try {
    // Opening alone reads nothing of the file; this makes a failure show here, where it can still
    // be handled.
    reader.pragma('schema_version')
    return reader
  } catch (error) {
    reader.close()
    // A change that was cut off has to be taken back first, which no reader may do.
    if (!/^SQLITE_(READONLY|CANTOPEN)/.test(codeOf(error) ?? '')) throw error
    const writer = new Sqlite(path, options)
    writer.pragma('schema_version')
    // From here on the writable connection refuses changes, as a reader would.
    writer.pragma('query_only = ON')
    return writer
  }
}

function run({ sql, values, limits }: Extract<SqliteRequest, { sql: string }>): StatementResult {
  // Whole numbers arrive as bigint, so 9007199254740993 isn't rounded before toValue sees it.
  const statement = database.prepare(sql).safeIntegers()
  // The driver refuses to bind booleans; true becomes 1.
  const bound = values.map((value) => (typeof value === 'boolean' ? Number(value) : value))
  if (!statement.reader) {
    const { changes } = statement.run(...bound)
    return { columns: [], rows: [], isCut: false, rowCount: changes }
  }
  const columns = statement.columns().map(({ name, type, table, column }) => ({
    name,
    typeId: type,
    origin: table && column ? { table, column } : null,
  }))
  const collected = collectRows(limits)
  let rowCount = 0
  for (const row of statement.raw().iterate(...bound) as IterableIterator<unknown[]>) {
    rowCount++
    // Of a change it is told how many rows there were.
    if (!collected.add(row.map(toValue)) && statement.readonly) break
  }
  const isCut = collected.isCut()
  // A read that was broken off has counted only up to there, so it reports null. A change
  // returning 500 rows reports 500, however few were kept.
  const isWhole = !isCut || !statement.readonly
  return { columns, rows: collected.rows, isCut, rowCount: isWhole ? rowCount : null }
}

/**
 * Makes values fit for a message and for JSON: the bytes 1 and 255 become 0x01ff, and an infinite
 * number becomes text, where JSON would write null.
 */
function toValue(value: unknown): unknown {
  if (typeof value === 'bigint') return wholeNumber(String(value))
  if (Buffer.isBuffer(value)) return `0x${value.toString('hex')}`
  return typeof value === 'number' && !Number.isFinite(value) ? String(value) : value
}
