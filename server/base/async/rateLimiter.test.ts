/*
 * Checks the limiter on a fake clock, so that the window moves without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { RateLimiter } from './rateLimiter.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test('the window slides, and refusals do not count', async () => {
  const limiter = new RateLimiter({ maxRequests: 2, windowMs: 1000 })
  const ask = () => limiter.checkLimit('sales:read')
  expect(await ask()).toBe(true)
  vi.advanceTimersByTime(600)
  expect([await ask(), await ask(), limiter.getRemaining('sales:read')]).toEqual([true, false, 0])
  expect(limiter.getRemaining('other')).toBe(2)
  // At 1000 ms the request from 0 ms leaves the window while the one from 600 ms still counts, so
  // there is room for just one.
  vi.advanceTimersByTime(400)
  expect([await ask(), await ask()]).toEqual([true, false])
  vi.advanceTimersByTime(2000)
  expect(limiter.getStats()).toEqual({ totalKeys: 0, maxRequests: 2, windowMs: 1000 })
  limiter.destroy()
  // A timer left behind would keep running after the limiter is gone.
  expect(vi.getTimerCount()).toBe(0)
})
