import { Readable } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isRecord } from '../../../contracts/isRecord.ts'
import { CLAMPED_STRING_MARKER_RE } from '../../base/transcript/stringClamper.ts'
import type { TranscriptEntry } from './transcriptEntry.ts'

/** In characters. What people and the agent say stays whole, unless somebody has pasted a book. */
const LONGEST_WORDS = 256 * 1024
/** What a tool was given or has answered: lately, and long ago. */
const LONGEST_OUTPUT = 16 * 1024
const LONGEST_OLD_OUTPUT = 100
/** The second copy of a tool's answer, which is kept for its details when it is small. */
const LARGEST_COPY = 1024

/** What the agent program notes about itself in every entry; no view of a conversation shows it. */
const BOOKKEEPING = new Set([
  ...['promptId', 'promptSource', 'turnOrigin', 'turnPosition', 'requestId', 'requestRef', 'requestedModel'],
  ...['apiBlockIndex', 'userType', 'entrypoint', 'version', 'gitBranch', 'permissionMode', 'parentUuid'],
  ...['permissionDecision', 'sourceToolAssistantUUID', 'forkedFrom', 'isSidechain'],
])

/** How much of a conversation was left out to keep its history small. */
export interface HistoryOmitted {
  toolResultCopies: number
  binaryParts: number
  shortenedTexts: number
}

export const nothingOmitted = (): HistoryOmitted => ({
  toolResultCopies: 0,
  binaryParts: 0,
  shortenedTexts: 0,
})

type Fields = Record<string, unknown>

/** Reduces the entries of a conversation, which it may alter, to what its history shows. */
export interface Replay {
  entries: TranscriptEntry[]
  omitted: HistoryOmitted
  add(entry: TranscriptEntry, isRecent: boolean): void
}

export function createReplay(): Replay {
  const entries: TranscriptEntry[] = []
  const omitted = nothingOmitted()
  let last: TranscriptEntry = {}

  function shortenFields(holder: Fields, fields: string[], limit: number): void {
    for (const field of fields) {
      const text = holder[field]
      if (typeof text !== 'string' || text.length <= limit) continue
      holder[field] = shortened(text, limit)
      omitted.shortenedTexts++
    }
  }

  function shortenAll(holder: Fields, limit: number): void {
    shortenFields(holder, Object.keys(holder), limit)
    for (const value of Object.values(holder)) if (isRecord(value)) shortenAll(value, limit)
  }

  /** The parts stay in their places, by which the progress of a run refers to them. */
  function slimPart(part: Fields, limit: number): void {
    if (isRecord(part.source) && typeof part.source.data === 'string') {
      part.source = { ...part.source, data: '' }
      omitted.binaryParts++
    }
    // Proves to the model that a thought is its own.
    if (part.type === 'thinking') delete part.signature
    shortenFields(part, ['text', 'thinking'], LONGEST_WORDS)
    if (part.type === 'tool_use' && isRecord(part.input)) shortenAll(part.input, limit)
    if (part.type !== 'tool_result') return
    shortenFields(part, ['content'], limit)
    if (!Array.isArray(part.content)) return
    for (const inner of part.content.filter(isRecord)) {
      shortenFields(inner, ['text'], limit)
      slimPart(inner, limit)
    }
  }

  return {
    entries,
    omitted,
    add(entry, isRecent) {
      const limit = isRecent ? LONGEST_OUTPUT : LONGEST_OLD_OUTPUT
      const slim: TranscriptEntry = {}
      for (const field in entry) {
        if (BOOKKEEPING.has(field)) continue
        if (field === 'toolUseResult' && isLargerThan(entry[field], LARGEST_COPY)) omitted.toolResultCopies++
        else slim[field] = entry[field]
      }
      // Every entry names its session and its folder anew: one copy of each is enough.
      if (slim.sessionId && slim.sessionId === last.sessionId) slim.sessionId = last.sessionId
      if (slim.cwd && slim.cwd === last.cwd) slim.cwd = last.cwd
      last = slim
      if (isRecord(slim.message)) {
        shortenFields(slim.message, ['content'], LONGEST_WORDS)
        const { content } = slim.message
        if (Array.isArray(content)) for (const part of content) if (isRecord(part)) slimPart(part, limit)
      }
      entries.push(slim)
    },
  }
}

/** Ends like a string that was cut while its line was read, whose count of bytes it takes over. */
function shortened(text: string, limit: number): string {
  const kept = text.slice(0, limit).replace(/[\uD800-\uDBFF]$/, '')
  const before = CLAMPED_STRING_MARKER_RE.exec(text.slice(-40))
  const bytes = Buffer.byteLength(text.slice(kept.length)) + Number(before?.[1] ?? 0)
  // A mere slice would hold on to the whole text.
  return Buffer.from(`${kept}…[已省略 ${bytes} 字节]`).toString()
}

/** Whether a value holds more text than that, roughly. */
function isLargerThan(value: unknown, limit: number): boolean {
  let left = limit
  const exceeds = (part: unknown): boolean => {
    left -= typeof part === 'string' ? part.length : 8
    return left < 0 || (isRecord(part) && Object.values(part).some(exceeds))
  }
  return exceeds(value)
}

const PIECE_BYTES = 128 * 1024
/** So many a character of a text takes at the most. */
const BYTES_PER_CHARACTER = 3

interface Answer {
  messages: object[]
  progressSnapshots: object[]
  historyOmitted: object
}

/**
 * The answer with the messages of a session as JSON, written piece by piece. A long conversation has tens of
 * thousands: in one go everybody else would wait for them, and they would stand in memory three times over.
 */
export function streamHistory({ messages, ...rest }: Answer): Readable {
  /** One message at a time: a single one in another script would make the text of all take twice the room. */
  function* texts() {
    yield '{"messages":['
    for (const [index, message] of messages.entries()) {
      if (index > 0) yield ','
      yield JSON.stringify(message)
    }
    yield `],${JSON.stringify(rest).slice(1)}`
  }
  async function* pieces() {
    let piece = Buffer.allocUnsafe(PIECE_BYTES)
    let filled = 0
    for (const text of texts()) {
      const needed = text.length * BYTES_PER_CHARACTER
      if (filled + needed > piece.length) {
        yield piece.subarray(0, filled)
        await nextTurn()
        piece = Buffer.allocUnsafe(Math.max(PIECE_BYTES, needed))
        filled = 0
      }
      filled += piece.write(text, filled)
    }
    yield piece.subarray(0, filled)
  }
  return Readable.from(pieces(), { highWaterMark: 1 })
}
