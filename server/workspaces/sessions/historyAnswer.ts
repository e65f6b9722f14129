import { Readable } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'

const MESSAGES_AT_ONCE = 250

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
  async function* pieces() {
    yield '{"messages":['
    for (let from = 0; from < messages.length; from += MESSAGES_AT_ONCE) {
      const list = Buffer.from(JSON.stringify(messages.slice(from, from + MESSAGES_AT_ONCE)))
      // The bracket that opens the list makes room for the comma between two pieces.
      list.write(',')
      yield list.subarray(from === 0 ? 1 : 0, -1)
      await nextTurn()
    }
    yield `],${JSON.stringify(rest).slice(1)}`
  }
  return Readable.from(pieces(), { highWaterMark: 1 })
}
