import { readFileSync } from 'node:fs'
import type { Database } from '../../base/data/databases.ts'

const FOLDER = new URL('./schema/', import.meta.url)

/** Runs scripts of the schema folder, all of them or none. */
export function runScripts(database: Database, names: readonly string[]): void {
  const texts = names.map((name) => readFileSync(new URL(name, FOLDER), 'utf8'))
  const run = database.transaction(() => {
    for (const text of texts) database.exec(text)
  })
  // Another process may work on the same file: the write lock is taken before anything is read.
  run.immediate()
}
