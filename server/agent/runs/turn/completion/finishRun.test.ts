/*
 * Lets a finished run go through `createFinishRun` with stubbed neighbours and checks what has to
 * be done before `turn.finished` resolves. The helper builds the turn, starts its end and hands
 * back `told`, which settles while the card may still be outstanding. The stubs push words into
 * the shared `steps`, so that list shows the order of the work. A test has to bring its own
 * `captureRunPostSnapshot`, since the default parts have none.
 */
import { setImmediate as immediate } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import { createTestEnvironment } from '../../../../base/testEnvironment.ts'
import { createTestTurn, resultOf } from '../testTurn.ts'
import type { EndedRun } from './endedRuns.ts'
import { createFinishRun } from './finishRun.ts'
import { endOfRun } from './outcome.ts'

const nothing = () => {}

/** A turn that has ended well, with nothing behind it that takes its time. */
function finishTurn(changed: object = {}) {
  const env = createTestEnvironment()
  onTestFinished(() => env.end())
  const steps: string[] = []
  const needs = {
    playbooks: { readPlaybookMarkerSync: () => null },
    progress: { markRunDeliveryFinalizing: nothing, telemetry: { recordAgentRun: nothing } },
    sessions: { getSessionContext: async () => null },
    snapshots: { rotateDaily: async () => void steps.push('rotated') },
    live: { sessionRuntimeRegistry: { noteTurnTold: nothing } },
    // The list waits for a renamed workspace, and that one for the end of the run.
    catalogue: { broadcastProjectsUpdated: () => new Promise(nothing) },
  }
  const parts = {
    stopLiveness: nothing,
    keepFailedTurn: nothing,
    returnWords: nothing,
    tellEnd: nothing,
    clearPendingRequestsForConversation: nothing,
    releaseWarmProcess: nothing,
    keepOrClose: nothing,
    progress: { end: nothing },
    activeRuns: { remove: nothing, untrackSnapshotRun: nothing, hasConcurrentSnapshotRun: () => false },
    writeDown: async () => ({ update: async () => {}, remove: async () => void steps.push('card') }),
    emitRunChangeSummary: async () => true,
    persistLedgerCitations: async () => {},
    scheduleCurrentSessionTitle: async () => Promise.reject(new Error('no model')),
    scheduleCurrentSessionProgress: async () => {},
    ...changed,
  }
  const { turn } = createTestTurn()
  Object.assign(turn, { finalResult: resultOf({ num_turns: 0 }) })
  // Without this mark the project list would not be told, and its promise that stays open would
  // prove nothing.
  turn.marks.sessionCreatedSent = true
  // An undispatched prompt would leave neither note nor card, and without an opening point no
  // closing one is asked for.
  Object.assign(turn.protection, { runPromptDispatched: true, runPreSnapshotRef: 'before' })
  // Hooked on before the end begins, so 'over' is in the list when a test's own wait for the same
  // promise goes on.
  void turn.finished.promise.then(() => steps.push('over'))
  const told = createFinishRun(env, needs as never, parts as never)(turn, endOfRun(turn, null))
  return { env, steps, turn, told }
}

it('is over only when its card is there, whatever else has failed', async () => {
  const card = Promise.withResolvers<boolean>()
  const { env, steps, turn, told } = finishTurn({
    captureRunPostSnapshot: async () => 'after',
    emitRunChangeSummary: () => card.promise,
  })
  await told
  // Lets the rejected title reach the log, so the empty list below means that the card holds back
  // the end.
  await immediate()
  expect(env.logged.join()).toContain('no model')
  expect(steps).toEqual([])
  card.resolve(true)
  await turn.finished.promise
  expect(steps).toEqual(['card', 'rotated', 'over'])
})

it('remembers that others wrote meanwhile, also when its card has to wait', async () => {
  const left: EndedRun[] = []
  const { turn } = finishTurn({
    activeRuns: { remove: nothing, untrackSnapshotRun: nothing, hasConcurrentSnapshotRun: () => true },
    // First entry: the run as it is written down. The null closing point then leads to
    // `finishLater`, which adds the second with the concurrency asked anew.
    writeDown: async (run: EndedRun) => void left.push(run),
    captureRunPostSnapshot: async () => null,
    finishLater: ({ run }: { run: EndedRun }) => void left.push(run),
  })
  await turn.finished.promise
  expect(left.map(({ concurrentRuns }) => concurrentRuns)).toEqual([true, true])
})
