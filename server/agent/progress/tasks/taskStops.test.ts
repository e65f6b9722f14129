/*
 * Sends stop requests through the real task code while a fake engine process, registered by
 * `startProcess`, answers them. Before each test one task, t1 in attempt a1, is reported as
 * started, still without a process. `stop` returns its answer at once; what becomes of the request
 * afterwards is read from the snapshots sent to the page.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { STOP_CONFIRMATION_MS } from './taskStops.ts'
import { createTestTasks, ended, started } from './testTasks.ts'

let it: ReturnType<typeof createTestTasks>
beforeEach(() => {
  it = createTestTasks()
  it.report(started())
})
afterEach(async () => {
  // A test that fakes the clock doesn't restore it itself, so the next one would inherit it.
  vi.useRealTimers()
  await it.end()
})

/**
 * The conversation goes by its other id, "session", so each request also passes through the lookup
 * that turns it into "talk".
 */
const stop = (fields: object = {}, userId: string | number = 1) =>
  it.tasks.handleTaskStop(
    {
      type: 'task-stop',
      requestId: 'r1',
      conversationId: 'session',
      taskId: 't1',
      attemptId: 'a1',
      ...fields,
    },
    { userId },
  )
const lastTask = () => it.sent.at(-1)!.tasks[0]!

test('the owner stops a task, once', async () => {
  const asked = it.startProcess()
  // Another user gets the same answer as for a task that doesn't exist, and r1 isn't used up by
  // it.
  expect(stop({}, 2)).toMatchObject({ ok: false, reason: 'not_found' })
  expect(stop()).toEqual({ type: 'task-stop-result', requestId: 'r1', ok: true, state: 'requested' })
  expect(lastTask().actions.stop).toEqual({ available: false, reason: 'stopping' })
  await expect.poll(() => lastTask().control!.state).toBe('dispatched')

  // A repeated id gets the present state of the stored request and doesn't reach the engine again,
  // which is why `asked` holds a single t1 below.
  expect(stop()).toMatchObject({ ok: true, state: 'dispatched' })
  expect(stop({ requestId: 'r2' })).toMatchObject({ ok: false, reason: 'stopping' })
  expect(stop({ taskId: 'other' })).toMatchObject({ ok: false, reason: 'conflict' })
  expect(stop({ taskId: undefined })).toMatchObject({ ok: false, reason: 'invalid_request' })
  expect(asked).toEqual(['t1'])

  it.report(ended('stopped'))
  expect(lastTask()).toMatchObject({ status: 'stopped', control: { state: 'confirmed', label: '已停止' } })
  expect(stop({ requestId: 'r2' })).toMatchObject({ ok: false, reason: 'ended' })
})

test.each([
  ['completes first', () => it.report(ended('completed')), 'superseded', 'task_completed'],
  [
    'loses its process',
    () => it.tasks.closeTaskProcess({ conversationId: 'talk', processEpoch: 'p1' }),
    'confirmed',
    'process_closed',
  ],
])(
  'a request ends with a task that %s, even before the engine has answered',
  async (_, end, state, reason) => {
    vi.useFakeTimers()
    let answer = () => {}
    it.startProcess({
      stopTask: () =>
        new Promise((resolve) => {
          answer = () => resolve({ dispatched: true, reason: null })
        }),
    })
    // The engine is asked before `stop` returns, so `answer` is already the one that resolves. Its
    // late "dispatched" finds the request settled, and running the clock past the confirmation
    // time shows that no timer overwrites the end.
    stop()
    end()
    answer()
    await vi.advanceTimersByTimeAsync(STOP_CONFIRMATION_MS)
    expect(lastTask().control).toMatchObject({ state, reason })
  },
)

test('a stop that fails can be tried again, and one that nothing follows is reported', async () => {
  vi.useFakeTimers()
  it.startProcess({ stopTask: () => Promise.reject(new Error('broken pipe')) })
  stop()
  // Moves no time, but lets the rejected promise be handled.
  await vi.advanceTimersByTimeAsync(0)
  expect(lastTask()).toMatchObject({
    control: { state: 'failed', reason: 'stop_failed' },
    actions: { stop: { available: true } },
  })

  // Takes the place of the first process under the same epoch. Its promise never settles, so only
  // the timer can move the request on.
  it.startProcess({ stopTask: () => new Promise(() => {}) })
  expect(stop({ requestId: 'r2' }).ok).toBe(true)
  await vi.advanceTimersByTimeAsync(STOP_CONFIRMATION_MS)
  expect(lastTask().control).toMatchObject({ requestId: 'r2', state: 'unconfirmed' })
})

test('a stop is only offered where it can arrive', () => {
  const reason = () => it.snapshot().tasks[0]!.actions.stop.reason
  expect(reason()).toBe('process_gone')
  // Closed and without `stopTask`, this runtime has two blockers; the missing method is reported
  // first.
  const runtime = { isClosed: () => true }
  for (const [changes, expected] of [
    [{ openInput: false }, 'closed_input'],
    [{ perTaskStop: false }, 'stop_unsupported'],
    [{ runtime }, 'stop_unsupported'],
    [{ runtime: { ...runtime, stopTask: vi.fn() } }, 'process_gone'],
    [{}, null],
  ] as const) {
    it.startProcess(changes)
    expect(reason()).toBe(expected)
  }

  it.report(started({ run_id: 'a2' }))
  // The engine knows the task only, and would stop its present attempt.
  expect(stop()).toMatchObject({ ok: false, reason: 'not_found' })
  // A task without a run id has the empty attempt id, so the request does find it and is refused
  // for another reason.
  it.report(started({ task_id: 't2', run_id: undefined }))
  expect(stop({ taskId: 't2', attemptId: '' })).toMatchObject({ ok: false, reason: 'attempt_unknown' })
})
