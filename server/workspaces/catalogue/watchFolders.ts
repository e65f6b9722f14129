import { type FSWatcher, watch } from 'node:fs'
import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { WorkspaceList } from './workspaceList.ts'

/** A folder is copied file by file. */
const PAUSE_MS = 300

interface Parts extends Pick<WorkspaceList, 'collectListedProjects' | 'findUnusedFolders'> {
  broadcastProjectsUpdated(changeType: string): Promise<void>
}

/** Lets the pages hear of workspaces that come and go as folders, past the server, until it ends. */
export type WatchWorkspaceFolders = () => Promise<void>

export function createWatchWorkspaceFolders(env: Environment, parts: Parts): WatchWorkspaceFolders {
  const root = env.paths.getAppHomeDir()
  /** The root, and those folders in it that become workspaces with their first file. */
  const watched = new Map<string, FSWatcher>()
  let isClosed = false
  let timer: NodeJS.Timeout | null = null
  let shown = ''

  function follow(folder: string): void {
    if (watched.has(folder) || isClosed) return
    try {
      const watcher = watch(folder, { persistent: false }, lookSoon)
      watched.set(folder, watcher)
      watcher.on('error', () => leave(folder))
    } catch (error) {
      env.log.warn(`New folders in ${folder} will be seen late:`, messageOf(error))
    }
  }

  function leave(folder: string): void {
    watched.get(folder)?.close()
    watched.delete(folder)
  }

  function lookSoon(): void {
    timer ??= setTimeout(() => {
      timer = null
      look().catch((error) => env.log.warn('New workspaces were not looked for:', messageOf(error)))
    }, PAUSE_MS).unref()
  }

  async function look(): Promise<void> {
    const unused = (await parts.findUnusedFolders()).map((name) => join(root, name))
    for (const folder of watched.keys()) if (folder !== root && !unused.includes(folder)) leave(folder)
    unused.forEach(follow)
    const before = shown
    shown = await listNames()
    if (shown !== before) await parts.broadcastProjectsUpdated('project-folders')
  }

  const listNames = async () =>
    (await parts.collectListedProjects(undefined, { withSessions: false, sideEffects: false }))
      .map(({ name }) => name)
      .join('\n')

  return async () => {
    env.closing.add('the watch over the workspace folders', () => {
      isClosed = true
      if (timer) clearTimeout(timer)
      for (const folder of [...watched.keys()]) leave(folder)
    })
    follow(root)
    shown = await listNames()
    await look()
  }
}
