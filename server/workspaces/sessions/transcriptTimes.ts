import { closeSync, openSync, read } from 'node:fs'
import { promisify } from 'node:util'
import { mapInOrder } from '../../base/async/mapInOrder.ts'
import type { TranscriptFile } from './transcriptFolders.ts'

const FILES_AT_ONCE = 16
const MAX_KNOWN = 50_000
/** An entry notes its time behind the message, so that the end of a transcript has one, however long its last line is. */
const WINDOWS_BYTES = [8 * 1024, 1024 * 1024]
const TIMESTAMP = /"timestamp":"(\d{4}-[^"]+)"/g

/**
 * Until when each transcript goes, in milliseconds, by the times at its end. Those of the files tell nothing: after a
 * restore or a copy they are all new. One without any may go on for ever.
 */
export type ReadTranscriptTimes = (files: readonly TranscriptFile[]) => Promise<number[]>

export function createReadTranscriptTimes(): ReadTranscriptTimes {
  const known = new Map<string, Pick<TranscriptFile, 'changedAt' | 'size'> & { latest: number }>()

  return async (files) => {
    const times = files.map(({ path, changedAt, size }) => {
      const entry = known.get(path)
      return entry?.changedAt === changedAt && entry.size === size ? entry.latest : undefined
    })
    const unread = [...files.keys()].filter((index) => times[index] === undefined)
    if (known.size + unread.length > MAX_KNOWN) known.clear()
    await mapInOrder(unread, FILES_AT_ONCE, async (index) => {
      const { path, changedAt, size } = files[index]!
      const latest = await readLatestTime(path, size).catch(() => Number.MAX_VALUE)
      known.set(path, { changedAt, size, latest })
      times[index] = latest
    })
    return times as number[]
  }
}

const readInto = promisify(read)

async function readLatestTime(path: string, size: number): Promise<number> {
  // Whoever knows the size has just asked about the file: only its bytes may still have to come from the disk.
  const descriptor = openSync(path, 'r')
  try {
    for (const bytes of WINDOWS_BYTES) {
      const window = Buffer.allocUnsafe(Math.min(bytes, size))
      const { bytesRead } = await readInto(descriptor, window, 0, window.length, size - window.length)
      const text = window.toString('latin1', 0, bytesRead)
      const times = Array.from(text.matchAll(TIMESTAMP), ([, time]) => Date.parse(time!)).filter(
        Number.isFinite,
      )
      if (times.length > 0) return Math.max(...times)
    }
    return Number.MAX_VALUE
  } finally {
    closeSync(descriptor)
  }
}
