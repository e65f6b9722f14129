import { setTimeout as pause } from 'node:timers/promises'
import type { Runs } from '../../agent/runs/index.ts'
import { createTurns } from '../../base/async/createTurns.ts'
import { mapInOrder } from '../../base/async/mapInOrder.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import { entryAt, pathExists } from '../../base/files/pathExists.ts'
import type { Routines } from '../../office/routines/index.ts'
import type { Place, Renamed } from '../place/index.ts'
import type { Snapshots } from '../snapshots/index.ts'
import { refusal } from './errors.ts'
import { encodeProjectKey } from './projectKey.ts'
import { folderIdOf } from './renamedArchives.ts'

export interface FollowFoldersNeeds {
  place: Omit<Place, 'settle' | 'followAtStart'>
  routines: Pick<Routines, 'removeTaskWorkspace'>
  runs: Pick<Runs, 'listActiveConversations' | 'untilAtRest'>
  snapshots: Pick<Snapshots, 'whileAtRest'>
}

/**
 * Lets everything that is kept of a workspace follow when people rename its folder while the server runs. Whatever is at
 * work there finishes first, and finds the folder under its old name until then.
 */
export interface FollowFolders {
  /**
   * Whether what is kept under a folder's name belongs to it. Whoever asks right after it was renamed waits a moment; as
   * long as somebody is at work under the old name, the workspace has that.
   */
  isSettled(folder: string): Promise<boolean>
  /** Reads once more what was read while a workspace got another name. */
  readSteadily<T>(read: () => Promise<T>): Promise<T>
  /** Whether a link holds the place of a workspace that has another name. */
  isStandIn(folder: string): boolean
  /** From then on folders are known again. `welcome` is called for each that has got its things, and never fails. */
  beginFollowing(welcome: (folder: string) => Promise<void>): Promise<void>
  followRenamed(): Promise<void>
  /**
   * For whoever was at work in a folder and still has something to write there: settles when everybody has heard of the
   * name that people may have given it meanwhile. That can take as long as others are at work there.
   */
  untilFollowed(folder: string): Promise<void>
  /**
   * For whoever takes a workspace away: the key that it has by now. Where somebody is still at work under its old name,
   * `endWork` comes first.
   */
  findPresentKey(projectName: string, endWork: () => Promise<void>): Promise<string>
  /** The same for whoever wants to begin something there: under its old name as long as somebody is at work. */
  findKeyAtRest(projectName: string): Promise<string>
  /**
   * For whoever is at work there without a turn of the agent. Until the answer is called, all that is kept of the
   * workspace stays under its name.
   */
  keepName(projectName: string): () => void
  /** Notes where workspaces lie. */
  remember(folders: readonly string[]): Promise<void>
}

interface Keeper {
  projectName: string
  gone: PromiseWithResolvers<void>
}

interface OnItsWay extends Renamed {
  /** Every name that it has had since, the first one being `from`. */
  left: string[]
  /** Those of them at which a link leads to it. */
  linked: string[]
  begunAt: number
  /** Nobody may begin anything there until it is done. */
  isFollowed: boolean
  done: Promise<void>
}

const AT_ONCE = 16
/** As long as whoever asks for a workspace waits for its things: until they begin to follow, and from then on. */
const PATIENCE_MS = 2000
const LONGEST_MS = 10_000

export function createFollowFolders(
  { closing, log }: Pick<Environment, 'closing' | 'log'>,
  needs: FollowFoldersNeeds,
  invalidateProjectsCache: () => void,
): FollowFolders {
  /** Where the workspaces lie, by what their folders keep. */
  let places = new Map<string, string>()
  const onTheirWay = new Map<string, OnItsWay>()
  const givenUp = new Set<string>()
  /** Everybody has heard of a name before the next one is followed. */
  const hearing = new Map<string, Promise<void>>()
  const inTurn = createTurns()
  const oneAtATime = createTurns()
  const keepers = new Set<Keeper>()
  /** By the keys of the places that they have left. */
  const moved = new Map<string, { id: string; from: string }>()
  let welcome = async (_folder: string) => {}
  let changes = 0

  function noteChange(): void {
    changes++
    invalidateProjectsCache()
  }

  const isAtWork = (projectName: string) =>
    needs.runs.listActiveConversations().some((run) => run.projectName === projectName) ||
    keepersOf(projectName).length > 0
  const keepersOf = (projectName: string) => [...keepers].filter((each) => each.projectName === projectName)
  const isBeingWritten = (transcript: string) =>
    needs.runs.listActiveConversations().some(({ aliases }) => aliases.some((id) => transcript.includes(id)))

  function begin(renamed: Renamed): void {
    const way: OnItsWay = {
      ...renamed,
      left: [renamed.from],
      linked: [],
      begunAt: performance.now(),
      isFollowed: false,
      done: Promise.resolve(),
    }
    onTheirWay.set(renamed.id, way)
    noteChange()
    way.done = carryOut(way)
      .catch((error) => {
        givenUp.add(way.id)
        log.error(
          `❌ Not everything has followed ${way.from} to ${way.to}. The next start tries again:`,
          messageOf(error),
        )
      })
      .then(() => {
        onTheirWay.delete(way.id)
        take(way.id, way.to)
        for (const from of way.left) moved.set(encodeProjectKey(from), { id: way.id, from })
        noteChange()
        const welcomed = tell(way)
        const forget = closing.add(`the welcome of ${way.to}`, () => welcomed)
        return welcomed.finally(forget)
      })
  }

  function letGo(keeper: Keeper): void {
    keepers.delete(keeper)
    keeper.gone.resolve()
  }

  function tell({ id, to }: Pick<Renamed, 'id' | 'to'>): Promise<void> {
    const told = welcome(to)
    hearing.set(id, told)
    return told
  }

  async function carryOut(way: OnItsWay): Promise<void> {
    const { id, from } = way
    const projectName = encodeProjectKey(from)
    await standIn(way)
    await needs.routines.removeTaskWorkspace({ projectName, workspacePath: from, isRenamed: true })

    async function follow(): Promise<boolean> {
      if (isAtWork(projectName)) return false
      // However long the work took: what is left is quick.
      way.begunAt = performance.now()
      way.isFollowed = true
      await endStandIn(way)
      // By now it may have a further name, or its first one.
      const present = (await needs.place.findRenamed()).find((renamed) => renamed.id === id)
      noteName(way, present?.to ?? from)
      await needs.place.followRenamed(id, isBeingWritten)
      return true
    }

    try {
      await hearing.get(id)
      let isDone = false
      while (!isDone) {
        await Promise.all(keepersOf(projectName).map(({ gone }) => gone.promise))
        await needs.runs.untilAtRest(projectName)
        // Of another folder, which may have changed places with this one.
        await needs.runs.untilAtRest(encodeProjectKey(way.to))
        const following = needs.snapshots.whileAtRest(projectName, from, () => oneAtATime(follow))
        const forget = closing.add(`the way of ${from} to ${way.to}`, () => following.then(() => {}))
        isDone = await following.finally(forget).catch((error) => {
          if (codeOf(error) !== 'SNAPSHOT_LOCK_TIMEOUT') throw error
          return false
        })
      }
    } finally {
      await endStandIn(way)
    }
  }

  /** Whoever has begun there meanwhile knows it by the name in between. */
  function noteName(way: OnItsWay, name: string): void {
    way.left = [...new Set([...way.left, way.to])].filter((left) => left !== name)
    way.to = name
  }

  async function standIn(way: OnItsWay): Promise<void> {
    for (const from of way.left) {
      if (await needs.place.standIn({ ...way, from })) way.linked.push(from)
    }
    noteChange()
  }

  async function endStandIn(way: OnItsWay): Promise<void> {
    for (const place of way.linked.splice(0)) await needs.place.endStandIn(place)
  }

  const followRenamed = () =>
    inTurn(async () => {
      for (const renamed of await needs.place.findRenamed()) {
        const way = onTheirWay.get(renamed.id)
        if (givenUp.has(renamed.id)) continue
        if (!way) begin(renamed)
        else if (way.linked.length > 0 && way.to !== renamed.to) {
          noteName(way, renamed.to)
          await endStandIn(way)
          await standIn(way)
        }
      }
    })

  const isReplaced = (folder: string, id: string | null) =>
    id !== null && places.get(id) !== folder && [...places.values()].includes(folder)

  /** Another folder may have had the place. */
  function take(id: string, folder: string): void {
    if (places.get(id) === folder) return
    for (const [other, place] of places) if (place === folder) places.delete(other)
    places.set(id, folder)
  }

  const findWay = (folder: string) =>
    [...onTheirWay.values()].find(
      ({ to, left, linked }) => to === folder || (left.includes(folder) && !linked.includes(folder)),
    )

  async function findKeyAtRest(projectName: string): Promise<string> {
    const known = [...places.values()].find((place) => encodeProjectKey(place) === projectName)
    if (known && !(await pathExists(known))) await followRenamed()
    const way = [...onTheirWay.values()].find(({ left }) => left.map(encodeProjectKey).includes(projectName))
    if (way && (way.isFollowed || !isAtWork(projectName))) {
      await Promise.race([way.done, pause(LONGEST_MS, undefined, { ref: false })])
    }
    const former = moved.get(projectName)
    const present = former && places.get(former.id)
    // In the old place there may be a new folder by now.
    if (!present || (await pathExists(former.from))) return projectName
    const key = encodeProjectKey(present)
    // It may be getting a further name.
    return key === projectName ? key : findKeyAtRest(key)
  }

  /** False when that takes too long. */
  async function awaitThings(folder: string): Promise<boolean> {
    for (let way = findWay(folder); way; way = findWay(folder)) {
      const limit = way.isFollowed ? LONGEST_MS : PATIENCE_MS
      const patience = way.begunAt + limit - performance.now()
      if (patience <= 0) return false
      await Promise.race([way.done, pause(patience, undefined, { ref: false })])
    }
    return true
  }

  return {
    isStandIn: (folder) =>
      [...onTheirWay.values()].some(({ from, linked }) => from === folder && linked.includes(folder)),

    async isSettled(folder) {
      if (!findWay(folder)) {
        if (places.size === 0) return true
        const id = await folderIdOf(folder)
        if (id === null || places.get(id) === folder) return true
        if (!places.has(id) && !isReplaced(folder, id)) return true
        await followRenamed()
        if (!findWay(folder)) take(id, folder)
      }
      return awaitThings(folder)
    },

    async readSteadily(read) {
      for (;;) {
        const before = changes
        const found = await read()
        if (changes === before) return found
      }
    },

    async beginFollowing(listener) {
      places = await needs.place.loadFolders()
      welcome = listener
      const arrivals = await needs.place.listArrivals()
      for (const arrival of new Map(arrivals.map((each) => [each.to, each])).values()) await tell(arrival)
    },

    followRenamed,

    async untilFollowed(folder) {
      await followRenamed()
      await [...onTheirWay.values()].find(({ from }) => from === folder)?.done
    },

    async findPresentKey(projectName, endWork) {
      await followRenamed()
      const way = [...onTheirWay.values()].find(({ from }) => encodeProjectKey(from) === projectName)
      if (!way) {
        // Workspaces that lie in it have to be found there, or they would go with it.
        await Promise.all([...onTheirWay.values()].map(({ to }) => awaitThings(to)))
        return projectName
      }
      // It is another one, which nobody has seen yet.
      if ((await entryAt(way.from))?.isDirectory()) throw refusal('PROJECT_NOT_FOUND')
      await endWork()
      for (const keeper of keepersOf(projectName)) letGo(keeper)
      await way.done
      return encodeProjectKey(way.to)
    },

    findKeyAtRest,

    keepName(projectName) {
      const keeper = { projectName, gone: Promise.withResolvers<void>() }
      keepers.add(keeper)
      return () => letGo(keeper)
    },

    async remember(folders) {
      const ids = await mapInOrder(folders, AT_ONCE, folderIdOf)
      // It may have been renamed just now, and another one made in its place.
      if (folders.some((folder, index) => isReplaced(folder, ids[index]!))) await followRenamed()
      const known = folders.flatMap((folder, index): [string, string][] => {
        const id = ids[index]
        // What has not followed yet has to find it later.
        const isWaiting = !id || onTheirWay.has(id) || givenUp.has(id) || findWay(folder)
        return isWaiting ? [] : [[id, folder]]
      })
      for (const [id, folder] of known) take(id, folder)
      await needs.place.noteFolders(new Map(known))
    },
  }
}
