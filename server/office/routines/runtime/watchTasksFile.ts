import { dirname } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { getTasksFilePath } from '../definitions/tasksFile.ts'
import type { RoutineWorkspace } from '../workspace.ts'

/** One save can be several changes. */
const WATCH_DEBOUNCE_MS = 200

/** Hears of every change of a workspace's definitions, by whomever, until the answered function is called. */
export function watchTasksFile(
  { log }: Pick<Environment, 'log'>,
  { workspaceId, workspacePath }: RoutineWorkspace,
  onChange: () => Promise<void>,
): () => Promise<void> {
  let timer: NodeJS.Timeout | undefined
  const reload = () =>
    onChange().catch((error) =>
      log.error('[TaskRuntime] tasks.json 变更重载失败', workspaceId, messageOf(error)),
    )
  async function watchFile() {
    const { watch } = await import('chokidar')
    const file = getTasksFilePath(workspacePath)
    const watcher = watch(file, {
      ignoreInitial: true,
      // A file that isn't there yet is looked for in its folder, where every run writes into the database.
      ignored: (path) => dirname(path) === dirname(file) && path !== file,
      awaitWriteFinish: { stabilityThreshold: 300, pollInterval: 100 },
    })
    watcher.on('all', (change) => {
      if (change === 'addDir' || change === 'unlinkDir') return
      clearTimeout(timer)
      timer = setTimeout(() => void reload(), WATCH_DEBOUNCE_MS).unref()
    })
    watcher.on('error', (error) =>
      log.error('[TaskRuntime] tasks.json watcher 错误', workspaceId, messageOf(error)),
    )
    return watcher
  }
  const watching = watchFile()
  return async () => {
    const watcher = await watching
    clearTimeout(timer)
    await watcher.close().catch(() => {})
  }
}
