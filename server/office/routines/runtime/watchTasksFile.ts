import { existsSync, type FSWatcher, watch } from 'node:fs'
import { basename, dirname } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { getTasksFilePath } from '../definitions/tasksFile.ts'
import type { RoutineWorkspace } from '../workspace.ts'

/** One save can be several changes, and a file is read when it has been written to its end. */
const PAUSE_MS = 300

/**
 * Hears of every change of a workspace's definitions, by whomever, until the answered function is called. It goes by
 * names alone and reads no folder: a workspace may have thousands of files beside them.
 */
export function watchTasksFile(
  { log }: Pick<Environment, 'log'>,
  { workspaceId, workspacePath }: RoutineWorkspace,
  onChange: () => Promise<void>,
): () => void {
  const file = getTasksFilePath(workspacePath)
  const folder = dirname(file)
  let timer: NodeJS.Timeout | undefined
  let inFolder: FSWatcher | null = null
  let inWorkspace: FSWatcher | null = null
  let again: NodeJS.Timeout | undefined

  function reloadSoon(): void {
    clearTimeout(timer)
    timer = setTimeout(() => {
      onChange().catch((error) =>
        log.error('[TaskRuntime] tasks.json 变更重载失败', workspaceId, messageOf(error)),
      )
    }, PAUSE_MS).unref()
  }

  function follow(path: string, listener: (change: string, name: string | null) => void): FSWatcher | null {
    const failed = (error: unknown) =>
      log.error('[TaskRuntime] tasks.json watcher 错误', workspaceId, messageOf(error))
    try {
      return watch(path, { persistent: false }, listener).on('error', failed)
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') failed(error)
      return null
    }
  }

  /** It may not be there yet, or be another one than before. */
  function followFolder(): void {
    inFolder?.close()
    inFolder = follow(folder, (_, name) => {
      // Every run writes into the database beside the definitions.
      if (name === null || name === basename(file)) reloadSoon()
    })
  }

  /** In the place of a workspace that was moved away there may soon be its copy, from a backup for instance. */
  function followLater(): void {
    clearTimeout(again)
    again = setTimeout(() => {
      followWorkspace()
      if (inWorkspace) reloadSoon()
      else if (!existsSync(workspacePath)) followLater()
    }, PAUSE_MS).unref()
  }

  function followWorkspace(): void {
    inWorkspace?.close()
    inWorkspace = follow(workspacePath, (change, name) => {
      if (change !== 'rename') return
      if (name === basename(workspacePath)) followLater()
      if (name !== null && name !== basename(folder)) return
      followFolder()
      reloadSoon()
    })
    followFolder()
  }
  followWorkspace()

  return () => {
    clearTimeout(timer)
    clearTimeout(again)
    inWorkspace?.close()
    inFolder?.close()
  }
}
