import { closeSync, openSync, read } from 'node:fs'
import { promisify } from 'node:util'
import type { Environment } from '../../base/environment.ts'
import { readJsonlLines } from '../../base/transcript/readJsonlLines.ts'

const MEGABYTE = 1024 * 1024

interface TranscriptLimits {
  /** Larger transcripts are not read at all; without a finite number every one is. */
  maxFileBytes: number
  /** In longer lines the long strings are cut while they are read, so that the entry survives. */
  maxLineBytes: number
  maxStringBytes: number
  maxClampedLineBytes: number
}

const DEFAULT_LIMITS: TranscriptLimits = {
  maxFileBytes: 1024 * MEGABYTE,
  maxLineBytes: MEGABYTE,
  maxStringBytes: MEGABYTE / 4,
  maxClampedLineBytes: 8 * MEGABYTE,
}

/** Reads transcripts without ever holding a picture of many megabytes, or a file of gigabytes, in memory. */
export interface TranscriptReader {
  /** Whether to leave the file out. The purpose stands in the log, once for each file. */
  isTooLarge(file: string, bytes: number, purpose: string): boolean
  /**
   * As many lines at once as were read together, so who only wants the beginning asks for small chunks. What the
   * agent program has sent to the model, over and over again, is left out.
   */
  readLines(file: string, purpose: string, chunkBytes?: number): AsyncGenerator<string[], void, undefined>
}

export function createTranscriptReader(
  env: Environment,
  limits: TranscriptLimits = DEFAULT_LIMITS,
): TranscriptReader {
  const { maxFileBytes, maxLineBytes, maxStringBytes, maxClampedLineBytes } = limits
  const warnedOf = new Set<string>()

  return {
    isTooLarge(file, bytes, purpose) {
      if (!Number.isFinite(maxFileBytes) || bytes <= maxFileBytes) return false
      const warning = `[JSONL Parser] Skipping large file (${bytes} bytes): ${file} (${purpose})`
      if (!warnedOf.has(`${purpose} ${file}`)) env.log.warn(warning)
      warnedOf.add(`${purpose} ${file}`)
      return true
    },

    readLines(file, purpose, chunkBytes) {
      const tell = (words: string) => {
        if (env.variables.NODE_ENV === 'development') env.log.info(`[JSONL Parser] ${purpose} line ${words}`)
      }
      return readJsonlLines(file, {
        ...(chunkBytes && { highWaterMark: chunkBytes }),
        ignoredStart: '{"type":"api-request',
        maxLineBytes,
        clampOversizedLines: { maxStringBytes, maxOutputBytes: maxClampedLineBytes },
        onOversizedLine: ({ lineNumber, bytes }) =>
          tell(`${lineNumber} too large (${bytes} bytes), skipping`),
        onClampedLine: ({ lineNumber, bytes, clampedBytes }) =>
          tell(`${lineNumber} clamped (${bytes} → ${clampedBytes} bytes)`),
      })
    },
  }
}

const LINE_FEED = 0x0a
const LONGEST_LINE = 1024 * 1024

const readInto = promisify(read)

/**
 * Reads a file from one position to another in pieces that end with a line, without decoding anything. Answers
 * false, and stops, at a line that is too long for that, and where a piece isn't taken. A piece is only valid until
 * the call returns.
 */
export async function readWholeLines(
  file: string,
  range: { from: number; to: number },
  take: (bytes: Buffer) => boolean,
): Promise<boolean> {
  // Whoever knows the size has just asked about the file: only its bytes may still have to come from the disk.
  const descriptor = openSync(file, 'r')
  try {
    let position = range.from
    const chunk = Buffer.allocUnsafe(Math.min(range.to - position, LONGEST_LINE))
    let filled = 0
    while (position < range.to) {
      if (filled === chunk.length) return false
      const wanted = Math.min(range.to - position, chunk.length - filled)
      const { bytesRead } = await readInto(descriptor, chunk, filled, wanted, position)
      filled += bytesRead
      // Nothing comes when the file was cut short meanwhile.
      position = bytesRead === 0 ? range.to : position + bytesRead
      const end = position === range.to ? filled : chunk.lastIndexOf(LINE_FEED, filled - 1) + 1
      if (end > 0 && !take(chunk.subarray(0, end))) return false
      chunk.copyWithin(0, end, filled)
      filled -= end
    }
    return true
  } finally {
    closeSync(descriptor)
  }
}
