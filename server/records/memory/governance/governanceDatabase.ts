import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type Prepare, prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { createGovernanceSchema } from './schema.ts'

/**
 * What the house itself knows about memories and experiences: where they came from, where they went, and what
 * people have stopped. The memory service knows nothing of it.
 */
export interface GovernanceDatabase {
  getMemoryGovernanceDbPath(): string
  /** Whose memories those of the present key are. */
  owner(): string
  /** For readers that must create nothing: nobody has stopped anything in a file that isn't there. */
  exists(): boolean
  /** Compiles a statement once for the present handle, which is opened at first use. */
  prepare: Prepare
  /** All of it or nothing. It holds the write lock from its start: what is read in it is true until its end. */
  transaction<T>(work: () => T): T
  /** For what has to go: a file that nobody can read keeps nothing else from going. */
  unlessDamaged(work: () => void): void
}

export function createGovernanceDatabase(
  { variables, paths, databases, log }: Environment,
  owner: () => string,
): GovernanceDatabase {
  const getMemoryGovernanceDbPath = () =>
    variables.KAVRO_MEMORY_GOVERNANCE_DB_PATH?.trim() || join(paths.getSorvaneDir(), 'memory-governance.db')
  const open = () =>
    databases.open(getMemoryGovernanceDbPath(), (database) => createGovernanceSchema(database, owner))

  return {
    getMemoryGovernanceDbPath,
    owner,
    exists: () => existsSync(getMemoryGovernanceDbPath()),
    prepare: prepareOnce(open),
    transaction: (work) => open().transaction(work).immediate(),
    unlessDamaged(work) {
      try {
        work()
      } catch (error) {
        if (!/^SQLITE_(?:NOTADB|CORRUPT)/.test(codeOf(error) ?? '')) throw error
        log.warn('[MemoryGovernance]', messageOf(error))
      }
    },
  }
}
