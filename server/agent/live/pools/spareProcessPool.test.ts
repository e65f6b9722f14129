import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createLog } from '../../../base/log.ts'
import { createSpareProcessPool, type PreparedSpare, type SpareSettings } from './spareProcessPool.ts'
import { createTestPools, replyOf } from './testPools.ts'

const ana = { userId: 1, workspaceId: 'sales', employeeKey: 'none' }
const ben = { ...ana, userId: 2 }

describe('with real agents', () => {
  let house: Awaited<ReturnType<typeof createTestPools>>
  beforeEach(async () => {
    house = await createTestPools()
  })
  afterEach(() => house.end())

  it('answers the first message of a conversation from a process that waited for it', async () => {
    const pool = house.pools.spareProcessPool
    expect(await pool.prepare(ana, house.createSpare)).toMatchObject({ prepared: true, reason: null })
    const fingerprint = { workspace: house.folder }
    const { entry } = pool.take(ana, fingerprint)
    // Taking removes the process, so the same owner can't get it twice.
    expect(pool.take(ana, fingerprint)).toEqual({ entry: null, reason: 'no_spare' })

    const reply = entry!.spare.claim({ prompt: 'good morning', options: { cwd: house.folder } })
    expect(await replyOf(reply)).toBe('You said: good morning')
    // Still the one child from the preparation: the reply came from it and not from a new process.
    expect(house.children).toHaveLength(1)
    expect(pool.stats()).toMatchObject({ prepared: 1, claimed: 1, exited: 0, size: 0 })
  })

  it('never hands out a process that has died while it waited', async () => {
    const pool = house.pools.spareProcessPool
    await pool.prepare(ana, house.createSpare)
    // Goes past the pool, which has to notice the exit by itself; hence the polling.
    house.children[0]!.kill('SIGKILL')
    await expect.poll(() => pool.size).toBe(0)
    expect(pool.take(ana, { workspace: house.folder }).reason).toBe('no_spare')
    expect(pool.stats().exited).toBe(1)
    expect(await pool.prepare(ana, house.createSpare)).toMatchObject({ prepared: true })
  })

  // In the second case the child already runs, but its preparation hasn't finished when the pool
  // closes. That preparation must then report failure, and its child must end as well.
  it.each(['waits', 'starts'])('leaves no process behind that %s when the pool is closed', async (state) => {
    const preparation = house.pools.spareProcessPool.prepare(ana, house.createSpare)
    if (state === 'waits') await preparation
    else await expect.poll(() => house.children.length).toBe(1)
    house.pools.shutdownSpareProcessPool('server_shutdown')
    expect((await preparation).prepared).toBe(state === 'waits')
    await expect.poll(house.alive).toBe(0)
    // A closed pool stays closed, for other users too, and starts no further child.
    const later = await house.pools.spareProcessPool.prepare(ben, house.createSpare)
    expect(later).toEqual({ prepared: false, reason: 'server_shutdown' })
    expect(house.children).toHaveLength(1)
  })
})

/** A process that only exists on paper. */
function createFakeSpare(fingerprint: PreparedSpare['fingerprint'] = {}) {
  // Closing resolves `exited`, as the end of a real process would, and the mock counts the calls.
  const { promise: exited, resolve: exit } = Promise.withResolvers<void>()
  return { spare: { close: vi.fn(exit), exited }, fingerprint }
}

/**
 * Plenty of memory unless a test says otherwise, so that it doesn't decide the other cases.
 */
const createPool = (settings: SpareSettings = {}) =>
  createSpareProcessPool(
    createLog(() => {}),
    { readMemoryMb: () => 4000, ...settings },
  )

it('starts nothing where memory is short or unknown', async () => {
  const create = vi.fn()
  const prepare = (megabytes: number | null) =>
    createPool({ readMemoryMb: () => megabytes }).prepare(ana, create)
  const insufficient = { prepared: false, reason: 'insufficient_memory', availableMb: 500, requiredMb: 772 }
  expect(await prepare(500)).toEqual(insufficient)
  expect(await prepare(null)).toEqual({ prepared: false, reason: 'memory_unknown' })
  // The memory is checked before anything is started.
  expect(create).not.toHaveBeenCalled()
})

it('keeps to its limits, also when several processes start at once', async () => {
  const pool = createPool()
  // Not awaited, so the limits must already count a process that is still starting.
  const first = pool.prepare(ana, async () => createFakeSpare())
  expect(pool.canPrepare(ana).reason).toBe('already_preparing')
  // By default the whole pool has room for one.
  expect(pool.canPrepare(ben).reason).toBe('pool_full')
  await first
  expect(pool.canPrepare(ana).reason).toBe('already_ready')
  expect(pool.canPrepare(ben).reason).toBe('pool_full')

  const wide = createPool({ maxEntries: 3 })
  const second = createFakeSpare()
  // Both may start, as the pool has room for three. The limit of one for each user is applied
  // again when the second is ready, and that one is closed instead of kept.
  const both = [
    wide.prepare(ana, async () => createFakeSpare()),
    wide.prepare({ ...ana, workspaceId: 'other' }, async () => second),
  ]
  expect((await Promise.all(both)).map(({ reason }) => reason)).toEqual([null, 'user_limit'])
  expect(second.spare.close).toHaveBeenCalledOnce()
  expect(wide.canPrepare({ ...ana, workspaceId: 'third' }).reason).toBe('user_limit')
  expect(wide.canPrepare(ben).ok).toBe(true)
})

it('ends a process that was started with something else', async () => {
  const pool = createPool()
  const old = createFakeSpare({ home: '/a', env: 'old key', launch: 'x' })
  await pool.prepare(ana, async () => old)
  // Asking for another owner leaves Ana's process where it is; the next call still finds it.
  expect(pool.take(ben, {}).reason).toBe('no_matching_spare')
  const wanted = { home: '/a', env: 'new key', workspace: '/w' }
  // `env`, `launch` and `workspace` all differ, but the reason names only the first. The process
  // is closed, not put back.
  expect(pool.take(ana, wanted)).toEqual({ entry: null, reason: 'fingerprint_mismatch:env' })
  expect(old.spare.close).toHaveBeenCalledOnce()
  expect(pool.stats()).toMatchObject({ size: 0, mismatched: 1 })
})

it("forgets a user's processes, also one that is still starting", async () => {
  const pool = createPool({ maxEntries: 2, maxPerUser: 2 })
  const [waiting, starting] = [createFakeSpare(), createFakeSpare()]
  await pool.prepare(ana, async () => waiting)
  const preparation = pool.prepare({ ...ana, workspaceId: 'other' }, async () => starting)
  expect(pool.discardForUser(ben.userId)).toBe(0)
  // The id matches as text as well as a number. The count covers the waiting process only; the
  // starting one is closed once its preparation ends.
  expect(pool.discardForUser('1')).toBe(1)
  expect(await preparation).toEqual({ prepared: false, reason: 'identity_changed' })
  expect([waiting, starting].map(({ spare }) => spare.close.mock.calls.length)).toEqual([1, 1])
  expect(pool.size).toBe(0)
})

it('lets a process wait for a minute', async () => {
  // `setImmediate` stays real, since `nextTurn` below depends on it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const pool = createPool()
    const left = createFakeSpare()
    const taken = createFakeSpare()
    await pool.prepare(ana, async () => taken)
    // Must also stop the timer of this process, or it would be closed a minute later in the middle
    // of its conversation.
    pool.take(ana, {})
    await pool.prepare(ana, async () => left)
    vi.advanceTimersByTime(59_999)
    expect(pool.size).toBe(1)
    vi.advanceTimersByTime(1)
    // Gives the handlers of `exited` a turn, to show that an expired process isn't counted as
    // exited too.
    await nextTurn()
    expect(pool.stats()).toMatchObject({ size: 0, expired: 1, exited: 0 })
    expect([left, taken].map(({ spare }) => spare.close.mock.calls.length)).toEqual([1, 0])
  } finally {
    vi.useRealTimers()
  }
})

it('gives up after three failures in a row', async () => {
  const pool = createPool()
  const failing = async () => Promise.reject(new Error('no such program'))
  expect((await pool.prepare(ana, failing)).reason).toBe('prewarm_failed')
  pool.recordFailure('unknown')
  // Ends the row of failures before it; the count towards three begins anew.
  pool.recordSuccess()
  const incomplete = { spare: createFakeSpare().spare }
  // Without a fingerprint the process can't be kept, but it runs already and so must be closed.
  expect((await pool.prepare(ana, async () => incomplete)).reason).toBe('prewarm_incomplete')
  expect(incomplete.spare.close).toHaveBeenCalledOnce()
  pool.recordFailure('unknown')
  pool.noteRejected()
  pool.recordFailure('reconcile_failed')
  expect(pool.breakerOpen).toBe(false)

  const waiting = createFakeSpare()
  // A preparation that succeeds doesn't end the row, for the single failure below still completes
  // the three.
  await pool.prepare(ana, async () => waiting)
  const late = createFakeSpare()
  // Makes room, as the pool holds only one.
  pool.take(ana, {})
  const preparation = pool.prepare(ana, async () => late)
  // Opens the breaker while `late` is still starting, so that process is closed on arrival.
  pool.recordFailure('option_not_applied')
  expect((await preparation).reason).toBe('breaker_open')
  expect(late.spare.close).toHaveBeenCalledOnce()
  // Once open, the breaker isn't closed by a success. It holds for all users and names the failure
  // that opened it.
  pool.recordSuccess()
  expect(pool.canPrepare(ben)).toEqual({ ok: false, reason: 'breaker_open:option_not_applied' })
  expect(pool.stats()).toMatchObject({ failures: 5, rejected: 1, breaker: { consecutiveFailures: 3 } })
})
