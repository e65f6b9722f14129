import { join } from 'node:path'
import type { Routine, TasksConfig } from '../../../../contracts/routines/routine.ts'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { assertRealPathInside } from '../../../base/files/pathInside.ts'
import { RoutineServiceError } from '../errors.ts'
import { TASK_DIR_NAME } from '../store/runStore.ts'

export const getTaskDir = (workspacePath: string) => join(workspacePath, TASK_DIR_NAME)
export const getTasksFilePath = (workspacePath: string) => join(getTaskDir(workspacePath), 'tasks.json')

/** The file in which a workspace keeps the definitions of its routines. People may write it by hand. */
export interface TasksFile {
  /** Everything that can be read: a missing or damaged file has no routines. Never fails. */
  loadTasksConfig(workspacePath: string): Promise<TasksConfig>
  /** The same, and null for a file that is missing or can't be read, so that nobody takes it for an empty one. */
  readTasksConfig(workspacePath: string): Promise<TasksConfig | null>
  /**
   * The only way to change the file: one change after the other, each on what the one before has left. A file that
   * can't be read is refused, and its bytes stay.
   */
  changeTasksConfig<T>(workspacePath: string, change: (config: TasksConfig) => T | Promise<T>): Promise<T>
  /** Sees what every change that was asked for before has left, and runs once at a time for a workspace. */
  afterChanges<T>(workspacePath: string, work: () => Promise<T>): Promise<T>
}

export function createTasksFile({ stateFiles, log }: Pick<Environment, 'log' | 'stateFiles'>): TasksFile {
  async function readTasksConfig(workspacePath: string): Promise<TasksConfig | null> {
    const path = getTasksFilePath(workspacePath)
    try {
      await assertRealPathInside(workspacePath, path)
      const stored = await stateFiles.read(path)
      return stored === undefined ? null : toConfig(stored)
    } catch (error) {
      log.warn('[Routines] The definitions could not be read:', path, messageOf(error))
      return null
    }
  }

  return {
    readTasksConfig,
    loadTasksConfig: async (workspacePath) => (await readTasksConfig(workspacePath)) ?? toConfig({}),
    afterChanges: (workspacePath, work) => stateFiles.inTurn(getTasksFilePath(workspacePath), work),

    async changeTasksConfig<T>(workspacePath: string, change: (config: TasksConfig) => T | Promise<T>) {
      let answer: T | undefined
      try {
        const apply = async (stored: unknown) => {
          const config = toConfig(stored ?? {})
          answer = await change(config)
          return config
        }
        await stateFiles.update(getTasksFilePath(workspacePath), apply, { within: workspacePath })
      } catch (error) {
        throw codeOf(error) === 'STATE_FILE_DAMAGED' ? damaged() : error
      }
      return answer as T
    },
  }
}

function toConfig(stored: unknown): TasksConfig {
  if (!isJsonObject(stored)) throw damaged()
  const { schemaVersion, tasks = [], ...others } = stored
  if (!Array.isArray(tasks)) throw damaged()
  const present = tasks.filter((task) => task !== null)
  if (!present.every(isJsonObject)) throw damaged()
  return {
    schemaVersion: Number(schemaVersion) || 1,
    ...others,
    tasks: present.map(toRoutine),
  }
}

/** Whoever writes one by hand may call it 5, and nothing else. */
function toRoutine(task: Record<string, unknown>): Routine {
  const id = typeof task.id === 'number' ? String(task.id) : task.id
  return { ...task, id, name: task.name || id } as unknown as Routine
}

const damaged = () =>
  new RoutineServiceError(
    '例行工作的定义文件 .task/tasks.json 已损坏，没有改动它。请先修复这个文件，再重试。',
    409,
    'TASKS_FILE_DAMAGED',
  )
