/*
 * Runs withTimeout on fake timers through both outcomes: a promise that settles first leaves no
 * timer pending, and one that never settles loses to the limit.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { withTimeout } from './withTimeout.ts'

afterEach(() => {
  vi.useRealTimers()
})

test('whoever is first decides, and no timer is left', async () => {
  vi.useFakeTimers()
  const never = new Promise<never>(() => {})
  expect(await withTimeout(Promise.resolve(7), 50)).toBe(7)
  await expect(withTimeout(Promise.reject(new Error('broken')), 50)).rejects.toThrow('broken')
  expect(vi.getTimerCount()).toBe(0)

  const late = withTimeout(never, 50, { code: 'MEMORY_TIMEOUT', message: 'memory stat timeout' })
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when the timer fires.
  const outcome = expect(late).rejects.toMatchObject({
    code: 'MEMORY_TIMEOUT',
    message: 'memory stat timeout',
  })
  await vi.advanceTimersByTimeAsync(50)
  await outcome
})
