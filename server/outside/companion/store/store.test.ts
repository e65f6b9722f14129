/*
 * Tests the store against real SQLite files: bringing an old file up to date, the counter within
 * transactions, and the refusal of a newer file. Old and newer files are made by letting the store
 * create a current one and then changing it. The environment's connection is closed in between, so
 * that the next store has to open the file afresh.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createCompanionStore } from './index.ts'

let env: TestEnvironment
let file: string
beforeEach(() => {
  env = createTestEnvironment()
  // Must be the same name as `FILE_NAME` in the store, or the tests would change a different file.
  file = join(env.paths.getSorvaneDir(), 'touchpoints.db')
})
afterEach(() => env.end())

/** A file as the first version made it, without what came later. */
function writeOldFile(attention: string): void {
  // Any first use will do: it creates the file with all its tables.
  createCompanionStore(env).readMeta('seq')
  env.databases.close(file)
  const old = new Sqlite(file)
  // `files` isn't in this list, because the insert below fills it; the update has to cope with a
  // column that is already there.
  for (const column of ['owed_kind', 'owed_target', 'owed_at', 'owed_settled', 'away_at', 'files_revision']) {
    old.exec(`ALTER TABLE tp_attention DROP COLUMN ${column}`)
  }
  // Without the deleted mark the search would count as done, and the empty list would stay.
  old.exec(`
    ALTER TABLE tp_deliveries DROP COLUMN postponed;
    UPDATE tp_meta SET value = '1' WHERE key = 'schema_version';
    DELETE FROM tp_meta WHERE key = 'files_rescan';
    INSERT INTO tp_attention (item_id, registered_at, revision, meaning_fp, seq, files)
    VALUES ${attention};
  `)
  old.close()
}

test('a file of the first version is brought up to date, and looked through for files once more', () => {
  // One list with nothing in it, one with a file, and one that can't be parsed: only the first is
  // to become NULL.
  const manifests = ['{"files":[],"skipped":[]}', '{"files":[{}],"skipped":[]}', 'no JSON']
  writeOldFile(manifests.map((files, at) => `('work:${at}', '', 1, '', 1, '${files}')`).join(', '))
  const { prepare, readMeta } = createCompanionStore(env)
  const files = prepare('SELECT files, owed_kind FROM tp_attention ORDER BY item_id')
  expect(files.all().map((row) => (row as { files: string | null }).files)).toEqual([
    null,
    ...manifests.slice(1),
  ])
  expect(readMeta('schema_version')).toBe('2')
  // The constraint has to arrive with the added column, not just in new files.
  expect(() => prepare(`UPDATE tp_attention SET owed_kind = 'borrowed'`).run()).toThrow('CHECK')
})

test('numbers belong into the transaction that needs them, and one that fails gives them back', () => {
  const { inTransaction, nextSeq, readMeta } = createCompanionStore(env)
  expect(() => nextSeq()).toThrow('transaction')
  expect(inTransaction(nextSeq)).toBe(1)
  const failing = () =>
    inTransaction(() => {
      // Takes 2, which the rollback gives back; the next transaction gets 2 again.
      nextSeq()
      throw new Error('on purpose')
    })
  expect(failing).toThrow('on purpose')
  expect(inTransaction(nextSeq)).toBe(2)
  expect(readMeta('ledger_epoch')).toMatch(/^e_[0-9a-f]{16}$/)
})

test('a file of a newer version is left as it is', () => {
  createCompanionStore(env).writeMeta('schema_version', '3')
  env.databases.close(file)
  const before = readFileSync(file)
  // A new store, because the first one has already checked its file and wouldn't look again.
  const use = () => createCompanionStore(env).readMeta('seq')
  expect(use).toThrow(expect.objectContaining({ code: 'TOUCHPOINTS_SCHEMA_AHEAD' }))
  expect(readFileSync(file)).toEqual(before)
})
