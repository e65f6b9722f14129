/*
 * Runs the real watchdog and the real search for an untold failure under fake time, with doubles
 * for the reports, the closing of the live runtime and the transcript. A test arms the timers with
 * `resetLiveness`, moves the clock and reads `told`, where the doubles write down what reached
 * them.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Log } from '../../../../base/log.ts'
import type { ProgressRuntime } from '../../../progress/turn/progressRuntime.ts'
import { endOfRun } from '../completion/outcome.ts'
import type { Turn } from '../openRun.ts'
import { createTestTurn } from '../testTurn.ts'
import { createLivenessWatchdog } from './livenessWatchdog.ts'
import { createFindUntoldFailure } from './untoldFailure.ts'

const log = { error() {}, warn() {} } as unknown as Log
const TOO_LONG = 'API Error: 400 prompt is too long'
let turn: Turn
/**
 * One list for all channels, so that their order shows too: the page hears of the error before the
 * runtime is closed.
 */
let told: string[]
/** With which the last message in the transcript tells of a failure, by its time. */
let failedAt: number
let resetLiveness: (turn: Turn) => void

beforeEach(() => {
  vi.useFakeTimers()
  turn = createTestTurn().turn
  told = []
  failedAt = 0
  const reports = {
    emitStatus: (_turn: unknown, { phase }: { phase?: string }) => told.push(phase!),
    emitLiveStatus: (_turn: unknown, message: string) => told.push(message),
    tellPage: (_turn: unknown, { type }: { type: string }) => told.push(type),
  } as never
  const closeLiveRuntimeForFailure = (_run: unknown, reason: string) => void told.push(reason)
  const findUntoldFailure = createFindUntoldFailure(log, {
    sessions: {
      getRecentSessionMessages: async () => ({
        entries: [
          {
            type: 'assistant',
            message: { role: 'assistant', content: [{ type: 'text', text: TOO_LONG }] },
            isApiErrorMessage: true,
            timestamp: new Date(failedAt).toISOString(),
          },
        ],
        truncated: false,
      }),
    },
  })
  const parts = { reports, closeLiveRuntimeForFailure, findUntoldFailure }
  ;({ resetLiveness } = createLivenessWatchdog(log, parts))
})
afterEach(() => vi.useRealTimers())

it('ends a turn of which nothing is heard for long', () => {
  resetLiveness(turn)
  vi.advanceTimersByTime(900)
  // Starts the count anew: after 1800 ms in all, the silence is only 900 ms long.
  resetLiveness(turn)
  vi.advanceTimersByTime(900)
  expect(told).toEqual([])
  vi.advanceTimersByTime(200)
  expect(told).toEqual(['error', 'liveness_timeout'])
  expect([turn.livenessTimedOut, turn.handle.isAborted()]).toEqual([true, true])
})

it('says that it still waits for a silent model', () => {
  turn.built.livenessTimeoutMs = 300_000
  resetLiveness(turn)
  vi.advanceTimersByTime(65_000)
  expect(told).toEqual([30, 60].map((seconds) => expect.stringContaining(`${seconds} 秒`)))
  // A sign replaces the interval as well. The old one would have fired at 90 s, within the next 29
  // s; the new one is due at 95 s.
  resetLiveness(turn)
  vi.advanceTimersByTime(29_000)
  expect(told).toHaveLength(2)
})

it('ends a turn with the error that the agent has written down and told nobody', async () => {
  turn.built.livenessTimeoutMs = 300_000
  failedAt = Date.now()
  await vi.advanceTimersByTimeAsync(1000)
  // The last sign is now a second later than the failure, so the lookups after 60 s and 90 s of
  // silence find nothing.
  resetLiveness(turn)
  // This one was told: there was a sign of the agent afterwards.
  await vi.advanceTimersByTimeAsync(100_000)
  expect(turn.handle.isAborted()).toBe(false)
  // Later than the last sign, so the lookup at 120 s of silence finds it. That lookup is a
  // promise, hence the async advance.
  failedAt = Date.now()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(told.at(-1)).toBe('untold_failure')
  // The error given here says nothing of the length; the expected text can only stem from the
  // transcript.
  const end = endOfRun(turn, new Error('The session is closed'))
  expect(end).toMatchObject({ status: 'failed', isShown: false, text: expect.stringContaining('too long') })
})

it('lets a silent tool take longer, and says meanwhile that it waits', () => {
  turn.activity.inFlightTools.set('t1', { toolName: 'Bash', startedAt: Date.now() })
  resetLiveness(turn)
  // Each time the liveness limit runs out, a tool still within its own limit brings one notice and
  // a new timer.
  vi.advanceTimersByTime(4900)
  expect(told).toEqual(Array(4).fill('tool_waiting'))
  vi.advanceTimersByTime(200)
  expect(told.slice(4)).toEqual(['error', 'tool_silence_timeout'])
})

it('gives a person all the time that they need', () => {
  let cards = 1
  turn.progressRuntime = { decisions: { count: () => cards } } as unknown as ProgressRuntime
  resetLiveness(turn)
  vi.advanceTimersByTime(100_000)
  expect(told).toEqual([])
  cards = 0
  // With a card open no timer was set at all, so the count begins only with this call.
  resetLiveness(turn)
  vi.advanceTimersByTime(1100)
  expect(told).toEqual(['error', 'liveness_timeout'])
})
