/*
 * Checks how the interval of the memory log is read from its setting, and that the monitor samples
 * once at its start and then by its timer until the closing clears it. Fake timers replace the
 * waiting.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createClosing } from '../closing.ts'
import { createLog } from '../log.ts'
import { resolveMemoryInterval, startMemoryMonitor } from './memoryMonitor.ts'

afterEach(() => {
  vi.useRealTimers()
})

test.each([
  [undefined, 300_000],
  ['', 300_000],
  ['5000', 10_000],
  ['60000', 60_000],
  ['99999999999', 2 ** 31 - 1],
  ['0', null],
  ['-1', null],
  ['abc', null],
])('an interval of %s is %s', (value, interval) => {
  expect(resolveMemoryInterval(value)).toBe(interval)
})

test('a line at once and one each interval, until the server ends', async () => {
  vi.useFakeTimers()
  const lines: string[] = []
  const log = createLog((_, line) => lines.push(line))
  const closing = createClosing(log)
  const extras = vi.fn(() => ({ sessions: 2 }))
  // Only the first sample meets this error; its line must still be written, just without the extra
  // counts.
  extras.mockImplementationOnce(() => {
    throw new Error('not ready')
  })
  startMemoryMonitor(log, closing, { intervalMs: 10_000, extras })
  vi.advanceTimersByTime(10_000)
  await closing.closeAll()
  // Six more lines would come in this time if the timer still ran.
  vi.advanceTimersByTime(60_000)
  const figures = lines.map((line) => JSON.parse(line.replace('[Memory] ', '')))
  expect(figures).toEqual([
    expect.objectContaining({ heapDeltaMb: null }),
    expect.objectContaining({ heapDeltaMb: expect.any(Number), sessions: 2 }),
  ])
})
