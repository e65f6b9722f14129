import { isDeepStrictEqual } from 'node:util'
import {
  contextFilesOf,
  findTaskById,
  isEnabled,
  type Routine,
  type TasksConfig,
  versionOf,
} from '../../../../contracts/routines/routine.ts'
import type { Identity } from '../../../host/identity/index.ts'
import { RoutineServiceError } from '../errors.ts'
import type { RunStatus } from '../store/runRows.ts'
import type { RunStores } from '../store/runStore.ts'
import type { ConfirmedRoutines } from './confirmedRoutines.ts'
import type { ContextFiles } from './contextFiles.ts'
import { normalizeRoutine, type RoutinePayload } from './normalizeRoutine.ts'
import type { OutputPaths } from './outputPath.ts'
import { assertRoutineId } from './routineId.ts'
import { keepVersion, type RoutineVersions } from './routineVersions.ts'
import type { TasksFile } from './tasksFile.ts'

export interface RoutineServiceNeeds {
  identity: Pick<Identity, 'buildRoutineProvenance'>
  mail: {
    /** The next mails of a routine with this id wait for a person again. */
    forgetTrials(routine: { workspacePath: string; routineId: string }): void
  }
}

export interface RoutineChange {
  task: Routine
  previous: Routine
  versionBumped: boolean
}

/** The words are the system's own, so that nobody has to agree to them. */
export interface StarterRoutine {
  id: string
  name: string
  enabled: true
  priority: number
  action: { type: 'claude-prompt'; prompt: string }
  output: { destination: string }
}

interface UpdateOptions {
  /** Also when nothing has changed of what the routine does. */
  bumpVersion?: boolean
  /** The earlier version that comes back, which may break a rule of today. */
  earlier?: Routine
}

/**
 * What a workspace does by itself. Each change of a definition makes a version and keeps the one before; going back
 * is a change, too, and switching on or off is none. Whoever changes something has the schedules reloaded.
 */
export interface RoutineService {
  listRoutines(workspacePath: string): Promise<TasksConfig>
  getRoutine(workspacePath: string, routineId: string): Promise<Routine | null>
  createRoutine(workspacePath: string, payload: RoutinePayload): Promise<Routine>
  /**
   * What a new workspace is offered to do, without a time: it waits for somebody to start it or to give it one. Answers
   * the ids of those that weren't there yet.
   */
  addStarterRoutines(workspacePath: string, routines: readonly StarterRoutine[]): Promise<string[]>
  updateRoutine(
    workspacePath: string,
    routineId: string,
    payload: RoutinePayload,
    options?: UpdateOptions,
  ): Promise<RoutineChange>
  /**
   * Changes nothing else, and never checks the rest: a record that would be refused today can be switched off. Then its
   * runs that wait for their turn are called off, too.
   */
  toggleRoutine(workspacePath: string, routineId: string, enabled: boolean): Promise<{ task: Routine }>
  /** The definition of that version becomes the next one, as it was approved then. */
  rollbackRoutine(workspacePath: string, routineId: string, toVersion: number): Promise<RoutineChange>
  /** Its history, versions and memory stay. What runs goes on to its end; what waits is called off. */
  deleteRoutine(workspacePath: string, routineId: string): Promise<{ success: true }>
}

const DEFINITION_FIELDS = ['name', 'schedule', 'action', 'output'] as const
const SCHEMA_VERSION = 2

const notFound = () => new RoutineServiceError('Task not found', 404, 'ROUTINE_NOT_FOUND')

interface Parts
  extends Pick<TasksFile, 'loadTasksConfig' | 'changeTasksConfig'>,
    Pick<ConfirmedRoutines, 'confirmRoutine' | 'isConfirmed'>,
    Pick<ContextFiles, 'assertRoutineContextFiles'>,
    Pick<OutputPaths, 'assertRoutineOutputPath'>,
    Pick<RunStores, 'getRunStore' | 'hasRunStore'>,
    RoutineVersions {}

export function createRoutineService(needs: RoutineServiceNeeds, parts: Parts): RoutineService {
  const { loadTasksConfig, changeTasksConfig, assertRoutineContextFiles, assertRoutineOutputPath } = parts

  /** Works on the latest definitions; nobody else changes the file meanwhile. */
  const changeRoutine = <T>(
    workspacePath: string,
    routineId: string,
    change: (stored: Routine, replace: (task: Routine) => void) => T | Promise<T>,
  ) =>
    changeTasksConfig(workspacePath, (config) => {
      const place = config.tasks.findIndex(({ id }) => id === routineId)
      const stored = config.tasks[place]
      if (!stored) throw notFound()
      return change(stored, (task) => {
        config.tasks[place] = task
        config.schemaVersion = Math.max(config.schemaVersion, SCHEMA_VERSION)
      })
    })

  /** Runs that have not begun. What somebody has started by hand is theirs, unless the routine goes. */
  function callOff(
    workspacePath: string,
    routineId: string,
    waiting: readonly RunStatus[],
    reason: 'routine-deleted' | 'routine-disabled',
  ): void {
    if (!parts.hasRunStore(workspacePath)) return
    const store = parts.getRunStore(workspacePath)
    for (const { id, trigger_type: trigger } of store.listRunsForTaskByStatuses(routineId, waiting)) {
      if (trigger !== 'manual' || reason === 'routine-deleted') store.markCanceled(id, reason)
    }
  }

  const updateRoutine: RoutineService['updateRoutine'] = async (
    workspacePath,
    routineId,
    payload,
    { bumpVersion = false, earlier } = {},
  ) => {
    const change = await changeRoutine(workspacePath, routineId, async (stored, replace) => {
      const version = versionOf(stored)
      if (isSwitch(payload)) {
        const task = { ...stored, enabled: payload.enabled !== false }
        replace(task)
        return { task, previous: stored, versionBumped: false }
      }
      // What is stored may break a rule of today; only what is new has to keep it.
      if (!earlier && payload.output !== undefined && differs(payload.output, stored.output)) {
        await assertRoutineOutputPath(workspacePath, payload.output as Routine['output'])
      }
      const files = contextFilesOf(payload.action)
      if (!earlier && differs(files, contextFilesOf(stored.action))) {
        await assertRoutineContextFiles(workspacePath, files)
      }
      const candidate = normalizeRoutine({ ...stored, ...payload, id: stored.id, version }, stored)
      const versionBumped =
        bumpVersion || DEFINITION_FIELDS.some((field) => !isDeepStrictEqual(candidate[field], stored[field]))
      if (versionBumped) {
        await keepVersion(workspacePath, stored)
        candidate.version = version + 1
      }
      // A yes to a change is none to the rest, which an agent may have written; of that, the way back may leave some.
      const isMixed = earlier && !parts.isConfirmed(stored)
      const agreed = isMixed ? { ...candidate, version: earlier.version } : (earlier ?? stored)
      if (parts.isConfirmed(agreed)) await parts.confirmRoutine(candidate)
      replace(candidate)
      return { task: candidate, previous: stored, versionBumped }
    })
    if (isEnabled(change.previous) && !isEnabled(change.task)) {
      callOff(workspacePath, routineId, ['queued'], 'routine-disabled')
    }
    return change
  }

  return {
    listRoutines: loadTasksConfig,
    getRoutine: async (workspacePath, routineId) =>
      findTaskById(await loadTasksConfig(workspacePath), routineId),

    async createRoutine(workspacePath, payload) {
      const { id, name, output, action } = payload
      if (!id || typeof name !== 'string' || !name.trim()) {
        throw new RoutineServiceError('Task id and name are required')
      }
      assertRoutineId(id)
      await assertRoutineOutputPath(workspacePath, output as Routine['output'])
      await assertRoutineContextFiles(workspacePath, contextFilesOf(action))
      const provenance = payload.provenance || (await needs.identity.buildRoutineProvenance())
      return changeTasksConfig(workspacePath, async (config) => {
        if (findTaskById(config, id))
          throw new RoutineServiceError('Task id already exists', 409, 'ROUTINE_EXISTS')
        const task = normalizeRoutine({ ...payload, version: 1, provenance })
        await parts.confirmRoutine(task)
        config.tasks.push(task)
        config.schemaVersion = Math.max(config.schemaVersion, SCHEMA_VERSION)
        return task
      })
    },

    addStarterRoutines: (workspacePath, routines) =>
      changeTasksConfig(workspacePath, async (config) => {
        const added = routines.filter(({ id }) => !findTaskById(config, id)) as unknown as Routine[]
        for (const routine of added) await parts.confirmRoutine(routine)
        config.tasks.push(...added)
        return added.map(({ id }) => id)
      }),

    updateRoutine,

    toggleRoutine: (workspacePath, routineId, enabled) =>
      updateRoutine(workspacePath, routineId, { enabled }),

    async rollbackRoutine(workspacePath, routineId, toVersion) {
      const snapshot = await parts.getRoutineVersion(workspacePath, routineId, toVersion)
      if (!snapshot?.task) {
        const versions = await parts.listRoutineVersions(workspacePath, routineId)
        const available = versions.map((version) => `v${version}`).join(', ') || '（无）'
        throw new RoutineServiceError(`版本快照不存在：v${toVersion}。可用版本：${available}`, 404)
      }
      const { id: _id, version: _version, ...definition } = snapshot.task
      return updateRoutine(workspacePath, routineId, definition, {
        bumpVersion: true,
        earlier: snapshot.task,
      })
    },

    async deleteRoutine(workspacePath, routineId) {
      // First: one that is made anew under the same id has to earn its trust again.
      needs.mail.forgetTrials({ workspacePath, routineId })
      await changeTasksConfig(workspacePath, (config) => {
        const kept = config.tasks.filter(({ id }) => id !== routineId)
        if (kept.length === config.tasks.length) throw notFound()
        config.tasks = kept
      })
      if (parts.hasRunStore(workspacePath)) parts.getRunStore(workspacePath).deleteScheduleState(routineId)
      // They would do the work of one that is made anew under the same id.
      callOff(workspacePath, routineId, ['queued', 'awaiting_approval'], 'routine-deleted')
      return { success: true }
    },
  }
}

const isSwitch = ({ id: _, ...payload }: RoutinePayload) =>
  payload.enabled !== undefined && Object.keys(payload).length === 1

const differs = (given: unknown, stored: unknown) =>
  JSON.stringify(given ?? null) !== JSON.stringify(stored ?? null)
