/*
 * Drives the outage with a faked performance.now, so that hours pass at once, while Date stays
 * real and ages come from the timestamps handed in.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createOutage } from './outage.ts'

const MINUTE_MS = 60_000

afterEach(() => vi.restoreAllMocks())

test('while nobody is answered all wait together, and one that alone fails is not waited for', () => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const outage = createOutage()
  /** Until somebody asks again. */
  function countMinutes(): number {
    const since = now
    while (outage.isOn()) now += MINUTE_MS
    return (now - since) / MINUTE_MS
  }
  const today = new Date().toISOString()
  const pauses: number[] = []
  for (let failure = 0; failure < 5; failure++) {
    expect(['a', 'b'].map((id) => outage.mayWait(id, today))).toEqual([true, true])
    pauses.push(countMinutes())
  }
  expect(pauses).toEqual([1, 5, 15, 30, 30])
  // Both had failed at 0 answers; now there is 1, so the next failure of 'b' is its own.
  outage.noteAnswer('a')
  expect([outage.mayWait('b', today), outage.isOn()]).toEqual([false, false])

  // 25 hours exceed the patience of 24, but it takes four failures in a row before age counts, so
  // the fifth is refused.
  const yesterday = new Date(Date.now() - 25 * 60 * MINUTE_MS).toISOString()
  const waits: boolean[] = []
  for (let failure = 0; failure < 5; failure++) {
    waits.push(outage.mayWait('old', yesterday))
    countMinutes()
  }
  expect(waits).toEqual([true, true, true, true, false])
})
