import { join } from 'node:path'
import { emptyLog } from '../../../base/data/databases.ts'
import { type Prepare, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { assertNotNewer, createSchema, newLedgerEpoch } from './schema.ts'

export type * from './rows.ts'

const FILE_NAME = 'touchpoints.db'

/** All that companions keep. Everything in here is done at once, on the one thread; nothing waits. */
export interface CompanionStore {
  prepare: Prepare
  /** One transaction, carried out as a whole or not at all. In a transaction it becomes a part of that one. */
  inTransaction<Result>(work: () => Result): Result
  /**
   * The next number of the one counter by which devices ask for what is new. Only in the transaction that writes the
   * row with it: numbers are then committed in their order, and nobody who reads misses one.
   */
  nextSeq(): number
  readMeta(key: string): string | null
  writeMeta(key: string, value: string): void
  deleteMeta(key: string): void
  /** After the mirror was filled from nothing: devices begin from the start. */
  renewLedgerEpoch(): void
  /** After a deletion that people rely on. */
  emptyLog(): void
}

/** Throws at its first use when the file is damaged, or was written by a newer version. */
export function createCompanionStore({
  databases,
  paths,
}: Pick<Environment, 'databases' | 'paths'>): CompanionStore {
  let isChecked = false
  const database = () => {
    const file = join(paths.getSorvaneDir(), FILE_NAME)
    if (!isChecked) assertNotNewer(file)
    const opened = databases.open(file, createSchema)
    isChecked = true
    return opened
  }
  const prepare = prepareOnce(database)

  function writeMeta(key: string, value: string): void {
    prepare('INSERT OR REPLACE INTO tp_meta (key, value) VALUES (?, ?)').run(key, value)
  }

  return {
    prepare,
    // Whoever reads first and writes then must not find the file taken in between.
    inTransaction: (work) => database().transaction(work).immediate(),
    nextSeq() {
      if (!database().inTransaction) throw new Error('A sequence number belongs into a transaction')
      const row = prepare<{ seq: number }>(
        `UPDATE tp_meta SET value = CAST(value AS INTEGER) + 1 WHERE key = 'seq'
         RETURNING CAST(value AS INTEGER) AS seq`,
      ).get()
      if (!row) throw new Error('tp_meta.seq 缺失：库没有经过 migrate')
      return row.seq
    },
    readMeta: (key) =>
      prepare<{ value: string | null }>('SELECT value FROM tp_meta WHERE key = ?').get(key)?.value ?? null,
    writeMeta,
    deleteMeta: (key) => void prepare('DELETE FROM tp_meta WHERE key = ?').run(key),
    renewLedgerEpoch: () => writeMeta('ledger_epoch', newLedgerEpoch()),
    emptyLog: () => emptyLog(database()),
  }
}
