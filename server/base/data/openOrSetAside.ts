import { existsSync, renameSync, rmSync } from 'node:fs'
import type { Environment } from '../environment.ts'
import { codeOf } from '../errors.ts'
import type { Database } from './databases.ts'

/**
 * For what must go on without its database: a damaged one is kept under another name, where somebody may still save
 * it, and a new one takes its place.
 */
export function openOrSetAside(
  { databases, log }: Pick<Environment, 'databases' | 'log'>,
  path: string,
  createSchema: (database: Database) => void,
): Database {
  try {
    return databases.open(path, createSchema)
  } catch (error) {
    if (!/^SQLITE_(?:NOTADB|CORRUPT)/.test(codeOf(error) ?? '')) throw error
    const copy = `${path}.damaged-${Date.now()}`
    log.error(`The database ${path} is damaged; it is kept as ${copy}:`, error)
    for (const end of ['', '-wal']) if (existsSync(path + end)) renameSync(path + end, copy + end)
    rmSync(`${path}-shm`, { force: true })
    return databases.open(path, createSchema)
  }
}
