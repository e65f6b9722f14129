import type { Prepare } from '../../../base/data/preparedStatements.ts'
import { hasTable } from '../../datasets/recordsDatabase.ts'
import type { LedgerDatabase } from '../../ledger/index.ts'
import { fileSchema } from './schema.ts'

export interface FilesDatabaseNeeds {
  ledger: Pick<
    LedgerDatabase,
    'isLedgerEnabled' | 'registerLedgerSchema' | 'prepare' | 'transaction' | 'withReadonlyLedgerDb'
  >
}

/** The files' part of the ledger's database, in which people's signatures on them stand, too. */
export interface FilesDatabase {
  isOn(): boolean
  prepare: Prepare
  /** All of it or nothing; what a write depends on is read in here. */
  write<T>(work: () => T): T
  /**
   * False in an installation in which no file was ever registered. It creates nothing, so that whoever asks it
   * first leaves no empty database behind.
   */
  hasRegisteredFiles(): boolean
}

export function createFilesDatabase(needs: FilesDatabaseNeeds): FilesDatabase {
  const ledger = () => {
    needs.ledger.registerLedgerSchema('files', fileSchema)
    return needs.ledger
  }
  return {
    isOn: () => needs.ledger.isLedgerEnabled(),
    prepare: (sql) => ledger().prepare(sql),
    write: (work) => ledger().transaction(work),
    hasRegisteredFiles: () =>
      needs.ledger.isLedgerEnabled() &&
      needs.ledger.withReadonlyLedgerDb(
        (database) =>
          hasTable(database, 'file_objects') &&
          database.prepare('SELECT 1 FROM file_objects LIMIT 1').get() !== undefined,
        false,
      ),
  }
}
