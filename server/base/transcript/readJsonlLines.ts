import { open } from 'node:fs/promises'
import { type ClampLimits, createStringClamper, type StringClamper } from './stringClamper.ts'

const LINE_FEED = 0x0a
const CARRIAGE_RETURN = 0x0d
const CHUNK_BYTES = 64 * 1024
const CHUNKS_AHEAD = 16

export interface OversizedLine {
  /** Counts every line of the file from 1 on, empty and skipped ones too. */
  lineNumber: number
  /** The length in the file, without the line feed. */
  bytes: number
}

export interface ClampedLineReport extends OversizedLine {
  /** The length of the line that was yielded. */
  clampedBytes: number
  clampedStrings: number
}

export interface ReadJsonlOptions {
  /** Longer lines are skipped, or clamped. */
  maxLineBytes?: number
  /** Hears of every line that was skipped. */
  onOversizedLine?: (line: OversizedLine) => void
  /** Shortens the string values of an oversized line instead of skipping it. */
  clampOversizedLines?: ClampLimits
  onClampedLine?: (line: ClampedLineReport) => void
  /** Lines that begin like this are left out. */
  ignoredStart?: string
  /** How much is read at once. */
  highWaterMark?: number
}

/**
 * The lines of a JSON-lines file, without their line ends, as many at once as were read together. A line's size
 * is known before anything of it is decoded: several requests that read the same transcripts, with screenshots of
 * many megabytes in one line, would otherwise fill the heap.
 */
export async function* readJsonlLines(
  filePath: string,
  options: ReadJsonlOptions = {},
): AsyncGenerator<string[], void, undefined> {
  const { maxLineBytes = Number.POSITIVE_INFINITY, ignoredStart = '' } = options
  const ignored = Buffer.from(ignoredStart)
  const line = createLine(maxLineBytes, options)
  const finish = (lines: string[]) => {
    const text = line.finish()
    if (text !== undefined && !(ignoredStart && text.startsWith(ignoredStart))) lines.push(text)
  }
  for await (const chunk of readChunks(filePath, options.highWaterMark ?? CHUNK_BYTES)) {
    const lines: string[] = []
    let from = 0
    for (let end = chunk.indexOf(LINE_FEED); end !== -1; end = chunk.indexOf(LINE_FEED, from)) {
      if (line.isEmpty() && end - from <= maxLineBytes) {
        line.pass()
        if (!beginsWith(chunk, from, ignored)) lines.push(decode(chunk, from, end))
      } else {
        line.add(chunk.subarray(from, end))
        finish(lines)
      }
      from = end + 1
    }
    line.add(chunk.subarray(from))
    if (lines.length > 0) yield lines
  }
  if (line.isEmpty()) return
  const last: string[] = []
  finish(last)
  yield last
}

function beginsWith(bytes: Buffer, from: number, start: Buffer): boolean {
  for (let at = 0; at < start.length; at++) if (bytes[from + at] !== start[at]) return false
  return start.length > 0
}

/** The bytes of a file in order. A chunk is only valid until the next one is asked for. */
async function* readChunks(filePath: string, chunkBytes: number): AsyncGenerator<Buffer, void, undefined> {
  const file = await open(filePath, 'r')
  try {
    let chunk = Buffer.allocUnsafe(chunkBytes)
    let spare = chunk.subarray(0, 0)
    let reading = file.read(chunk)
    for (;;) {
      const { bytesRead } = await reading
      if (bytesRead === 0) return
      // What follows is fetched while the caller works on this chunk. After a full one that is several at
      // once, since each trip to the disk costs more than the reading.
      const wanted = bytesRead === chunk.length ? CHUNKS_AHEAD * chunkBytes : 1
      if (spare.length < wanted) spare = Buffer.allocUnsafe(wanted)
      reading = file.read(spare)
      reading.catch(() => {})
      yield chunk.subarray(0, bytesRead)
      ;[chunk, spare] = [spare, chunk]
    }
  } finally {
    await file.close()
  }
}

/** The line that is being put together from several chunks. */
function createLine(maxLineBytes: number, options: ReadJsonlOptions) {
  let lineNumber = 0
  let pieces: Buffer[] = []
  let bytes = 0
  let clamper: StringClamper | undefined

  function takeText(): string | undefined {
    if (bytes <= maxLineBytes) {
      const whole = pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces, bytes)
      return decode(whole, 0, whole.length)
    }
    const { line, clampedStrings = 0 } = clamper?.finish() ?? {}
    if (!line) {
      report(options.onOversizedLine, { lineNumber, bytes })
      return undefined
    }
    const clampedBytes = textEnd(line, 0, line.length)
    report(options.onClampedLine, { lineNumber, bytes, clampedBytes, clampedStrings })
    return line.toString('utf8', 0, clampedBytes)
  }

  return {
    isEmpty: () => bytes === 0,
    /** Counts a line that needed no putting together. */
    pass: () => {
      lineNumber++
    },
    add(piece: Buffer): void {
      if (piece.length === 0) return
      bytes += piece.length
      if (clamper) {
        clamper.feed(piece)
      } else if (bytes <= maxLineBytes) {
        pieces.push(Buffer.from(piece))
      } else {
        if (options.clampOversizedLines) {
          clamper = createStringClamper(options.clampOversizedLines)
          for (const earlier of pieces) clamper.feed(earlier)
          clamper.feed(piece)
        }
        pieces = []
      }
    },
    /** Its text, or undefined when it is skipped; what follows belongs to the next line. */
    finish(): string | undefined {
      lineNumber++
      const text = takeText()
      pieces = []
      bytes = 0
      clamper = undefined
      return text
    },
  }
}

const decode = (bytes: Buffer, from: number, end: number) =>
  bytes.toString('utf8', from, textEnd(bytes, from, end))

const textEnd = (bytes: Buffer, from: number, end: number) =>
  end > from && bytes[end - 1] === CARRIAGE_RETURN ? end - 1 : end

/** A listener's failure is its own: the reading goes on. */
function report<Line>(listener: ((line: Line) => void) | undefined, line: Line): void {
  try {
    listener?.(line)
  } catch {}
}
