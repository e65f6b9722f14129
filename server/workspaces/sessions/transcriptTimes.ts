import { open } from 'node:fs/promises'
import { mapInOrder } from '../../base/mapInOrder.ts'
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
  const known = new Map<string, { version: string; latest: number }>()
  const versionOf = ({ changedAt, size }: TranscriptFile) => `${changedAt}-${size}`
  const recall = (file: TranscriptFile) => {
    const entry = known.get(file.path)
    return entry?.version === versionOf(file) ? entry.latest : undefined
  }

  return async (files) => {
    const unread = files.filter((file) => recall(file) === undefined)
    if (known.size + unread.length > MAX_KNOWN) known.clear()
    const read = new Map<TranscriptFile, number>()
    await mapInOrder(unread, FILES_AT_ONCE, async (file) => {
      const latest = await readLatestTime(file).catch(() => Number.MAX_VALUE)
      read.set(file, latest)
      known.set(file.path, { version: versionOf(file), latest })
    })
    return files.map((file) => read.get(file) ?? recall(file) ?? Number.MAX_VALUE)
  }
}

async function readLatestTime({ path, size }: TranscriptFile): Promise<number> {
  const handle = await open(path, 'r')
  try {
    for (const bytes of WINDOWS_BYTES) {
      const window = Buffer.allocUnsafe(Math.min(bytes, size))
      const { bytesRead } = await handle.read(window, 0, window.length, size - window.length)
      const text = window.toString('latin1', 0, bytesRead)
      const times = Array.from(text.matchAll(TIMESTAMP), ([, time]) => Date.parse(time!)).filter(
        Number.isFinite,
      )
      if (times.length > 0) return Math.max(...times)
    }
    return Number.MAX_VALUE
  } finally {
    await handle.close()
  }
}
