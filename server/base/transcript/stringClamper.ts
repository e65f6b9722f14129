const QUOTE = 0x22
const BACKSLASH = 0x5c
const LETTER_U = 0x75

/** Stands at the end of every string value that was shortened; the group is the number of bytes left out. */
export const CLAMPED_STRING_MARKER_RE = /…\[已省略 (\d+) 字节\]$/

const markerFor = (droppedBytes: number) => Buffer.from(`…[已省略 ${droppedBytes} 字节]`, 'utf8')

export interface ClampLimits {
  /** How many bytes of each string's JSON text survive. */
  maxStringBytes: number
  /** A line that is longer than this even after shortening is given up. */
  maxOutputBytes: number
}

interface ClampedLine {
  /** Undefined when the line grew past `maxOutputBytes`. */
  line: Buffer | undefined
  clampedStrings: number
}

export interface StringClamper {
  /** Takes the next piece of the line. Nothing of it is kept: its bytes may be overwritten afterwards. */
  feed(piece: Buffer): void
  finish(): ClampedLine
}

/**
 * Shortens the long strings of one JSON line while its bytes stream past, so that a line of many megabytes
 * stays valid JSON without ever being held. It knows no more of JSON than how a string is written.
 */
export function createStringClamper({ maxStringBytes, maxOutputBytes }: ClampLimits): StringClamper {
  const output = collectBytes(maxOutputBytes)
  let place: 'structure' | 'string' | 'dropped' = 'structure'
  let escaped = false
  let unicodeDigitsLeft = 0
  let stringBytes = 0
  let droppedBytes = 0
  let clampedStrings = 0

  /** Goes to the byte after the next opening quotation mark. */
  function passStructure(bytes: Buffer, from: number): number {
    const quote = bytes.indexOf(QUOTE, from)
    if (quote === -1) return bytes.length
    place = 'string'
    stringBytes = 0
    return quote + 1
  }

  /** Goes to the byte after the string, or to the first byte past the limit at which it may be cut. */
  function passString(bytes: Buffer, from: number): number {
    for (let at = from; at < bytes.length; at++) {
      const byte = bytes[at]!
      if (escaped) {
        escaped = false
        if (byte === LETTER_U) unicodeDigitsLeft = 4
      } else if (unicodeDigitsLeft > 0) {
        unicodeDigitsLeft--
      } else if (byte === QUOTE) {
        place = 'structure'
        return at + 1
      } else if (stringBytes >= maxStringBytes && !isInsideCharacter(byte)) {
        place = 'dropped'
        droppedBytes = 0
        return at
      } else if (byte === BACKSLASH) {
        escaped = true
      }
      stringBytes++
    }
    return bytes.length
  }

  /** Goes to the closing quotation mark and counts what lies before it. */
  function passDropped(bytes: Buffer, from: number): number {
    let end = bytes.indexOf(QUOTE, from)
    while (end !== -1 && isEscaped(bytes, from, end, escaped)) end = bytes.indexOf(QUOTE, end + 1)
    if (end === -1) {
      escaped = isEscaped(bytes, from, bytes.length, escaped)
      droppedBytes += bytes.length - from
      return bytes.length
    }
    escaped = false
    droppedBytes += end - from
    clampedStrings++
    output.add(markerFor(droppedBytes))
    place = 'string'
    return end
  }

  return {
    feed(bytes) {
      let keptFrom = 0
      let at = 0
      while (at < bytes.length && !output.overflowed()) {
        const before = place
        if (before === 'structure') at = passStructure(bytes, at)
        else if (before === 'string') at = passString(bytes, at)
        else at = passDropped(bytes, at)
        if (before === 'dropped') keptFrom = at
        else if (place === 'dropped') output.add(bytes.subarray(keptFrom, at))
      }
      if (place !== 'dropped') output.add(bytes.subarray(keptFrom))
    },
    finish: () => ({ line: output.bytes(), clampedStrings }),
  }
}

/** True for the second and later bytes of a character that takes several in UTF-8. */
const isInsideCharacter = (byte: number) => (byte & 0xc0) === 0x80

/**
 * Whether an odd number of backslashes stands before a byte. Searching for quotation marks and looking back
 * like this is many times faster than walking through megabytes of picture data.
 */
function isEscaped(bytes: Buffer, from: number, at: number, firstIsEscaped: boolean): boolean {
  let first = at
  while (first > from && bytes[first - 1] === BACKSLASH) first--
  const isOdd = (at - first) % 2 === 1
  return first === from && firstIsEscaped ? !isOdd : isOdd
}

/** Collects copies: a piece that is kept would hold on to the whole chunk that it was read in. */
function collectBytes(limit: number) {
  let collected = Buffer.alloc(0)
  let length = 0
  let overflow = false
  return {
    overflowed: () => overflow,
    add(bytes: Buffer): void {
      const needed = length + bytes.length
      if (overflow || needed > limit) {
        overflow = true
        collected = Buffer.alloc(0)
        return
      }
      if (needed > collected.length) {
        const larger = Buffer.allocUnsafe(Math.min(limit, Math.max(needed, collected.length * 2, 4096)))
        collected.copy(larger, 0, 0, length)
        collected = larger
      }
      bytes.copy(collected, length)
      length = needed
    },
    bytes: () => (overflow ? undefined : collected.subarray(0, length)),
  }
}
