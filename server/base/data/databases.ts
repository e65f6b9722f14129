import { mkdirSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import Sqlite from 'better-sqlite3'
import type { Closing } from '../closing.ts'
import { codeOf } from '../errors.ts'
import { isPathInside } from '../files/pathInside.ts'

export type Database = Sqlite.Database

/** In place of a path: every opening gives a database of its own, which ends with the server. */
export const IN_MEMORY = ':memory:'

interface OpenOptions {
  /**
   * For what the server can't start without: on a disk without any room the file is opened for this process
   * alone, until the server ends. Others fail there, and are opened at their next use.
   */
  evenOnFullDisk?: boolean
}

/**
 * Opens the SQLite files of the system, one handle a file, closed when the server stops. A database has
 * one owner, whose schema function creates what is missing and runs at every first opening.
 * A file that can't be opened is an error: it is never replaced by an empty one.
 */
export interface Databases {
  /**
   * Ask for it anew at every use: a file that was deleted or moved meanwhile is made anew, on another handle, and one
   * that was replaced by its copy is opened, or all that is written would go with the old one.
   * What is committed survives a power cut; measurements may take `synchronous = NORMAL` in their schema.
   */
  open(path: string, createSchema?: (database: Database) => void, options?: OpenOptions): Database
  /** Closes one file before the server stops, so that its folder can be moved or removed. */
  close(path: string): void
  /** The same with all that lie in a folder. */
  closeIn(folder: string): void
}

export function createDatabases(closing: Closing): Databases {
  const open = new Map<string, { database: Database; identity: string | null; forget: () => void }>()

  function close(file: string): void {
    const entry = open.get(file)
    if (!entry) return
    open.delete(file)
    // A handle that is still being read refuses, and ends with the server.
    entry.database.close()
    entry.forget()
  }

  return {
    open(path, createSchema, { evenOnFullDisk = false } = {}) {
      const isFile = path !== IN_MEMORY
      const file = isFile ? resolve(path) : path
      const known = open.get(file)
      if (known) {
        const { database, identity } = known
        // A transaction ends on the handle on which it began, whatever happens to the file meanwhile.
        if (database.inTransaction) return database
        if (database.open && identity !== null && identity === identityOf(file)) return database
        close(file)
      }

      if (isFile) mkdirSync(dirname(file), { recursive: true })
      const database = naming(file, () => {
        const opened = openFile(file, evenOnFullDisk)
        try {
          // What is deleted is overwritten, too.
          opened.pragma('secure_delete = ON')
          opened.pragma('foreign_keys = ON')
          createSchema?.(opened)
          return opened
        } catch (error) {
          opened.close()
          throw error
        }
      })
      const forget = closing.add(`the database ${file}`, () => void database.close())
      if (isFile) open.set(file, { database, identity: identityOf(file), forget })
      return database
    },
    close: (path) => close(resolve(path)),
    closeIn(folder) {
      for (const file of [...open.keys()]) if (file !== IN_MEMORY && isPathInside(folder, file)) close(file)
    },
  }
}

/** Which file lies there; null for none. */
function identityOf(path: string): string | null {
  const entry = statSync(path, { throwIfNoEntry: false })
  return entry ? `${entry.dev}:${entry.ino}` : null
}

/** SQLite doesn't say which file it can't read, and whoever has to restore one must know. */
function naming<T>(file: string, open: () => T): T {
  try {
    return open()
  } catch (error) {
    if (error instanceof Sqlite.SqliteError) error.message = `${file}: ${error.message}`
    throw error
  }
}

function openFile(file: string, evenOnFullDisk: boolean, isAlone = false): Database {
  const database = new Sqlite(file, { timeout: 5000 })
  try {
    if (isAlone) database.pragma('locking_mode = EXCLUSIVE')
    useWriteAheadLog(database)
    return database
  } catch (error) {
    database.close()
    // The log needs room for what processes share; who has the file alone keeps that in memory.
    const mayBeAlone = evenOnFullDisk && !isAlone && codeOf(error) === 'SQLITE_IOERR_SHMSIZE'
    if (mayBeAlone) return openFile(file, false, true)
    throw error
  }
}

function useWriteAheadLog(database: Database): void {
  try {
    database.pragma('journal_mode = WAL')
  } catch {
    // A read-only disk, or one without shared memory, refuses the log and works without; no database fails here.
    database.pragma('schema_version')
  }
  // The library's own setting lets a power cut take back what was confirmed minutes before.
  database.pragma('synchronous = FULL')
}

/** After a deletion that people rely on: until then the write-ahead log has what is gone from the file. */
export function emptyLog(database: Database): void {
  try {
    database.pragma('wal_checkpoint(TRUNCATE)')
  } catch {
    // The deletion holds all the same. On a full disk the log goes later.
  }
}

/** Grows a table of an earlier release: adds the columns that it doesn't have yet. */
export function addMissingColumns(database: Database, table: string, columns: Record<string, string>): void {
  const present = new Set(
    database
      .prepare<[string], { name: string }>('SELECT name FROM pragma_table_info(?)')
      .all(table)
      .map((column) => column.name),
  )
  for (const [name, declaration] of Object.entries(columns)) {
    if (!present.has(name)) database.exec(`ALTER TABLE "${table}" ADD COLUMN "${name}" ${declaration}`)
  }
}
