/*
 * Sets up a work store for tests, with a test clock and ready-made values for a contract, a scope
 * and blockers. `createTestStore` returns the store with helpers that take a work to a given
 * point: `accept` only accepts it, `acceptRunning` also binds and starts its first attempt. Nudges
 * that the store sends are collected in `nudged` instead of going anywhere.
 */
import { join } from 'node:path'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createTestClock } from '../../routines/testRoutines.ts'
import { createWorkStore, type WorkStore } from './index.ts'
import type { BlockerContent, Work } from './records.ts'

export const scope = { localEpoch: 'epoch-1', ownerUserId: '1' }

export const contract = {
  goal: '周汇总',
  coverage: { expectedUnits: ['财务部', '销售部', '市场部'] },
  inputRefs: [],
  outputs: [{ key: 'report', required: true, purpose: 'deliverable' as const }],
  requirements: [],
  constraints: [],
}

export const blocker = (kind: BlockerContent['kind'], code = 'blocked'): BlockerContent => ({
  kind,
  gaps: [],
  completedScope: {},
  resolvableBy: [],
  reason: { code },
})

/**
 * A month after the test clock starts, so a wait has not expired unless the test moves the time.
 */
export const EXPIRES_AT = '2026-08-01T00:00:00.000Z'

export type WorkWishes = Partial<Parameters<WorkStore['acceptWork']>[0]> & { request?: string }

/** Works on a real database. */
export function createTestStore() {
  const env = createTestEnvironment()
  const clock = createTestClock('2026-07-01T04:00:00Z')
  const nudged: string[] = []
  const needs = { companion: { nudgeTouchpoints: (_kind: 'work', key: string) => void nudged.push(key) } }
  const open = () => createWorkStore(env, needs, clock)
  const store = open()
  const file = join(env.paths.getSorvaneDir(), 'continuous-work.db')
  store.getWorkForHost('none')
  // Nobody pulls the plug on a test.
  env.databases.open(file).pragma('synchronous = OFF')
  let count = 0

  // Each call without `request` gets a fresh reference, `request-1`, then `request-2`. The wishes
  // are spread last and replace whole fields: a wish for `target` must bring its executor too, and
  // one for `origin` discards `request`.
  const accept = ({ request = `request-${++count}`, ...wishes }: WorkWishes = {}): Work =>
    store.acceptWork({
      scope,
      origin: { workspaceId: 'mivo', conversationId: 'origin-1', requestRef: request },
      requestFingerprint: 'fingerprint',
      title: '周汇总',
      target: { workspaceId: 'finance', projectName: 'p-finance', executor: { kind: 'workspace' } },
      approvalPreset: 'auto',
      contract,
      contractHash: 'hash-1',
      inputs: [],
      ...wishes,
    }).work

  /** The next run id; the run of a work's first attempt is `<work id>-1`. */
  const runOf = (workId: string, attemptNo = 1) => `${workId}-${attemptNo}`

  return {
    env,
    file,
    clock,
    store,
    nudged,
    /** On the same file, as after a restart. */
    open,
    accept,
    runOf,
    // The run has to be bound before it can start, and both calls must name the same run id.
    acceptRunning(wishes?: WorkWishes): Work {
      const { workId } = accept(wishes)
      store.bindQueuedRun(workId, { workspaceId: 'finance', runId: runOf(workId) })
      return store.startAttempt(workId, { runId: runOf(workId) }).work
    },
  }
}

export type TestStore = ReturnType<typeof createTestStore>
