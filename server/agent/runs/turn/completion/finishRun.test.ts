import { setImmediate as immediate } from 'node:timers/promises'
import { expect, it, onTestFinished } from 'vitest'
import { createTestEnvironment } from '../../../../base/testEnvironment.ts'
import { createTestTurn, resultOf } from '../testTurn.ts'
import { createFinishRun } from './finishRun.ts'
import { endOfRun } from './outcome.ts'

it('is over only when its card is there, whatever else has failed', async () => {
  const env = createTestEnvironment()
  onTestFinished(() => env.end())
  const nothing = () => {}
  const card = Promise.withResolvers<boolean>()
  const steps: string[] = []
  const needs = {
    progress: { markRunDeliveryFinalizing: nothing, telemetry: { recordAgentRun: nothing } },
    sessions: { getSessionContext: async () => null },
    snapshots: { rotateDaily: async () => void steps.push('rotated') },
    live: { sessionRuntimeRegistry: { noteTurnTold: nothing } },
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
    emitRunChangeSummary: () => card.promise,
    persistLedgerCitations: async () => {},
    scheduleCurrentSessionTitle: async () => Promise.reject(new Error('no model')),
    scheduleCurrentSessionProgress: async () => {},
  }
  const { turn } = createTestTurn()
  Object.assign(turn, { finalResult: resultOf({ num_turns: 0 }) })
  turn.protection.runPromptDispatched = true
  void turn.finished.promise.then(() => steps.push('over'))

  await createFinishRun(env, needs as never, parts as never)(turn, endOfRun(turn, null))
  await immediate()
  expect(env.logged.join()).toContain('no model')
  expect(steps).toEqual([])
  card.resolve(true)
  await turn.finished.promise
  expect(steps).toEqual(['card', 'rotated', 'over'])
})
