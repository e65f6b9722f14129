import { randomBytes } from 'node:crypto'
import { symlink, unlink } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { recordOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { entryAt, pathExists } from '../../base/files/pathExists.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { folderIdOf } from '../catalogue/renamedArchives.ts'
import { configFilePaths } from './dataFolderLayout.ts'
import { findRenamed, type Renamed } from './findRenamed.ts'
import { createFolderNotes, type FolderNotes, type FolderStep } from './folderNotes.ts'
import { readProjectConfig } from './projectConfigFile.ts'

export type { Renamed } from './findRenamed.ts'

/**
 * People rename the folders of workspaces. Each is known by what its folder keeps, and all that is stored of it gets its
 * present name. What has to be done is written down before it begins, so that the next start finishes what a kill has
 * cut off.
 */
export interface RenamedFolders {
  /** For a start, before anything is opened: whatever was renamed while no server ran. Never fails. */
  followAtStart(): Promise<void>
  /** What has followed, and where it was before, until `noteWelcomed`: some rooms have to do something themselves. */
  listArrivals(): Promise<{ from: string; to: string }[]>
  noteWelcomed(folder: string): Promise<void>
  /** Where the workspaces lie, by what their folders keep. */
  loadFolders(): Promise<Map<string, string>>
  /** What another folder has left in one of these places is theirs from then on. */
  noteFolders(folders: ReadonlyMap<string, string>): Promise<void>
  findRenamed(): Promise<Renamed[]>
  /** Nobody may be at work there any more. After a failure the next start goes on. */
  followRenamed(renamed: Renamed, isBeingWritten: (transcript: string) => boolean): Promise<void>
  /** Lets whoever is at work under the old name finish there. Answers whether the place was free. */
  standIn(renamed: Renamed): Promise<boolean>
  endStandIn(place: string): Promise<void>
}

export function createRenamedFolders(env: Environment, listFilesElsewhere: () => string[]): RenamedFolders {
  const { log, paths } = env
  const notes = createFolderNotes(env)
  /** The assistant is always at home in the same place, whatever lies there. */
  async function find(): Promise<Renamed[]> {
    const found = await findRenamed(paths.getAppHomeDir(), await notes.read())
    return found.filter(({ from, to }) => ![from, to].includes(paths.getMivoDir()))
  }

  /** What is kept under the new name belongs to another folder, which may come back, or is what a deleted one has left. */
  async function plan({ id, from, to }: Renamed, { folders }: FolderNotes): Promise<FolderStep[]> {
    const besides = () => join(dirname(to), `.formerly-${randomBytes(6).toString('hex')}`)
    const former = Object.entries(folders).find(([other, path]) => other !== id && path === to)?.[0] ?? null
    const key = encodeProjectKey(to)
    // Where the disk takes both names for one, it is what lies under the old one.
    const isOther = (await folderIdOf(from)) !== id
    const hasLeft = async () => (await isArchived(key)) || (await pathExists(paths.getProjectStateDir(key)))
    const isTaken = former !== null || (isOther && (await hasLeft()))
    const steps: FolderStep[] = isTaken ? [{ from: to, to: besides(), id: former }] : []
    // A name that begins with the old one, or is that of a workspace within, would be replaced twice.
    const inner = Object.values(folders).filter((path) => path !== from && isPathInside(from, path))
    const isClear = !isPathInside(from, to) && !inner.map(encodeProjectKey).includes(encodeProjectKey(to))
    const way = isClear ? [from, to] : [from, besides(), to]
    for (const [index, next] of way.slice(1).entries()) steps.push({ from: way[index]!, to: next, id })
    const { findNewNames } = await import('./followFolder.ts')
    // What can't be done must not stand in the way of others.
    for (const step of steps) await findNewNames(paths.getAppHomeDir(), step, Object.values(folders))
    return steps
  }

  async function isArchived(key: string): Promise<boolean> {
    const [present] = configFilePaths(paths.getAppHomeDir())
    return recordOf((await readProjectConfig(present!))?.config[key]).deleted === true
  }

  async function carryOut(isBeingWritten: (transcript: string) => boolean): Promise<void> {
    for (;;) {
      const { steps, folders } = await notes.read()
      const [step] = steps
      if (!step) return
      const { followFolder } = await import('./followFolder.ts')
      const others = Object.entries(folders).flatMap(([id, path]) => (id === step.id ? [] : path))
      await followFolder(env, step, { others, filesElsewhere: listFilesElsewhere(), isBeingWritten })
      await notes.change((present) => {
        present.steps.shift()
        for (const [id, path] of Object.entries(present.folders)) {
          // In the old place there may be a new folder by now.
          const isMeant = id === step.id || (path !== step.from && isPathInside(step.from, path))
          if (isMeant) present.folders[id] = join(step.to, relative(step.from, path))
        }
      })
    }
  }

  async function endStandIn(place: string): Promise<void> {
    if ((await entryAt(place))?.isSymbolicLink()) await unlink(place)
    await notes.change((present) => {
      present.standIns = present.standIns.filter((each) => each !== place)
    })
  }

  async function followRenamed(
    renamed: Renamed,
    isBeingWritten: (transcript: string) => boolean,
  ): Promise<void> {
    // Of an earlier one that has failed.
    await carryOut(isBeingWritten)
    const steps = await plan(renamed, await notes.read())
    await notes.change((present) => {
      present.steps = steps
      const earlier = present.arrivals.find(({ to }) => to === renamed.from)
      const others = present.arrivals.filter((each) => each !== earlier)
      present.arrivals = [...others, { from: earlier?.from ?? renamed.from, to: renamed.to }]
    })
    await carryOut(isBeingWritten)
    log.info(`A workspace was renamed to ${renamed.to}, and all that is kept of it has followed`)
  }

  return {
    async followAtStart() {
      const nobodyWrites = () => false
      const tried = new Set<string>()
      const attempt = (work: () => Promise<unknown>) =>
        work().catch((error) =>
          log.error(
            '❌ Not everything has followed a workspace that was renamed. The next start tries again:',
            messageOf(error),
          ),
        )
      await attempt(async () => {
        for (const place of (await notes.read()).standIns) await endStandIn(place)
        await carryOut(nobodyWrites)
      })
      for (;;) {
        const renamed = (await find()).find(({ id }) => !tried.has(id))
        if (!renamed) return
        tried.add(renamed.id)
        await attempt(() => followRenamed(renamed, nobodyWrites))
      }
    },
    listArrivals: async () => (await notes.read()).arrivals,
    async noteWelcomed(folder) {
      await notes.change((present) => {
        present.arrivals = present.arrivals.filter(({ to }) => to !== folder)
      })
    },

    loadFolders: async () => new Map(Object.entries((await notes.read()).folders)),
    async noteFolders(folders) {
      await notes.change(({ folders: known }) => {
        for (const [id, folder] of folders) {
          if (known[id] === folder) continue
          for (const [other, path] of Object.entries(known)) if (path === folder) delete known[other]
          known[id] = folder
        }
      })
    },
    findRenamed: find,
    followRenamed,

    async standIn({ from, to }) {
      await notes.change(({ standIns }) => void (standIns.includes(from) || standIns.push(from)))
      try {
        await symlink(to, from)
        return true
      } catch (error) {
        if (codeOf(error) !== 'EEXIST')
          log.warn(`Who is at work in ${from} finds nothing there:`, messageOf(error))
        await notes.change((present) => {
          present.standIns = present.standIns.filter((each) => each !== from)
        })
        return false
      }
    },
    endStandIn,
  }
}
