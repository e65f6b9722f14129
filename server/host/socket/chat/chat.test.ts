/*
 * Runs a whole chat against test sockets and checks two things: the frames that each page
 * receives, and the calls that the chat made to its neighbours. Before each test a new chat is
 * made and user 1 opens the page "tab". Tests set what the neighbours do through it.held and read
 * the recorded calls with it.ofName or it.asked. Work goes on after a send returns, so tests wait
 * for a frame or poll before they assert; deferred promises hold a turn or a check open where the
 * order matters.
 */
import Fastify from 'fastify'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ChatSocket as TestSocket } from '../../../../test/kit/chatSocket.ts'
import type { RequestUser } from '../../../base/http/requestUser.ts'
import { buildCompactCommand } from './jsonRpc.ts'
import { createTestChat } from './testChat.ts'

/**
 * The chat under test, and not the function that vitest offers by this name.
 */
let it: Awaited<ReturnType<typeof createTestChat>>
let tab: TestSocket
beforeEach(async () => {
  it = await createTestChat({ RPC_ENABLED: 'true' })
  tab = await it.open(1, { clientInstanceId: 'tab' })
})
afterEach(() => it.end())

/**
 * Starts again at 0 for each test, because assertions name ids such as "r3".
 */
let said = 0
beforeEach(() => {
  said = 0
})
/** The first message is "r1", and so on. */
const say = (options: object = {}) =>
  tab.send({ type: 'claude-command', command: 'hello', clientRequestId: `r${++said}`, options })

test('a page starts a turn as its user, and never with what only the host decides', async () => {
  // The fields from runId on, such as userId and executionPolicy, are the host's to decide and
  // must not come through.
  say({
    projectName: 'sales',
    model: 'large',
    maxTurns: 3,
    approvalPreset: 'ask',
    sessionId: 's1',
    runId: 'other',
    channel: 'routine',
    userId: 2,
    __runtime30: {},
    clientSessionId: 's2',
    executionPolicy: { fileAccess: ['/'] },
    untrustedChannel: false,
    dutyToolScope: ['*'],
  })
  expect(await tab.next('claude-status')).toEqual({
    type: 'claude-status',
    clientRequestId: 'r1',
    clientInstanceId: 'tab',
    projectName: 'sales',
  })
  // With toEqual an extra field fails the test, which toMatchObject would let pass. The page's
  // userId 2 gives way to the connection's 1, and its clientSessionId to null.
  expect(it.ofName('run')).toEqual([
    {
      projectName: 'sales',
      model: 'large',
      maxTurns: 3,
      approvalPreset: 'ask',
      sessionId: 's1',
      clientSessionId: null,
      projectPath: '/work',
      cwd: '/work',
      command: 'hello',
      userId: 1,
      clientRequestId: 'r1',
      clientInstanceId: 'tab',
      userContext: expect.objectContaining({ id: 1 }),
    },
  ])
})

test('a refused message is answered, and nothing runs', async () => {
  it.held.deleted.push('s9')
  const refusals: [send: () => void, code: string][] = [
    [() => say({ sessionId: 's9' }), 'SESSION_REFUSED'],
    [() => say({ approvalPreset: 'everything' }), 'INVALID_MESSAGE'],
    [() => tab.send({ type: 'claude-command', command: ' ' }), 'EMPTY_COMMAND'],
    [() => tab.send({ type: 'open-the-door' }), 'UNKNOWN_MESSAGE'],
  ]
  // One at a time, so that each error is matched to the message that caused it.
  for (const [send, code] of refusals) {
    send()
    expect(await tab.next('claude-error')).toMatchObject({ code })
  }
  it.held.isConfigured = false
  say()
  // "r3", because two of the four refusals above went through say and took r1 and r2.
  expect(await tab.next('claude-error')).toMatchObject({ error: '尚未配置', clientRequestId: 'r3' })

  // Words to a delegated work belong to whoever does it.
  it.held.route = 'supplement_only'
  say()
  expect(await tab.next('work-supplement-recorded')).toMatchObject({ route: 'supplement_only' })
  // Covers all the messages above: neither the refused ones nor the supplement started a run.
  expect(it.ofName('run')).toEqual([])
})

test('a message that is sent again has one turn, and its page hears what came of it', async () => {
  // Keeps the turn open until the second page has sent the same request too.
  const end = Promise.withResolvers<void>()
  it.held.turn = async (tell) => {
    await end.promise
    tell({ type: 'claude-complete', sessionId: 's1' })
  }
  const other = await it.open(1)
  const send = (page: TestSocket, fields: object = {}) =>
    page.send({ type: 'claude-command', command: 'pay', clientRequestId: 'r1', ...fields })
  send(tab)
  send(other)
  await tab.next('claude-status')
  end.resolve()
  await other.next('claude-complete')
  // Sent after the end: the page gets the kept outcome again, and no second run starts.
  send(other)
  expect(await other.next('claude-complete')).toMatchObject({ sessionId: 's1', clientRequestId: 'r1' })
  // Still one for the first tab: the repeated outcome went only to the page that asked.
  expect(tab.frames.filter(({ type }) => type === 'claude-complete')).toHaveLength(1)
  expect(it.ofName('run')).toHaveLength(1)

  // Nobody but this user, and no other words, are meant by that name.
  send(await it.open(2))
  // The same id with another user or another command is a new request: 1 run before, plus these 2,
  // makes 3.
  send(tab, { command: 'pay twice' })
  await expect.poll(() => it.ofName('run')).toHaveLength(3)
})

test.each([
  { hasReachedAgent: false, runs: 2 },
  { hasReachedAgent: true, runs: 1 },
])(
  'a message that failed may be sent again unless the agent had it: %j',
  async ({ hasReachedAgent, runs }) => {
    // The turn tells the page of its end and then throws, so the page already knows of the failure
    // when the error reaches the chat.
    it.held.turn = async (tell) => {
      tell({ type: 'claude-complete', exitCode: 1 })
      throw Object.assign(new Error('busy'), { suppressClientNotification: true, hasReachedAgent })
    }
    const message = { type: 'claude-command', command: 'pay', clientRequestId: 'r1' }
    tab.send(message)
    await tab.next('claude-complete')
    // The frame arrives before the throw. Without waiting for the log line, the second message
    // could meet a turn that hasn't failed yet.
    await expect.poll(() => it.env.logged.join()).toContain('A turn failed')
    tab.send(message)
    await tab.next('claude-complete')
    // If the agent never had the message, the repeat runs it (2). If it had, the page only hears
    // the outcome again (1), so that "pay" isn't done twice.
    expect(it.ofName('run')).toHaveLength(runs)
  },
)

test('a message under which the server died runs again only when its user wants it', async () => {
  // A turn that never settles leaves the request without an outcome when the restart comes.
  it.held.turn = () => new Promise(() => {})
  const message = { type: 'claude-command', command: 'pay', clientRequestId: 'r1' }
  tab.send(message)
  await tab.next('claude-status')
  it.restart()
  tab.send(message)
  // The first repeat only reports that the server stopped, because nobody knows how far the work
  // had come.
  expect(await tab.next('claude-error')).toMatchObject({ code: 'SERVER_STOPPED', clientRequestId: 'r1' })
  expect(it.ofName('run')).toHaveLength(1)
  // Sending once more after that answer counts as the user's wish, and now a second run starts.
  tab.send(message)
  await tab.next('claude-status')
  expect(it.ofName('run')).toHaveLength(2)
})

test('a page that comes in the midst of a turn gets what it has missed, once', async () => {
  const end = Promise.withResolvers<void>()
  // A part of the text of block "b"; with replaces it takes the place of what the block held so
  // far.
  const piece = (text: string, more = {}) => ({
    type: 'claude-response-delta',
    data: { blockKey: 'b', text, ...more },
  })
  it.held.turn = async (tell) => {
    tell({ type: 'session-created', sessionId: 's1' })
    tell({ type: 'claude-response', data: { uuid: 'u1', blockKeys: ['a'] } })
    tell({ type: 'progress-snapshot', data: { seq: 1 } })
    tell(piece('Half a sen'))
    // Drops "Half a sen", so that the block is built from the two pieces that follow.
    tell(piece('', { replaces: true }))
    tell(piece('A whole '))
    tell(piece('sentence'))
    tell({ type: 'progress-snapshot', data: { seq: 2 } })
    await end.promise
    tell({ type: 'claude-complete' })
  }
  say()
  // Both pages must open after everything has been told and before the turn ends, or they would
  // hear it live.
  await tab.next('progress-snapshot', ({ data }) => data.seq === 2)
  const [late, stranger] = [await it.open(1), await it.open(2)]
  end.resolve()
  await late.next('claude-complete')
  // Catching up is shorter than the turn was: the pieces of block "b" arrive as one delta that
  // replaces, and of the two snapshots only seq 2 is sent. The last frame comes live.
  expect(late.frames.map(({ type, data }) => [type, data])).toEqual([
    ['session-created', undefined],
    ['claude-response', { uuid: 'u1', blockKeys: ['a'] }],
    ['claude-response-delta', { blockKey: 'b', text: 'A whole sentence', replaces: true }],
    ['claude-status', undefined],
    ['progress-snapshot', { seq: 2 }],
    ['claude-complete', undefined],
  ])
  // User 2 hears nothing of a turn of user 1.
  expect(stranger.frames).toEqual([])
  // The turn is over, so a page that opens now has nothing to catch up with.
  expect((await it.open(1)).frames).toEqual([])
})

test('a stop is written down before anything ends, and every page hears which conversation it was', async () => {
  it.held.running.push('s2')
  const other = await it.open(1)
  // The page names the conversation by a provisional id, and in the options by the id under which
  // it runs.
  tab.send({
    type: 'abort-session',
    sessionId: 'new-session-1',
    scope: 'reply',
    options: { sessionId: 's2' },
  })
  // Told to a page that didn't ask, and with the id that was running, not the provisional one.
  expect(await other.next('claude-complete')).toEqual({
    type: 'claude-complete',
    sessionId: 's2',
    reason: 'aborted',
  })
  const sessionIds = ['new-session-1', 's2']
  // Opening pages reports presence, which is left out here. The order matters: the intent is
  // recorded once for both ids, and only then is each aborted.
  expect(it.asked.filter(([name]) => name !== 'presence')).toEqual([
    ['stop intent', { sessionIds, userId: 1 }],
    ...sessionIds.map((id) => ['abort', [id, { mode: 'reply', userId: 1 }]]),
  ])
})

test('a stop right after a message is in time, and messages keep their order', async () => {
  // Holds the guard's check, so that the stop arrives before the first message has become a turn.
  const check = Promise.withResolvers<void>()
  it.held.check = check.promise
  say({ projectName: 'sales', sessionId: 's1' })
  tab.send({ type: 'abort-session', sessionId: 's1' })
  // Shows that the stop was handled while the check was still open.
  await expect.poll(() => it.ofName('stop intent')).toHaveLength(1)
  // The second is checked faster than the first of its conversation.
  say({ sessionId: 's2', model: 'first' })
  // The message "first" must have asked the guard before the held check is exchanged, or it would
  // get the quick one.
  await expect.poll(() => it.ofName('guard')).toHaveLength(2)
  // From here on the guard answers at once: "second" passes its check before "first" does, and
  // must still run after it.
  it.held.check = Promise.resolve()
  say({ sessionId: 's2', model: 'second' })
  await expect.poll(() => it.ofName('guard')).toHaveLength(3)
  check.resolve()
  expect(await tab.next('session-aborted')).toMatchObject({ sessionId: 's1', clientRequestId: 'r1' })
  // The stopped message never runs, but its words are kept in the conversation, marked as stopped
  // and unheard.
  const words = expect.objectContaining({ userMessage: 'hello', isStopped: true, isUnheard: true })
  expect(it.ofName('kept')).toEqual([['sales', 's1', words, 1]])
  await expect.poll(() => it.ofName('run')).toHaveLength(2)
  // Exactly two runs, both of s2, in the order in which they were sent.
  expect(it.ofName('run')).toMatchObject([{ model: 'first' }, { model: 'second' }])
})

test('a device of the user stops a conversation, by any of its usable ids', async () => {
  const host = it.chat.createTouchpointsHost()
  it.held.running.push('s1')
  // The text '1' is taken as user 1. Of the ids, the empty one, the repeated one and the number
  // are dropped, which leaves "s1" once.
  expect(await host.stopConversation({ userId: '1', sessionIds: ['', 's1', 's1', 7] })).toBe(true)
  expect(it.ofName('stop intent')).toEqual([{ sessionIds: ['s1'], userId: 1 }])
  expect(await tab.next('claude-complete')).toMatchObject({ sessionId: 's1', clientRequestId: null })
  // With no usable id left the answer is false, and no intent is recorded.
  expect(await host.stopConversation({ userId: 1, sessionIds: [7] })).toBe(false)
  expect(it.ofName('stop intent')).toHaveLength(1)

  // User 12 and sub 7 are found from either side, whether given as text or as a number where both
  // are allowed.
  expect([host.ownerBySub('7'), host.ownerBySub('8')]).toEqual([{ userId: 12 }, null])
  expect([host.subOf('12'), host.subOf(3), host.subOf(4)]).toEqual([7, null, undefined])
})

test('the cloud is asked only with the credentials of this installation', async () => {
  // Null as long as sign-in through the cloud isn't configured.
  expect(it.chat.createCloudWakeHost()).toBeNull()
  it.held.isCloud = true
  const wake = it.chat.createCloudWakeHost()!
  // Missing credentials make available answer false, whereas send rejects.
  expect(await wake.available()).toBe(false)
  await expect(wake.send({})).rejects.toMatchObject({ code: 'NO_INSTANCE_CREDENTIALS' })
  it.held.credentials = { instanceId: 'i1' }
  // The same host works now, because it asks for the credentials at each call and doesn't keep
  // them.
  expect(await wake.send({ bodyId: 'b' })).toBe('woken')
  expect(it.ofName('wake')).toEqual([[{ bodyId: 'b' }, { instanceId: 'i1' }, {}]])
})

test('an answer that nobody waits for is told to its own tab, which may offer the card again', async () => {
  // Opened only to show at the end that another page of the same user hears none of these answers.
  const other = await it.open(1)
  const answer = {
    type: 'tool-result',
    sessionId: 's1',
    toolUseId: 't1',
    submissionId: 'x',
    content: { decision: 'deny' },
  }
  tab.send({ ...answer, decisionId: 'd1', options: { projectName: 'sales' } })
  expect(await tab.next('tool-result-accepted')).toMatchObject({ decisionId: 'd1' })
  expect(it.ofName('answer')).toMatchObject([
    { userId: 1, projectName: 'sales', content: { decision: 'deny' } },
  ])
  it.held.deleted.push('s9')
  // Three ways to fail: a decision that nobody waits for, a deleted conversation, and an answer
  // without content.
  for (const refused of [
    { decisionId: 'gone' },
    { sessionId: 's9' },
    { decisionId: 'd1', content: undefined },
  ]) {
    tab.send({ ...answer, ...refused })
    const { code, ...told } = await tab.next('tool-result-error')
    // The ids come back as they were sent, and decisionId as null where it was left out. The
    // spread comes last so that each case's own values win; toEqual passes over the undefined
    // content.
    expect(told).toEqual({
      type: 'tool-result-error',
      recoverable: true,
      error: expect.any(String),
      decisionId: null,
      sessionId: 's1',
      toolUseId: 't1',
      submissionId: 'x',
      ...refused,
    })
  }
  expect(other.frames).toEqual([])
})

test('words are added to a running reply only, and kept for the work that it does', async () => {
  const uuid = crypto.randomUUID()
  const steer = { type: 'steer-session', sessionId: 's1', text: 'shorter', uuid }
  tab.send(steer)
  // Refused while nothing runs, and the same uuid can still be accepted later.
  expect(await tab.next('steer-session-result')).toMatchObject({ ok: false, reason: 'no_live_session', uuid })
  it.held.running.push('s1')
  // The second time because the page has lost its connection.
  for (let times = 0; times < 2; times++) {
    tab.send(steer)
    expect(await tab.next('steer-session-result')).toMatchObject({ ok: true, uuid })
  }
  // Both repeats were answered with ok, but the uuid marks them as one message, so it is recorded
  // once.
  expect(it.ofName('supplement')).toEqual([
    { sessionIds: ['s1'], userId: 1, messageRef: uuid, text: 'shorter' },
  ])
})

test('a page tells of its user, and has a process ready', async () => {
  tab.send({ type: 'presence', visible: true, lastInputAt: 5 })
  tab.send({ type: 'prewarm-session', options: { projectName: 'sales', sessionId: 's1' } })
  say()
  await tab.next('claude-status')
  const signal = { connections: 1, event: 'heartbeat', connectionId: 'tab', visible: true, lastInputAt: 5 }
  // The last one, because opening the tab has reported presence too. The page sent no event, so it
  // counts as a heartbeat.
  expect(it.ofName('presence').at(-1)).toEqual(signal)
  // The process is made ready without a conversation, although the page named s1.
  expect(it.ofName('prewarm')).toMatchObject([{ channel: 'interactive', sessionId: null, userId: 1 }])
})

test('JSON-RPC clients speak the same way, and get everything as notifications', async () => {
  // Waits until a frame with this id is there. Frames are kept, so an id used twice in a test
  // would find the older answer.
  const call = async (id: number, method: string, params: object) => {
    tab.send({ jsonrpc: '2.0', id, method, params })
    while (!tab.frames.some((frame) => frame.id === id))
      await new Promise((resolve) => setTimeout(resolve, 5))
    return tab.frames.find((frame) => frame.id === id)!
  }
  const options = { sessionId: 's1' }
  expect((await call(1, 'claude.execute', { command: 'hi', options })).result).toMatchObject({
    sessionId: 's1',
  })
  expect((await call(2, 'claude.compact', { instructions: ' the numbers ', options })).result).toBeTruthy()
  // The JSON-RPC code for a method that doesn't exist.
  expect((await call(3, 'claude.fly', {})).error.code).toBe(-32601)
  expect((await call(4, 'claude.execute', { command: '' })).error.data.code).toBe('EMPTY_COMMAND')
  // The instructions lose the spaces around them before the command is built.
  expect(it.ofName('run')).toMatchObject([{ command: 'hi' }, { command: buildCompactCommand('the numbers') }])
  expect(buildCompactCommand('the numbers').split('\n')[0]).toMatch(/指引：the numbers$/)
  expect(tab.frames[0]).toMatchObject({ method: 'claude.event', params: { type: 'claude-status' } })

  // Names a project but no conversation, so the last one of this project and tab is meant; it is
  // held under "/work tab".
  const compactHere = (id: number) => call(id, 'claude.compact', { options: { projectName: 'sales' } })
  expect((await compactHere(11)).error.data.code).toBe('NO_SESSION_TO_COMPACT')
  it.held.lastSessions['/work tab'] = 's7'
  expect((await compactHere(12)).result).toBeTruthy()
  expect(it.ofName('run').at(-1)).toMatchObject({ sessionId: 's7', command: buildCompactCommand() })
  it.held.deleted.push('s7')
  // A last conversation that was deleted counts as none.
  expect((await compactHere(13)).error.data.code).toBe('NO_SESSION_TO_COMPACT')

  // The switch is read at each message, so it also holds for connections that are already open.
  it.env.variables.RPC_ENABLED = 'false'
  expect((await call(5, 'claude.execute', { command: 'hi' })).error).toBeTruthy()
})

test('each user sees their own runs, and only the desktop shell their number', async () => {
  it.held.running.push('s1', 's2', 's3', 's4')
  const app = Fastify()
  // Takes the place of signing in: every request comes from user 1.
  app.addHook('onRequest', async (request) => {
    request.user = { id: 1 } as RequestUser
  })
  app.register(it.chat.routes)
  app.register(it.chat.openRoutes)
  const { runs } = (await app.inject('/api/agent/active-runs')).json()
  // Of four runs user 1 is shown s1 and s4; the number below counts all 4.
  expect(runs).toMatchObject([{ sessionId: 's1', progress: { of: 's1' } }, { sessionId: 's4' }])

  const count = async (remoteAddress: string) =>
    (await app.inject({ url: '/api/desktop/running-count', remoteAddress })).json()
  // A local address isn't enough: without the desktop's variable the route answers as if it
  // weren't there.
  expect(await count('127.0.0.1')).toEqual({ error: 'Not found' })
  it.env.variables.KAVRO_DESKTOP_USER_DATA_DIR = '/data'
  expect(await count('127.0.0.1')).toEqual({ count: 4 })
  // And with the variable, another machine still learns nothing.
  expect(await count('10.0.0.2')).toEqual({ error: 'Not found' })
  await app.close()
})
