/*
 * Checks that an endless body fails with its code, while a short one keeps its status, headers and
 * text.
 */
import { expect, test } from 'vitest'
import { limitAnswer } from './limitAnswer.ts'

test('an answer without an end breaks off, and others arrive as they are', async () => {
  const megabyte = new Uint8Array(1024 * 1024)
  // Never closes; with chunks of 1 MiB the default limit of 16 MiB is passed at the seventeenth.
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(megabyte) })
  await expect(limitAnswer(new Response(endless)).text()).rejects.toMatchObject({ code: 'ANSWER_TOO_LONG' })

  const refusal = limitAnswer(new Response('busy', { status: 529, headers: { 'retry-after': '3' } }))
  expect([refusal.status, refusal.headers.get('retry-after'), await refusal.text()]).toEqual([
    529,
    '3',
    'busy',
  ])
})
