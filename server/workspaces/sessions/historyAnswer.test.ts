import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { streamHistory } from './replay.ts'

test('an answer is whole, however its messages fall into pieces', async () => {
  const rest = { progressSnapshots: [{ runId: 'r1' }], historyOmitted: { binaryParts: 1 } }
  // Of one byte a character and of three, small ones and one that fills several pieces.
  const messages = [10, 40_000, 5000, 500_000, 0, 43_000, 43_000].flatMap((length, index) => [
    { index, content: 'x'.repeat(length) },
    { index, content: '周'.repeat(length) },
  ])
  for (const list of [messages, []]) {
    expect(JSON.parse(await text(streamHistory({ messages: list, ...rest })))).toEqual({
      messages: list,
      ...rest,
    })
  }
})
