/*
 * Checks the lifetime of a handle on real files: shared while open, closed with the server, opened
 * anew afterwards, with a table that gains a column in between. A file with foreign contents must
 * fail without being changed.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addMissingColumns } from './databases.ts'
import { createTestEnvironment, type TestEnvironment } from './testEnvironment.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(() => env.end())

test('one handle a file, closed with the server, and a schema that grows', async () => {
  const path = join(env.root, 'deep', 'works.db')
  const first = env.databases.open(path, (database) => {
    database.exec('CREATE TABLE IF NOT EXISTS works (id TEXT PRIMARY KEY)')
    database.exec("INSERT INTO works VALUES ('w1')")
  })
  // The path with '..' resolves to the same key, so no second handle is opened.
  expect(env.databases.open(join(env.root, 'deep', '..', 'deep', 'works.db'))).toBe(first)
  expect(first.pragma('journal_mode', { simple: true })).toBe('wal')

  await env.closing.closeAll()
  expect(first.open).toBe(false)
  const grow = { title: "TEXT NOT NULL DEFAULT ''", id: 'TEXT' }
  // closeAll took the entry out of the map, so this opens the file again and runs the schema
  // function. The repeated call would fail on a duplicate column if present columns weren't
  // skipped.
  const second = env.databases.open(path, (database) => {
    addMissingColumns(database, 'works', grow)
    addMissingColumns(database, 'works', grow)
  })
  expect(second.prepare('SELECT * FROM works').all()).toEqual([{ id: 'w1', title: '' }])
})

test('a file that is no database is refused and stays as it is', () => {
  const path = join(env.root, 'works.db')
  const contents = 'something else entirely'.repeat(100)
  writeFileSync(path, contents)
  const open = () => env.databases.open(path, (database) => database.exec('CREATE TABLE works (id TEXT)'))
  expect(open).toThrow()
  // The second attempt fails as well because a failed opening closes its handle and stores
  // nothing.
  expect(open).toThrow()
  expect(readFileSync(path, 'utf8')).toBe(contents)
})
