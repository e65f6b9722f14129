/*
 * Runs the periodic rounds of `createBackgroundWork` on fake timers, with a layer whose reports
 * always fail at first, and checks how often that reaches the log.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createBackgroundWork } from './backgroundWork.ts'
import type { Layer } from './layer.ts'
import type { TakeoverService } from './takeover/takeoverService.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('what fails at every round is said once, until it has gone well', async () => {
  const env = createTestEnvironment()
  const nothing = async () => {}
  const tick = vi.fn(async () => {
    throw new Error('The works are damaged')
  })
  // `execution` may be absent because the start returns before touching it when no queue is
  // running. The empty recovery summary keeps a further line out of the log.
  const layer = {
    recovery: { reconcileContinuousWork: async () => ({}) },
    service: { sweepRevisionNotices: nothing },
    handoff: { repairConfirmCards: nothing },
    reporter: { tick },
    takeBackWorks: nothing,
    clearInboxes: nothing,
  } as unknown as Layer
  const background = createBackgroundWork(
    env,
    { routines: { registerDelegatedRunExecutor: vi.fn() } },
    {
      loadLayer: async () => layer,
      takeovers: { sweepExpiredAnswers: vi.fn() } as unknown as TakeoverService,
    },
  )
  await background.startBackgroundWork({ isQueueRunning: false })
  // The async form lets a round's promises settle between ticks; otherwise `isGoingOn` would still
  // be set and the next rounds would be skipped.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(tick.mock.calls.length).toBeGreaterThan(20)
  expect(env.logged).toEqual([expect.stringContaining('reports wait: The works are damaged')])

  // One good round settles the complaint, so the failure after it is new again: of the five rounds
  // in these ten seconds the first succeeds, the second logs, and the rest stay quiet.
  tick.mockResolvedValueOnce(undefined as never)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(env.logged).toHaveLength(2)
  await env.end()
})
