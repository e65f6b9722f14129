/*
 * The reconcile loop is driven on fake time with rounds that end only when the test says so. It
 * shows that rounds don't overlap, that a failure keeps the starting point of the next round, and
 * that repeated faults are logged once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createLog } from '../../base/log.ts'
import type { ReconcileOptions } from './items/itemProjector.ts'
import { createReconcileLoop, startLoops } from './loops.ts'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-11-12T04:00:00Z') }))
afterEach(() => void vi.useRealTimers())

test('a round that fails is made up for, and one that takes long holds up nothing', async () => {
  const rounds: ReconcileOptions[] = []
  // One function per round begun: called with an error it fails that round, without one it
  // completes it.
  const ends: ((error?: Error) => void)[] = []
  const reconcile = (options: ReconcileOptions = {}) => {
    rounds.push(options)
    return new Promise<object>((resolve, reject) => {
      ends.push((error) => (error ? reject(error) : resolve({})))
    })
  }
  const logged: string[] = []
  const log = createLog((level, line) => logged.push(`${level} ${line}`))
  const stop = startLoops(log, [createReconcileLoop({ reconcile }, Date.now)])
  await vi.advanceTimersByTimeAsync(5000 + 45_000)
  // Fifty seconds have passed, yet there is one round, because the first hasn't ended.
  expect(rounds).toEqual([{ full: true }])
  ends[0]!()
  await vi.advanceTimersByTimeAsync(15_000)
  ends[1]!(new Error('on purpose'))
  await vi.advanceTimersByTimeAsync(15_000)
  // Since the first round began, and a little before.
  const sinceIso = '2026-11-12T04:00:00.000Z'
  // The second round failed, so the third has to cover the same span again.
  expect(rounds.slice(1)).toEqual([{ sinceIso }, { sinceIso }])
  expect(logged).toEqual([expect.stringContaining('reconcile failed: on purpose')])
  // The same fault again is no news.
  ends[2]!(new Error('on purpose'))
  await vi.advanceTimersByTimeAsync(15_000)
  expect(logged).toHaveLength(1)
  ends[3]!()
  stop()
  await vi.advanceTimersByTimeAsync(3_600_000)
  // The fourth round had begun before the stop; an hour later no fifth has followed.
  expect(rounds).toHaveLength(4)
})
