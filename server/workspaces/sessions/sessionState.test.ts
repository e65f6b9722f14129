/*
 * Checks the session state in memory and against a small TCP server that speaks enough of the
 * Redis protocol. Each test gets a fresh environment, and the servers it started are closed after
 * it. `startStore` gives out its values and received commands, so that a test can empty the store
 * or look at what was written.
 */
import { once } from 'node:events'
import { createServer, type Server } from 'node:net'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { createSessionState } from './sessionState.ts'

let env: TestEnvironment
const servers: Server[] = []
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(async () => {
  // The environment ends before the servers do, since `close` only stops new connections and waits
  // for the open ones. `splice(0)` empties the list, so no server is closed twice.
  await env.end()
  for (const server of servers.splice(0)) server.close()
})

/** As much of a shared store as is asked for, over its real protocol. */
async function startStore() {
  const values = new Map<string, string>()
  const commands: string[][] = []
  const server = createServer((socket) => {
    // Kept per connection, because TCP may deliver half a command, or several at once.
    let text = ''
    // Without a listener, an 'error' event on a socket would bring down the process.
    socket.on('error', () => {})
    socket.on('data', (data) => {
      text += data
      for (;;) {
        const count = Number(/^\*(\d+)\r\n/.exec(text)?.[1])
        const parts = text.split('\r\n')
        // A command of n words splits into at least 2 + 2n parts. `GET c` arrives as `*2`, `$3`,
        // `GET`, `$1`, `c` and an empty rest, which makes 6; with fewer, the loop waits for more
        // data.
        if (!count || parts.length < 2 + 2 * count) return
        const command = Array.from({ length: count }, (_, index) => parts[2 + 2 * index]!)
        // What follows the command stays for the next round; in the example that is the empty
        // rest.
        text = parts.slice(1 + 2 * count).join('\r\n')
        commands.push(command)
        socket.write(answer(command))
      }
    })
  })
  function answer([name, key = '', value = '']: string[]): string {
    const known = values.get(key)
    // The protocol counts bytes, not characters, and `$-1` means that there is no value.
    if (name === 'GET')
      return known === undefined ? '$-1\r\n' : `$${Buffer.byteLength(known)}\r\n${known}\r\n`
    // The expiry that comes with it is recorded among the commands but not carried out.
    if (name === 'SET') values.set(key, value)
    return name === 'DEL' ? `:${Number(values.delete(key))}\r\n` : '+OK\r\n'
  }
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  servers.push(server.listen(0, '127.0.0.1'))
  await once(server, 'listening')
  const { port } = server.address() as { port: number }
  return { values, commands, variables: { REDIS_HOST: '127.0.0.1', REDIS_PORT: String(port) } }
}

test('each window finds the session that it had open last', async () => {
  const state = createSessionState(env)
  await state.setLastSessionId('/ws', 's1', 'window 1')
  await state.setLastConversationId('/ws', 's2')
  // Without a session nothing is written, so 's1' is still there below.
  await state.setLastSessionId('/ws', null, 'window 1')
  expect(await state.getLastSessionId('/ws', 'window 1')).toBe('s1')
  expect(await state.getLastSessionId('/ws')).toBe('s2')
  await state.deleteLastSessionId('/ws')
  expect(await state.getLastSessionId('/ws')).toBeNull()
  expect(await state.getLastSessionId(null)).toBeNull()
})

test('a context begins empty and changes by its updates', async () => {
  const state = createSessionState(env, { now: () => 5 })
  expect(await state.updateSessionContext('c', () => {})).toEqual({
    messageCount: 0,
    estimatedTokens: 0,
    lastActivity: 5,
  })
  await state.updateConversationContext('c', (context) => ({ ...context, openViking: { other: 1 } }))
  await state.setConversationMemorySnapshot('c', { block: 'x' })
  expect(await state.getConversationMemorySnapshot('c')).toEqual({ block: 'x' })
  await state.deleteConversationMemorySnapshot('c')
  expect((await state.getSessionContext('c'))!.openViking).toEqual({ other: 1 })
  await state.deleteSessionContext('c')
  expect(await state.getSessionContext('c')).toBeNull()
})

test('what several tool calls add at the same time is all kept', async () => {
  const state = createSessionState(env)
  const add = (name: string) => state.updateSessionContext('c', (context) => ({ ...context, [name]: true }))
  // Without turns both updates would start from the same empty context, and the later write would
  // drop the other's field.
  await Promise.all(['excel', 'mail'].map(add))
  expect(await state.getSessionContext('c')).toMatchObject({ excel: true, mail: true })
})

test('the memory stays small, without forgetting what a window has open', async () => {
  const day = 24 * 60 * 60 * 1000
  // With 'new3' there are five entries: 'old' goes for its age, while 'open' is as old but
  // protected. 'new4' makes five again with nothing outdated left, so half of them, rounded down
  // to two, go: 'new1' and 'new2'.
  const state = createSessionState(env, { maxEntries: 4, now: () => 3 * day })
  await state.setLastSessionId('/ws', 'open')
  for (const id of ['open', 'old', 'new1', 'new2', 'new3', 'new4']) {
    await state.setSessionContext(id, { lastActivity: id.startsWith('new') ? 3 * day : day })
  }
  const known = async (id: string) => (await state.getSessionContext(id)) !== null
  expect(await Promise.all(['open', 'old', 'new1', 'new2', 'new3', 'new4'].map(known))).toEqual([
    ...[true, false, false, false],
    ...[true, true],
  ])
})

test('a shared store is right while it answers, and missed by nobody when it doesn’t', async () => {
  const store = await startStore()
  Object.assign(env.variables, store.variables)
  const state = createSessionState(env)
  await state.setSessionContext('c', { messageCount: 7 })
  // A second state has a memory of its own, so this value can only come from the store.
  expect(await createSessionState(env).getSessionContext('c')).toEqual({ messageCount: 7 })
  expect(store.commands).toContainEqual(expect.arrayContaining(['SET', '{"messageCount":7}', 'EX']))
  store.values.clear()
  // The first state has set this value itself, yet the emptied store has the last word.
  expect(await state.getSessionContext('c')).toBeNull()

  env.variables.SESSION_STATE_REDIS_URL = 'redis://127.0.0.1:1'
  const alone = createSessionState(env)
  await alone.setLastSessionId('/ws', 's1')
  expect(await alone.getLastSessionId('/ws')).toBe('s1')
  // The whole log is compared: the earlier steps with a working store must have logged nothing.
  expect(env.logged).toEqual([
    expect.stringContaining('Failed to persist last session to Redis:'),
    expect.stringContaining('Failed to read last session from Redis:'),
  ])
})
