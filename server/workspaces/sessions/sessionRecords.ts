import { statSync } from 'node:fs'
import type { Environment } from '../../base/environment.ts'
import { createSessionCollector, type SessionRecord } from './sessionRecord.ts'
import type { TranscriptReader } from './transcriptLines.ts'
import { readWholeLines } from './wholeLines.ts'

const MINUTE_MS = 60_000
const TIME_TO_LIVE_MS = 60 * MINUTE_MS
const CLEANUP_INTERVAL_MS = 10 * MINUTE_MS
const MAX_ENTRIES = 10_000
const PURPOSE = 'parseJsonlSessions'

interface Entry {
  version: string
  records: SessionRecord[]
  cachedAt: number
}

/** What each transcript tells about its sessions, read again only when the file has changed. */
export interface SessionRecords {
  parseJsonlSessions(file: string): Promise<SessionRecord[]>
}

export function createSessionRecords(
  env: Environment,
  reader: TranscriptReader,
  { now = Date.now, maxEntries = MAX_ENTRIES }: { now?: () => number; maxEntries?: number } = {},
): SessionRecords {
  const cache = new Map<string, Entry>()
  const running = new Map<string, Promise<SessionRecord[]>>()
  let cleanedAt = now()

  async function parse(file: string): Promise<SessionRecord[]> {
    // Whoever asks has just listed the file: the system answers without the disk, and sooner than another thread.
    const { mtimeMs, mtime, size } = statSync(file)
    const version = `${mtimeMs}-${size}`
    const known = cache.get(file)
    if (known?.version === version) return known.records
    const records = reader.isTooLarge(file, size, PURPOSE) ? [] : await readSessions(file, size)
    for (const record of records) {
      record.lastActivity ||= mtime.toISOString()
      record.createdAt ||= record.lastActivity
      Object.freeze(record)
    }
    cache.delete(file)
    cache.set(file, { version, records, cachedAt: now() })
    if (now() - cleanedAt > CLEANUP_INTERVAL_MS || cache.size > maxEntries) cleanup()
    return records
  }

  async function readSessions(file: string, size: number): Promise<SessionRecord[]> {
    const quick = createSessionCollector()
    if (await readWholeLines(file, size, quick.add)) return quick.finish()
    // Somebody sent a picture: such lines are shortened while they are read.
    const careful = createSessionCollector()
    for await (const lines of reader.readLines(file, PURPOSE)) careful.add(Buffer.from(lines.join('\n')))
    return careful.finish()
  }

  /** Entries stand in the order in which they were cached. */
  function cleanup(): void {
    cleanedAt = now()
    const before = cache.size
    for (const [file, { cachedAt }] of cache) {
      if (now() - cachedAt > TIME_TO_LIVE_MS) cache.delete(file)
    }
    if (cache.size > maxEntries) {
      for (const file of [...cache.keys()].slice(0, Math.floor(cache.size / 2))) cache.delete(file)
    }
    const removed = before - cache.size
    if (removed > 0) {
      env.log.info(`🧹 Session cache cleanup: ${removed} entries removed, ${cache.size} remaining`)
    }
  }

  return {
    parseJsonlSessions(file) {
      const known = running.get(file)
      if (known) return known
      const parsing = parse(file).finally(() => running.delete(file))
      running.set(file, parsing)
      return parsing
    },
  }
}
