import { mkdirSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import Sqlite from 'better-sqlite3'
import type { Closing } from './closing.ts'

export type Database = Sqlite.Database

/**
 * Opens the SQLite files of the system, one handle a file, closed when the server stops. A database has
 * one owner, whose schema function creates what is missing and runs at every first opening.
 * A file that can't be opened is an error: it is never replaced by an empty one.
 */
export interface Databases {
  open(path: string, createSchema?: (database: Database) => void): Database
  /** Closes one file before the server stops, so that its folder can be moved or removed. */
  close(path: string): void
}

export function createDatabases(closing: Closing): Databases {
  const open = new Map<string, { database: Database; forget: () => void }>()
  const close = (path: string) => {
    const entry = open.get(path)
    if (!entry) return
    open.delete(path)
    entry.forget()
    entry.database.close()
  }
  return {
    open(path, createSchema) {
      const file = resolve(path)
      const known = open.get(file)
      if (known) return known.database
      mkdirSync(dirname(file), { recursive: true })
      const database = new Sqlite(file, { timeout: 5000 })
      try {
        database.pragma('journal_mode = WAL')
        database.pragma('synchronous = NORMAL')
        database.pragma('foreign_keys = ON')
        createSchema?.(database)
      } catch (error) {
        database.close()
        throw error
      }
      open.set(file, { database, forget: closing.add(`the database ${file}`, () => close(file)) })
      return database
    },
    close: (path) => close(resolve(path)),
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
