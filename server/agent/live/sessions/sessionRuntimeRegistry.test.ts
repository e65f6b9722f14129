/*
 * Checks how the registry shares out live sessions: how many it keeps, whom it hands out, replaces
 * or ends, and how it finds a runtime by the ids of a running turn. The tests work on a scripted
 * house that is built anew for each of them, with a clock (time.ahead) and a memory figure they
 * set by hand. Sessions have mostly finished one turn, u0, before they are registered.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { command, result, tasks } from './testFrames.ts'
import { createScriptedSessions } from './testScriptedSessions.ts'

let house: ReturnType<typeof createScriptedSessions>

beforeEach(() => {
  house = createScriptedSessions()
})
afterEach(() => house.end())

async function createIdleSession() {
  const session = house.create()
  await session.converse('u0')
  return session
}

it('keeps as many sessions as it has places, and hands each out once', async () => {
  const { registry } = house
  const [first, second, third] = [
    await createIdleSession(),
    await createIdleSession(),
    await createIdleSession(),
  ]
  // This house has two places, so the third register answers false; its runtime isn't closed by
  // that and is still idle at the end.
  const places = [first, second, third].map(({ runtime }, index) => registry.register(`s${index}`, runtime))
  expect([places, registry.size]).toEqual([[true, true, false], 2])

  // acquire reserves the runtime it returns, so a second call gets null while peekLive still finds
  // it.
  expect([registry.acquire('s0'), registry.acquire('s0')]).toEqual([first.runtime, null])
  expect([registry.peekLive('s0'), registry.acquire('s2'), registry.acquire(null)]).toEqual([
    first.runtime,
    null,
    null,
  ])
  expect(registry.listForDiagnostics()[0]).toMatchObject({
    providerConversationRef: 's0',
    state: 'reserved',
    turnCount: 1,
    backgroundTaskCount: 0,
  })
  expect([await house.live.shutdownLiveSessionRuntimes(), registry.size]).toEqual([2, 0])
  expect([first, second, third].map(({ runtime }) => runtime.state)).toEqual(['closed', 'closed', 'idle'])
})

it('keeps more where the memory allows it, and gives it back when others need it', async () => {
  const { registry, memory } = house
  const sessions = []
  memory.availableMb = 2600
  for (const ref of ['s0', 's1', 's2', 's3']) {
    const session = await createIdleSession()
    sessions.push(session)
    expect(registry.register(ref, session.runtime)).toBe(true)
    // The clock moves on after each session, which gives them an order of silence from s0 to s3.
    house.time.ahead += 1000
  }
  memory.availableMb = 2100
  const late = await createIdleSession()
  expect(registry.register('s4', late.runtime)).toBe(false)
  // Whoever talks now gets the place of whoever has been silent longest.
  registry.closeEntry('s3')
  expect(registry.register('s4', late.runtime, { inPlaceOfAnother: true })).toBe(true)
  expect(registry.reapIdle()).toEqual([])
  sessions[0]!.runtime.tryReserve()
  memory.availableMb = 1900
  expect(registry.reapIdle()).toEqual(['s1'])
  // Even this little memory costs one session per call: s2 goes, although s4 is registered too.
  memory.availableMb = 100
  expect(registry.reapIdle()).toEqual(['s2'])
})

it('never leaves two agents with one conversation, nor forgets the one that is there', async () => {
  const { registry } = house
  const old = await createIdleSession()
  const next = await createIdleSession()
  registry.register('s1', old.runtime)
  // The same ref with another runtime: the old one, which no run has in hand, is closed and
  // replaced.
  expect(registry.register('s1', next.runtime)).toBe(true)
  expect([old.runtime.state, registry.peek('s1')]).toEqual(['closed', next.runtime])

  // One that a run still has in hand is left to that run.
  registry.trackHostTurn('c1', next.runtime)
  const last = await createIdleSession()
  registry.register('s1', last.runtime)
  expect([next.runtime.state, registry.peek('s1')]).toEqual(['idle', last.runtime])
  // By now s1 belongs to last, so the end of the runtime that had it before must not remove the
  // entry.
  next.runtime.close()
  expect(registry.peek('s1')).toBe(last.runtime)

  last.child.exit(1)
  expect([registry.peek('s1'), registry.size, registry.register('s1', last.runtime)]).toEqual([
    null,
    0,
    false,
  ])
})

it('ends what nobody has used for long, but nothing that is at work', async () => {
  // afterEach ends only the house that the variable holds then, so the first one has to be ended
  // before it is replaced.
  await house.end()
  house = createScriptedSessions({ KAVRO_LIVE_SESSION_MAX: '4' })
  const { registry, time } = house
  const [idle, active, reserved, busy] = [
    await createIdleSession(),
    await createIdleSession(),
    await createIdleSession(),
    await createIdleSession(),
  ]
  for (const [ref, { runtime }] of Object.entries({ idle, active, reserved, busy })) {
    registry.register(ref, runtime)
  }
  const { done } = active.begin('u1')
  reserved.runtime.tryReserve()
  busy.says(tasks('t1'))
  // Lets the frame about t1 be read from the stream before reapIdle is asked; until then busy
  // would look unused.
  await new Promise((resolve) => setImmediate(resolve))

  time.ahead = 599_000
  expect(registry.reapIdle()).toEqual([])
  time.ahead = 601_000
  expect([registry.reapIdle(), idle.runtime.state]).toEqual([['idle'], 'closed'])
  active.says(command('u1', 'started'), result('u1'))
  await done
  // The silence of active counts from the end of its turn, so the clock has to pass the limit once
  // more.
  time.ahead += 601_000
  // busy is in state idle and stays all the same: its background task keeps it, not its state.
  expect([registry.reapIdle(), reserved.runtime.state, busy.runtime.state]).toEqual([
    ['active'],
    'reserved',
    'idle',
  ])
})

it('has a timer exactly while it has sessions', async () => {
  const { registry } = house
  const { runtime } = await createIdleSession()
  // Only timers set from here on are counted, so the 1 after register is the registry's own.
  vi.useFakeTimers()
  try {
    registry.register('s1', runtime)
    expect(vi.getTimerCount()).toBe(1)
    // The two clocks are moved separately: this one makes the session old, the fake one below lets
    // the timer fire.
    house.time.ahead = 700_000
    vi.advanceTimersByTime(60_000)
    expect([registry.size, runtime.state]).toEqual([0, 'closed'])
    // What is left is the agent's own, which has been asked to end.
    expect(vi.getTimerCount()).toBe(1)
  } finally {
    vi.useRealTimers()
  }
})

it('finds the session of a first turn under every id of its run', async () => {
  const { registry } = house
  const { runtime } = house.create()
  // Two of three ids count, as the empty one is skipped.
  expect(registry.trackHostTurn(['c1', 'client-1', ''], runtime)).toBe(2)
  expect([registry.trackHostTurn('s1', runtime), registry.trackHostTurn('s1', runtime)]).toEqual([1, 0])
  // Tracking takes no place in the registry, and three ids of one runtime are one host turn.
  expect([registry.size, registry.hostTurnCount, registry.acquire('s1')]).toEqual([0, 1, null])
  expect(registry.peekHostTurn('client-1')).toBe(runtime)
  runtime.close()
  expect([
    registry.peekHostTurn('c1'),
    registry.hostTurnCount,
    registry.trackHostTurn('c1', runtime),
  ]).toEqual([null, 0, 0])
})
