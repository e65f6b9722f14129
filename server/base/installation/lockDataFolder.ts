import { mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Sqlite from 'better-sqlite3'
import type { Environment } from '../environment.ts'
import { AppError, codeOf, messageOf } from '../errors.ts'

/** A server that is just ending still holds the folder for a moment. */
const PATIENCE_MS = 2000

export const lockPathOf = (dataFolder: string) => join(dataFolder, '.sorvane', 'server.lock')

/**
 * One server to a data folder: two would end each other's work and lose each other's changes. The operating
 * system takes the lock from a process that ends, in whatever way.
 */
export function lockDataFolder({ paths, closing, log }: Environment): void {
  const folder = paths.getSorvaneDir()
  // What everybody here has said and saved lies below, and the computer may have other users.
  mkdirSync(dirname(folder), { recursive: true })
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const path = lockPathOf(paths.getAppHomeDir())
  // It holds nothing, and would never keep anybody out again.
  if (isDamaged(path)) rmSync(path)
  const file = new Sqlite(path, { timeout: PATIENCE_MS })
  try {
    // With something in it, the file can be locked later on a full disk too.
    file.exec('CREATE TABLE IF NOT EXISTS held (since); BEGIN EXCLUSIVE')
    closing.add('the lock of the data folder', () => void file.close())
  } catch (error) {
    file.close()
    if (codeOf(error)?.startsWith('SQLITE_BUSY')) {
      throw new AppError(
        'DATA_FOLDER_IN_USE',
        `Another server already works on ${paths.getAppHomeDir()}. End it first, or name another folder in WORKSPACE_PATH.`,
      )
    }
    // Some network disks know no locks.
    log.warn('Whether another server works on the same folder could not be told:', messageOf(error))
  }
}

function isDamaged(path: string): boolean {
  const file = new Sqlite(path, { timeout: 0 })
  try {
    file.pragma('schema_version')
    return false
  } catch (error) {
    return /^SQLITE_(NOTADB|CORRUPT)/.test(codeOf(error) ?? '')
  } finally {
    file.close()
  }
}
