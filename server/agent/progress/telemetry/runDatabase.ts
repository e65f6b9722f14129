import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import Sqlite from 'better-sqlite3'
import type { Database } from '../../../base/databases.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { type Prepare, prepareOnce } from '../../../base/preparedStatements.ts'
import { createSchema } from './schema.ts'

/** The file of the measurements. */
export interface RunDatabase {
  /** Runs are measured unless the installation has switched it off. */
  isRunDataEnabled(): boolean
  /** Looks for the file at every use: one that was deleted or moved meanwhile is made anew. */
  open(): { prepare: Prepare; transaction<T>(work: () => T): T }
  /**
   * Work that stands beside a run: when it is switched off or fails, the run goes on with the neutral
   * answer and the log says what was skipped, and for which run.
   */
  attempt<T>(what: string, neutral: T, work: () => T, runId?: string | null): T
}

interface OpenFile {
  path: string
  database: Database
  prepare: Prepare
  transaction<T>(work: () => T): T
  forget(): void
}

export function createRunDatabase(env: Environment): RunDatabase {
  let file: OpenFile | undefined
  const isRunDataEnabled = () => env.variables.RUN_DATA_ENABLED !== 'false'

  function close(): void {
    const closed = file
    file = undefined
    closed?.forget()
    closed?.database.close()
  }

  return {
    isRunDataEnabled,

    open() {
      const named = env.variables.KAVRO_RUNDATA_DB_PATH
      const path = resolve(named || join(env.paths.getSorvaneDir(), 'rundata.db'))
      if (file?.path === path && existsSync(path)) return file
      close()
      const database = openFile(path)
      file = {
        path,
        database,
        prepare: prepareOnce(() => database),
        transaction: (work) => database.transaction(work).immediate(),
        forget: env.closing.add('the run telemetry', close),
      }
      return file
    },

    attempt(what, neutral, work, runId) {
      if (!isRunDataEnabled()) return neutral
      try {
        return work()
      } catch (error) {
        env.log.warn(`[RunData] ${what} skipped:`, ...(runId ? [runId] : []), messageOf(error))
        return neutral
      }
    },
  }
}

/** Not the common opener, which wants a file that can be written: statistics are also read where it can't. */
function openFile(path: string): Database {
  mkdirSync(dirname(path), { recursive: true })
  const database = new Sqlite(path, { timeout: 5000 })
  try {
    useWriteAheadLog(database)
    createSchema(database)
  } catch (error) {
    database.close()
    throw error
  }
  return database
}

function useWriteAheadLog(database: Database): void {
  try {
    database.pragma('journal_mode = WAL')
    database.pragma('synchronous = NORMAL')
  } catch {
    // A read-only folder refuses it; the file works without.
  }
}
