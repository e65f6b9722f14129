import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Database } from '../../../base/data/databases.ts'
import { prepareOnce } from '../../../base/data/preparedStatements.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError, codeOf } from '../../../base/errors.ts'
import { type Clock, isoOf } from '../clock.ts'
import { workspaceGone } from '../errors.ts'
import { createExperienceArchive, type ExperienceArchive } from './experienceArchive.ts'
import { createRoutineEvents, type RoutineEvents } from './routineEvents.ts'
import { createRunClaims, type RunClaims } from './runClaims.ts'
import { createRunOutcomes, type RunOutcomes } from './runOutcomes.ts'
import { createRunRows, type RunRows, type StoreParts } from './runRows.ts'
import { createScheduleStates, type ScheduleStates } from './scheduleStates.ts'
import { createSchema } from './schema.ts'

export const TASK_DIR_NAME = '.task'

export interface RunStoreNeeds {
  companion: {
    /** Tells that an item may have changed. Never fails and never waits. */
    nudgeTouchpoints(kind: 'routine', key: string): void
  }
}

/** The run database of one workspace: everything in it that worked by itself, and when it will again. */
export interface RunStore
  extends RunRows,
    RunClaims,
    RunOutcomes,
    Omit<RoutineEvents, 'recordFinalFailure'>,
    ScheduleStates,
    ExperienceArchive {
  readonly workspacePath: string
  /** For readers with a question of their own; they write nothing. */
  readonly database: Database
  /** All of it is written, or nothing. Nothing asynchronous belongs in it. */
  inTransaction<T>(work: () => T): T
}

export interface RunStores {
  /** Opened and brought up to date at its first use. */
  getRunStore(workspacePath: string): RunStore
  /** Before the folder goes; false when it wasn't open. */
  releaseRunStore(workspacePath: string): boolean
  /** The workspaces whose stores are open, in the order in which they were opened. */
  listRunStorePaths(): string[]
  /** Whether the workspace has one, without making it. */
  hasRunStore(workspacePath: string): boolean
  /** Whether its folder has the record of this run; false where the records can't be read. */
  hasRun(workspacePath: string, runId: string): boolean
  buildRunId(): string
}

export const runDatabasePath = (workspacePath: string) => join(workspacePath, TASK_DIR_NAME, 'tasks.db')

export function createRunStores(
  { databases }: Pick<Environment, 'databases'>,
  needs: RunStoreNeeds,
  clock: Clock,
): RunStores {
  const stores = new Map<string, RunStore>()

  /** Its time is the local one, for whoever reads it. */
  function buildRunId(): string {
    const at = new Date(clock.now())
    const digits = (...parts: number[]) => parts.map((part) => String(part).padStart(2, '0')).join('')
    const day = digits(at.getFullYear(), at.getMonth() + 1, at.getDate())
    const time = digits(at.getHours(), at.getMinutes(), at.getSeconds())
    return `run_${day}_${time}_${randomBytes(3).toString('hex')}`
  }

  function createRunStore(workspacePath: string): RunStore {
    const file = runDatabasePath(workspacePath)
    const database = () => {
      if (!existsSync(workspacePath)) throw workspaceGone(workspacePath)
      try {
        return databases.open(file, createSchema)
      } catch (error) {
        throw codeOf(error)?.match(/^SQLITE_(?:NOTADB|CORRUPT)/) ? damaged(error) : error
      }
    }
    const parts: StoreParts = {
      prepare: prepareOnce(database),
      now: () => isoOf(clock.now()),
      nudge(run) {
        if (run?.task_id) needs.companion.nudgeTouchpoints('routine', `${run.workspace_id}:${run.id}`)
      },
    }
    const inTransaction = <T>(work: () => T): T => database().transaction(work)()

    const rows = createRunRows(parts, buildRunId)
    const outcomes = createRunOutcomes(parts, inTransaction)
    const { recordFinalFailure, ...events } = createRoutineEvents(parts, rows)
    database()
    return {
      workspacePath,
      inTransaction,
      ...rows,
      ...outcomes,
      ...events,
      get database() {
        return database()
      },
      ...createRunClaims({ ...parts, ...rows, ...outcomes, recordFinalFailure, inTransaction }),
      ...createScheduleStates(parts),
      ...createExperienceArchive(parts, inTransaction),
    }
  }

  const hasRunStore = (workspacePath: string) => existsSync(runDatabasePath(workspacePath))

  function getRunStore(workspacePath: string): RunStore {
    const path = resolve(workspacePath)
    const store = stores.get(path) ?? createRunStore(path)
    stores.set(path, store)
    return store
  }

  return {
    buildRunId,
    hasRunStore,
    listRunStorePaths: () => [...stores.keys()],
    getRunStore,

    hasRun(workspacePath, runId) {
      try {
        return hasRunStore(workspacePath) && getRunStore(workspacePath).getRun(runId) !== undefined
      } catch {
        return false
      }
    },

    releaseRunStore(workspacePath) {
      const path = resolve(workspacePath)
      databases.close(runDatabasePath(path))
      return stores.delete(path)
    },
  }
}

const damaged = (cause: unknown) =>
  new AppError('RUN_DATABASE_DAMAGED', '这个工作空间的履职记录 .task/tasks.db 已损坏，没有改动它。', {
    statusCode: 409,
    cause,
  })
