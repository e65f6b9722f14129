import { existsSync, type FSWatcher, watch } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { createTurns } from '../../base/async/createTurns.ts'
import { stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import type { Routines } from '../../office/routines/index.ts'
import type { FollowFolders } from './followFolders.ts'
import type { ProjectConfigFile } from './projectConfig.ts'
import type { Welcome } from './welcome.ts'
import type { WorkspaceList } from './workspaceList.ts'

export interface WatchFoldersNeeds {
  routines: Pick<Routines, 'removeTaskWorkspace'>
}

/** A folder is copied file by file. */
const PAUSE_MS = 300

interface Parts
  extends Pick<WorkspaceList, 'collectListedProjects' | 'findProjectByWorkspacePath' | 'findUnusedFolders'>,
    Pick<ProjectConfigFile, 'loadProjectConfig'>,
    Pick<FollowFolders, 'beginFollowing' | 'followRenamed' | 'remember'> {
  broadcastProjectsUpdated(changeType: string): Promise<void>
  welcome: Welcome
}

/** Lets pages and routines hear of workspaces that come and go as folders, past the server, until it ends. */
export type WatchWorkspaceFolders = () => Promise<void>

export function createWatchWorkspaceFolders(
  env: Environment,
  needs: WatchFoldersNeeds,
  parts: Parts,
): WatchWorkspaceFolders {
  const root = env.paths.getAppHomeDir()
  /** The root, those folders in it that become workspaces with their first file, and those around further workspaces. */
  const watched = new Map<string, FSWatcher>()
  /** Workspaces that lie deeper, also archived ones, by the folders around them. */
  let inner = new Map<string, string[]>()
  let isClosed = false
  let isFollowing = false
  let timer: NodeJS.Timeout | null = null
  /** The folders of the workspaces that are on the list, by their keys. */
  let shown = new Map<string, string>()
  /** Those of whom the house has heard before the next look. */
  const welcomed = new Set<string>()
  const inTurn = createTurns()

  function follow(folder: string): void {
    if (watched.has(folder) || isClosed) return
    try {
      const watcher = watch(folder, { persistent: false }, (_event, name) => {
        // Agents write files around them all day.
        const isOfOne = (path: string) => name === null || isPathInside(join(folder, name), path)
        if (inner.get(folder)?.some(isOfOne) === false) return
        if (folder === root || inner.has(folder)) void followAtOnce()
        lookSoon()
      })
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

  /** Whoever is at work in a folder that gets another name just now needs the old one. */
  async function followAtOnce(): Promise<void> {
    if (isFollowing) return
    isFollowing = true
    try {
      await parts.followRenamed()
    } catch (error) {
      env.log.warn('Renamed workspaces were not looked for:', messageOf(error))
    } finally {
      isFollowing = false
    }
  }

  function lookSoon(): void {
    if (isClosed) return
    timer ??= setTimeout(() => {
      timer = null
      inTurn(look).catch((error) => env.log.warn('New workspaces were not looked for:', messageOf(error)))
    }, PAUSE_MS).unref()
  }

  async function look(): Promise<void> {
    if (isClosed) return
    await parts.followRenamed()
    const unused = (await parts.findUnusedFolders()).map((name) => join(root, name))
    await followInner()
    // There the first file counts, too.
    for (const folder of unused) inner.delete(folder)
    const wanted = new Set([root, ...unused, ...inner.keys()])
    for (const folder of watched.keys()) if (!wanted.has(folder)) leave(folder)
    unused.forEach(follow)
    const before = shown
    shown = await listFolders()
    await remember()
    const gone = [...before].filter(([name]) => !shown.has(name))
    const come = [...shown].filter(([name]) => !before.has(name))
    const heardOf = new Set(welcomed)
    welcomed.clear()
    if (gone.length + come.length === 0) return
    await parts.broadcastProjectsUpdated('project-folders')
    // First, since a folder that only has another name now brings its runs along.
    for (const [projectName, workspacePath] of gone) {
      // Whoever takes a workspace off the list has told the routines.
      if (existsSync(workspacePath)) continue
      await needs.routines.removeTaskWorkspace({ projectName, workspacePath, isArchived: true })
    }
    for (const [, folder] of come) if (!heardOf.has(folder)) await parts.welcome(folder)
  }

  /** One that only has another name: whoever has asked for it waits for that. */
  async function welcomeRenamed(folder: string): Promise<void> {
    try {
      // The next start welcomes it, and an archived one is on no list.
      if (isClosed || !(await parts.findProjectByWorkspacePath(folder))) return
      welcomed.add(folder)
      await parts.welcome(folder)
    } catch (error) {
      env.log.warn(`Nobody has heard of the new name of ${folder}:`, messageOf(error))
    } finally {
      lookSoon()
    }
  }

  async function followInner(): Promise<void> {
    const found = new Map<string, string[]>()
    for (const entry of Object.values(await parts.loadProjectConfig())) {
      const path = resolve(root, stringOf(entry.originalPath))
      let folder = dirname(path)
      while (folder !== root && isPathInside(root, folder)) {
        found.set(folder, [...(found.get(folder) ?? []), path])
        folder = dirname(folder)
      }
    }
    inner = found
    for (const folder of inner.keys()) if (existsSync(folder)) follow(folder)
  }

  /** Archived ones, too: under another name they would be new workspaces. */
  async function remember(): Promise<void> {
    const configured = Object.values(await parts.loadProjectConfig())
    const archived = configured.filter((entry) => entry.deleted).map((entry) => stringOf(entry.originalPath))
    await parts.remember([...new Set([...shown.values(), ...archived.filter(Boolean)])])
  }

  async function listFolders(): Promise<Map<string, string>> {
    const listed = await parts.collectListedProjects(undefined, { withSessions: false, sideEffects: false })
    return new Map(listed.map(({ name, fullPath }) => [name, fullPath]))
  }

  env.arrivals.workspace.add(() => watched.has(root) && followInner())

  return async () => {
    env.closing.add('the watch over the workspace folders', () => {
      isClosed = true
      if (timer) clearTimeout(timer)
      for (const folder of [...watched.keys()]) leave(folder)
      return inTurn(async () => {})
    })
    follow(root)
    shown = await listFolders()
    await parts.beginFollowing(welcomeRenamed)
    await inTurn(look)
  }
}
