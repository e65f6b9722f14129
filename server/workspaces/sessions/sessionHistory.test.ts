/*
 * Checks what a page and the assistant get to read of a stored conversation. Entries are written
 * as transcript lines for a fresh test installation, read back through the session API, and
 * compared mostly by the contents of their messages. Some tests replace a hook of the installation
 * or append to the transcript between or during readings, because concurrent readers and
 * remembered results depend on that timing. The restoring of failed turns is also called directly,
 * with entries made up in place.
 */
import { appendFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { restoreFailedTurns } from './failedTurns.ts'
import { createTestSessions, type TestSessions, turnOf } from './testSessions.ts'

/**
 * Not the `it` of Vitest, which isn't imported: it holds the installation of the present test,
 * made anew before each one and ended after it.
 */
let it: TestSessions
let key: string
beforeEach(() => {
  it = createTestSessions()
  key = it.addWorkspace('sales')
})
afterEach(() => it.end())

const write = (sessionId: string, entries: object[]) => it.writeTranscript(key, sessionId, entries)
const history = (sessionId = 's1', userId = '1') => it.sessions.getSessionHistory(key, sessionId, userId)
const contentsOf = (messages: { message?: unknown }[]) =>
  messages.map(({ message }) => (message as { content: unknown }).content)

test('a history is the conversation in the user’s own words', async () => {
  const context = '<!-- kavro:injected-context -->\nmemories\n<!-- /kavro:injected-context -->\n\n'
  const [question, answer] = turnOf('s1', `${context}my words`, { answer: 'an answer' }) as [object, object]
  // Only `question` and the plain `answer` may come through. The rest are records of the agent
  // program, a helper's side chain, texts the program wrote in somebody's name, and a turn of
  // another session in the same file.
  write('s1', [
    { type: 'queue-operation', sessionId: 's1', content: 'my words' },
    question,
    { type: 'api-request-blob', sessionId: 's1', message: { role: 'user', content: 'copy' } },
    { ...answer, isSidechain: true },
    {
      type: 'attachment',
      sessionId: 's1',
      attachment: { type: 'date' },
      rendered: [{ content: 'internal' }],
    },
    answer,
    { ...question, message: { role: 'user', content: '[Request interrupted by user]' } },
    {
      ...answer,
      message: {
        role: 'assistant',
        model: '<synthetic>',
        content: [{ type: 'text', text: 'No response requested.' }],
      },
    },
    { ...question, origin: { kind: 'task-notification' }, message: { role: 'user', content: 'It ended' } },
    ...turnOf('s2', 'of another session'),
  ])
  // Somebody who changes the answer changes nobody else's.
  const [first, second] = await Promise.all([history(), history()])
  // Callers that wait together share one reading, so getSessionHistory must hand each of them an
  // array of its own.
  first!.messages.length = 0
  expect(contentsOf(second!.messages)).toEqual(['my words', 'an answer'])

  // From here every id is resolved to s1, so asking by an id the session had earlier has to give
  // the same two messages.
  it.needs.assistant.sessionVisibility = () => ({ canonicalId: 's1', projectName: key })
  expect((await history('earlier-id')).messages).toHaveLength(2)
  expect((await history('s1', '2')).messages).toEqual([])
  // The transcript still lies on the disk; the mark alone has to empty the history.
  it.deleted.add('s1')
  expect((await history()).messages).toEqual([])
})

test('a history holds what was said before somebody asked for it', async () => {
  const file = write('s1', turnOf('s1', 'first', { answer: 'yes' }))
  const readings = [history()]
  // The first one reads already.
  it.needs.assistant.annotateSessionEntry = (_id, entry) => {
    // This hook runs for each entry in the middle of a reading. The guard lets only the first
    // entry append a line and ask twice more; without it every later entry would do so again.
    if (readings.length === 1) {
      appendFileSync(file, `${JSON.stringify(turnOf('s1', 'second')[0])}\n`)
      readings.push(history(), history())
    }
    return entry
  }
  await readings[0]
  // The first reading is left unchecked, since it may or may not reach the appended line. The two
  // that were asked for afterwards must wait for a new reading and contain it.
  for (const reading of readings.slice(1)) expect(contentsOf((await reading).messages)).toContain('second')
})

test('what makes a history large is shortened or left out, in its place', async () => {
  const output = 'x'.repeat(100_000)
  const picture = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: output } }
  const result = { type: 'tool_result', tool_use_id: 't', content: [{ type: 'text', text: output }, picture] }
  // The emoji takes four bytes in UTF-8, which shows that the note counts bytes: 100,004 − 16,384
  // = 83,620 here, against 83,616 for the tool's plain output.
  const call = { type: 'tool_use', id: 't', name: 'Write', input: { path: 'a.txt', content: `${output}😀` } }
  const [, answer] = turnOf('s1', '', { answer: [call], minutesAgo: 2 }) as [object, object]
  const [asked] = turnOf('s1', [picture, { type: 'text', text: output }], { minutesAgo: 3 }) as [object]
  const [told] = turnOf('s1', [result]) as [object]
  write('s1', [asked, answer, { ...told, toolUseResult: { stdout: output, exitCode: 0 } }])
  const { messages, omitted } = await history()
  // A picture keeps its place and type and loses only its data, while the long text that the user
  // wrote beside it stays whole.
  const withoutData = { ...picture, source: { ...picture.source, data: '' } }
  expect(contentsOf(messages)).toEqual([
    [withoutData, { type: 'text', text: output }],
    [{ ...call, input: { path: 'a.txt', content: `${'x'.repeat(16384)}…[已省略 83620 字节]` } }],
    [
      {
        ...result,
        content: [{ type: 'text', text: `${'x'.repeat(16384)}…[已省略 83616 字节]` }, withoutData],
      },
    ],
  ])
  expect(messages[2]).not.toHaveProperty('toolUseResult')
  // One `toolUseResult` was dropped, two pictures were emptied (the user's and the tool's), and
  // two texts were cut (the input of the call and the output of the tool).
  expect(omitted).toEqual({ toolResultCopies: 1, binaryParts: 2, shortenedTexts: 2 })
})

test('of what tools answered long ago, only the beginning stays', async () => {
  const result = { type: 'tool_result', tool_use_id: 't', content: 'x'.repeat(10_000) }
  const copy = { stdout: 'x'.repeat(200_000) }
  const entries = Array.from({ length: 50 }, (_, index) => {
    // Each line is about 210,000 bytes, so fifty make some 10.5 million, more than the 8 MiB that
    // count as recent. The entries are a minute apart because the border is found as a timestamp
    // and compared with theirs.
    const [told] = turnOf('s1', [result], { minutesAgo: 50 - index }) as [object]
    return { ...told, toolUseResult: copy }
  })
  write('s1', entries)
  const lengths = contentsOf((await history()).messages).map(
    (content) => (content as [typeof result])[0].content.length,
  )
  // The oldest result keeps 100 of its 10,000 characters and notes the other 9,900 as left out;
  // the newest is untouched.
  expect([lengths[0], lengths.at(-1)]).toEqual([100 + '…[已省略 9900 字节]'.length, 10_000])
})

test('a turn that failed early is still there, for its user', async () => {
  const times = { startedAt: '2026-01-01T10:00:00.000Z', completedAt: '2026-01-01T10:00:05.000Z' }
  const turn = { runId: 'r1', userMessage: 'my words', error: 'AI 运行时', ...times }
  await it.sessions.upsertSessionFailedTurn(key, 's1', { ...turn, error: 'earlier' }, '1')
  // The same `runId` as before, so this replaces the earlier note: the history below shows one
  // failure, with the later error.
  await it.sessions.upsertSessionFailedTurn(key, 's1', turn, '1')
  const failure = {
    uuid: 'r1:failure',
    timestamp: times.completedAt,
    isRunFailure: true,
    content: turn.error,
    runId: 'r1',
  }
  const words = {
    uuid: 'r1:user',
    timestamp: times.startedAt,
    message: { role: 'user', content: 'my words' },
  }
  // No transcript was written, so both messages come from the stored failure alone, with ids
  // derived from its `runId`.
  expect((await history()).messages).toEqual([words, failure])
  expect((await history('s1', '2')).messages).toEqual([])

  const stored = (timestamp: string, more = {}) => ({
    type: 'user',
    timestamp,
    message: { role: 'user', content: [{ type: 'text', text: 'my words' }] },
    ...more,
  })
  // Stored half a second before the turn's noted start, these words still count as the turn's own,
  // so only the failure is added.
  const restored = restoreFailedTurns([stored('2026-01-01T09:59:59.500Z')], [turn])
  expect(restored).toEqual([expect.anything(), failure])
  // Restoring twice must add nothing, as the failure is already among the entries.
  expect(restoreFailedTurns(restored, [turn])).toEqual(restored)
  // The transcript keeps a command in tags, whereas the failed turn has it as typed, here even
  // with a space at its end. Both must be recognised as the same words.
  const typed =
    '<command-message>review</command-message>\n<command-name>/review</command-name>\n<command-args>a.ts</command-args>'
  const command = { ...stored(times.startedAt), message: { role: 'user', content: typed } }
  expect(restoreFailedTurns([command], [{ ...turn, userMessage: '/review a.ts ' }])).toEqual([
    command,
    failure,
  ])
  // The same words an hour earlier, or in a meta entry, are not this turn's. Its words and its
  // failure are both added, which makes three with the entry given.
  for (const other of [stored('2026-01-01T09:00:00.000Z'), stored(times.startedAt, { isMeta: true })]) {
    expect(restoreFailedTurns([other], [turn])).toHaveLength(3)
  }
  const inContext = '<!-- kavro:injected-context -->\nmemories\n<!-- /kavro:injected-context -->\n\nmy words'
  const remembered = { ...stored(times.startedAt), message: { role: 'user', content: inContext } }
  expect(restoreFailedTurns([remembered], [turn])).toEqual([remembered, failure])
  // Where the user has said nothing, or the host began the turn, there are no words to restore and
  // the failure stands alone.
  for (const userMessage of ['', '<!-- kavro:host-turn -->\nDo your work']) {
    expect(restoreFailedTurns([], [{ ...turn, userMessage }])).toEqual([failure])
  }
})

test('of refused calls a history tells what the page has told', async () => {
  let minutesAgo = 60
  const entry = (type: string, content: unknown, more = {}) => {
    // Each entry is a minute later than the one made before it, so the times follow the order in
    // which the array below is built.
    minutesAgo -= 1
    const timestamp = new Date(Date.now() - minutesAgo * 60_000).toISOString()
    const uuid = crypto.randomUUID()
    return { type, sessionId: 's1', uuid, timestamp, message: { role: type, content }, ...more }
  }
  const refused = () =>
    entry('assistant', 'API Error: 400 {"x":1}', { isApiErrorMessage: true, apiErrorStatus: 400 })
  const picture = () => entry('user', [{ type: 'image', source: { type: 'url', url: 'cat.png' } }])
  const compact = () => entry('user', '<command-name>/compact</command-name>')
  const output = () => entry('user', '<local-command-stdout>Compacted </local-command-stdout>')
  // What a refused call leaves behind when the conversation is compacted and the turn tried again:
  // the refusal, a meta note, the command and its output.
  const recovery = () => [refused(), entry('user', 'caveat', { isMeta: true }), compact(), output()]
  write('s1', [
    ...[entry('user', 'one'), ...recovery(), entry('user', 'one'), entry('assistant', 'yes')],
    // What the compaction has answered may be noted down late.
    ...[...recovery().slice(0, -1), entry('user', 'one'), output(), entry('assistant', 'again')],
    // After tools have run the agent is asked to go on instead.
    ...[entry('user', 'two'), ...recovery(), entry('user', '<!-- kavro:host-turn -->\nGo on.')],
    // The turn was stopped meanwhile.
    ...[entry('user', 'three'), ...recovery(), entry('user', 'four')],
    // Nobody has kept the failure; later the user shortens the conversation.
    ...[refused(), entry('user', 'five'), compact(), output()],
    ...[picture(), ...recovery(), picture(), entry('assistant', 'a cat')],
  ])
  // Words sent again after a recovery appear once, and the recovery itself not at all. Where the
  // user goes on and compacts later, the refusal stays as a readable sentence and the command and
  // its output are shown.
  expect(contentsOf((await history()).messages)).toEqual([
    ...['one', 'yes', 'again', 'two', 'three', 'four'],
    [{ type: 'text', text: 'AI 服务拒绝了这次请求。' }],
    ...['five', expect.stringContaining('/compact'), expect.stringContaining('Compacted')],
    ...[[expect.objectContaining({ type: 'image' })], 'a cat'],
  ])
})

test('the last messages are read from the end of a transcript, and again when it has grown', async () => {
  const [question, answer] = turnOf('s1', 'recent', { answer: 'yes' }) as [object, object]
  // The first message alone is longer than the 512 KiB that are read, so the reading starts inside
  // it and the tail is reported as truncated. The entries after `question` are no messages and
  // must not take the last place.
  const file = write('s1', [
    ...turnOf('s1', 'x'.repeat(600_000), { minutesAgo: 9 }),
    ...turnOf('s2', 'of another session'),
    question,
    { ...answer, isMeta: true },
    { type: 'api-request-blob', sessionId: 's1', message: { role: 'user', content: 'copy' } },
  ])
  const recent = () => it.sessions.getRecentSessionMessages(key, 's1', '1')
  const before = await recent()
  expect(before.truncated).toBe(true)
  expect(contentsOf(before.entries).at(-1)).toBe('recent')
  // The file's size and times are part of what a remembered tail is checked against, so appending
  // must lead to a new reading.
  appendFileSync(file, `${JSON.stringify(answer)}\n`)
  expect(contentsOf((await recent()).entries).at(-1)).toBe('yes')
  // 150 more lines exceed the limit of 100 entries.
  appendFileSync(file, `${JSON.stringify(answer)}\n`.repeat(150))
  expect(await recent()).toMatchObject({ entries: { length: 100 }, truncated: true })
})
