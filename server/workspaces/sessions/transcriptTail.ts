import { open, stat } from 'node:fs/promises'
import { isSdkSyntheticTranscriptEntry } from '../../../contracts/conversation/transcriptEntries.ts'
import { parseLine } from './parseLine.ts'
import { sessionIdOf, type TranscriptEntry, toConversationEntry } from './transcriptEntry.ts'

export const SESSION_TAIL_BYTES = 512 * 1024
const MAX_ENTRIES = 100
const MAX_RESULTS = 32

export interface TranscriptTail {
  /** The last messages of the session, oldest first. */
  entries: TranscriptEntry[]
  /** Whether there is more than that. */
  truncated: boolean
}

/** Reads the end of a transcript, however long it is, and again only when it has changed. */
export type ReadSessionTranscriptTail = (file: string, sessionId: string) => Promise<TranscriptTail>

export function createReadSessionTranscriptTail(): ReadSessionTranscriptTail {
  const results = new Map<string, { version: string; tail: TranscriptTail }>()

  return async (file, sessionId) => {
    const { ino, size, mtimeMs, ctimeMs } = await stat(file)
    const key = `${file}\0${sessionId}`
    const version = [ino, size, mtimeMs, ctimeMs].join(' ')
    const known = results.get(key)
    if (known?.version === version) return known.tail

    const start = Math.max(0, size - SESSION_TAIL_BYTES)
    const bytes = Buffer.alloc(size - start)
    const handle = await open(file, 'r')
    let read = 0
    try {
      while (read < bytes.length) {
        const { bytesRead } = await handle.read(bytes, read, bytes.length - read, start + read)
        if (bytesRead === 0) break
        read += bytesRead
      }
    } finally {
      await handle.close()
    }
    // The first line is cut somewhere, perhaps within a character.
    const text = bytes.toString('utf8', start === 0 ? 0 : bytes.indexOf('\n') + 1, read)
    const entries: TranscriptEntry[] = []
    for (const entry of text.split('\n').flatMap((line) => parseLine(line).entries)) {
      const message = messageOf(sessionId, entry)
      if (message) entries.push(message)
    }
    const tail = {
      entries: entries.slice(-MAX_ENTRIES),
      truncated: start > 0 || entries.length > MAX_ENTRIES,
    }

    if (results.size >= MAX_RESULTS) results.delete(results.keys().next().value!)
    results.set(key, { version, tail })
    return tail
  }
}

/** Null for what belongs to another session, to a helper of the agent, or to the agent program itself. */
function messageOf(sessionId: string, entry: TranscriptEntry): TranscriptEntry | null {
  if (sessionIdOf(entry) !== sessionId || entry.isSidechain === true) return null
  if (isSdkSyntheticTranscriptEntry(entry)) return null
  const shown = toConversationEntry(entry)
  return shown?.message ? shown : null
}
