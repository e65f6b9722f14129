import type { Database } from '../../base/data/databases.ts'
import type { Prepare } from '../../base/data/preparedStatements.ts'
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { Ledger } from '../ledger/index.ts'
import { recordSchema } from './schema.ts'

export type LedgerFile = Pick<
  Ledger,
  | 'isLedgerEnabled'
  | 'registerLedgerSchema'
  | 'getLedgerDb'
  | 'prepare'
  | 'transaction'
  | 'withReadonlyLedgerDb'
>

/** The records' part of the ledger's file, in which a record and the fact that confirms it are written at once. */
export interface RecordsDatabase {
  isOn(): boolean
  prepare: Prepare
  /**
   * All of it or nothing. Nobody else writes from its start on, so whatever a write depends on is read in here.
   */
  write<T>(work: () => T): T
  /** Several reads that see one state of the file. */
  read<T>(work: () => T): T
  /** For overviews, which must create nothing: the empty value when the ledger is off, without a file or a needed table. */
  inspectOrFail<T>(tables: readonly string[], empty: T, read: (database: Database) => T): T
  /** The same, and the empty value also when the file can't be read. */
  inspect<T>(tables: readonly string[], empty: T, read: (database: Database) => T): T
}

export function createRecordsDatabase(ledgerFile: () => LedgerFile, log: Log): RecordsDatabase {
  const ledger = () => {
    const file = ledgerFile()
    file.registerLedgerSchema('records', recordSchema)
    return file
  }
  const inspectOrFail: RecordsDatabase['inspectOrFail'] = (tables, empty, read) => {
    if (!ledgerFile().isLedgerEnabled()) return empty
    return ledgerFile().withReadonlyLedgerDb(
      (database) => (tables.every((table) => hasTable(database, table)) ? read(database) : empty),
      empty,
    )
  }
  return {
    isOn: () => ledgerFile().isLedgerEnabled(),
    prepare: (sql) => ledger().prepare(sql),
    write: (work) => ledger().transaction(work),
    read: (work) => ledger().getLedgerDb().transaction(work)(),
    inspectOrFail,
    inspect(tables, empty, read) {
      try {
        return inspectOrFail(tables, empty, read)
      } catch (error) {
        log.warn('[RecordStore] overview not readable:', messageOf(error))
        return empty
      }
    },
  }
}

export function hasTable(database: Database, name: string): boolean {
  return (
    database.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(name) !== undefined
  )
}
