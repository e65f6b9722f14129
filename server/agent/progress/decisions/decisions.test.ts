/*
 * Exercises the decisions of a turn from the beginning of a wait to its answer, timeout or end,
 * along with deadlines, ownership, groups, paging and summaries. Each test gets a fresh progress
 * store, one open session and a runtime on it. Time is a plain variable that the tests move by
 * hand, so that deadlines can be compared exactly. Most tests start a wait through `begin` and
 * then read it back through the progress object, as other parts of the server would see it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProgressSession } from '../sessions/progressSession.ts'
import { createTestProgress, PERMISSION } from '../testProgress.ts'
import type { ProgressRuntime } from '../turn/progressRuntime.ts'
import { decisionAnswerFingerprint, decisionAnswerSummary } from './decisionAnswers.ts'
import { waitForDecisionGroup } from './waitForDecisionGroup.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
const ID = 'permission:t1'
const name = { conversationId: 'talk', decisionId: ID }

let clock: number
let it: ReturnType<typeof createTestProgress>
let session: ProgressSession
let runtime: ProgressRuntime
beforeEach(() => {
  clock = 1_000_000
  // The function reads the variable at each call, so `clock += 5` takes effect at once in
  // everything that was created here.
  it = createTestProgress({ now: () => clock })
  session = it.open()
  runtime = it.progress.createProgressRuntime({ session, workingDir: it.env.root })
})
afterEach(() => it.end())

/**
 * The given fields come last and replace the defaults; a second wait in the same test needs its
 * own `toolUseId`, or it is refused as a duplicate.
 */
const begin = (fields: object = {}) =>
  runtime.waitBegin({ kind: 'permission', toolUseId: 't1', request: PERMISSION, timeoutMs: HOUR, ...fields })

test('a turn waits for its user until it has the answer', () => {
  session.dispatch('runtime', { started: true })
  expect(begin()).toMatchObject({
    ok: true,
    persisted: true,
    record: {
      line: '等待操作授权',
      deadlineAt: clock + HOUR,
      timeoutPolicy: { onTimeout: 'deny' },
      owner: { userId: '1', workspaceId: 'sales', conversationId: 'talk', runId: 'run-1' },
    },
  })
  expect(session.snapshot()).toMatchObject({ semantic: 'waiting_user', waits: [{ id: ID }] })
  expect(runtime.decisions.count()).toBe(1)
  runtime.waitAlias(ID, 't2')
  runtime.waitAlias(ID, 't2', true)
  // The alias has left the list, yet `t2` still leads to the decision.
  expect(it.progress.readProgressDecisionRecord('talk', 't2')).toMatchObject({ id: ID, aliases: [] })

  clock += 5
  const answered = runtime.waitEnd(ID, { resolution: 'answered', decision: 'allow' })
  expect(answered).toMatchObject({ resolution: 'answered', decision: 'allow', resolvedAt: clock })
  // `toBe` asks for the very same object: the late timeout must not even produce a new version of
  // the decision.
  expect(runtime.waitEnd(ID, { resolution: 'timeout' })).toBe(answered)
  expect(session.snapshot()).toMatchObject({ semantic: 'working', waits: [], blocks: [] })
  // One nudge for the opened turn, one for the beginning and one for the end of the wait; the
  // aliases cause none.
  expect(it.nudges).toEqual(['turn talk:run-1', `decision talk:${ID}`, `decision talk:${ID}`])
})

test('what cannot be waited for is refused with its reason', () => {
  const reasonOf = (fields: object) => begin(fields) as { reason?: string }
  // `constructor` exists on every plain object by inheritance, so this fails if the kind is looked
  // up without `hasOwn`.
  expect(reasonOf({ kind: 'constructor' })).toEqual({ ok: false, reason: 'invalid_kind' })
  expect(reasonOf({ request: { ...PERMISSION, input: {} } }).reason).toBe('invalid_request')
  begin()
  expect(reasonOf({}).reason).toBe('duplicate_decision_id')
  session.close('done')
  expect(reasonOf({ toolUseId: 't2' }).reason).toBe('runtime_unavailable')
  // This session is open but lacks the `decisionProjection` capability, which alone is enough to
  // disable waiting.
  const blind = it.open({ runId: 'run-2', capabilities: { taskProgress: true } })
  const other = it.progress.createProgressRuntime({ session: blind, workingDir: it.env.root })
  expect(other.decisions.enabled).toBe(false)
})

test('a wait that times out blocks the turn; the end of a turn ends its waits', () => {
  begin()
  runtime.waitEnd(ID, { resolution: 'timeout' })
  expect(session.snapshot()).toMatchObject({
    semantic: 'blocked',
    blocks: [{ line: '等待超时，本次请求已结束' }],
  })
  begin({ toolUseId: 't2' })
  // Emptied so that the list below holds only what closing the session causes. The decision that
  // had already timed out is not reported again and keeps its resolution.
  it.nudges.length = 0
  session.close('done')
  expect(it.nudges).toEqual(['turn talk:run-1', 'decision talk:permission:t2'])
  expect(it.progress.readProgressDecisions('talk').items.map(({ resolution }) => resolution)).toEqual([
    'timeout',
    'run-ended',
  ])
})

test('a request too large for an event is stored apart, or loses what the answer does not need', () => {
  const withPreview = (bytes: number) => ({
    ...PERMISSION,
    input: { ...(PERMISSION.input as object), rawInputPreview: 'x'.repeat(bytes) },
  })
  // The length without any preview text. Each `x` adds one byte, so the preview can bring the
  // request to exactly 32,768 bytes, the largest size that stays within the event.
  const overhead = JSON.stringify(withPreview(0)).length
  begin({ request: withPreview(32_768 - overhead) })
  expect(it.progress.readProgressDecisionRecord('talk', ID)!.request).not.toHaveProperty('requestRef')

  // One byte over the limit is enough to move the request out of the event.
  const large = withPreview(32_769 - overhead)
  begin({ toolUseId: 't2', request: large })
  const stored = it.progress.readProgressDecisionRecord('talk', 't2')!
  expect(stored.request).toMatchObject({ input: null, truncated: true, requestRef: 'permission:t2' })
  // The record holds the shortened request, while `readProgressDecision` gives the whole one, even
  // after a restart.
  expect(it.restart().readProgressDecision('talk', 't2')!.request).toEqual(large)

  // Without its table the request can't be stored apart, which forces the way that drops the
  // preview.
  it.database().exec('ALTER TABLE progress_waits RENAME TO gone')
  begin({ toolUseId: 't3', request: large })
  const reduced = it.progress.readProgressDecisionRecord('talk', 't3')!
  expect(reduced.request).toEqual({ ...PERMISSION, truncated: true })
  // Here the bulk is in `target`, which the answer needs. It can't be dropped, so the wait is
  // refused.
  const choices = { ...PERMISSION, input: { ...(PERMISSION.input as object), target: 'x'.repeat(40_000) } }
  expect(begin({ toolUseId: 't4', request: choices })).toMatchObject({
    reason: 'request_storage_unavailable',
  })
})

test('the clock of a decision runs only from when it has reached its user', () => {
  begin()
  const since = clock
  const deadlines: number[] = []
  const unwatch = it.progress.watchDecisionDeadline('talk', ID, (deadlineAt) => deadlines.push(deadlineAt))
  const { holdDecisionClock: hold, startDecisionClock: start } = it.progress
  // The result of a call that leaves the clock alone.
  const still = (deadlineAt: number, state: string | null) => ({
    ok: true,
    changed: false,
    deadlineAt,
    clock: state,
  })

  // A clock that was never held can be neither started nor reverted.
  expect(start(name)).toEqual(still(since + HOUR, null))
  expect(hold({ ...name, revert: true })).toEqual(still(since + HOUR, null))
  expect(hold(name)).toEqual({ ...still(since + DAY, 'held'), changed: true })
  expect(hold(name)).toEqual(still(since + DAY, 'held'))
  clock += 5 * HOUR
  // The time of arrival counts and not the time of the call: 3 hours plus the policy's 1 hour
  // gives 4, although the test's clock already stands at 5.
  expect(start({ ...name, reachedAt: since + 3 * HOUR })).toMatchObject({ deadlineAt: since + 4 * HOUR })
  expect(hold(name)).toEqual(still(since + 4 * HOUR, 'running'))
  expect(hold({ ...name, revert: true })).toMatchObject({ changed: true, clock: 'held' })
  // 30 hours plus 1 would give 31, so the limit of a day applies.
  expect(start({ ...name, reachedAt: since + 30 * HOUR })).toMatchObject({ deadlineAt: since + DAY })
  expect(runtime.decisions.deadlineOf(ID)).toBe(since + DAY)
  // Four changes, four calls; the attempts without effect are not heard. The last two deadlines
  // are equal, because going from held to running counts as a change even when the deadline stays.
  expect(deadlines).toEqual([since + DAY, since + 4 * HOUR, since + DAY, since + DAY])

  unwatch()
  runtime.waitEnd(ID, { resolution: 'answered' })
  expect(hold(name)).toEqual({ ok: false, reason: 'not_waiting' })
  session.dispose()
  // A disposed session is reported before the decision is looked at, hence another reason than
  // above.
  expect(hold(name)).toEqual({ ok: false, reason: 'not_running' })
})

// These go to the session directly, past the decision clock, to show that the state keeps the
// limits itself. The deadlines in the table are offsets from the start of the wait.
test.each([
  ['nothing shorter than its time', { clock: 'running', deadlineAt: HOUR - 1 }],
  ['nothing beyond a day', { clock: 'held', deadlineAt: DAY + 1 }],
  ['nothing from another turn', { clock: 'held', deadlineAt: DAY, runId: 'run-0' }],
] as const)('a decision takes %s as its deadline', (_name, { deadlineAt, clock: state, ...target }) => {
  begin()
  const data = { id: ID, deadlineAt: clock + deadlineAt, clock: state, reason: 'test' }
  session.dispatch('wait.deadline', data, target)
  expect(runtime.decisions.deadlineOf(ID)).toBe(clock + HOUR)
})

test('only the user of the turn answers, from its workspace and conversation', () => {
  // Lets `sdk-1` resolve to the conversation `talk`, which the check below relies on.
  session.alias('sdk-1')
  begin()
  const record = it.progress.readProgressDecisionRecord('talk', ID)!
  const check = (caller: object) => () =>
    it.progress.assertDecisionOwnership(record, {
      userId: 1,
      projectName: 'sales',
      sessionId: 'sdk-1',
      ...caller,
    })
  expect(check({})).not.toThrow()
  expect(check({ decisionRunId: 'run-1' })).not.toThrow()
  // Each case spoils one thing in a caller that is otherwise accepted. `elsewhere` counts although
  // `sessionId` still fits, because the conversation id is taken first.
  for (const caller of [
    { userId: 2 },
    { projectName: 'other' },
    { projectName: null },
    { conversationId: 'elsewhere' },
    { sessionId: null },
    { decisionRunId: 'run-2' },
  ]) {
    const refusal = { code: 'DECISION_OWNERSHIP_MISMATCH', statusCode: 403 }
    expect(check(caller)).toThrow(expect.objectContaining(refusal))
  }
  // A record without an owner belongs to nobody, so nobody may answer it.
  expect(() => it.progress.assertDecisionOwnership({}, { userId: 1, sessionId: 'talk' })).toThrow()
})

test('a member of a group gets the answer of the first, unless it gives up before', async () => {
  begin()
  const answer = Promise.withResolvers<string>()
  const abort = new AbortController()
  const join = (toolUseId: string, signal?: AbortSignal) =>
    waitForDecisionGroup({
      promise: answer.promise,
      runtime,
      decisionId: ID,
      toolUseId,
      signal: signal ?? null,
    })
  // Both wait for the same promise, but only `t3` can be aborted. `t4` joins later with a signal
  // that has already fired and must be turned away too.
  const [patient, hasty] = [join('t2'), join('t3', abort.signal)]
  abort.abort()
  await expect(hasty).rejects.toThrow('Permission group member aborted')
  await expect(join('t4', abort.signal)).rejects.toThrow('Permission group member aborted')
  answer.resolve('allow')
  await expect(patient).resolves.toBe('allow')
  // Those who gave up leave no alias behind; the one who got the answer keeps its own.
  expect(it.progress.readProgressDecisionRecord('talk', ID)!.aliases).toEqual(['t2'])
})

test('the decisions of a conversation come in pages, the newest first', () => {
  // `b` and `a` begin at the same moment and `c` a millisecond later. The newest comes first and
  // equal times go by id, which gives `c`, `a`, `b`.
  for (const toolUseId of ['b', 'a', 'c']) {
    if (toolUseId === 'c') clock += 1
    begin({ toolUseId })
  }
  const page = (options: object) => {
    const { items, cursor } = it.progress.readProgressDecisions('talk', options)
    return [items.map(({ toolUseId }) => toolUseId).join(''), cursor]
  }
  // The cursor is the id of the last item on the page, and null when nothing follows.
  expect(page({ limit: 2 })).toEqual(['ca', 'permission:a'])
  expect(page({ cursor: 'permission:a' })).toEqual(['b', null])
  // An unknown cursor starts from the front, and a limit of 0 still gives one item.
  expect(page({ cursor: 'gone', limit: 0 })).toEqual(['c', 'permission:c'])
  expect(page({ limit: 'many' })).toEqual(['cab', null])
})

test('an answer is known again, and kept only in short', () => {
  const print = decisionAnswerFingerprint
  expect(print({ a: [1, 2], b: { c: 1, d: 2 } })).toBe(print({ b: { d: 2, c: 1 }, a: [1, 2] }))
  expect(print({ a: [1, 2] })).not.toBe(print({ a: [2, 1] }))
  // A missing answer and null can't be told apart by their fingerprints.
  expect(print(undefined)).toBe(print(null))
  expect(decisionAnswerSummary({ answer: '长'.repeat(101) })).toEqual({ value: '长'.repeat(100) })
  // The fields of a form may hold something secret, so the summary says only that there was an
  // answer.
  expect(decisionAnswerSummary({ answers: { 密码: 'x' } })).toEqual({ answered: true })
})

test('a watcher that fails keeps nobody else from hearing of the new deadline', () => {
  begin()
  const heard = vi.fn()
  // The failing watcher is registered first, so that the second is reached only if the round goes
  // on after the error.
  it.progress.watchDecisionDeadline('talk', ID, () => {
    throw new Error('no')
  })
  it.progress.watchDecisionDeadline('talk', ID, heard)
  it.progress.holdDecisionClock(name)
  expect(heard).toHaveBeenCalledOnce()
  expect(it.env.logged.join()).toContain('[Decision] deadline watcher failed:')
})
