import { parseLine } from './parseLine.ts'
import { sessionIdOf } from './transcriptEntry.ts'
import type { TranscriptReader } from './transcriptLines.ts'

const MAX_KNOWN = 50_000
/** The agent program notes a few things about itself before the first message, which has both. */
const MAX_LINES = 100
const CHUNK_BYTES = 4096

export interface TranscriptHead {
  /** The session of the first entry. */
  sessionId?: string
  /** The folder in which the session was started. */
  cwd?: string
}

/** How a transcript begins. Nobody ever writes there again, so that it is read once. */
export interface TranscriptHeads {
  /** Empty for a file that can't be read, or has hardly begun. */
  read(file: string): Promise<TranscriptHead>
}

export function createTranscriptHeads(reader: TranscriptReader): TranscriptHeads {
  const known = new Map<string, TranscriptHead>()

  async function readHead(file: string): Promise<TranscriptHead> {
    const head: TranscriptHead = {}
    let count = 0
    for await (const lines of reader.readLines(file, 'readTranscriptHead', CHUNK_BYTES)) {
      for (const line of lines) {
        for (const entry of parseLine(line).entries) {
          const sessionId = sessionIdOf(entry)
          if (head.sessionId === undefined && sessionId) head.sessionId = sessionId
          if (head.cwd === undefined && typeof entry.cwd === 'string') head.cwd = entry.cwd
        }
        count++
        if ((head.sessionId && head.cwd) || count === MAX_LINES) return head
      }
    }
    return head
  }

  return {
    async read(file) {
      const before = known.get(file)
      if (before) return before
      const head = await readHead(file).catch((): TranscriptHead => ({}))
      if (known.size >= MAX_KNOWN) known.clear()
      if (head.sessionId && head.cwd) known.set(file, head)
      return head
    },
  }
}
