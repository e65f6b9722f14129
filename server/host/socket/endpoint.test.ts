/*
 * Checks who gets a connection, what ends it and how failures are answered, against a running
 * server. Every test starts on a new fixture and steers it through `fixture.chat.handleMessage`,
 * which decides what a message does, and `fixture.ended`, which ends sessions while sockets are
 * open. Results are read on both sides: frames and close codes at the page, `connectedClients` and
 * the log at the server.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import WebSocket from 'ws'
import { AppError } from '../../base/errors.ts'
import { createTestSockets, type TestSockets } from './testSockets.ts'

let fixture: TestSockets
beforeEach(async () => {
  fixture = await createTestSockets()
})
afterEach(() => fixture.end())

/** Answers "open" or what the client is told instead. */
async function knock(query: string, headers = {}): Promise<string> {
  // Built by hand because `fixture.open` adds a token of its own.
  const socket = new WebSocket(`${fixture.address}/ws${query}`, { headers })
  try {
    // Rejects if 'error' comes first, which is how `ws` reports a refused handshake.
    await once(socket, 'open')
    return 'open'
  } catch (error) {
    return (error as Error).message
  } finally {
    // `once` has taken its own listener off by now, and an 'error' event without a listener would
    // throw.
    socket.on('error', () => {}).terminate()
  }
}

test('only who is signed in gets a connection, and no key reaches the log', async () => {
  const refused = 'Unexpected server response: 401'
  expect(await knock('')).toBe(refused)
  expect(await knock('?token=stolen&mediaToken=ticket')).toBe(refused)
  // The token in the query wins over the header, so a valid header doesn't make up for a wrong
  // query.
  expect(await knock('?token=stolen', { authorization: 'Bearer key-1' })).toBe(refused)
  expect(await knock('?token=key-1')).toBe('open')
  expect(await knock('', { authorization: 'Bearer key-1' })).toBe('open')
  const log = fixture.env.logged.join('\n')
  expect(log).toContain('?token=REDACTED&mediaToken=REDACTED')
  expect(log).not.toMatch(/stolen|ticket|key-1/)
})

test('where programs need a key, sockets do too', async () => {
  // The key is fixed when the fixture is built, so the one from the hook has to make way for
  // another; `afterEach` then ends the new one.
  await fixture.end()
  fixture = await createTestSockets({ API_KEY: 'k' })
  // The token is valid, but the missing key reads as null, which isn't 'k'.
  expect(await knock('?token=key-1')).toBe('Unexpected server response: 401')
  expect(await knock('?token=key-1&apiKey=k')).toBe('open')
  expect(await knock('?token=key-1', { 'x-api-key': 'k' })).toBe('open')
})

test('whose session has ended is heard no more', async () => {
  const heard: unknown[] = []
  fixture.chat.handleMessage = (_socket, { type }) => heard.push(type)
  const [page, other] = [await fixture.open(1), await fixture.open(2)]
  page.send({ type: 'before' })
  // The session is asked for again with each message, so it may end only after this one has got
  // through.
  await expect.poll(() => heard).toEqual(['before'])
  fixture.ended.add('key-1')
  page.send({ type: 'after' })
  expect(await page.closed).toEqual({ code: 1008, reason: 'Signed out' })
  // Comes after the other page was closed, so a list without 'after' shows that it was dropped and
  // not merely late.
  other.send({ type: 'of somebody else' })
  await expect.poll(() => heard).toEqual(['before', 'of somebody else'])
})

// The handshake looks at the token and not at the path, so these connect first and are closed
// afterwards. 1005 is what a client reports when the close frame carries no code.
test.each([
  ['/shell', { code: 1008, reason: 'Terminal mode has been removed in 2.0' }],
  ['/elsewhere', { code: 1005, reason: '' }],
  ['//', { code: 1005, reason: '' }],
])('%s is closed', async (path, answer) => {
  const socket = new WebSocket(`${fixture.address}${path}?token=key-1`)
  const [code, reason] = await once(socket, 'close')
  expect({ code, reason: String(reason) }).toEqual(answer)
})

test('a message that fails is answered on its own socket, in words for its reader', async () => {
  const heard: unknown[] = []
  fixture.chat.handleMessage = async (_socket, message) => {
    heard.push(message)
    if (message.type === 'refused') throw new AppError('BUSY', '请稍后再试')
    if (message.type !== 'fine') throw new Error('SQL near "secret table"')
  }
  const [page, otherTab] = [await fixture.open(1), await fixture.open(1)]
  // The first isn't JSON, the others parse to something that is no message object; none of them
  // reaches the handler.
  for (const text of ['hello', '[1]', 'null']) page.socket.send(text)
  page.send({ type: 'fine' })
  page.send({ type: 'refused', clientRequestId: 'r1' })
  page.send({ type: 'broken' })
  // Has no `type`, so the handler throws the plain error, and the answer takes the JSON-RPC form
  // with the same id.
  page.send({ jsonrpc: '2.0', id: 5, method: 'broken' })

  // Seven messages, six answers: 'fine' gets none.
  await expect.poll(() => page.frames).toHaveLength(6)
  const invalid = { type: 'claude-error', code: 'INVALID_MESSAGE' }
  expect(page.frames).toMatchObject([
    ...[invalid, invalid, invalid],
    { type: 'claude-error', code: 'BUSY', error: '请稍后再试', clientRequestId: 'r1' },
    { type: 'claude-error', code: 'INTERNAL_ERROR' },
    { jsonrpc: '2.0', id: 5, error: { data: { code: 'INTERNAL_ERROR' } } },
  ])
  expect(JSON.stringify(page.frames)).not.toContain('SQL')
  // One line each for 'broken' and the JSON-RPC call. An `AppError` is meant for the reader and
  // isn't logged as a failure.
  expect(fixture.env.logged.filter((line) => line.includes('SQL near'))).toHaveLength(2)
  expect(heard).toHaveLength(4)
  expect(otherTab.frames).toEqual([])
})

test('a page that breaks the protocol loses its connection and nothing else', async () => {
  const [page, other] = [await fixture.open(1), await fixture.open(1)]
  // A frame that claims to be text and holds none.
  page.socket.send(Buffer.from([0xff, 0xfe]), { binary: false })
  // 1007 is the protocol's code for data that doesn't fit its type, here bytes that are not UTF-8.
  // On the server this arrives as an 'error' event, which would throw if `connect` had no listener
  // for it.
  expect(await page.closed).toMatchObject({ code: 1007 })
  fixture.sockets.broadcastToUser(1, { type: 'still-there' })
  await other.next('still-there')
})

test('a tab that has stopped reading is let go before it fills the memory, and may come back', async () => {
  const { sockets } = fixture
  const page = await fixture.open(1)
  // The page takes nothing in any more, so what is sent to it piles up in the server's
  // `bufferedAmount`.
  page.socket.pause()
  const [socket] = sockets.connectedClients
  // Nothing that could be packed.
  const text = randomBytes(2 ** 20).toString('hex')
  let mostWaiting = 0
  for (let count = 0; count < 100; count++) {
    // 2 ** 20 random bytes make 2 MiB of hex text, so a hundred messages would come to about 200
    // MiB if the tab were kept.
    sockets.broadcastToUser(1, { type: 'large', text })
    mostWaiting = Math.max(mostWaiting, socket!.bufferedAmount)
    // Gives the event loop a turn, so that compression, writes and the closing can go on between
    // messages.
    await new Promise((resolve) => setImmediate(resolve))
  }
  // Shows that data really piled up; without that the upper limit would prove nothing.
  expect(mostWaiting).toBeGreaterThan(2 ** 20)
  expect(mostWaiting).toBeLessThan(20 * 2 ** 20)
  await expect.poll(() => sockets.connectedClients.size).toBe(0)
  const again = await fixture.open(1)
  sockets.broadcastToUser(1, { type: 'small' })
  await again.next('small')
})

test('a page that answers no ping has gone, and one without a session hears no more', async () => {
  // Only the interval is faked, and before any page opens, since `keepAsking` starts its timer on
  // connecting. Pings, pongs and polling need real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  try {
    const { sockets } = fixture
    const [page, hung] = [await fixture.open(1), await fixture.open(1)]
    hung.socket.pause()
    const [socket] = sockets.connectedClients
    // The first tick pings both. At the second the paused page has neither answered nor taken in
    // any waiting bytes, so it is terminated; the third shows that the other page stays.
    for (let count = 0; count < 3; count++) {
      // Waiting for the pong sets `hasAnswered` again before the next tick, which would otherwise
      // end the healthy page as well.
      const answered = once(socket!, 'pong')
      vi.advanceTimersByTime(30_000)
      await answered
    }
    await expect.poll(() => [...sockets.connectedClients]).toEqual([socket])
    expect(page.socket.readyState).toBe(page.socket.OPEN)

    // One that only listens has nothing more to hear once its session has ended.
    fixture.ended.add('key-1')
    vi.advanceTimersByTime(30_000)
    expect(await page.closed).toEqual({ code: 1008, reason: 'Signed out' })
  } finally {
    vi.useRealTimers()
  }
})

test('the end of the server does not wait for pages that are silent, and lets nobody in any more', async () => {
  const pages = await Promise.all(Array.from({ length: 10 }, () => fixture.open(1)))
  // Never answers the close frame, so the server has to terminate it when its limit of 300 ms is
  // over.
  pages[0]!.socket.pause()
  const startedAt = Date.now()

  fixture.sockets.broadcastToAll({ type: 'last-words' })
  const closed = fixture.sockets.close()
  // The key is right, so the refusal comes from the closing alone.
  expect(await knock('?token=key-1')).toContain('503')
  await closed
  expect(Date.now() - startedAt).toBeLessThan(10_000)
  expect(fixture.sockets.connectedClients.size).toBe(0)
  for (const page of pages.slice(1)) {
    expect(await page.closed).toMatchObject({ code: 1001 })
    expect(page.frames).toEqual([{ type: 'last-words' }])
  }
  fixture.httpServer.close()
  // An HTTP server reports its close only when its connections have gone, upgraded ones included,
  // so one left behind would hang here.
  await once(fixture.httpServer, 'close')
  pages[0]!.socket.terminate()
})
