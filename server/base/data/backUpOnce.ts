import { existsSync, renameSync, rmSync } from 'node:fs'
import type { Database } from './databases.ts'

/** The first copy stays, however often a migration is tried: it holds the oldest state, which nothing has touched. */
export function backUpOnce(database: Database, path: string): void {
  if (existsSync(path)) return
  const unfinished = `${path}.tmp`
  rmSync(unfinished, { force: true })
  database.prepare('VACUUM INTO ?').run(unfinished)
  renameSync(unfinished, path)
}
