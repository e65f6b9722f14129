/*
 * Checks that deliveries survive a server that dies in the middle of its work. `killing` sets up a
 * fresh workspace with one run, lets a server work for a limited number of steps, moves the clock,
 * starts a second server on the same workspace and has the test look at the outcome. It repeats
 * this with more steps until the work gets through, so kills are spread from the first step to the
 * last. One test does without it and checks claims against a clock that is set back.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestDeliveries, manifest, type TestDeliveries, USER_ID } from './testDeliveries.ts'

/** Longer than a killed process keeps what it was working on. */
const LEASE_MS = 61_000
/**
 * The manifest makes the folder `w` one delivery, so the tests below expect a single one, with
 * path `w`.
 */
const DECLARED = { 'w/mivo.deliverable.json': manifest('a'), 'w/a': 'as it was' }
/** Every so many steps the work is killed once. */
const STRIDE = 8

type Run = Awaited<ReturnType<TestDeliveries['run']>>
type Server = ReturnType<TestDeliveries['start']>

// Only Date is faked: the clock moves when a test sets it, while real timers and promises run on.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

/** Kills the work at one step after the other, until it comes to its end, and looks at what a new start makes of it. */
async function killing(
  work: (server: Server, run: Run, it: TestDeliveries) => Promise<unknown>,
  look: (server: Server, run: Run, it: TestDeliveries) => Promise<void>,
  afterMs = LEASE_MS,
): Promise<void> {
  // Steps go 1, 9, 17 and so on. The round in which the work ends unharmed is looked at too, and
  // is the last.
  for (let steps = 1, isOver = false; !isOver; steps += STRIDE) {
    const it = createTestDeliveries()
    const run = await it.run('r-1', DECLARED)
    const server = it.start({ steps })
    // Both outcomes become a plain value, so the rejection of killed work is handled. The race
    // with `death` also covers work that never settles once its server is gone.
    const ended = work(server, run, it).then(
      () => 'ended',
      () => 'killed',
    )
    isOver = (await Promise.race([ended, server.death])) === 'ended'
    vi.setSystemTime(Date.now() + afterMs)
    try {
      await look(it.start(), run, it)
    } catch (error) {
      // Names the step, so that a failing round can be found again; the real failure is kept as
      // the cause.
      throw new Error(`Killed at step ${steps}`, { cause: error })
    }
    await it.end()
  }
}

test('what was accepted is published once, with its own contents, wherever the server was killed', () =>
  killing(
    (server, run) => run.finish(server),
    async ({ deliveries, store }, _run, it) => {
      // Counted before recovery, which moves requests on to other phases. With none accepted,
      // nothing may be published later.
      const wasAccepted = store.listRequestsByPhase(['accepted', 'sealed', 'retry_wait', 'published']).length
      it.write({ 'w/a': 'changed since' })
      // The second call must find nothing left to do; a repeated publication would break the
      // expectations below.
      await deliveries.recoverDeliveries()
      await deliveries.recoverDeliveries()
      const published = store.listDeliveries()
      expect(published).toMatchObject(wasAccepted ? [{ currentRevision: 1, status: 'active' }] : [])
      for (const { id } of published) expect(await it.readSealed(id, 1, 'a')).toBe('as it was')
      expect(store.listRunOccurrences('r-1')).toHaveLength(published.length)
      expect(store.listPendingOutbox()).toEqual([])
    },
  ))

// The 0 at the end leaves the clock alone, so the new server has to finish without waiting for the
// dead one's time to run out.
test('the next start finishes the end of a run at once, wherever the server was killed in it', () =>
  killing(
    (server, run) => run.finish(server),
    async (server, run, it) => {
      it.write({ 'w/a': 'changed since' })
      // Finishing the same run twice must give the same single ref, still at revision 1.
      for (let start = 1; start <= 2; start++) {
        const { deliveryRefs, receipts } = await run.finish(server)
        expect(deliveryRefs).toMatchObject([{ path: 'w', revision: 1 }])
        expect(receipts.filter(({ status }) => status !== 'published')).toEqual([])
      }
      expect(await it.readSealed(server.store.listDeliveries()[0]!.id, 1, 'a')).toBe('as it was')
    },
    0,
  ))

test('a clock that is set back keeps nothing waiting for the time that a killed process was given', async () => {
  const { store, end } = createTestDeliveries()
  const { requestId } = store.insertRequest({ origin: 'discovery', phase: 'accepted' })
  store.claimRequest(requestId, 'killed')
  // While the first claim holds, another owner gets null. After the clock goes back an hour, the
  // request can be recovered and the next claim succeeds.
  expect(store.claimRequest(requestId, 'next')).toBeNull()
  vi.setSystemTime(Date.now() - 3_600_000)
  expect(store.listRecoverableRequests()).toMatchObject([{ requestId }])
  expect(store.claimRequest(requestId, 'next')).toBe(2)
  await end()
})

test('an undo leaves no workspace behind that is held, wherever the server was killed', () =>
  killing(
    async ({ deliveries }, { preRef, runId, sessionId, finish }, it) => {
      // Here finish isn't handed the server that is to be killed; the undo is what runs on it.
      await finish()
      const undone = { runId, sessionId, userId: USER_ID, actor: 'ada' }
      return deliveries.undoRunWithDeliveries({ ...it.workspace, ...undone, targetRef: preRef })
    },
    async ({ env, deliveries, store, snapshots }, _run, it) => {
      await deliveries.recoverDeliveries()
      expect(deliveries.isHeldByUndo(it.name)).toBe(false)
      const isRolledBack = it.read()['w/a'] === undefined
      const file = env.databases.open(join(it.stateDir, 'deliveries.sqlite'))
      // Undefined when no undo was recorded, which counts below as not done.
      const phase = file.prepare('SELECT phase FROM delivery_undo_ops').pluck().get()
      const [delivery] = store.listDeliveries()
      // Nobody hears that it failed while the files are back.
      expect(phase === 'done').toBe(isRolledBack)
      if (isRolledBack) {
        expect(delivery).toMatchObject({ status: 'withdrawn', currentRevision: 2 })
        expect((await it.cards())['r-1']).toMatchObject({ undone: true })
      } else {
        expect(delivery).toMatchObject({ status: 'active', currentRevision: 1 })
      }
      // Work done after the undo must outlast another recovery, which mustn't roll the files back
      // again.
      it.write({ later: 'work' })
      await snapshots.createSnapshot(it.name)
      await deliveries.recoverDeliveries()
      expect(it.read().later).toBe('work')
    },
  ))
