/*
 * Runs the ledger's database against real files in a temporary environment: when the file comes
 * into being, how an older one is brought up to date, and what a failure leaves behind. Each test
 * makes its own `env`, which is ended after it.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { Database } from '../../base/data/databases.ts'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { createLedgerDatabase } from './ledgerDatabase.ts'

let env: TestEnvironment
afterEach(() => env.end())

const boxes = { createSql: 'CREATE TABLE IF NOT EXISTS boxes (id TEXT PRIMARY KEY)' }

const columnsOf = (database: Database, table: string) =>
  database.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table)

test('only a writer creates the file, and it comes back with everybody’s tables when it is deleted', () => {
  env = createTestEnvironment()
  const ledger = createLedgerDatabase(env)
  ledger.registerLedgerSchema('boxes', boxes)
  // With no file the callback isn't run: the given fallback comes back, or null without one.
  expect(ledger.withReadonlyLedgerDb(() => 'read', 'nothing')).toBe('nothing')
  expect(ledger.withReadonlyLedgerDb(() => 'read')).toBeNull()
  expect(ledger.ledgerDbExists()).toBe(false)

  ledger.prepare("INSERT INTO boxes VALUES ('a')").run()
  // The insert above has opened the file, so this table is made at once.
  ledger.registerLedgerSchema('jars', { createSql: 'CREATE TABLE IF NOT EXISTS jars (id TEXT)' })
  // The name is taken, so this SQL is neither run nor kept; otherwise the count below would find
  // no `boxes`.
  ledger.registerLedgerSchema('jars', { createSql: 'DROP TABLE boxes' })
  ledger.prepare("INSERT INTO jars VALUES ('b')").run()

  for (const companion of ['', '-wal', '-shm']) rmSync(ledger.getLedgerDbPath() + companion, { force: true })
  const count = 'SELECT (SELECT COUNT(*) FROM boxes) + (SELECT COUNT(*) FROM jars)'
  // 0 + 0: new, empty tables. A handle still on the deleted file would count 1 + 1.
  expect(ledger.prepare(count).pluck().get()).toBe(0)
})

test('an older file gains its columns, for an index too, when it is opened for writing', () => {
  env = createTestEnvironment()
  env.variables.KAVRO_LEDGER_DB_PATH = join(env.root, 'new', 'folder', 'old.db')
  const ledger = createLedgerDatabase(env)
  ledger.registerLedgerSchema('boxes', boxes)
  ledger.getLedgerDb()
  ledger.closeLedgerDb()

  const later = createLedgerDatabase(env)
  // The index names a column the old table lacks, so it can only be made once the column is added.
  const createSql = `${boxes.createSql}; CREATE INDEX IF NOT EXISTS by_size ON boxes (size)`
  later.registerLedgerSchema('boxes', { createSql, columns: { boxes: { size: 'INTEGER DEFAULT 3' } } })
  // Reading applies no schema, although one is registered.
  expect(later.withReadonlyLedgerDb((file) => columnsOf(file, 'boxes'))).toEqual(['id'])
  expect(columnsOf(later.getLedgerDb(), 'boxes')).toEqual(['id', 'size'])
})

test('a place that can’t be used is an error until there is a better one', () => {
  env = createTestEnvironment()
  const ledger = createLedgerDatabase(env)
  ledger.registerLedgerSchema('boxes', {
    ...boxes,
    afterApply: () => {
      throw new Error('later')
    },
  })
  mkdirSync(join(env.root, 'folder'))
  env.variables.KAVRO_LEDGER_DB_PATH = join(env.root, 'folder')
  expect(() => ledger.getLedgerDb()).toThrow()
  env.variables.KAVRO_LEDGER_DB_PATH = join(env.root, 'good.db')
  expect(columnsOf(ledger.getLedgerDb(), 'boxes')).toEqual(['id'])
  // Just one warning: the opening that failed never got as far as `afterApply`.
  expect(env.logged).toEqual(['warn [LedgerDb] 贡献者 boxes 的 afterApply 失败: later'])

  // Tables that can't be made are refused, and don't spoil the file for the others.
  expect(() => ledger.registerLedgerSchema('bad', { createSql: 'CREATE nonsense' })).toThrow('nonsense')
  // Reopening applies every kept contributor again, and would throw if `bad` were among them.
  ledger.closeLedgerDb()
  expect(columnsOf(ledger.getLedgerDb(), 'boxes')).toEqual(['id'])
})
