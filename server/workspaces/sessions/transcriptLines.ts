import type { Environment } from '../../base/environment.ts'
import { readJsonlLines } from '../../base/transcript/readJsonlLines.ts'

const MEGABYTE = 1024 * 1024

export interface TranscriptLimits {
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
