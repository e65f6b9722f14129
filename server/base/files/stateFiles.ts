import { copyFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { createKeyedTurns } from '../async/createTurns.ts'
import { canonicalJson } from '../data/canonicalJson.ts'
import { hasTooManyValues } from '../data/hasTooManyValues.ts'
import { recordOf } from '../data/jsonValues.ts'
import { AppError, codeOf } from '../errors.ts'
import type { Log } from '../log.ts'
import { holdingAgentLock } from './agentFileLock.ts'
import { writeJsonFileAtomic } from './atomicFile.ts'
import { assertRealPathInside } from './pathInside.ts'
import { readSmallFile } from './readSmallFile.ts'
import { withUnknownFields } from './unknownFields.ts'

interface UpdateOptions {
  /** What to do when the file is there but holds no JSON: refuse the change, or keep a copy and begin anew. */
  damaged?: 'refuse' | 'setAside'
  mode?: number
  /**
   * For whoever writes the file anew from what this release knows of it, and gives that: whatever else stands there was
   * written by a newer one, and stays.
   */
  known?: (stored: unknown) => unknown
  /** The agent program writes the file, too: both hold the folder `<file>.lock` from reading to writing. */
  withAgent?: boolean
  /** A folder in which agents write: a file that they have linked to something outside stays as it is. */
  within?: string
}

/**
 * The JSON files in which subsystems keep state. Writers of one file wait for one another, each sees what
 * the one before has written, and a file that can't be read is never taken for an empty one.
 */
export interface StateFiles {
  /** The parsed contents; undefined when there is no file. Fails when it is damaged or unreadable. */
  read(path: string): Promise<unknown>
  /**
   * Reads, changes and replaces the file in one turn. The change gets undefined for a missing file and
   * answers the new contents, or undefined to leave everything as it is.
   */
  update<T>(path: string, change: (current: unknown) => T | Promise<T>, options?: UpdateOptions): Promise<T>
  /** Runs something else in the file's turn, a removal for instance. */
  inTurn<T>(path: string, work: () => Promise<T>): Promise<T>
}

/** Years of use stay far below; what an agent leaves in a workspace may not. */
const MOST_BYTES = 64 * 1024 * 1024
const MOST_VALUES = 3_000_000
/** Longer than the agent program takes from reading a file to writing it, where nothing holds it up. */
const AGENT_WRITES_MS = 25
/** A busy machine holds it up as it holds us up, at worst several times. */
const TIMES_OURS = 10
const LONGEST_LOOK_MS = 500
const MOST_TRIES = 10

export function createStateFiles(log: Log): StateFiles {
  const turns = createKeyedTurns()
  const inTurn: StateFiles['inTurn'] = (path, work) => turns(resolve(path), work)

  async function replace<T>(
    path: string,
    change: (current: unknown) => T | Promise<T>,
    { damaged = 'refuse', mode, known }: UpdateOptions,
  ): Promise<{ current: unknown; next: T }> {
    let current: unknown
    try {
      current = await read(path)
    } catch (error) {
      if (damaged === 'refuse' || codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
      const copy = `${path}.damaged-${new Date().toISOString().replaceAll(':', '-')}`
      await copyFile(path, copy)
      log.warn(`[StateFiles] ${path} could not be read; its contents are kept as ${copy}`)
    }
    // A copy, since the change may alter what it gets.
    const stored = known && structuredClone(current)
    const next = withUnknownFields(await change(current), stored, known?.(stored))
    if (next !== undefined) await writeJsonFileAtomic(path, next, mode === undefined ? {} : { mode })
    return { current, next }
  }

  /**
   * While somebody else holds the lock, the agent program writes all the same: what it has read before, perhaps, and
   * the change would be lost.
   */
  async function replaceBesideAgents<T>(
    path: string,
    change: (current: unknown) => T | Promise<T>,
    options: UpdateOptions,
  ): Promise<T> {
    for (let tries = 1; ; tries++) {
      let tookMs = 0
      const { current, next } = await holdingAgentLock(path, async () => {
        const startedAt = performance.now()
        const replaced = await replace(path, change, options)
        tookMs = performance.now() - startedAt
        return replaced
      })
      if (next === undefined || tries === MOST_TRIES) return next
      await pause(Math.min(Math.max(AGENT_WRITES_MS, TIMES_OURS * tookMs), LONGEST_LOOK_MS))
      if (hasStayed(current, next, await read(path).catch(() => null))) return next
    }
  }

  return {
    read,
    inTurn,
    update: (path, change, options = {}) =>
      inTurn(path, async () => {
        if (options.within) await assertRealPathInside(options.within, path)
        if (options.withAgent) return replaceBesideAgents(path, change, options)
        return (await replace(path, change, options)).next
      }),
  }
}

/** Whether a file still holds what was changed in it, whatever else others have written. */
function hasStayed(before: unknown, written: unknown, now: unknown): boolean {
  const [old, wanted, found] = [before, written, now].map(recordOf) as [object, object, object]
  const fieldOf = (document: object, name: string) => canonicalJson((document as never)[name] ?? null)
  return Object.keys({ ...old, ...wanted })
    .filter((name) => fieldOf(old, name) !== fieldOf(wanted, name))
    .every((name) => fieldOf(found, name) === fieldOf(wanted, name))
}

async function read(path: string): Promise<unknown> {
  let text: string
  try {
    text = await readSmallFile(path, { mostBytes: MOST_BYTES })
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
  if (hasTooManyValues(text, MOST_VALUES)) {
    throw new AppError('FILE_TOO_LARGE', `${path} holds too many values`, { statusCode: 409 })
  }
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  } catch (cause) {
    throw new AppError('STATE_FILE_DAMAGED', `The file ${path} is damaged and was left untouched`, { cause })
  }
}
