/*
 * Exercises the run store against a real SQLite database through the test routines: how runs end,
 * paging limits, business verdicts, the archive queue, upgrading an old database, a removed
 * workspace, and telling routine sessions from others. Each test gets a fresh workspace and store,
 * and two helpers bring runs to the waiting or running state from which it starts. Time comes from
 * the test clock or is passed in as a number, so expiry is checked without waiting.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { createTestRoutines, type TestRoutines } from '../testRoutines.ts'
import type { RunStore } from './runStore.ts'

let it: TestRoutines
let store: RunStore
// Vitest runs the returned function after each test, so nothing that one test stored reaches the
// next.
beforeEach(() => {
  it = createTestRoutines()
  store = it.routines.getRunStore(it.addWorkspace('sales').fullPath)
  return () => it.end()
})

/**
 * The defaults describe a cron run of a routine; a null taskId passed in replaces 'duty', since
 * the spread comes last.
 */
const create = (more: Partial<Parameters<RunStore['createRun']>[0]> = {}) =>
  store.createRun({ workspaceId: 'sales', taskId: 'duty', triggerType: 'cron', ...more }).id

/**
 * A run is born 'queued' and markRunning takes only such a run, so a status passed in here would
 * leave it unstarted.
 */
function begin(more = {}): string {
  const id = create(more)
  store.markRunning(id)
  return id
}

test('the first end of a run stands, and brings everything that follows from it', () => {
  const done = begin()
  const delivery = { status: 'held', detail: { mail: { held: 1 } } } as const
  expect([store.markSuccess(done, 'Done', { delivery }), store.markCanceled(done)]).toEqual([true, false])
  const canceled = begin()
  expect([
    store.markCanceled(canceled),
    store.markSuccess(canceled),
    store.markFailed(canceled, 'no'),
  ]).toEqual([...[true, false, false]])
  // No attempt is noted before this failure, so attempts stays 0 and the phase is
  // 'before_attempt'; the late run below has 2 of 3 noted and counts as 'attempted'.
  const early = begin()
  store.markFailed(early, 'Task not found: duty')
  const late = begin({ routineVersion: 2 })
  store.updateAttempts(late, 2, 3)
  store.markTimeout(late, 'too long')
  // Without a task the run belongs to no routine: it is expected to have no outcome, no pending
  // event and no archive entry.
  const delegated = begin({ taskId: null, triggerType: 'delegated' })
  store.markFailed(delegated, 'no')
  // Canceled while still queued. markRunning updates only where the status is 'queued', so it
  // changes no row and the run can't be revived.
  const waiting = create()
  store.markCanceled(waiting)
  expect(store.markRunning(waiting)).toBe(false)

  expect(store.getRunOutcome(done)).toMatchObject({
    execution: 'success',
    delivery: 'held',
    deliveryDetail: { mail: { held: 1 } },
    business: 'unknown',
    events: [{ layer: 'execution' }, { layer: 'delivery', value: 'held' }],
  })
  expect(store.getRunOutcome(delegated)).toBeNull()
  // Only the two failures of routine runs are pending here; success and cancellation add nothing
  // to this list.
  const events = store.listPendingRoutineEvents().map(({ payload }) => payload)
  expect(events).toMatchObject([
    {
      runId: early,
      failurePhase: 'before_attempt',
      attempts: 0,
      errorCode: 'ROUTINE_NOT_FOUND',
      routineVersion: 1,
    },
    { runId: late, failurePhase: 'attempted', attempts: 2, errorCode: 'RUN_TIMEOUT', routineVersion: 2 },
  ])
  // The early failure and the run that was canceled in the queue are left out, though both have
  // ended.
  const archived = store.claimExperienceArchives().map((row) => row.run_id)
  expect(archived).toEqual([done, canceled, late])
})

test('no limit brings more than a page', () => {
  // One run more than the default page of 20. SQLite would read -1 as no limit, so the store must
  // replace it with the default before it reaches the query.
  const id = Array.from({ length: 21 }, () => create()).at(-1)!
  expect(store.listRuns({ limit: -1 })).toHaveLength(20)
  expect(store.listRuns({ limit: 21 })).toHaveLength(21)
  // Counts from 0 through 200, which makes 201 events, one above the default of 200.
  for (let event = 0; event <= 200; event++) store.appendEvent(id, 'said')
  expect(store.listRunEvents(id, -1)).toHaveLength(200)
})

test('people judge a result as often as they like, and nobody else does', () => {
  const id = begin()
  store.markSuccess(id)
  for (const value of ['not_performed', 'correct']) {
    store.recordBusinessVerdict(id, { value, source: 'employee', actor: 7, evidence: 'x'.repeat(600) })
  }
  const { business, businessEvidence, events } = store.getRunOutcome(id)!
  expect([business, businessEvidence?.length]).toEqual(['correct', 500])
  // The two entries skipped here precede any verdict. Both verdicts stay in the history, while the
  // outcome itself shows the latest.
  expect(events.slice(2)).toMatchObject([{ value: 'not_performed' }, { value: 'correct', actor: '7' }])
  expect(() => store.recordBusinessVerdict(id, { value: 'great', source: 'employee' })).toThrow('great')
  expect(() => store.recordBusinessVerdict(id, { value: 'correct', source: 'model' })).toThrow('model')
  expect(store.recordBusinessVerdict('unknown', { value: 'correct', source: 'employee' })).toBeNull()
})

test('what the memory has to take in is given out until it has arrived, or never will', () => {
  const id = begin()
  store.markSuccess(id)
  const now = it.clock.now()
  const minute = 60_000
  expect(store.claimExperienceArchives({ now })).toHaveLength(1)
  expect(store.claimExperienceArchives({ now: now + minute })).toHaveLength(0)
  // Whoever had it is gone.
  expect(store.claimExperienceArchives({ now: now + 11 * minute })).toMatchObject([{ attempts: 2 }])
  // Not counting the attempt takes it back, from 2 to 1, and the claim is released at once.
  store.failExperienceArchive(id, { code: 'REFUSED' }, { countAttempt: false })
  expect(store.getExperienceArchive(id)).toMatchObject({
    attempts: 1,
    last_error: 'REFUSED',
    claimed_at: null,
  })

  const checkAt = new Date(now + minute).toISOString()
  const result = { status: 'accepted', extraction: { status: 'pending' } }
  expect(store.completeExperienceArchive(id, result, { extractionCheckAt: checkAt })).toBe(true)
  expect(store.completeExperienceArchive(id, result)).toBe(false)
  // The check is due at now plus one minute: a claim at now finds nothing, one at exactly that
  // moment finds it.
  expect(store.claimExtractionFollowUps({ now })).toHaveLength(0)
  expect(store.claimExtractionFollowUps({ now: now + minute })).toMatchObject([{ extraction_checks: 1 }])
  expect([1, 2].map(() => store.finishExtraction(id, { status: 'done' }))).toEqual([true, false])

  const hopeless = begin()
  store.markSuccess(hopeless)
  // Claiming counts the first attempt, so the failure below already reaches the maximum of 1 and
  // closes the entry with a result.
  store.claimExperienceArchives({ now })
  store.failExperienceArchive(hopeless, new Error('no'), { maxAttempts: 1 })
  expect(store.getExperienceArchive(hopeless)?.result).toBe('{"status":"gave_up"}')
})

test('the database of an earlier release is brought up to date', () => {
  const folder = join(it.env.root, 'old')
  // SQLite creates a missing database file but not its folder.
  mkdirSync(join(folder, '.task'), { recursive: true })
  const old = new Sqlite(join(folder, '.task/tasks.db'))
  old.exec(`
    CREATE TABLE runs (
      id TEXT PRIMARY KEY, workspace_id TEXT, task_id TEXT, trigger_type TEXT, conversation_id TEXT, status TEXT,
      queued_at DATETIME, started_at DATETIME, finished_at DATETIME, result_summary TEXT, error_message TEXT,
      created_at DATETIME
    );
    INSERT INTO runs (id, status, queued_at) VALUES ('first', 'success', '2026-01-01T00:00:00.000Z');
    CREATE TABLE experience_archive_outbox (
      run_id TEXT PRIMARY KEY, created_at DATETIME, claimed_at DATETIME, attempts INTEGER DEFAULT 0,
      last_error TEXT, done_at DATETIME, result TEXT
    );
  `)
  const add = old.prepare(`
    INSERT INTO experience_archive_outbox (run_id, created_at, done_at, result) VALUES (?, '2026', '2026', ?)
  `)
  // JSON.stringify drops an undefined reason, so 'done' is stored without that key.
  const extraction = (status: string, reason?: string) =>
    JSON.stringify({ taskId: 't', extraction: { status, reason } })
  // Of the two failures only the one with 'poll-exhausted' returns to 'pending', and its reason
  // disappears from the stored result.
  add.run('given up', extraction('failed', 'poll-exhausted'))
  add.run('done', extraction('done'))
  add.run('failed', extraction('failed', 'task-failed'))
  add.run('skipped', JSON.stringify({ status: 'skipped' }))
  // Unreadable JSON must not stop the upgrade; the row just gets no extraction state.
  add.run('damaged', '{')
  old.close()

  const present = it.routines.getRunStore(folder)
  expect(present.getRun('first')).toMatchObject({ attempts: 0, max_attempts: 1, executor: null })
  const states = ['given up', 'done', 'failed', 'skipped', 'damaged'].map(
    (id) => present.getExperienceArchive(id)?.extraction_state,
  )
  expect(states).toEqual(['pending', 'done', 'failed', null, null])
  expect(JSON.parse(present.getExperienceArchive('given up')!.result!)).toEqual({
    taskId: 't',
    extraction: { status: 'pending' },
  })
})

test('a workspace that is gone stays gone', () => {
  const { workspacePath } = store
  // Released before the folder is deleted, so the database is closed by then; true means that the
  // store was open.
  expect(it.routines.releaseRunStore(workspacePath)).toBe(true)
  rmSync(workspacePath, { recursive: true })
  // The folder is checked before a new store is remembered, so this failure leaves no entry and
  // the list below stays empty.
  expect(() => it.routines.getRunStore(workspacePath)).toThrow('is gone')
  expect(() => store.getRun('any')).toThrow('is gone')
  expect(it.routines.listRunStorePaths()).toEqual([])
})

test('sessions that a routine has begun are told from those of people, also of an earlier attempt', () => {
  const duty = begin()
  const delegated = begin({ taskId: null, triggerType: 'delegated' })
  for (const session of ['first', 'second']) store.appendEvent(duty, 'session-created', session)
  // This run has no task_id, which the query demands, so its session isn't listed; 'talk' has no
  // event at all.
  store.appendEvent(delegated, 'session-created', 'asked for')
  const listed = store.listSessionsOfRoutines(['first', 'second', 'asked for', 'talk'])
  // The query gives no order, hence the sorting.
  expect(listed.sort()).toEqual(['first', 'second'])
})
