/*
 * Puts works into the states that a dying server, a full disk, a missing workspace or an expired
 * wait can leave, mostly by writing to the store directly. It then runs reconcileContinuousWork,
 * as at a start, or sweepWorks, as later on, and checks the tally of actions, the phase reached
 * and often what the user is told. The helpers build on one another: a bound work becomes a
 * started one, and a started one a declared one. They all write into the shared execution, which
 * is made anew for each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { parseSubmission } from '../../../../contracts/work/submission.ts'
import type { TestTurn } from '../../routines/testRoutines.ts'
import type { BlockerContent, ResultBody } from '../store/records.ts'
import { blocker, contract, EXPIRES_AT, scope } from '../store/testStore.ts'
import { createTestExecution, DONE, type TestExecution } from './testExecution.ts'

/**
 * Not the test function of vitest but the execution under test; the helpers below work only once
 * beforeEach has filled it.
 */
let it: TestExecution
beforeEach(async () => {
  it = await createTestExecution()
})
afterEach(() => it.end())

/**
 * Never settles, so a work that is started again stays in "running" while the test looks at it.
 */
const hangs: TestTurn = () => new Promise(() => {})
const runOf = (workId: string) => it.store.getWorkForHost(workId)!.run!.runId

/**
 * The work names a run here, but the run database has no row for it yet.
 */
function bound(): string {
  const { workId } = it.accept()
  it.store.bindQueuedRun(workId, { workspaceId: 'finance', runId: `${workId}-1` })
  return workId
}

function started(): string {
  const workId = bound()
  it.store.startAttempt(workId, { runId: runOf(workId) })
  it.store.bindExecution(workId, { engineRunId: runOf(workId) })
  return workId
}

function declared(): string {
  const workId = started()
  const runId = runOf(workId)
  // Stored under the same key that the output names as its deliveryRequestId, and with this run's
  // id, so that the declared report can be matched to a delivery of this attempt.
  it.deliveries.set('request', { runId, deliveryId: 'd-1', revision: 1 })
  const body = parseSubmission({ ...DONE, outputs: [{ key: 'report', deliveryRequestId: 'request' }] })
  it.store.appendSubmission({ workId, runId, contractHash: 'hash-1', body })
  return workId
}

/** As the next start closes the rows of runs that were cut off. */
function endRun(workId: string): void {
  const runId = runOf(workId)
  it.rows.createRun({ id: runId, workspaceId: 'finance', triggerType: 'delegated' })
  if (it.rows.markRunning(runId)) it.rows.markFailed(runId, 'Run interrupted by server restart')
}

/**
 * Needs a work still at its first contract revision. What becomes of the change depends on the
 * phase: a started work is requeued with it, while one in "finalizing" keeps it pending.
 */
const revise = (workId: string) =>
  it.store.appendRevision({
    workId,
    scope,
    baseRevision: 1,
    kind: 'amend',
    source: 'mivo_turn',
    contract,
    contractHash: 'hash-2',
    runId: `${workId}-revised`,
  })

interface Left {
  /** How far the work had come, in its own database and in that of its run. */
  leave: () => string
  /**
   * The key under which the reconciliation counts the work, as in { requeued: 1 }.
   */
  action: string
  phase: string
  /** How often an agent is asked for it afterwards. */
  asked?: number
}

/** What a killed server leaves behind, and what the next one makes of it. */
const LEFT: Record<string, Left> = {
  'its run was never ordered': {
    leave: () => it.accept().workId,
    action: 'requeued',
    phase: 'running',
    asked: 1,
  },
  'its run was never written down': { leave: bound, action: 'requeued', phase: 'running', asked: 1 },
  'somebody has canceled its run': {
    // The work itself still looks queued and only the run's row tells of the cancellation, so the
    // work has to follow the row instead of being ordered again.
    leave() {
      const workId = bound()
      it.rows.createRun({ id: runOf(workId), workspaceId: 'finance', triggerType: 'delegated' })
      it.rows.markCanceled(runOf(workId), 'user')
      return workId
    },
    action: 'canceled',
    phase: 'canceled',
  },
  'an employee was at work': {
    // Unlike a run that never began, a started attempt is not repeated by itself: the work waits
    // and no agent is asked. The next case expects the same without a row for the run.
    leave() {
      const workId = started()
      endRun(workId)
      return workId
    },
    action: 'waiting',
    phase: 'waiting_input',
  },
  'an employee was at work, and its run is lost': {
    leave: started,
    action: 'waiting',
    phase: 'waiting_input',
  },
  'everything was declared': { leave: declared, action: 'finalize', phase: 'succeeded' },
  'the result was being taken in': {
    leave() {
      const workId = declared()
      it.store.transitionPhase(workId, { to: 'finalizing' })
      return workId
    },
    action: 'finalize',
    phase: 'succeeded',
  },
  'it was being paused': {
    leave() {
      const workId = started()
      it.store.markAttemptStopping(workId, { reason: 'pause' })
      return workId
    },
    action: 'paused',
    phase: 'waiting_input',
  },
  'it was being revised': {
    leave() {
      const workId = started()
      revise(workId)
      return workId
    },
    action: 'requeued',
    phase: 'running',
    asked: 1,
  },
  'it was revised while the result was taken in': {
    // The order matters: revised during "finalizing", the change stays pending while the result is
    // committed, so the reconciliation finds a work that has succeeded and still has to be
    // reopened.
    leave() {
      const workId = started()
      it.store.transitionPhase(workId, { to: 'finalizing' })
      revise(workId)
      it.store.commitResult(workId, { to: 'succeeded' })
      return workId
    },
    action: 'revision_reopened',
    phase: 'running',
    asked: 1,
  },
  'it was being stopped': {
    leave() {
      const workId = started()
      it.store.requestCancel(scope, workId, { source: 'user_button' })
      return workId
    },
    action: 'canceled',
    phase: 'canceled',
  },
}

test.each(Object.entries(LEFT))('a server died when %s', async (_, { leave, action, phase, asked = 0 }) => {
  // Two turns, though one request at most is expected: a second would hang as well and show up in
  // the count of requests.
  it.turns.push(hangs, hangs)
  const workId = leave()
  expect(await it.recovery.reconcileContinuousWork()).toEqual({ [action]: 1 })
  // Polled, because a requeued run may reach its agent only after the reconciliation has returned.
  await expect.poll(() => [it.phaseOf(workId), it.requests.length]).toEqual([phase, asked])
  // Neither the next look nor the next start does anything twice.
  await it.recovery.sweepWorks()
  await it.recovery.reconcileContinuousWork()
  expect([it.phaseOf(workId), it.requests.length]).toEqual([phase, asked])
})

test('works that can’t be read at the start are looked after as soon as they can', async () => {
  const workId = started()
  // Fails once only, so the sweep that follows reads the real list.
  vi.spyOn(it.store, 'listWorksByPhaseForHost').mockImplementationOnce(() => {
    throw new Error('database is locked')
  })
  expect(await it.recovery.reconcileContinuousWork()).toEqual({})
  expect(await it.recovery.sweepWorks()).toEqual({ waiting: 1 })
  expect(it.phaseOf(workId)).toBe('waiting_input')
})

test('the runs of a work end, too, when a full disk has kept their ends from being written', async () => {
  // Holds the first turn open until the other work's cancellation is in the store.
  const said = Promise.withResolvers<void>()
  const { workId, runId } = await it.begin(async (request, tell) => {
    await said.promise
    // Makes SQLite refuse writes on this connection, as a full disk would; it is the run database,
    // not the store of the works.
    it.rows.database.pragma('query_only = ON')
    return it.declares({})(request, tell)
  })
  const stopped = await it.begin(hangs)
  it.store.requestCancel(scope, stopped.workId, { source: 'user' })
  said.resolve()
  const failures = () => it.env.logged.filter((line) => line.includes('an attempt has broken off'))
  // Both attempts must have failed to write their end before writing is allowed again; otherwise
  // the ordinary path could still succeed and nothing would be tested.
  await expect.poll(failures).toHaveLength(2)
  it.rows.database.pragma('query_only = OFF')
  it.clock.pass(30_000)
  await expect.poll(() => it.rows.getRun(stopped.runId)?.status).toBe('canceled')
  // The run's row says "failed", yet the sweep below still brings the work to "succeeded", since
  // its declaration had been stored.
  expect(it.rows.getRun(runId)?.status).toBe('failed')
  await it.recovery.sweepWorks()
  await expect.poll(() => it.phaseOf(workId)).toBe('succeeded')
})

test('a change of the agreement that could not be taken up with the result is taken up later', async () => {
  const workId = declared()
  it.store.transitionPhase(workId, { to: 'finalizing' })
  revise(workId)
  // The error is caught and logged where the revision is queued, so finalizeWork still reports
  // success and the revision stays pending for the sweep.
  vi.spyOn(it.store, 'promotePendingRevision').mockImplementationOnce(() => {
    throw new Error('The disk is full')
  })
  expect(await it.execution.finalizer.finalizeWork(workId)).toBe('succeeded')
  it.turns.push(hangs)
  expect(await it.recovery.sweepWorks()).toMatchObject({ revision_reopened: 1 })
  expect(it.store.getWorkForHost(workId)).toMatchObject({ contractRevision: 2, pendingRevision: null })
})

test('a work that nobody comes back to ends with what there is, however often it tried to go on', async () => {
  const workId = started()
  const completedScope = { summary: '两个部门好了', openIssues: ['缺销售部'] }
  const missing = { ...blocker('missing_input'), completedScope }
  it.store.parkWaiting(workId, { attemptEndState: 'partial', expiresAt: EXPIRES_AT, blocker: missing })
  expect(await it.recovery.sweepWorks()).toEqual({})
  vi.spyOn(it.needs.routines, 'resolveRoutineApprovalPreset').mockReturnValue('ask')
  // Given without a resume, the supplement is only recorded, and queuing the attempt is left to
  // the sweep.
  it.store.supplyWork({ workId, source: 'mivo_turn', body: { material: true, items: [] } })
  expect(await it.recovery.sweepWorks()).toEqual({ queued: 1 })
  // With the preset mocked as "ask", the new attempt comes to nothing and the work waits again,
  // now for another reason.
  await expect.poll(() => it.store.getOpenBlocker(workId)?.kind).toBe('resource_unavailable')

  // The second wait has not moved the deadline: the work expires at the first one, and its result
  // keeps the completed scope recorded with the first blocker.
  it.clock.set(EXPIRES_AT)
  expect(await it.recovery.sweepWorks()).toEqual({ expired: 1 })
  const { phase, resultOutcomeId } = it.store.getWorkForHost(workId)!
  const result = it.store.getOutcome(resultOutcomeId!)!.body as ResultBody
  expect([phase, result]).toMatchObject(['incomplete', { reason: 'wait_expired', ...completedScope }])
})

// The last column is the message in the result. Waits that "continue" could have ended mention it,
// even where a file was another way; the wait for material leaves the message null.
test.each<[waitsFor: string, kind: BlockerContent['kind'], ways: string[], told: string | null]>([
  ['材料', 'missing_input', ['file', 'scope_narrowing'], null],
  ['“继续”', 'execution_interrupted', ['continue'], '一直没有等到你说“继续”，按已有的部分收尾'],
  ['“继续”', 'paused', ['file', 'continue'], '一直没有等到你说“继续”，按已有的部分收尾'],
])('a work that has waited for %s in vain says so (%s)', async (_, kind, ways, told) => {
  const workId = started()
  const resolvableBy = ways.map((way) => ({ kind: way })) as BlockerContent['resolvableBy']
  const wait = { ...blocker(kind), resolvableBy }
  it.store.parkWaiting(workId, { attemptEndState: 'blocked', expiresAt: EXPIRES_AT, blocker: wait })
  it.clock.set(EXPIRES_AT)
  await it.recovery.sweepWorks()
  const { resultOutcomeId } = it.store.getWorkForHost(workId)!
  expect(it.store.getOutcome(resultOutcomeId!)!.body).toMatchObject({ message: told })
})

test('a work goes on when its workspace is back, and its employee too', async () => {
  const executor = { kind: 'employee', employeeId: 'emp-1' } as const
  const target = { workspaceId: 'finance', projectName: 'finance', executor }
  const { workId } = it.accept({ target })
  it.store.bindQueuedRun(workId, { workspaceId: 'finance', runId: `${workId}-1` })
  const away = vi.spyOn(it.needs.catalogue, 'findProjectByName').mockResolvedValue(null)
  const reason = () => it.store.getOpenBlocker(workId)?.reason.message
  expect(await it.recovery.sweepWorks()).toEqual({ held: 1 })
  expect(reason()).toContain('再把员工派回去')
  away.mockRestore()
  // Held a second time because the reason has changed: the workspace is there, but the staff list
  // lacks emp-1. With nothing new, the sweep after it only skips.
  expect(await it.recovery.sweepWorks()).toEqual({ held: 1 })
  expect(reason()).toMatch(/^工作空间已经放回来了，员工还没有派回去/)
  expect(it.store.getOpenBlocker(workId)?.card.state).toBe('pending')
  expect(await it.recovery.sweepWorks()).toEqual({ skip: 1 })
  it.staff.push({ id: 'emp-1' })
  it.turns.push(hangs)
  expect(await it.recovery.sweepWorks()).toMatchObject({ queued: 1 })
  await expect.poll(() => it.phaseOf(workId)).toBe('running')

  // Retirement ends the wait at the next sweep, without the clock being moved to the deadline.
  it.staff[0]!.status = 'retired'
  it.store.parkWaiting(workId, {
    attemptEndState: 'paused',
    expiresAt: EXPIRES_AT,
    blocker: blocker('paused'),
  })
  expect(await it.recovery.sweepWorks()).toEqual({ expired: 1 })
  const { resultOutcomeId } = it.store.getWorkForHost(workId)!
  expect(it.store.getOutcome(resultOutcomeId!)!.body).toMatchObject({
    message: '做它的员工已经退役，按已有的部分收尾',
  })
})

// The second column is the phase expected once the workspace is back: what arrived sets a work
// going that lacked input, but doesn't end a pause.
test.each([
  ['missing_input', 'running'],
  ['paused', 'waiting_input'],
] as const)('what has come for a work that was %s while its workspace was away', async (kind, then) => {
  it.turns.push(hangs)
  const workId = started()
  it.store.parkWaiting(workId, { attemptEndState: 'blocked', expiresAt: EXPIRES_AT, blocker: blocker(kind) })
  const away = vi.spyOn(it.needs.catalogue, 'findProjectByName').mockResolvedValue(null)
  expect(await it.recovery.sweepWorks()).toEqual({ held: 1 })
  it.store.supplyWork({
    workId,
    source: 'mivo_turn',
    body: { material: true, items: [] },
    resume: { runId: 'early', trigger: 'supplement' },
  })
  // The supplement came with a run to resume, yet nothing begins while the workspace is away.
  expect(await it.recovery.sweepWorks()).toEqual({})
  away.mockRestore()
  await it.recovery.sweepWorks()
  await expect.poll(() => it.phaseOf(workId)).toBe(then)
  // A paused work gets its own blocker kind back after the hold, while a running one has no open
  // blocker.
  expect(it.store.getOpenBlocker(workId)?.kind).toBe(then === 'running' ? undefined : kind)
})
