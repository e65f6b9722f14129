import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Log } from '../../../base/log.ts'
import { createTellPage } from '../request/runEvents.ts'
import { createRunReports } from './runReports.ts'
import { createTestTurn } from './testTurn.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

it('tells the first and the last of many passing lines, and none after something lasting', () => {
  const { turn } = createTestTurn()
  const told: unknown[] = []
  const reports = createRunReports(
    {} as never,
    (_run, event) => void told.push('data' in event && event.data),
  )
  const messages = () => told.splice(0).map((data) => (data as { message: string }).message)
  // The first line goes out at once, as none was sent before. The next two wait for one timer, the
  // later replacing the earlier. The blank one collapses to nothing and leaves "reads c" waiting.
  for (const line of ['reads  a', 'reads b', 'reads c', ' ']) reports.emitLiveStatus(turn, line)
  expect(messages()).toEqual(['reads a'])
  vi.advanceTimersByTime(250)
  expect(messages()).toEqual(['reads c'])

  reports.emitLiveStatus(turn, 'reads d')
  // "reads d" falls within 250 ms of "reads c", so it is still waiting here and is dropped with
  // its timer.
  reports.dropLiveStatus(turn)
  reports.emitStatus(turn, { message: 'done' })
  vi.advanceTimersByTime(1000)
  expect(messages()).toEqual(['done'])
})

it('costs the run nothing when nobody can be told', () => {
  const warn = vi.fn()
  const tellPage = createTellPage({ warn } as unknown as Log, () => {
    throw new Error('The page is gone')
  })
  createRunReports({} as never, tellPage).emitStatus(createTestTurn().turn, { message: 'x' })
  expect(warn).toHaveBeenCalledOnce()
})
