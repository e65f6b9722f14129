import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestDeliveries, manifest, type TestDeliveries } from './testDeliveries.ts'

/** Longer than a killed process keeps what it was working on. */
const LEASE_MS = 61_000
const DECLARED = { 'w/mivo.deliverable.json': manifest('a'), 'w/a': 'as it was' }
/** Every so many steps the work is killed once. */
const STRIDE = 8

type Run = Awaited<ReturnType<TestDeliveries['run']>>
type Server = ReturnType<TestDeliveries['start']>

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

/** Kills the work at one step after the other, until it comes to its end, and looks at what a new start makes of it. */
async function killing(
  work: (server: Server, run: Run, it: TestDeliveries) => Promise<unknown>,
  look: (server: Server, run: Run, it: TestDeliveries) => Promise<void>,
): Promise<void> {
  for (let steps = 1, isOver = false; !isOver; steps += STRIDE) {
    const it = createTestDeliveries()
    const run = await it.run('r-1', DECLARED)
    const server = it.start({ steps })
    const ended = work(server, run, it).then(
      () => 'ended',
      () => 'killed',
    )
    isOver = (await Promise.race([ended, server.death])) === 'ended'
    vi.setSystemTime(Date.now() + LEASE_MS)
    try {
      await look(it.start(), run, it)
    } catch (error) {
      throw new Error(`Killed at step ${steps}`, { cause: error })
    }
    await it.end()
  }
}

test('what was accepted is published once, with its own contents, wherever the server was killed', () =>
  killing(
    (server, run) => run.finish(server),
    async ({ deliveries, store }, _run, it) => {
      const wasAccepted = store.listRequestsByPhase(['accepted', 'sealed', 'retry_wait', 'published']).length
      it.write({ 'w/a': 'changed since' })
      await deliveries.recoverDeliveries()
      await deliveries.recoverDeliveries()
      const published = store.listDeliveries()
      expect(published).toMatchObject(wasAccepted ? [{ currentRevision: 1, status: 'active' }] : [])
      for (const { id } of published) expect(await it.readSealed(id, 1, 'a')).toBe('as it was')
      expect(store.listRunOccurrences('r-1')).toHaveLength(published.length)
      expect(store.listPendingOutbox()).toEqual([])
    },
  ))

test('a clock that is set back keeps nothing waiting for the time that a killed process was given', async () => {
  const { store, end } = createTestDeliveries()
  const { requestId } = store.insertRequest({ origin: 'discovery', phase: 'accepted' })
  store.claimRequest(requestId, 'killed')
  expect(store.claimRequest(requestId, 'next')).toBeNull()
  vi.setSystemTime(Date.now() - 3_600_000)
  expect(store.listRecoverableRequests()).toMatchObject([{ requestId }])
  expect(store.claimRequest(requestId, 'next')).toBe(2)
  await end()
})

test('an undo leaves no workspace behind that is held, wherever the server was killed', () =>
  killing(
    async ({ deliveries }, { preRef, runId, sessionId, finish }, it) => {
      await finish()
      const undone = { preRef, runId, sessionId, userId: '7', actor: 'ada' }
      const markSummaryUndone = async () => it.marks.push(['undone'])
      return deliveries.undoRunWithDeliveries({
        ...it.workspace,
        ...undone,
        targetRef: preRef,
        markSummaryUndone,
      })
    },
    async ({ env, deliveries, store, snapshots }, _run, it) => {
      await deliveries.recoverDeliveries()
      expect(deliveries.isHeldByUndo(it.name)).toBe(false)
      const isRolledBack = it.read()['w/a'] === undefined
      const file = env.databases.open(join(it.stateDir, 'deliveries.sqlite'))
      const phase = file.prepare('SELECT phase FROM delivery_undo_ops').pluck().get()
      const [delivery] = store.listDeliveries()
      if (phase === 'done') {
        expect(isRolledBack).toBe(true)
        expect(delivery).toMatchObject({ status: 'withdrawn', currentRevision: 2 })
        expect(it.marks.length).toBeGreaterThan(0)
      } else {
        expect(delivery).toMatchObject({ status: 'active', currentRevision: 1 })
      }
      it.write({ later: 'work' })
      await snapshots.createSnapshot(it.name)
      await deliveries.recoverDeliveries()
      expect(it.read().later).toBe('work')
    },
  ))
