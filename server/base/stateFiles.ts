import { copyFile, readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { holdingAgentLock } from './agentFileLock.ts'
import { writeJsonFileAtomic } from './atomicFile.ts'
import { createKeyedTurns } from './createTurns.ts'
import { AppError, codeOf } from './errors.ts'
import type { Log } from './log.ts'

interface UpdateOptions {
  /** What to do when the file is there but holds no JSON: refuse the change, or keep a copy and begin anew. */
  damaged?: 'refuse' | 'setAside'
  mode?: number
  /** The agent program writes the file, too: both hold the folder `<file>.lock` from reading to writing. */
  withAgent?: boolean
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

export function createStateFiles(log: Log): StateFiles {
  const turns = createKeyedTurns()
  const inTurn: StateFiles['inTurn'] = (path, work) => turns(resolve(path), work)

  async function replace<T>(
    path: string,
    change: (current: unknown) => T | Promise<T>,
    { damaged = 'refuse', mode }: UpdateOptions,
  ): Promise<T> {
    let current: unknown
    try {
      current = await read(path)
    } catch (error) {
      if (damaged === 'refuse' || codeOf(error) !== 'STATE_FILE_DAMAGED') throw error
      const copy = `${path}.damaged-${new Date().toISOString().replaceAll(':', '-')}`
      await copyFile(path, copy)
      log.warn(`[StateFiles] ${path} could not be read; its contents are kept as ${copy}`)
    }
    const next = await change(current)
    if (next !== undefined) await writeJsonFileAtomic(path, next, mode === undefined ? {} : { mode })
    return next
  }

  return {
    read,
    inTurn,
    update: (path, change, options = {}) =>
      inTurn(path, () => {
        const work = () => replace(path, change, options)
        return options.withAgent ? holdingAgentLock(path, work) : work()
      }),
  }
}

async function read(path: string): Promise<unknown> {
  let text: string
  try {
    text = await readFile(path, 'utf8')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined
    throw error
  }
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  } catch (cause) {
    throw new AppError('STATE_FILE_DAMAGED', `The file ${path} is damaged and was left untouched`, { cause })
  }
}
