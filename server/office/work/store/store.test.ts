/*
 * Exercises the work store from outside, through its own methods, and compares returned records
 * and error codes. The tests share one store, so each makes works of its own, and names of
 * sessions or requests used in one remain in the database for the next. Within a test the steps
 * build on each other: a work is accepted, run, stopped or ended and sometimes taken up again, and
 * the order of the calls is what is being tested.
 */
import { afterAll, expect, test } from 'vitest'
import type { WorkStore } from './index.ts'
import { blocker, contract, createTestStore, EXPIRES_AT, scope } from './testStore.ts'

const { env, store, accept, acceptRunning, runOf, nudged } = createTestStore()
afterAll(() => env.end())

/**
 * Gives null when nothing is thrown, so `toBeNull()` on it means that the call went through. An
 * error without a code gives undefined and matches neither null nor an expected code.
 */
const codeOf = (act: () => unknown) => {
  try {
    act()
    return null
  } catch (error) {
    return (error as { code: string }).code
  }
}

test('one message makes one work, and nobody else sees it', () => {
  const first = accept({ request: 'm1' })
  // The second message with the same reference returns the work that exists. With another
  // fingerprint it is a different request under a used reference, and is refused.
  expect(accept({ request: 'm1' })).toEqual(first)
  expect(codeOf(() => accept({ request: 'm1', requestFingerprint: 'other' }))).toBe('WORK_REQUEST_CONFLICT')
  const { workId } = first
  expect(nudged).toContain(workId)
  expect(store.getWork(scope, workId)).toEqual(first)
  // Reading with a foreign owner or epoch gives null, while changing something throws. Neither
  // reveals that the work exists.
  expect(store.getWork({ ...scope, ownerUserId: '2' }, workId)).toBeNull()
  expect(store.getWork({ ...scope, localEpoch: 'epoch-2' }, workId)).toBeNull()
  expect(codeOf(() => store.requestCancel({ ...scope, ownerUserId: '2' }, workId, { source: 'x' }))).toBe(
    'WORK_NOT_FOUND',
  )

  const run = { workspaceId: 'finance', runId: runOf(workId) }
  const bound = store.bindQueuedRun(workId, run, first.stateSeq)
  // Binding the same run again is harmless and yields an equal record, so a caller may repeat it
  // after losing the answer. Another run is refused.
  expect(store.bindQueuedRun(workId, run)).toEqual(bound)
  expect(codeOf(() => store.bindQueuedRun(workId, { ...run, runId: 'other' }))).toBe('WORK_BINDING_FAILED')
  expect(codeOf(() => store.startAttempt(workId, { runId: 'other' }))).toBe('WORK_STATE_CONFLICT')
  // Whoever follows the work between the choice of a run and its start keeps nobody from it.
  store.setReportLocation(scope, workId, { workspaceId: 'mivo', conversationId: 'other' })
  expect(store.startAttempt(workId, run).work.phase).toBe('running')
})

test('a conversation carries out one work at a time, and leads to it from wherever it went on', () => {
  const [one, other] = [acceptRunning().workId, acceptRunning().workId]
  // The engine's run stays the same for a work, so just the session differs between these calls.
  const bind = (workId: string, providerSessionRef: string) =>
    store.bindExecution(workId, { engineRunId: runOf(workId), providerSessionRef })
  bind(one, 's1')
  bind(other, 's2')
  expect(codeOf(() => bind(other, 's1'))).toBe('WORK_BINDING_FAILED')
  // `activateExecution` sets the old binding to inactive before it finds the new conversation
  // taken. That `s2` is still active shows that the failed call was undone as a whole.
  expect(store.getActiveExecutionSession(other)).toBe('s2')
  expect(codeOf(() => store.bindExecution(one, { engineRunId: 'another' }))).toBe('WORK_BINDING_FAILED')
  bind(one, 's3')
  expect(store.getActiveExecutionSession(one)).toBe('s3')
  // Work one has moved on to `s3`, but its inactive binding to `s1` remains and still leads to it.
  // An unknown session in the list is passed over.
  expect(store.findActiveWorkBySessionForHost(['none', 's1'])?.workId).toBe(one)
  // A claim that comes too late leaves nothing behind.
  const claim = { request: 'claim', originKind: 'claimed', executionSession: 's2' } as const
  expect(codeOf(() => accept(claim))).toBe('WORK_CLAIM_UNAVAILABLE')
  expect(store.findWorkByOrigin(scope, 'claim')).toBeNull()

  // Naming `s3` twice doesn't count its binding twice.
  expect(store.countActiveSessionBindings(scope, ['s3', 'origin-1', 's3'])).toMatchObject({
    byRole: { execution: 1 },
  })
  store.commitResult(one, { to: 'failed' })
  // The end of work one has released `s3`, so another work may take it. For `s1` the lookup of
  // active works now finds nothing, whereas the scoped lookup still finds the ended work.
  expect(codeOf(() => bind(other, 's3'))).toBeNull()
  expect(store.findActiveWorkBySessionForHost(['s1'])).toBeNull()
  expect(store.findWorkBySession(scope, ['s1'])?.workId).toBe(one)

  // A later work is taken up again while an earlier one has its conversation: what is said there is for that one.
  const later = acceptRunning().workId
  // Both works have used `s3` in turn, and `later` was the last to do so. Reopened first, `other`
  // gets the conversation back. When `later` follows, the unique index refuses a second active
  // binding and it goes on without one, so both lookups must lead to `other`.
  store.commitResult(other, { to: 'incomplete' })
  bind(later, 's3')
  store.commitResult(later, { to: 'incomplete' })
  const reopen = (workId: string) =>
    store.appendRevision({ ...REVISION, workId, contractHash: 'hash-2', runId: runOf(workId, 2) })
  reopen(other)
  reopen(later)
  expect(store.findActiveWorkBySessionForHost(['s3'])?.workId).toBe(other)
  expect(store.findWorkBySession(scope, ['s3'])?.workId).toBe(other)
})

/**
 * Used by a test further up as well. That works because the body of a test runs after the whole
 * module has been evaluated.
 */
const REVISION = { scope, baseRevision: 1, kind: 'amend', source: 'mivo_turn', contract } as const

/**
 * Declares a finished run with the agreement as first accepted; `more` replaces single fields. The
 * cast lets a test send a body that the types would refuse.
 */
const declare = (workId: string, more: Partial<Parameters<WorkStore['appendSubmission']>[0]> = {}) =>
  store.appendSubmission({
    workId,
    runId: runOf(workId),
    contractHash: 'hash-1',
    body: { outcome: 'completed', summary: '好了' } as never,
    ...more,
  })

test('a run declares once, and only for the agreement by which it works', () => {
  const { workId } = acceptRunning()
  expect(declare(workId).replayed).toBe(false)
  // The same content with its keys in another order counts as a repetition and not as a second
  // declaration. A different body from the same run is a conflict.
  expect(declare(workId, { body: { summary: '好了', outcome: 'completed' } as never }).replayed).toBe(true)
  expect(codeOf(() => declare(workId, { body: { outcome: 'partial' } as never }))).toBe(
    'WORK_REQUEST_CONFLICT',
  )
  expect(codeOf(() => declare(workId, { runId: 'foreign' }))).toBe('WORK_BINDING_FAILED')
  expect(() => declare(workId, { contractHash: 'old' })).toThrow('约定已经更新')
  store.markAttemptStopping(workId, { reason: 'pause' })
  // This is the very declaration that was accepted above. It is refused all the same, so the stop
  // takes precedence over recognising a repetition.
  expect(() => declare(workId)).toThrow('这件工作已暂停')
})

test('a result is told once, and each version of the agreement keeps its own', () => {
  const { workId } = acceptRunning()
  store.transitionPhase(workId, { to: 'finalizing' })
  store.commitResult(workId, { to: 'succeeded', body: { summary: '第一版' } })
  const report = (to: 'pending' | 'published' | 'held_origin_unavailable', messageId?: string) =>
    store.setReportState(workId, { to, ...(messageId && { messageId }) }).stateSeq
  // A report that is held back can't go straight to published; it has to become pending again
  // first.
  report('held_origin_unavailable')
  expect(codeOf(() => report('published', 'm-1'))).toBe('WORK_STATE_CONFLICT')
  report('pending')
  // Published without a message is refused. Repeating the same message leaves `stateSeq` as it
  // was, and another message for a report already told is a conflict.
  expect(codeOf(() => report('published'))).toBe('WORK_BINDING_FAILED')
  const published = report('published', 'm-1')
  expect(report('published', 'm-1')).toBe(published)
  expect(codeOf(() => report('published', 'm-2'))).toBe('WORK_STATE_CONFLICT')

  const revision = {
    workId,
    scope,
    baseRevision: 1,
    kind: 'amend' as const,
    source: 'mivo_turn' as const,
    contract: { ...contract, goal: '月汇总' },
    contractHash: 'hash-2',
    runId: 'r2',
  }
  const { work } = store.appendRevision(revision)
  // The new version starts with an empty report, while the one already told stays with revision 1.
  // Otherwise the second result would look as if it had been told.
  expect(work).toMatchObject({ phase: 'resume_queued', report: { state: 'none', messageId: null } })
  expect(store.getRevision(workId, 1)).toMatchObject({
    state: 'superseded',
    report: { state: 'published', messageId: 'm-1' },
  })
  // The same call again still names revision 1 as its base, but the work is at 2 by now.
  expect(codeOf(() => store.appendRevision(revision))).toBe('WORK_REVISION_CONFLICT')
})

test('a change that waits for a result is dropped when a stop comes in its place', () => {
  const { workId } = acceptRunning()
  store.transitionPhase(workId, { to: 'finalizing' })
  // The work is finalizing, so the new version has to wait as the pending one. The cancellation
  // then ends the work before its turn comes: revision 1 stays active and revision 2 is superseded
  // without having run.
  store.appendRevision({
    workId,
    scope,
    baseRevision: 1,
    kind: 'amend',
    source: 'mivo_turn',
    contract,
    contractHash: 'hash-2',
    runId: 'r2',
  })
  store.requestCancel(scope, workId, { source: 'user_button' })
  expect(store.commitResult(workId, { to: 'canceled' }).work.pendingRevision).toBeNull()
  expect(store.listRevisions(workId).map(({ state }) => state)).toEqual(['active', 'superseded'])
})

test('the same problem is told once, unless the user has brought something', () => {
  const { workId } = acceptRunning()
  const wait = {
    blocker: blocker('missing_input'),
    expiresAt: EXPIRES_AT,
    attemptEndState: 'blocked',
  } as const
  const cards: string[] = []
  const park = () => cards.push(store.parkWaiting(workId, wait).blocker.card.state)
  const goOn = (material: boolean) => {
    const { blockerId } = store.getOpenBlocker(workId)!
    store.setBlockerCardState(blockerId, { to: 'published', messageId: 'm' })
    // One card has been collected before the first call, so the runs are numbered 2 and then 3, in
    // step with the attempts.
    const runId = `${workId}-${cards.length + 1}`
    const resume = { runId, trigger: 'supplement' } as const
    store.supplyWork({ workId, scope, source: 'mivo_turn', body: { material, items: [] }, resume })
    store.startAttempt(workId, { runId })
  }
  park()
  goOn(false)
  park()
  goOn(true)
  park()
  // The first card is new. After an answer without material the same blocker is suppressed; after
  // one with material it is worth telling again, although nothing about the blocker differs.
  expect(cards).toEqual(['pending', 'suppressed', 'pending'])
})

test('only the user’s word ends a pause or a stop that nobody could confirm', () => {
  const holds = { paused: 'paused', execution_interrupted: 'stop_unconfirmed' } as const
  for (const [kind, code] of Object.entries(holds) as [keyof typeof holds, string][]) {
    const { workId } = acceptRunning()
    const wait = { blocker: blocker(kind, code), expiresAt: EXPIRES_AT, attemptEndState: 'paused' } as const
    store.parkWaiting(workId, wait)
    const supply = (more: object) =>
      store.supplyWork({
        workId,
        scope,
        source: 'mivo_turn',
        resume: { runId: `${workId}-2`, trigger: 'supplement' },
        body: { material: true, items: [], ...more },
      }).queued
    // Neither new material nor an ordinary resume gets past the hold; both return null instead of
    // throwing. Only `continue` queues the second attempt.
    expect(supply({})).toBeNull()
    expect(store.queueResume(workId, { runId: 'x' })).toBeNull()
    expect(supply({ continue: true })).toMatchObject({ attemptNo: 2 })
    store.startAttempt(workId, { runId: `${workId}-2` })
    // The supplement that didn't queue anything was kept too, so the second attempt receives both.
    expect(store.listAttemptSupplements(workId, 2)).toHaveLength(2)
  }
})

test('of a yes and a no to a hand-off one counts, also for one that has just expired', () => {
  const draft = {
    scope,
    takeoverId: 't1',
    requestRef: 'r',
    routingId: 'w',
    contract,
    expiresAt: EXPIRES_AT,
    source: { workspaceId: 'p', conversationId: 'c' },
    target: { workspaceId: 'finance', executor: { kind: 'workspace' as const } },
  }
  const { draft: first } = store.insertHandoffDraft(draft)
  expect(store.insertHandoffDraft(draft)).toEqual({ replayed: true, draft: first })
  // A draft counts as expired at the exact moment of `expiresAt`, not just after it. The record
  // returned still equals the one inserted.
  expect(store.expireHandoffDraftsForHost(EXPIRES_AT)).toEqual([first])
  const set = (to: 'confirmed' | 'declined') =>
    store.setHandoffDraftState(first.draftId, { to, workId: 'wk' })
  // The elements run from left to right on one expired draft. Declining it does nothing,
  // confirming it still succeeds, and after that neither answer changes it, not even a second yes.
  expect([set('declined'), set('confirmed'), set('declined'), set('confirmed')]).toEqual([
    ...[false, true, false, false],
  ])
})
