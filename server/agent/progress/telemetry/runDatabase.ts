import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { type Prepare, prepareOnce } from '../../../base/preparedStatements.ts'
import { createSchema } from './schema.ts'

/** The file of the measurements. */
export interface RunDatabase {
  /** Runs are measured unless the installation has switched it off. */
  isRunDataEnabled(): boolean
  prepare: Prepare
  /** All of it or nothing. */
  transaction<T>(work: () => T): T
  /**
   * Work that stands beside a run: when it is switched off or fails, the run goes on with the neutral
   * answer and the log says what was skipped, and for which run.
   */
  attempt<T>(what: string, neutral: T, work: () => T, runId?: string | null): T
}

export function createRunDatabase({ variables, paths, databases, log }: Environment): RunDatabase {
  const isRunDataEnabled = () => variables.RUN_DATA_ENABLED !== 'false'
  const open = () =>
    databases.open(variables.KAVRO_RUNDATA_DB_PATH || join(paths.getSorvaneDir(), 'rundata.db'), createSchema)

  return {
    isRunDataEnabled,
    prepare: prepareOnce(open),
    transaction: (work) => open().transaction(work).immediate(),

    attempt(what, neutral, work, runId) {
      if (!isRunDataEnabled()) return neutral
      try {
        return work()
      } catch (error) {
        log.warn(`[RunData] ${what} skipped:`, ...(runId ? [runId] : []), messageOf(error))
        return neutral
      }
    },
  }
}
