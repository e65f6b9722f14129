/*
 * Checks that a message to a user reaches their tabs at other server processes through a Redis
 * channel, and that a process manages without Redis. Two fixtures on one port stand in for two
 * processes, and the store is a real redis-server, started and killed by the test itself. Whatever
 * is started pushes its ending onto a shared list, which is emptied after each test. The second
 * test puts a plain TCP server in Redis's place.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import type { ChatSocket } from '../../../test/kit/chatSocket.ts'
import { findFreePort } from '../../../test/kit/startServer.ts'
import { createTestSockets, type TestSockets } from './testSockets.ts'

/** What is waited for comes for certain, on a busy machine a little later. */
const PATIENCE = { timeout: 20_000 }
const STORE = 'redis-server'
/**
 * A program that can't be started gives a null status, so this is false then.
 */
const hasStore = spawnSync(STORE, ['--version']).status === 0
const ends: (() => unknown)[] = []
afterEach(async () => {
  // Last started ends first; splice empties the list, so the next test ends nothing twice.
  for (const end of ends.splice(0).reverse()) await end()
})

async function startProcess(port: number): Promise<TestSockets> {
  const fixture = await createTestSockets({
    WS_EVENT_BUS_ENABLED: 'true',
    SESSION_STATE_REDIS_URL: `redis://127.0.0.1:${port}`,
  })
  ends.push(fixture.end)
  return fixture
}

async function startStore(port: number): Promise<ChildProcess> {
  const options = ['--port', String(port), '--bind', '127.0.0.1', '--save', '', '--appendonly', 'no']
  const store = spawn(STORE, options, { stdio: 'ignore' })
  ends.push(() => stopStore(store))
  return store
}

async function stopStore(store: ChildProcess): Promise<void> {
  // The test stops each store and the cleanup does so again: waiting for an exit that has already
  // happened would never end.
  if (store.exitCode !== null || store.signalCode !== null) return
  store.kill('SIGKILL')
  await once(store, 'exit')
}

test('tabs at two server processes get each message once, again after the store was away', async (context) => {
  if (!hasStore) context.skip(`This needs ${STORE}, which is not installed here`)
  const port = await findFreePort()
  const [one, two] = [await startProcess(port), await startProcess(port)]
  const [atOne, atTwo, stranger] = [await one.open(1), await two.open(1), await two.open(2)]
  const heard = (page: ChatSocket, type: string) => page.frames.filter((frame) => frame.type === type)

  for (const round of ['first', 'second']) {
    const store = await startStore(port)
    // Redis keeps nothing for late subscribers, so both sides repeat a probe until each has heard
    // the other.
    await vi.waitFor(
      () => {
        one.sockets.broadcastToUser(1, { type: `one is there, ${round}` })
        two.sockets.broadcastToUser(1, { type: `two is there, ${round}` })
        expect(heard(atOne, `two is there, ${round}`)).not.toEqual([])
        expect(heard(atTwo, `one is there, ${round}`)).not.toEqual([])
      },
      { ...PATIENCE, interval: 100 },
    )
    for (const from of [one, two]) from.sockets.broadcastToUser(1, { type: round })
    // Sent after the counted message over the same connection: once both end marks are here, a
    // duplicate would be too. Two senders make two of each.
    for (const from of [one, two]) from.sockets.broadcastToUser(1, { type: `end of ${round}` })
    for (const page of [atOne, atTwo]) {
      await expect.poll(() => heard(page, `end of ${round}`), PATIENCE).toHaveLength(2)
      expect(heard(page, round)).toHaveLength(2)
    }
    await stopStore(store)
  }
  expect(stranger.frames).toEqual([])
})

test('without the store the tabs of this process get everything, and nobody waits for it at the end', async () => {
  const attempts: Socket[] = []
  const third = Promise.withResolvers<void>()
  // It breaks off two connections, and never answers on the third.
  const store = createServer((socket) => {
    if (attempts.push(socket) < 3) return void socket.destroy()
    // Unread, the socket would not notice that the other side has closed.
    socket.resume()
    third.resolve()
  })
  await once(store.listen(0, '127.0.0.1'), 'listening')
  ends.push(() => store.close())
  const { sockets, env, open } = await startProcess((store.address() as AddressInfo).port)
  const page = await open(1)
  await third.promise
  sockets.broadcastToUser(1, { type: 'hello' })
  await page.next('hello')
  // Two connections broke off, yet only the first failure is logged until a subscription succeeds.
  expect(env.logged.filter((line) => line.includes('Redis unavailable'))).toHaveLength(1)
  // Listens before closing, or the event could pass unheard.
  const brokenOff = once(attempts[2]!, 'close')
  await sockets.close()
  await brokenOff
})
