/*
 * Checks what parseJsonlSessions tells about transcripts that are written, extended, replaced or
 * cut on disk, and how a title is made from the first words. Each test works on its own
 * environment, renewed before it and ended after it. Within a test the same sessions object is
 * asked again after a change, so that what it remembers from earlier readings is tested along with
 * the reading itself.
 */
import { appendFileSync, renameSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { buildSessionSummaryFromContent, createSessionRecords } from './sessionRecords.ts'
import { createTestSessions, type TestSessions, turnOf } from './testSessions.ts'
import { createTranscriptReader } from './transcriptLines.ts'

let it: TestSessions
beforeEach(() => {
  it = createTestSessions()
})
afterEach(() => it.end())

test('lines are told apart in every form in which they are written', async () => {
  const key = it.addWorkspace('sales')
  const [question, answer] = turnOf('s1', 'What does {"message":{ mean?') as [object, object]
  // Inside a string its quotation marks are written escaped, so the search for two entries glued
  // together must not find this one.
  const trap = '}{"message":{"role":"user"},"sessionId":"s1"'
  const entries = [
    question,
    answer,
    { ...answer, isSidechain: true },
    { ...answer, type: 'api-request-blob' },
    { type: 'api-request-blob', sessionId: 's1', message: { role: 'user', content: 'copy' } },
    { type: 'progress', sessionId: 's1', data: { message: { role: 'user' } } },
    { type: 'attachment', sessionId: 's1', attachment: { type: 'queued_command', prompt: 'and this' } },
    { type: 'attachment', sessionId: 's1', attachment: { type: 'date', message: 'x' } },
    { ...answer, sessionId: 's2' },
    { ...answer, message: { role: 'assistant', content: trap } },
    JSON.stringify(answer) + JSON.stringify(answer),
    `${JSON.stringify(answer)}{"parentUuid":"cut`,
    '',
  ]
  const file = it.writeTranscript(key, 's1', entries)
  const find = async () =>
    (await it.sessions.parseJsonlSessions(file)).map((each) => [each.id, each.messageCount])
  // For s1 count the question, the answer, the queued command, the answer holding the trap, two
  // glued answers and the one before the cut entry: 7. The side chain, the blobs, the progress and
  // the date add nothing.
  expect(await find()).toEqual([
    ['s1', 7],
    ['s2', 1],
  ])
  // With a line too long for a piece, the others are told apart one by one.
  const picture = { type: 'image', source: { type: 'base64', data: 'A'.repeat(3_000_000) } }
  appendFileSync(file, `${JSON.stringify({ ...answer, message: { role: 'user', content: [picture] } })}\n`)
  expect(await find()).toEqual([
    ['s1', 8],
    ['s2', 1],
  ])
})

test('a transcript of several megabytes is counted to its last line, which may lack its end', async () => {
  const key = it.addWorkspace('sales')
  const turns = Array.from({ length: 300 }, () =>
    turnOf('s1', 'long '.repeat(2000), { answer: 'yes' }),
  ).flat()
  const file = it.writeTranscript(key, 's1', turns)
  // The last line loses its final byte; 300 turns of two messages must still give 600.
  truncateSync(file, statSync(file).size - 1)
  expect(await it.sessions.parseJsonlSessions(file)).toMatchObject([{ id: 's1', messageCount: 600 }])
})

test('however a transcript has changed, it tells the same as if it were read for the first time', async () => {
  const key = it.addWorkspace('sales')
  const linesOf = (entries: object[]) => entries.map((entry) => `${JSON.stringify(entry)}\n`).join('')
  const first = linesOf(turnOf('s1', 'the first words'))
  // Long enough that nothing but the beginning tells the two apart.
  const rest = linesOf(turnOf('s1', 'long '.repeat(2000)))
  const later = linesOf(turnOf('s1', 'more'))
  // A third of the two lines ends inside a line, so the count stays at 6 until the remainder
  // follows.
  const half = Math.floor(later.length / 3)
  const file = it.writeTranscript(key, 's1', [])
  // The steps build on each other, so their order matters: each finds the file and the memory left
  // by the one before. Writing anew keeps the inode, so there only the checksum shows that the
  // earlier end is gone.
  const changes: [what: string, change: () => void, messages: number, summary: string][] = [
    ['written', () => writeFileSync(file, first + rest), 4, 'the first words'],
    ['written on', () => appendFileSync(file, later), 6, 'the first words'],
    [
      'written on, up to the middle of a line',
      () => appendFileSync(file, later.slice(0, half)),
      6,
      'the first words',
    ],
    ['written on from there', () => appendFileSync(file, later.slice(half)), 8, 'the first words'],
    [
      'replaced by a longer one',
      () => {
        // 'other' is as long as 'first', and what follows begins with the same bytes as before.
        // The old mark would therefore still fit; only the new inode, which the renaming brings,
        // tells the files apart.
        writeFileSync(`${file}.new`, first.replace('first', 'other') + rest + later.repeat(4))
        renameSync(`${file}.new`, file)
      },
      12,
      'the other words',
    ],
    ['written anew, and longer', () => writeFileSync(file, later + first + rest.repeat(5)), 14, 'more'],
    ['cut short', () => writeFileSync(file, first), 2, 'the first words'],
  ]
  for (const [what, change, messageCount, summary] of changes) {
    change()
    // Made anew in each round, it remembers nothing and has to read from the beginning.
    const fresh = createSessionRecords(it.env, createTranscriptReader(it.env))
    const records = await it.sessions.parseJsonlSessions(file)
    expect(records, what).toEqual(await fresh.parseJsonlSessions(file))
    expect(records, what).toMatchObject([{ messageCount, summary }])
  }
})

test('who asks while a transcript is read hears what has been written since', async () => {
  const key = it.addWorkspace('sales')
  const file = it.writeTranscript(key, 's1', [{ type: 'queue-operation', sessionId: 's1' }])
  // Not awaited, but the size is taken before the call returns, so this reading ends where the
  // file ended before the append.
  const first = it.sessions.parseJsonlSessions(file)
  appendFileSync(file, `${JSON.stringify(turnOf('s1', 'What now?')[0])}\n`)
  expect(await it.sessions.parseJsonlSessions(file)).toMatchObject([{ summary: 'What now?' }])
  expect(await first).not.toMatchObject([{ summary: 'What now?' }])
  // If the older reading finished last, its result is the one in the cache; its version no longer
  // fits, and the file is read again.
  expect(await it.sessions.parseJsonlSessions(file)).toMatchObject([{ summary: 'What now?' }])
})

test('a transcript that is too large is left out, and that is said once', async () => {
  const key = it.addWorkspace('sales')
  const file = it.writeTranscript(key, 's1', turnOf('s1', 'words'))
  const limits = { maxLineBytes: 1000, maxStringBytes: 1000, maxClampedLineBytes: 1000 }
  const reader = createTranscriptReader(it.env, { maxFileBytes: 10, ...limits })
  for (const _ of 'ab') {
    // New records in both rounds have no cache to answer from, so the single log line has to come
    // from the shared reader.
    expect(await createSessionRecords(it.env, reader).parseJsonlSessions(file)).toEqual([])
  }
  expect(it.env.logged.filter((line) => line.includes('Skipping large file'))).toHaveLength(1)
})

// Exactly 50 characters stay whole and 51 are cut. In the emoji's row the cut at 50 falls between
// its two halves, so the first half goes as well and 49 letters remain.
test.each([
  [' HELLO ', null],
  ['<command-name>/clear', null],
  ['a'.repeat(50), 'a'.repeat(50)],
  ['a'.repeat(51), `${'a'.repeat(50)}...`],
  [`${'a'.repeat(49)}😀 and so on`, `${'a'.repeat(49)}...`],
  [[{ type: 'text', text: '周报' }, { type: 'image' }], '周报'],
  ['<!-- kavro:injected-context -->\nmemories\n<!-- /kavro:injected-context -->\n\nmy words', 'my words'],
])('a session that begins with %j is called %j', (content, title) => {
  expect(buildSessionSummaryFromContent(content)).toBe(title)
})
