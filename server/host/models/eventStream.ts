import { Degradation } from './stoppableCall.ts'

/** More than any event needs; a stream that never ends one is broken. */
const MAX_PENDING = 1_000_000

/**
 * Cuts a stream of server-sent events into the data of each event, wherever the network has cut it:
 * inside a character, inside a line end, or between the two line ends that close an event.
 */
export function createEventSplitter() {
  const decoder = new TextDecoder()
  let pending = ''
  return {
    /** The data of every event that these bytes complete. */
    *push(bytes: Uint8Array): Generator<string> {
      // A lone CR at the end stays pending, and its LF completes the pair here next time.
      const blocks = (pending + decoder.decode(bytes, { stream: true }))
        .replaceAll('\r\n', '\n')
        .split('\n\n')
      pending = blocks.pop()!
      yield* blocks.flatMap(dataOf)
      if (pending.length > MAX_PENDING) throw new Degradation('invalid-response')
    },
    /** The last event, when the stream ended without closing it. */
    end: (): string[] => dataOf(pending + decoder.decode()),
  }
}

function dataOf(block: string): string[] {
  const lines = block.split(/\r?\n/).filter((line) => line.startsWith('data:'))
  const data = lines.map((line) => line.slice('data:'.length).trimStart()).join('\n')
  return data.trim() === '' || data.trim() === '[DONE]' ? [] : [data]
}
