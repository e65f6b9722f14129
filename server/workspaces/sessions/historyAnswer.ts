import { Readable } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'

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
