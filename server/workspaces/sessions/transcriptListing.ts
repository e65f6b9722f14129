import { type FSWatcher, statSync, watch } from 'node:fs'
import { basename } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import {
  describeFiles,
  describeNow,
  isTranscriptName,
  type TranscriptFile,
  transcriptNamesIn,
} from './transcriptFolders.ts'

/** Asking about each of so many takes longer than everything else about a list. */
const MANY = 2000
/** Of a great many changes at once, or on a disk of another machine, the system may not tell. */
const LOOK_AGAIN_MS = 10 * 60_000

/**
 * The transcripts that lie in a folder, as they are now; none for a folder that isn't there. One that has stayed as it
 * was is told by the same object, with all that somebody has learnt about it.
 */
export type ListTranscripts = (folder: string) => Promise<TranscriptFile[]>

/** By their sessions. */
type Files = Map<string, TranscriptFile>

/** A folder with so many transcripts that the system has to tell what changes in it. */
interface FollowedFolder {
  watcher: FSWatcher
  /** Another folder may have taken its place, of which the watch says nothing. */
  identity: string | null
  files: Files
  /** Names that have to be looked at again. */
  changed: Set<string>
  lookedAt: number
  reading: Promise<void> | null
}

export function createListTranscripts(
  { closing, log }: Pick<Environment, 'closing' | 'log'>,
  { many = MANY, now = () => performance.now() }: { many?: number; now?: () => number } = {},
): ListTranscripts {
  const known = new Map<string, Files>()
  const followed = new Map<string, FollowedFolder>()
  closing.add('the watch over the transcripts', () => {
    for (const folder of [...followed.keys()]) leave(folder)
  })

  function leave(folder: string): void {
    followed.get(folder)?.watcher.close()
    followed.delete(folder)
  }

  function follow(folder: string): void {
    try {
      const watcher = watch(folder, { persistent: false }, (_event, name) => {
        if (name === null) state.lookedAt = Number.NEGATIVE_INFINITY
        else state.changed.add(name)
      })
      const state: FollowedFolder = {
        watcher,
        identity: identityOf(folder),
        files: new Map(),
        changed: new Set(),
        lookedAt: Number.NEGATIVE_INFINITY,
        reading: null,
      }
      followed.set(folder, state)
      watcher.on('error', () => leave(folder))
    } catch (error) {
      log.warn(`The transcripts in ${folder} have to be looked at one by one:`, messageOf(error))
    }
  }

  async function look(folder: string, names: readonly string[]): Promise<Files> {
    const before = known.get(folder)
    const found = (await describeFiles(folder, names)).map((file) => {
      const same = before?.get(file.sessionId)
      return same?.changedAt === file.changedAt && same.size === file.size ? same : file
    })
    // Nearly in the order in which lists show them.
    found.sort((one, other) => other.changedAt - one.changedAt)
    const files = new Map(found.map((file) => [file.sessionId, file]))
    if (files.size > 0) known.set(folder, files)
    else known.delete(folder)
    return files
  }

  async function bringUpToDate(folder: string, state: FollowedFolder): Promise<void> {
    if (!state.reading && (now() - state.lookedAt > LOOK_AGAIN_MS || state.changed.size > many)) {
      const startedAt = now()
      state.changed.clear()
      const reading = namesIn(folder).then(async (names) => {
        state.files = await look(folder, names)
        state.lookedAt = startedAt
      })
      state.reading = reading.finally(() => {
        state.reading = null
      })
    }
    // What changes meanwhile stands among the changes, so that whoever comes later needs no reading of their own.
    await state.reading
    const names = [...state.changed].filter(isTranscriptName)
    state.changed.clear()
    for (const name of names) {
      const file = describeNow(folder, name)
      if (file) state.files.set(file.sessionId, file)
      else state.files.delete(basename(name, '.jsonl'))
    }
  }

  return async (folder) => {
    const state = followed.get(folder)
    if (state && state.identity !== identityOf(folder)) leave(folder)
    if (!followed.has(folder)) {
      const names = await namesIn(folder)
      if (names.length >= many && !followed.has(folder)) follow(folder)
      if (!followed.has(folder)) return [...(await look(folder, names)).values()]
    }
    const present = followed.get(folder)!
    await bringUpToDate(folder, present)
    return [...present.files.values()]
  }
}

const namesIn = (folder: string) => transcriptNamesIn(folder).catch(() => [])

function identityOf(folder: string): string | null {
  const facts = statSync(folder, { throwIfNoEntry: false })
  return facts ? `${facts.ino} ${facts.birthtimeMs}` : null
}
