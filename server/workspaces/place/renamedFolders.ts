import { randomBytes } from 'node:crypto'
import { stat, symlink, unlink } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { recordOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { entryAt, pathExists } from '../../base/files/pathExists.ts'
import { isPathInside } from '../../base/files/pathInside.ts'
import { encodeProjectKey } from '../catalogue/projectKey.ts'
import { folderIdOf } from '../catalogue/renamedArchives.ts'
import { configFilePaths } from './dataFolderLayout.ts'
import { findRenamed, type Renamed } from './findRenamed.ts'
import { createFolderNotes, type FolderNotes, type FolderStep, folderNotesPath } from './folderNotes.ts'
import { originalPathOf, readProjectConfig } from './projectConfigFile.ts'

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
  listArrivals(): Promise<Renamed[]>
  noteWelcomed(folder: string): Promise<void>
  /** Where the workspaces lie, by what their folders keep. */
  loadFolders(): Promise<Map<string, string>>
  /** What another folder has left in one of these places is theirs from then on. */
  noteFolders(folders: ReadonlyMap<string, string>): Promise<void>
  findRenamed(): Promise<Renamed[]>
  /** Nobody may be at work there any more. After a failure the next start goes on. */
  followRenamed(id: string, isBeingWritten: (transcript: string) => boolean): Promise<void>
  /** Lets whoever is at work under the old name finish there. Answers whether the place was free. */
  standIn(renamed: Renamed): Promise<boolean>
  endStandIn(place: string): Promise<void>
}

/** Where the things of a workspace wait for a place that isn't free yet. */
const BESIDES = '.formerly-'
const isBeside = (path: string) => basename(path).startsWith(BESIDES)

export function createRenamedFolders(env: Environment, listFilesElsewhere: () => string[]): RenamedFolders {
  const { departures, log, paths } = env
  const notes = createFolderNotes(env)
  departures.workspace.add(async ({ folder }) => {
    await notes.change(({ folders }) => {
      for (const [id, path] of Object.entries(folders)) if (path === folder) delete folders[id]
    })
  })
  /** The assistant is always at home in the same place, whatever lies there. */
  async function find(): Promise<Renamed[]> {
    const found = await findRenamed(paths.getAppHomeDir(), await notes.read(), listAdded)
    return found.filter(({ from, to }) => ![from, to].includes(paths.getMivoDir()))
  }

  async function listAdded(): Promise<string[]> {
    const [present] = configFilePaths(paths.getAppHomeDir())
    const stored = await readProjectConfig(present!).catch(() => null)
    return Object.values(stored?.config ?? {})
      .map(originalPathOf)
      .filter((path) => path !== null && isPathInside(paths.getAppHomeDir(), path)) as string[]
  }

  /**
   * What is kept under the new name belongs to another folder, which may come back, or is what a deleted one has left. Only
   * what is younger than the notes is this folder's own: an earlier version, which keeps none, was at work there.
   */
  async function plan(
    { id, from, to }: Renamed,
    { folders }: FolderNotes,
    notedAt: number,
  ): Promise<FolderStep[]> {
    const besides = () => join(dirname(to), BESIDES + randomBytes(6).toString('hex'))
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
    const kept = await stat(paths.getProjectStateDir(key)).catch(() => null)
    if (isTaken && former === null && kept && kept.birthtimeMs > notedAt) {
      steps.push({ from: steps[0]!.to, to, id: null })
    }
    return steps
  }

  /**
   * Nothing is kept yet of a copy that takes the place of the folder from which it was made, and nobody comes for what
   * that one has left.
   */
  async function takesOver({ id, from, to }: Renamed): Promise<boolean> {
    const { folders } = await notes.read()
    const former = Object.keys(folders).find((other) => other !== id && folders[other] === to)
    if (!former || (await isArchived(encodeProjectKey(to)))) return false
    const key = encodeProjectKey(from)
    if ((await entryOf(key)) || (await pathExists(paths.getProjectStateDir(key)))) return false
    return !(await find()).some((each) => each.id === former)
  }

  async function noteFolders(present: ReadonlyMap<string, string>): Promise<void> {
    await notes.change(({ folders: known }) => {
      for (const [id, folder] of present) {
        if (known[id] === folder) continue
        for (const [other, path] of Object.entries(known)) if (path === folder) delete known[other]
        known[id] = folder
      }
    })
  }

  async function isArchived(key: string): Promise<boolean> {
    return recordOf(await entryOf(key)).deleted === true
  }

  async function entryOf(key: string): Promise<unknown> {
    const [present] = configFilePaths(paths.getAppHomeDir())
    return (await readProjectConfig(present!))?.config[key]
  }

  async function carryOut(isBeingWritten: (transcript: string) => boolean): Promise<void> {
    for (;;) {
      const { steps, folders } = await notes.read()
      const [step] = steps
      if (!step) return
      const { followFolder } = await import('./followFolder.ts')
      const others = Object.entries(folders).flatMap(([id, path]) => (id === step.id ? [] : path))
      const options = { others, filesElsewhere: listFilesElsewhere(), isBeingWritten }
      const findPlace = async () => (await find()).find(({ id }) => id === step.id)?.to
      const place = await findPlace()
      const [result] = await Promise.allSettled([followFolder(env, step, options)])
      // With a further name, something in it may have been missed.
      if ((await findPlace()) !== place) continue
      if (result.status === 'rejected') throw result.reason
      await notes.change((present) => {
        present.steps.shift()
        for (const [id, path] of Object.entries(present.folders)) {
          // In the old place there may be a new folder by now.
          const isWithin = path !== step.from && isPathInside(step.from, path)
          if (id === step.id) present.folders[id] = step.to
          else if (isWithin) present.folders[id] = join(step.to, relative(step.from, path))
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

  /** A room may have heard of the name before this one already, and knows it by that. */
  function noteArrival({ arrivals }: FolderNotes, arrival: FolderNotes['arrivals'][number]): void {
    const earlier = arrivals.filter(({ id }) => id === arrival.id)
    for (const each of earlier) each.to = arrival.to
    const isKnown = earlier.some(({ from }) => from === arrival.from) || isBeside(arrival.from)
    if (earlier.length === 0 || !isKnown) arrivals.push(arrival)
  }

  async function followRenamed(
    id: string,
    isBeingWritten: (transcript: string) => boolean,
    notedAt = Number.POSITIVE_INFINITY,
  ): Promise<void> {
    // Of an earlier one that has failed.
    await carryOut(isBeingWritten)
    const renamed = (await find()).find((each) => each.id === id)
    if (renamed && (await takesOver(renamed))) return noteFolders(new Map([[id, renamed.to]]))
    const known = await notes.read()
    const place = renamed?.to ?? known.folders[id]
    if (!place) return
    const steps = renamed ? await plan(renamed, known, notedAt) : []
    // What has another workspace by now is that one's.
    const taken = [place, ...Object.values(known.folders)]
    for (const { id: other, path } of known.between) {
      if (other === id && !taken.includes(path)) steps.push({ from: path, to: place, id })
    }
    // What can't be done must not stand in the way of others.
    for (const step of steps) {
      const { findNewNames } = await import('./followFolder.ts')
      await findNewNames(paths.getAppHomeDir(), step, Object.values(known.folders))
    }
    await notes.change((present) => {
      present.steps = steps
      present.between = present.between.filter((each) => each.id !== id)
      // Also that of the one whose place it was, until that one comes back.
      for (const { id, from, to } of steps) {
        if (id) noteArrival(present, { id, from, to })
      }
    })
    await carryOut(isBeingWritten)
    if (renamed) log.info(`A workspace was renamed to ${place}, and all that is kept of it has followed`)
  }

  return {
    async followAtStart() {
      const nobodyWrites = () => false
      const noted = await stat(folderNotesPath(paths.getAppHomeDir())).catch(() => null)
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
        // One may be back under its first name.
        const next = [...(await find()), ...(await notes.read()).between].find(({ id }) => !tried.has(id))
        if (!next) return
        tried.add(next.id)
        await attempt(() => followRenamed(next.id, nobodyWrites, noted?.mtimeMs))
      }
    },
    async listArrivals() {
      const { arrivals, steps } = await notes.read()
      return arrivals.filter((arrival) => !steps.some(({ to }) => to === arrival.to))
    },
    async noteWelcomed(folder) {
      await notes.change((present) => {
        present.arrivals = present.arrivals.filter(({ to }) => to !== folder)
      })
    },

    loadFolders: async () => new Map(Object.entries((await notes.read()).folders)),
    noteFolders,
    findRenamed: find,
    followRenamed,

    async standIn({ id, from, to }) {
      await notes.change(({ standIns, between }) => {
        if (!standIns.includes(from)) standIns.push(from)
        if (!between.some((each) => each.id === id && each.path === to)) between.push({ id, path: to })
      })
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
