/*
 * Runs progress sessions on fake timers and checks when a long interactive turn promises its user
 * word of the result, and when it stays silent. The tests set the user's reach or origin, dispatch
 * events, let fake time pass and then read session.state.promise.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestProgress } from '../testProgress.ts'

const MINUTE = 60_000

let it: ReturnType<typeof createTestProgress>
beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 })
  it = createTestProgress()
})
afterEach(async () => {
  vi.useRealTimers()
  await it.end()
})

const open = () => it.open({ trigger: 'interactive' })
/**
 * The async variant also lets promises settle, which a look needs: it starts in setImmediate and
 * awaits the companion check.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * Just the median is long; the quartiles stay at 1 ms. Two samples don't make a turn long by
 * history, three do.
 */
const typical = (samples: number) => ({
  tier: 'skill' as const,
  samples,
  p25Ms: 1,
  p50Ms: 2 * MINUTE,
  p75Ms: 1,
})

test('a turn that takes two minutes promises its user to tell them', async () => {
  it.user.reach = 'mail'
  const session = open()
  session.dispatch('runtime', { typical: typical(2) })
  await pass(2 * MINUTE - 1)
  expect(session.state.promise).toBeNull()
  await pass(10)
  expect(session.state.promise).toMatchObject({
    reach: 'mail',
    copy: '这件要一会儿。关掉页面也会接着做，做完我发邮件告诉你。',
    desktop: false,
  })
  expect(it.nudges).toEqual(['turn talk:run-1', 'turn talk:run-1'])
})

test('one that usually takes long promises at once, on a desktop in its own words', async () => {
  it.user.reach = 'body'
  it.env.variables.KAVRO_DESKTOP_USER_DATA_DIR = '/data'
  const session = open()
  session.dispatch('runtime', { typical: typical(3) })
  await pass(1)
  expect(session.state.promise).toMatchObject({
    desktop: true,
    copy: expect.stringContaining('退出应用会停下'),
  })
})

test('nothing is promised while the turn waits or is stuck', async () => {
  it.user.reach = 'body'
  const session = open()
  session.dispatch('wait.begin', { id: 'w', line: '等待' })
  session.dispatch('block.begin', { id: 'b', line: '停' })
  await pass(3 * MINUTE)
  session.dispatch('wait.end', { id: 'w', resolution: 'answered' })
  await pass(1)
  expect(session.state.promise).toBeNull()
  // Ending the wait has already caused a look, but block b still stood in its way.
  session.dispatch('block.end', { id: 'b' })
  await pass(1)
  expect(session.state.promise).not.toBeNull()
})

test('a user who can not be reached is looked for again after half a minute', async () => {
  const session = open()
  const look = async (ms: number) => {
    await pass(ms)
    session.dispatch('runtime', { line: '…' })
    await pass(1)
    return session.state.promise
  }
  // The first look finds no reach. About 10 seconds later it isn't asked for again; at about 35
  // seconds, past the limit of 30, it is.
  expect(await look(2 * MINUTE)).toBeNull()
  it.user.reach = 'body'
  expect(await look(10_000)).toBeNull()
  expect(await look(25_000)).not.toBeNull()
})

test('neither the companion’s conversation, nor a routine, nor a finished turn promises anything', async () => {
  it.user.reach = 'body'
  it.user.origin = 'companion'
  const companion = open()
  await pass(3 * MINUTE)
  expect(companion.state.promise).toBeNull()
  it.user.origin = null
  companion.dispose()

  // A watched turn holds one pending timer: the routine adds none, the interactive turn adds one,
  // and closing it clears that one.
  const before = vi.getTimerCount()
  it.open({ runId: 'run-2', trigger: 'routine' })
  expect(vi.getTimerCount()).toBe(before)
  const session = it.open({ runId: 'run-3', trigger: 'interactive' })
  expect(vi.getTimerCount()).toBe(before + 1)
  session.close('done')
  expect(vi.getTimerCount()).toBe(before)
})
