/*
 * Exercises the opening of databases on real files in a fresh environment for each test. The cases
 * follow one handle through reuse, closing and reopening, then change the file beneath it by
 * deleting, replacing or write-protecting it. Several tests reach the database through
 * prepareOnce, which asks for the handle at each use and so notices such a change.
 */
import { chmodSync, cpSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../testEnvironment.ts'
import { addMissingColumns, type Database, IN_MEMORY } from './databases.ts'
import { prepareOnce } from './preparedStatements.ts'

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
  // Both spellings resolve to the same absolute path, which is the key under which the handle is
  // kept.
  expect(env.databases.open(join(env.root, 'deep', '..', 'deep', 'works.db'))).toBe(first)
  expect(first.pragma('journal_mode', { simple: true })).toBe('wal')

  await env.closing.closeAll()
  expect(first.open).toBe(false)
  const grow = { title: "TEXT NOT NULL DEFAULT ''", id: 'TEXT' }
  // closeAll closed the handle but left its entry in the map; open sees that it is closed, drops
  // the entry and opens the file again. Of the two columns only title is added, since id exists,
  // and the second call finds nothing missing.
  const second = env.databases.open(path, (database) => {
    addMissingColumns(database, 'works', grow)
    addMissingColumns(database, 'works', grow)
  })
  expect(second.prepare('SELECT * FROM works').all()).toEqual([{ id: 'w1', title: '' }])
})

test('a file that is no database is refused by its name and stays as it is', () => {
  const path = join(env.root, 'works.db')
  const contents = 'something else entirely'.repeat(100)
  writeFileSync(path, contents)
  const open = () => env.databases.open(path, (database) => database.exec('CREATE TABLE works (id TEXT)'))
  expect(open).toThrow(`${path}: file is not a database`)
  // This is a second attempt: a failed opening is not remembered, so it fails afresh. The path is
  // put into the message of the same error object, which therefore keeps its code.
  expect(open).toThrow(expect.objectContaining({ code: 'SQLITE_NOTADB' }))
  expect(readFileSync(path, 'utf8')).toBe(contents)
})

const createBoxes = (database: Database) => database.exec('CREATE TABLE IF NOT EXISTS boxes (id TEXT)')

test('a file that was deleted is made anew, but not under a transaction', () => {
  const path = join(env.root, 'boxes.db')
  const open = () => env.databases.open(path, createBoxes)
  const prepare = prepareOnce(open)
  const count = () => prepare('SELECT COUNT(*) FROM boxes').pluck().get()
  const first = open()
  const counted = first.transaction(() => {
    prepare("INSERT INTO boxes VALUES ('a')").run()
    // The path now leads to no file, yet the next insert must stay on the handle whose transaction
    // is open. That is why the count inside is 2.
    rmSync(path)
    prepare("INSERT INTO boxes VALUES ('b')").run()
    return count()
  })()
  // The order of the list matters: count() finds the file gone, closes the first handle and
  // creates an empty table, and only then is first.open read.
  expect([counted, count(), first.open]).toEqual([2, 0, false])
})

test('a file that was replaced by its copy is written from then on', () => {
  const folder = join(env.root, 'workspace')
  const open = () => env.databases.open(join(folder, 'boxes.db'), createBoxes)
  const prepare = prepareOnce(open)
  const add = (id: string) => prepare('INSERT INTO boxes VALUES (?)').run(id)
  add('a')
  // The whole folder is copied because the row 'a' may still be in the write-ahead log beside the
  // database file.
  cpSync(folder, `${folder}.copy`, { recursive: true })
  add('lost with the old one')
  renameSync(folder, `${folder}.old`)
  renameSync(`${folder}.copy`, folder)
  // The path is the same but the file there is another one, so its device and inode numbers no
  // longer match, and the insert goes to the copy.
  add('b')
  // Closing first makes the check read what is in the file at that path, through a new handle.
  env.databases.close(join(folder, 'boxes.db'))
  expect(open().prepare('SELECT id FROM boxes').pluck().all()).toEqual(['a', 'b'])
})

test('databases in memory are apart from one another and end with the server', async () => {
  const [one, other] = [env.databases.open(IN_MEMORY, createBoxes), env.databases.open(IN_MEMORY)]
  // The table was created in the first database only; openings in memory are not shared through
  // the map.
  expect(() => other.prepare('SELECT * FROM boxes')).toThrow('no such table')
  await env.closing.closeAll()
  expect([one.open, other.open]).toEqual([false, false])
})

// Nothing is read-only for an administrator.
test.skipIf(process.getuid?.() === 0)('a file that can only be read is read', () => {
  const path = join(env.root, 'boxes.db')
  const older = new Sqlite(path)
  // The table has to exist before the file is write-protected: only then does CREATE TABLE IF NOT
  // EXISTS have nothing to write.
  createBoxes(older)
  older.close()
  chmodSync(path, 0o400)
  expect(env.databases.open(path, createBoxes).prepare('SELECT * FROM boxes').all()).toEqual([])
})
