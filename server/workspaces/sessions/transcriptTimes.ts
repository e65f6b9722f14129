import { closeSync, openSync, read, readSync } from 'node:fs'
import { basename, dirname, relative } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { WITHOUT_WAITING } from '../../base/files/openMode.ts'
import { readMany } from './readMany.ts'
import type { SessionsDatabase } from './sessionsDatabase.ts'
import { pathOf, type TranscriptFile } from './transcriptFolders.ts'

/** An entry notes its time behind the message, so that the end of a transcript has one, however long its last line is. */
const WINDOWS_BYTES = [8 * 1024, 1024 * 1024]
const ROWS_AT_ONCE = 1000
const TIMESTAMP = /"timestamp":"(\d{4}-[^"]+)"/g

export type DatedTranscript = Required<TranscriptFile>

export interface TranscriptTimes {
  /**
   * Until when each transcript goes, in milliseconds, by the times at its end. Those of the files tell nothing: after a
   * restore or a copy they are all new. One without any may go on for ever. What was read is kept over a restart.
   */
  readTranscriptTimes(files: TranscriptFile[]): Promise<DatedTranscript[]>
  forgetTranscriptTimes(paths: readonly string[]): Promise<void>
}

export function createTranscriptTimes(
  { paths, log }: Pick<Environment, 'paths' | 'log'>,
  { prepare, writeAll }: SessionsDatabase,
): TranscriptTimes {
  /** The data folder may move. */
  const placeOf = (folder: string) => relative(paths.getAppHomeDir(), folder)

  let lastComplaint = ''

  /** Whatever can't be kept is read again. */
  function complain(error: unknown): void {
    if (lastComplaint === messageOf(error)) return
    lastComplaint = messageOf(error)
    log.warn('The times of transcripts could not be kept:', lastComplaint)
  }

  /** Asks for many at once, which is several times quicker. */
  function recall(place: string, files: readonly TranscriptFile[]): void {
    const select = `
      SELECT changed_at, size, latest FROM json_each(?) AS asked
      LEFT JOIN transcript_times ON folder = ? AND session_id = asked.value ORDER BY asked.key
    `
    const ids = JSON.stringify(files.map(({ sessionId }) => sessionId))
    const rows = prepare<[number, number, number] | [null, null, null]>(select).raw().all(ids, place)
    for (const [index, file] of files.entries()) {
      const [changedAt, size, latest] = rows[index]!
      if (latest !== null && changedAt === file.changedAt && size === file.size) file.latest = latest
    }
  }

  return {
    async readTranscriptTimes(files) {
      const unknown = files.filter((file) => file.latest === undefined)
      for (const [folder, inFolder] of Map.groupBy(unknown, (file) => file.folder)) {
        const place = placeOf(folder)
        try {
          for (let from = 0; from < inFolder.length; from += ROWS_AT_ONCE) {
            if (from > 0) await nextTurn()
            recall(place, inFolder.slice(from, from + ROWS_AT_ONCE))
          }
        } catch (error) {
          complain(error)
        }
        const unread = inFolder.filter((file) => file.latest === undefined)
        const times = await readMany(unread, readLatestTime)
        for (const [index, file] of unread.entries()) file.latest = times[index]!
        await writeAll(unread, ({ sessionId, changedAt, size, latest }) => {
          const insert = `
            INSERT OR REPLACE INTO transcript_times (session_id, folder, changed_at, size, latest)
            VALUES (?, ?, ?, ?, ?)
          `
          prepare(insert).run(sessionId, place, changedAt, size, latest)
        }).catch(complain)
      }
      return files as DatedTranscript[]
    },

    async forgetTranscriptTimes(files) {
      for (const [folder, inFolder] of Map.groupBy(files, dirname)) {
        const place = placeOf(folder)
        await writeAll(inFolder, (file) => {
          const remove = 'DELETE FROM transcript_times WHERE folder = ? AND session_id = ?'
          prepare(remove).run(place, basename(file, '.jsonl'))
        }).catch(complain)
      }
    },
  }
}

const readLater = promisify(read)

async function readLatestTime(file: TranscriptFile, { onTheSpot }: { onTheSpot: boolean }): Promise<number> {
  let descriptor: number | undefined
  try {
    // Whoever knows the size has just asked about the file: only its bytes may still have to come from the disk.
    descriptor = openSync(pathOf(file), WITHOUT_WAITING)
    for (const bytes of WINDOWS_BYTES) {
      const window = Buffer.allocUnsafe(Math.min(bytes, file.size))
      const place = [window, 0, window.length, file.size - window.length] as const
      const bytesRead = onTheSpot
        ? readSync(descriptor, ...place)
        : (await readLater(descriptor, ...place)).bytesRead
      const text = window.toString('latin1', 0, bytesRead)
      const times = Array.from(text.matchAll(TIMESTAMP), ([, time]) => Date.parse(time!)).filter(
        Number.isFinite,
      )
      if (times.length > 0) return Math.max(...times)
    }
  } catch {
    // It is gone, or somebody else's.
  } finally {
    if (descriptor !== undefined) closeSync(descriptor)
  }
  return Number.MAX_VALUE
}
