/*
 * Follows payloads from a broadcast or a turn down to the frames that real pages receive over
 * loopback sockets. `start` builds the fixture with the variables a test wants, the test opens
 * pages on it, and the hook below ends whatever `fixture` holds, also after a failed expectation.
 * Frames arrive in the order they were sent, so a comparison of the full list shows both what came
 * and what didn't. The payload cases at the end call `normalizePayload` directly, without a page.
 */
import { afterEach, expect, test } from 'vitest'
import type { Variables } from '../../base/processes/processes.ts'
import { createTestSockets, type TestSockets } from './testSockets.ts'
import {
  createRpcError,
  createRpcResponse,
  markRpcEnabled,
  normalizePayload,
  sendWsPayload,
} from './wsPayload.ts'

let fixture: TestSockets
const start = async (variables: Variables = {}) => {
  fixture = await createTestSockets(variables)
  return fixture
}
afterEach(() => fixture.end())

test('a message reaches every tab of its user, and one for all reaches everybody', async () => {
  const { sockets, open } = await start()
  const [first, second, stranger] = [await open(1), await open(1), await open(2)]
  sockets.broadcastToUser(1, { type: 'a' })
  // The id becomes `Number('1')` and so finds the same tabs as the number, and text that holds a
  // JSON object goes out as that object.
  sockets.broadcastToUser('1', '{"type":"b"}')
  sockets.broadcastToUser(1, undefined)
  sockets.broadcastToAll({ type: 'c' })
  // 'c' was sent last, so a page that has it also has everything sent to it before.
  for (const page of [first, second, stranger]) await page.next('c')
  expect(first.frames).toEqual([{ type: 'a' }, { type: 'b' }, { type: 'c' }])
  expect(second.frames).toEqual(first.frames)
  expect(stranger.frames).toEqual([{ type: 'c' }])
})

test('a tab that connects anew replaces its older connection', async () => {
  const { sockets, open, presence } = await start()
  const older = await open(1, { clientInstanceId: 'tab' })
  // It hears of the end only after its successor has been at work for a while.
  older.socket.pause()
  // Same user and same tab name: `trackChatClient` puts this socket under the key and closes the
  // older one with 4000, which the paused page can't answer yet.
  const newer = await open(1, { clientInstanceId: 'tab' })
  // Tabs are kept per user, so the same name under user 2 replaces nothing.
  const ofAnother = await open(2, { clientInstanceId: 'tab' })
  sockets.broadcastToUser(1, { type: 'now' })
  await newer.next('now')
  older.socket.resume()
  expect(await older.closed).toEqual({ code: 4000, reason: 'Replaced by new connection' })
  // The older connection stays in the set until its own close event, so the count falls from 3 to
  // 2 only after the page resumes.
  await expect.poll(() => sockets.connectedClients.size).toBe(2)

  // The older connection has closed by now. Had its end removed the entry under the shared key,
  // the newer one would miss this message.
  sockets.broadcastToUser(1, { type: 'later' })
  await newer.next('later')
  expect(older.frames).toEqual([])
  await newer.close()
  await expect.poll(() => sockets.countChatClients(1)).toBe(0)
  // The tab was there all the time: the end of its older connection is no news.
  expect(presence).toEqual(['tab open, 1 open', 'tab open, 1 open', 'tab open, 1 open', 'tab close, 0 open'])
  expect(ofAnother.socket.readyState).toBe(ofAnother.socket.OPEN)
})

test('what nobody hears is counted, and every hundredth time told', async () => {
  const { sockets, env } = await start()
  // User 9 has no tabs, so each call ends in `countDropped`, which logs the first drop and then
  // the multiples of 100: 1, 100 and 200.
  for (let count = 0; count < 200; count++) sockets.broadcastToUser(9, { type: 'unheard' })
  // Compares the whole log, so a line logged anywhere else during the test would fail it too.
  expect(env.logged).toEqual(
    [1, 100, 200].map((count) => `info [WsDelivery] no local recipient { type: 'unheard', count: ${count} }`),
  )
})

test('a turn speaks to every tab in the name of the one that started it, also when that has gone', async () => {
  const { sockets, open } = await start()
  const starter = await open(1, { clientInstanceId: 'starter' })
  const other = await open(1)
  // `starter` is the client's end; the proxy needs the server's end, found by the tab name.
  const socket = [...sockets.connectedClients].find((each) => each.clientInstanceId === 'starter')!
  const turn = sockets.createClientWsProxy(socket, {
    clientInstanceId: 'starter',
    clientRequestId: 'r1',
    projectName: 'sales',
    projectDisplayName: '销售',
  })
  await starter.close()
  // The proxy reports OPEN for a socket with a user whatever the socket's own state, so a turn
  // isn't cut short by a closed tab.
  expect(turn.readyState).toBe(turn.OPEN)
  // The origin's request id replaces the null here, while the project name is filled in only where
  // the message has none, so 'own' stays.
  turn.send('{"type":"claude-complete","clientRequestId":null,"projectName":"own"}')
  // Parses as JSON but is no object, so it is wrapped as output with the number 17 as its data;
  // the plain words below are wrapped as text.
  turn.send('17')
  turn.send('plain words')

  await expect.poll(() => other.frames).toHaveLength(3)
  const stamp = { clientInstanceId: 'starter', clientRequestId: 'r1', projectDisplayName: '销售' }
  expect(other.frames).toEqual([
    { type: 'claude-complete', projectName: 'own', ...stamp },
    { type: 'claude-output', data: 17, projectName: 'sales', ...stamp },
    { type: 'claude-output', data: 'plain words', projectName: 'sales', ...stamp },
  ])
})

test('without a user a turn speaks to its socket, for as long as that is open', async () => {
  const { sockets } = await start()
  const sent: string[] = []
  // Has no `user`, so the proxy writes to this socket directly and passes on its `readyState`.
  const socket = { OPEN: 1, readyState: 1, send: (data: unknown) => void sent.push(String(data)) } as const
  const turn = sockets.createClientWsProxy(socket, { clientRequestId: 'r1' })
  turn.send({ type: 'a' })
  // 3 is CLOSED for a WebSocket; the message after it must not reach `send`.
  Object.assign(socket, { readyState: 3 })
  turn.send({ type: 'b' })
  expect(turn.readyState).toBe(3)
  expect(sent).toEqual(['{"type":"a","clientRequestId":"r1"}'])
})

// Framing needs both the server's variable and the page's own request; either one alone leaves
// messages as they are.
test.each([
  { RPC_ENABLED: 'false', rpc: '1', isFramed: false },
  { RPC_ENABLED: 'true', rpc: '0', isFramed: false },
  { RPC_ENABLED: 'true', rpc: '1', isFramed: true },
])('JSON-RPC framing: %j', async ({ RPC_ENABLED, rpc, isFramed }) => {
  const { sockets, open } = await start({ RPC_ENABLED })
  const page = await open(1, { rpc })
  const answer = { jsonrpc: '2.0', id: 1, result: 'done' }
  sockets.broadcastToUser(1, { type: 'a' })
  // Already a JSON-RPC answer, so it must arrive unchanged in all three cases and never be wrapped
  // as a notification.
  sockets.broadcastToUser(1, answer)
  await expect.poll(() => page.frames).toHaveLength(2)
  const notification = { jsonrpc: '2.0', method: 'claude.event', params: { type: 'a' } }
  expect(page.frames).toEqual([isFramed ? notification : { type: 'a' }, answer])
})

test('a client that speaks JSON-RPC gets answers to what it asks, and the rest as notifications', async () => {
  const { sockets, open } = await start()
  const page = await open(1)
  const [socket] = sockets.connectedClients
  // Neither the variable nor the query asked for JSON-RPC here, so the framing comes from this
  // mark on the one socket.
  markRpcEnabled(socket!)
  const send = (payload: unknown) => sendWsPayload(socket!, payload)
  // 0 is a valid id although it is falsy; only an undefined or null id, as in the two refused
  // calls below, makes an answer undeliverable.
  expect(send(createRpcResponse(0, { ok: true }))).toBe(true)
  expect(send(createRpcError('a', { code: -32601, message: 'No such method' }))).toBe(true)
  expect(send(createRpcResponse(undefined, {}))).toBe(false)
  expect(send(createRpcError(null, { code: 1, message: '' }))).toBe(false)
  expect(send({ type: 'a' })).toBe(true)
  // Five calls, three frames: the two that answered false sent nothing.
  await expect.poll(() => page.frames).toHaveLength(3)
  expect(page.frames).toEqual([
    { jsonrpc: '2.0', id: 0, result: { ok: true } },
    { jsonrpc: '2.0', id: 'a', error: { code: -32601, message: 'No such method' } },
    { jsonrpc: '2.0', method: 'claude.event', params: { type: 'a' } },
  ])
  await page.close()
  // The page may know of the end before the server does, and the last `send` must meet a closed
  // socket.
  await expect.poll(() => socket!.readyState).toBe(socket!.CLOSED)
  expect(send({ type: 'b' })).toBe(false)
})

// Null stays null, meaning nothing to send. Bytes are read as UTF-8 text, and text that parses to
// something other than an object keeps the parsed value as data: '[1]' gives [1]. The boolean true
// becomes the text 'true'.
test.each([
  [null, null],
  [{ type: 'a' }, { type: 'a' }],
  [Buffer.from('{"type":"问"}'), { type: '问' }],
  ['', { type: 'claude-output', data: '' }],
  ['[1]', { type: 'claude-output', data: [1] }],
  [true, { type: 'claude-output', data: 'true' }],
])('the payload %j becomes a message', async (payload, message) => {
  expect(normalizePayload(payload)).toEqual(message)
})
