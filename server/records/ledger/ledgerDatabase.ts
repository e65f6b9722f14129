import { existsSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { addMissingColumns, type Database } from '../../base/data/databases.ts'
import { type Prepare, prepareOnce } from '../../base/data/preparedStatements.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'

/**
 * The file in which facts, records and file versions stand side by side, so that what belongs together is
 * written in one transaction. Every owner contributes its tables and touches no others.
 */
export interface LedgerDatabase {
  /** Off only when `LEDGER_ENABLED` is "false". Asked by every store before it touches the file. */
  isLedgerEnabled(): boolean
  getLedgerDbPath(): string
  ledgerDbExists(): boolean
  /**
   * Adds the tables of one owner, under a name of its own; a second registration of a name does nothing. They
   * are there at once when the file is open, otherwise from the next opening on: nothing is created here.
   */
  registerLedgerSchema(name: string, contributor: SchemaContributor): void
  /**
   * The one handle that writes, opened at first use. Ask for it anew every time: it changes when the file was
   * moved or deleted.
   */
  getLedgerDb(): Database
  /** Compiles a statement once for the present handle. */
  prepare: Prepare
  /**
   * All of it or nothing. It holds the write lock from its start, so that nobody writes between what is read
   * and what is written in it; inside another transaction it becomes a part of that one.
   */
  transaction<T>(work: () => T): T
  /** Forgets the handle; the next use opens the file again. */
  closeLedgerDb(): void
  /**
   * For readers that must create nothing: the fallback when there is no file. An older file is shown as it is,
   * so tables and columns may be missing.
   */
  withReadonlyLedgerDb<T, Fallback = null>(read: (database: Database) => T, fallback?: Fallback): T | Fallback
}

export function createLedgerDatabase({ variables, paths, log, databases }: Environment): LedgerDatabase {
  const contributors = new Map<string, SchemaContributor>()
  let file: Database | undefined

  const getLedgerDbPath = () => variables.KAVRO_LEDGER_DB_PATH || join(paths.getSorvaneDir(), 'ledger.db')

  function getLedgerDb(): Database {
    // A transaction ends on the handle on which it began, whatever path is named meanwhile.
    if (file?.inTransaction) return file
    const database = databases.open(getLedgerDbPath(), (opened) => {
      for (const contributor of contributors.values()) applySchema(opened, contributor)
    })
    if (database === file) return file
    if (file?.name !== database.name) closeLedgerDb()
    file = database
    for (const [name, contributor] of [...contributors]) afterApply(name, contributor, database)
    return database
  }

  function afterApply(name: string, contributor: SchemaContributor, database: Database): void {
    try {
      contributor.afterApply?.(database)
    } catch (error) {
      log.warn(`[LedgerDb] 贡献者 ${name} 的 afterApply 失败:`, messageOf(error))
    }
  }

  function closeLedgerDb(): void {
    const closed = file
    file = undefined
    try {
      if (closed) databases.close(closed.name)
    } catch (error) {
      log.warn('[LedgerDb] 旧连接关闭失败:', messageOf(error))
    }
  }

  return {
    isLedgerEnabled: () => variables.LEDGER_ENABLED?.toLowerCase() !== 'false',
    getLedgerDbPath,
    ledgerDbExists: () => existsSync(getLedgerDbPath()),

    registerLedgerSchema(name, contributor) {
      if (contributors.has(name)) return
      const opened = file?.open ? file : undefined
      if (opened) applySchema(opened, contributor)
      contributors.set(name, contributor)
      if (opened) afterApply(name, contributor, opened)
    },

    getLedgerDb,
    prepare: prepareOnce(getLedgerDb),
    transaction: (work) => getLedgerDb().transaction(work).immediate(),
    closeLedgerDb,

    withReadonlyLedgerDb<T, Fallback = null>(
      read: (database: Database) => T,
      fallback: Fallback = null as Fallback,
    ) {
      const path = getLedgerDbPath()
      if (!existsSync(path)) return fallback
      const database = new Sqlite(path, { readonly: true, fileMustExist: true, timeout: 5000 })
      try {
        return read(database)
      } finally {
        database.close()
      }
    },
  }
}

/** The tables that one owner keeps in the ledger's file. Applied at every opening, so all of it is repeatable. */
export interface SchemaContributor {
  /** `CREATE TABLE IF NOT EXISTS …` and the indexes. */
  createSql?: string
  /**
   * Columns that tables of an earlier release lack, each with its declaration: `{ facts: { content_hash: 'TEXT' } }`.
   * They are there before the indexes of `createSql` are made.
   */
  columns?: Record<string, Record<string, string>>
  /** Runs when the tables stand. It must not take long, and its failure is only logged. */
  afterApply?(database: Database): void
}

function applySchema(database: Database, { createSql = '', columns = {} }: SchemaContributor): void {
  addColumns(database, columns)
  database.exec(createSql)
  addColumns(database, columns)
}

function addColumns(database: Database, columns: Record<string, Record<string, string>>): void {
  for (const [table, declarations] of Object.entries(columns)) {
    if (!lacksColumns(database, table, declarations)) continue
    // Another process may be opening the same older file; whoever comes second finds the columns there.
    database.transaction(() => addMissingColumns(database, table, declarations)).immediate()
  }
}

/** False also for a table that doesn't exist yet. */
function lacksColumns(database: Database, table: string, declarations: Record<string, string>): boolean {
  const names = database.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table)
  return names.length > 0 && Object.keys(declarations).some((name) => !names.includes(name))
}
