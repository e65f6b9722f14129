/*
 * Plays every ordered pair of events against a work in each phase and compares what happens with a
 * table of expected phases. WAYS brings a fresh work into the phase, EVENTS acts on it through the
 * store's public methods, and TABLE says where it should land or, by silence, that the event is
 * refused. After each event, expectSound checks that revisions, blockers, attempts, report and
 * supplements still agree with the work. The works share one store, so each case makes its own.
 */
import { afterAll, describe, expect, test } from 'vitest'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { WORK_PHASES, type WorkPhase } from '../../../../contracts/work/workPhases.ts'
import { blocker, contract, createTestStore, EXPIRES_AT, scope } from './testStore.ts'

const { env, store, accept, acceptRunning, runOf } = createTestStore()
afterAll(() => env.end())

/**
 * The random hash keeps two revisions of one work from looking like the same contract.
 */
const change = (workId: string) => ({ workId, scope, contractHash: `hash-${Math.random()}` })

/** What can come to a work at any moment, from people, from its run and from the clock. */
const EVENTS = {
  stop: (id: string) => store.requestCancel(scope, id, { source: 'user_button' }),
  pause: (id: string) => store.markAttemptStopping(id, { reason: 'pause' }),
  // The run id is new each time, because a supplement to a waiting work starts another attempt.
  supply: (id: string) =>
    store.supplyWork({
      workId: id,
      scope,
      source: 'mivo_turn',
      body: { material: true, items: [] },
      resume: { runId: `${id}-s${Math.random()}`, trigger: 'supplement' },
    }),
  // Builds on the pending revision if there is one, otherwise on the active one, so that a second
  // revise isn't refused for an outdated base.
  revise: (id: string) => {
    const { pendingRevision, contractRevision } = store.getWorkForHost(id)!
    return store.appendRevision({
      ...change(id),
      baseRevision: pendingRevision ?? contractRevision,
      kind: 'amend',
      source: 'mivo_turn',
      contract: { ...contract, requirements: ['按部门分表'] },
      runId: `${id}-r${Math.random()}`,
    })
  },
  /** The run has ended, and its result is taken in. */
  finish: (id: string) => store.transitionPhase(id, { to: 'finalizing' }),
  // Promoting follows the commit, because a pending revision waits until the result is in. Without
  // one the work stays succeeded, so the second call has to be harmless.
  succeed: (id: string) => {
    store.commitResult(id, { to: 'succeeded' })
    store.promotePendingRevision(id, { runId: `${id}-p${Math.random()}` })
  },
  /** The run ended without what was agreed. */
  park: (id: string) => {
    const wait = { blocker: blocker('missing_input'), expiresAt: EXPIRES_AT }
    store.parkWaiting(id, { ...wait, attemptEndState: 'blocked' })
    store.promotePendingRevision(id, { runId: `${id}-p${Math.random()}` })
  },
  /** The proof that a stopped run is gone, whatever it was stopped for. */
  gone: (id: string) => {
    // The phase is asked before the stop reason: a work that was stopping for a revision and was
    // then canceled has to end, not be queued again.
    const { phase, stopReason } = store.getWorkForHost(id)!
    if (phase === 'cancel_requested') return store.commitResult(id, { to: 'canceled' })
    if (stopReason === 'revision') return store.queueAfterStop(id, { runId: `${id}-g${Math.random()}` })
    // No store method is called in this case, so the event throws the kind of error that happens()
    // accepts as a refusal.
    if (stopReason !== 'pause') throw new WorkError('WORK_STATE_CONFLICT', 'Nothing was stopped')
    const wait = { blocker: blocker('paused', 'paused'), expiresAt: EXPIRES_AT }
    return store.parkWaiting(id, { ...wait, attemptEndState: 'paused' })
  },
  // A work that has no run yet, as in handover_pending, asks for 'none', which matches no attempt
  // and is refused.
  start: (id: string) => store.startAttempt(id, { runId: store.getWorkForHost(id)!.run?.runId ?? 'none' }),
}
type Event = keyof typeof EVENTS

/**
 * Where each event leads from each phase; what isn't named is refused and changes nothing. "(same)" is accepted and
 * the work stays where it is.
 */
const TABLE: Record<WorkPhase, Partial<Record<Event, WorkPhase>>> = {
  queued: { stop: 'canceled', supply: 'queued', revise: 'queued', park: 'waiting_input', start: 'running' },
  running: {
    stop: 'cancel_requested',
    pause: 'attempt_stopping',
    supply: 'running',
    revise: 'attempt_stopping',
    finish: 'finalizing',
    park: 'waiting_input',
  },
  finalizing: {
    stop: 'cancel_requested',
    supply: 'finalizing',
    revise: 'finalizing',
    succeed: 'succeeded',
    park: 'waiting_input',
  },
  cancel_requested: { stop: 'cancel_requested', gone: 'canceled' },
  waiting_input: { stop: 'canceled', supply: 'resume_queued', revise: 'resume_queued' },
  resume_queued: {
    stop: 'canceled',
    supply: 'resume_queued',
    revise: 'resume_queued',
    park: 'waiting_input',
    start: 'running',
  },
  handover_pending: { stop: 'canceled', supply: 'handover_pending', revise: 'handover_pending' },
  attempt_stopping: {
    stop: 'cancel_requested',
    pause: 'attempt_stopping',
    supply: 'attempt_stopping',
    revise: 'attempt_stopping',
    park: 'waiting_input',
    gone: 'resume_queued',
  },
  succeeded: { stop: 'succeeded', revise: 'resume_queued' },
  incomplete: { stop: 'incomplete', revise: 'resume_queued' },
  failed: { stop: 'failed' },
  canceled: { stop: 'canceled' },
  interrupted: { stop: 'interrupted' },
}

/** How a work gets into a phase. */
const WAYS: Record<WorkPhase, () => string> = {
  // Binds a run as well, since expectSound counts one open attempt for a queued work and start
  // needs a run to name.
  queued: () => {
    const { workId } = accept()
    store.bindQueuedRun(workId, { workspaceId: 'finance', runId: runOf(workId) })
    return workId
  },
  running: () => acceptRunning().workId,
  finalizing: () => after('running', 'finish'),
  cancel_requested: () => after('running', 'stop'),
  waiting_input: () => after('running', 'park'),
  resume_queued: () => after('waiting_input', 'supply'),
  handover_pending: () => accept({ initialPhase: 'handover_pending', originKind: 'claimed' }).workId,
  // Stopped for a revision, not for a pause. That is why the table sends gone to resume_queued
  // from here.
  attempt_stopping: () => after('running', 'revise'),
  succeeded: () => after('finalizing', 'succeed'),
  incomplete: () => ended('incomplete'),
  failed: () => ended('failed'),
  canceled: () => after('queued', 'stop'),
  interrupted: () => ended('interrupted'),
}

/**
 * Works backwards through WAYS: resume_queued asks for waiting_input, which asks for running, and
 * then park and supply are applied on the way back. The events are called directly, so a refusal
 * while setting up fails the test.
 */
function after(phase: WorkPhase, event: Event): string {
  const workId = WAYS[phase]()
  EVENTS[event](workId)
  return workId
}

function ended(to: 'incomplete' | 'failed' | 'interrupted'): string {
  const workId = WAYS.running()
  store.commitResult(workId, { to })
  return workId
}

/** Whether it was accepted; a refusal is one that callers know, and changes nothing. */
function happens(event: Event, workId: string): boolean {
  const before = store.getWorkForHost(workId)
  try {
    EVENTS[event](workId)
    return true
  } catch (error) {
    expect(error).toBeInstanceOf(WorkError)
    expect(store.getWorkForHost(workId)).toEqual(before)
    return false
  }
}

/** What holds whatever has happened. */
function expectSound(workId: string): void {
  const work = store.getWorkForHost(workId)!
  const { phase } = work
  const revisions = store.listRevisions(workId)
  const active = revisions.filter(({ state }) => state === 'active')
  // Comparing lists and not single values proves two things at once: exactly one revision is
  // active, and it is the one that the work names.
  expect(active.map(({ revision }) => revision)).toEqual([work.contractRevision])
  expect(active[0]).toMatchObject({ contractHash: work.contractHash, contract: work.contract })
  const pending = revisions.filter(({ state }) => state === 'pending').map(({ revision }) => revision)
  expect(pending).toEqual(work.pendingRevision === null ? [] : [work.pendingRevision])

  const isWaiting = phase === 'waiting_input'
  expect(store.listBlockers(workId).filter(({ state }) => state === 'open')).toHaveLength(Number(isWaiting))
  const attempts = store.listAttempts(workId)
  const running = attempts.filter(({ endedAt }) => endedAt === null)
  const isEnded = work.finishedAt !== null
  // One attempt is open while the work is under way, including one that is queued and hasn't
  // started. A work that waits, has ended or is still to be handed over has none.
  expect(running).toHaveLength(Number(!isEnded && !isWaiting && phase !== 'handover_pending'))
  if (work.run) expect(attempts.at(-1)?.run).toEqual(work.run)
  expect(work.report.state).toBe(isEnded ? 'pending' : 'none')

  // Nothing that was brought is lost.
  if (!isEnded) {
    const taken = attempts.flatMap(({ attemptNo }) => store.listAttemptSupplements(workId, attemptNo))
    const open = store.listUnconsumedSupplements(workId)
    // Taken supplements in attempt order, followed by the open ones, must equal the full list by
    // seq. A lost one, one taken twice and one taken out of turn would each break the equality.
    expect([...taken, ...open].map(({ seq }) => seq)).toEqual(
      store.listOutcomes(workId, { kind: 'supplement' }).map(({ seq }) => seq),
    )
  }
}

describe.each(WORK_PHASES)('to a work that is %s', (phase) => {
  // Nine events make 81 ordered pairs for each phase; the first event names the test and the
  // second runs in the loop.
  test.each(Object.keys(EVENTS) as Event[])('comes "%s", and then anything else', (first) => {
    for (const second of Object.keys(EVENTS) as Event[]) {
      const workId = WAYS[phase]()
      let expected = phase
      for (const event of [first, second]) {
        // The table knows phases only. The corrections below depend on the stop reason, the
        // pending revision and the blocker, which are read before the event because it may clear
        // them.
        let next = TABLE[expected][event]
        // A pause waits at its end, where a revision goes on.
        const { stopReason, pendingRevision } = store.getWorkForHost(workId)!
        if (event === 'gone' && stopReason === 'pause') next = 'waiting_input'
        // From finalizing, revise leaves the phase and adds a pending revision; succeed would then
        // lead to succeeded by the table, but the promotion takes the work on to resume_queued.
        // Testing next first keeps refused events refused.
        if (next && pendingRevision !== null && (event === 'succeed' || event === 'park'))
          next = 'resume_queued'
        // Only the user's word ends a pause.
        if (event === 'supply' && store.getOpenBlocker(workId)?.kind === 'paused') next = 'waiting_input'
        // The event stands in both lists so that a failure names it.
        expect([event, happens(event, workId)]).toEqual([event, next !== undefined])
        // A refused event leaves the expected phase as it was, and the second event starts from
        // there.
        expected = next ?? expected
        expect([first, second, store.getWorkForHost(workId)?.phase]).toEqual([first, second, expected])
        expectSound(workId)
      }
    }
  })
})
