/*
 * Drives routines from definition to delivered result against a simulated host, with scripted
 * turns in place of the agent. A test hands its turns to `start`, which puts a fresh harness in
 * the shared `it`, creates the workspace and routine, enqueues a run and returns helpers that read
 * that run back from its store. The turns emit session and completion messages or throw, and the
 * tests then look at the run's row, its events and the requests, mails, alerts and aborts that the
 * harness collected. Timeouts and waits follow `it.clock`, which a test must move itself, while
 * `expect.poll` waits in real time.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { AppError } from '../../../base/errors.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import type { RoutinePayload } from '../definitions/normalizeRoutine.ts'
import { createTestRoutines, says, type TestRoutines, type TestTurn } from '../testRoutines.ts'

/**
 * Each `start` replaces this harness, and the hook below ends just the latest one. A test that
 * starts several therefore ends each earlier one itself before the next `start`.
 */
let it: TestRoutines
afterEach(() => it.end())

/** A routine of the workspace "sales" that somebody has just started. */
async function start(turns: TestTurn[], definition: RoutinePayload = {}, variables: Variables = {}) {
  // Two delays allow two upstream retries, after 60 and then 300 seconds, which is where "1/2" and
  // "2/2" in the expected events come from. The test's own variables are spread last, so they win.
  it = createTestRoutines({ TASK_UPSTREAM_RETRY_DELAYS_SEC: '60,300', ...variables })
  // Queued before the run exists, so that its first request finds its turn. A request beyond the
  // end of the list is answered with a success, which tests with fewer turns than requests rely
  // on.
  it.turns.push(...turns)
  const { fullPath } = it.addWorkspace('sales')
  await it.routines.startTaskRuntime()
  const usual = { id: 'duty', name: 'Duty', schedule: '0 9 * * *', action: { prompt: 'Do it' } }
  // The merge is shallow: a test that passes `action` or `output` replaces that whole object. The
  // schedule plays no part here, as the run is enqueued by hand on the next line.
  await it.routines.createRoutine(fullPath, { ...usual, ...definition })
  const { id } = await it.routines.enqueueTaskRun({ projectName: 'sales', taskId: 'duty' })
  const store = it.routines.getRunStore(fullPath)
  // Reads the store anew at each call, so that polling sees the run change. A row kept in a
  // variable would stay at its first status.
  const row = () => store.getRun(id)!
  // Keeps the store's order across all the given types, so an expected list also checks in what
  // sequence the events were written.
  const eventsOf = (...types: string[]) =>
    store.listRunEvents(id).flatMap(({ event_type: type, content }) => (types.includes(type) ? content : []))
  return {
    id,
    store,
    row,
    eventsOf,
    folder: fullPath,
    cancel: () => it.routines.cancelTaskRun({ projectName: 'sales', runId: id }),
    // Waits for any status but queued or running, so a failure or a timeout ends the wait too.
    // Tests must still check which end it was.
    ended: () => expect.poll(() => row().status).not.toMatch(/queued|running/),
  }
}

/**
 * The session is named before the failure, which gives a later request something to resume. `end`
 * is spread last and may override the exit code, as the silent agent does with 0.
 */
const fails =
  (end: object): TestTurn =>
  (_request, tell) => {
    tell({ type: 'session-created', sessionId: 'session-1' })
    tell({ type: 'claude-complete', exitCode: 1, ...end })
  }
const quota = fails({ upstreamError: { retryable: true, kind: 'quota', status: 403 } })
const outOfTurns = fails({ resultSubtype: 'error_max_turns' })
/**
 * Throws before any session is named, unlike `fails`, so a run that begins with this turn has no
 * session to resume.
 */
const throws =
  (message: string): TestTurn =>
  () => {
    throw new Error(message)
  }
/** Until the test ends. */
const hangs: TestTurn = () => new Promise(() => {})

test('the agent is asked as the routine’s owner, under its rights, and its result goes where it should', async () => {
  const makesFolder: TestTurn = (request, tell) => {
    // Puts a folder exactly where the result file is due: `out/{{taskId}}.md` renders to
    // `out/duty.md`. The result must then go inside it, as `routine-result-<run id>.md`, instead
    // of failing the run.
    mkdirSync(join(request.cwd!, 'out/duty.md'), { recursive: true })
    return says('42 orders')(request, tell)
  }
  const run = await start([makesFolder], {
    owner: { type: 'employee', id: 'emp-42' },
    execution: { maxTurns: 250 },
    archive: true,
    output: { type: 'both', path: 'out/{{taskId}}.md', to: ['ada@example.com'] },
  })
  await run.ended()
  // Matching against an array of one also proves that the agent was asked once. The command holds
  // the prompt, then a blank line and the mail note, which is added because the output type `both`
  // includes a mail.
  expect(it.requests).toMatchObject([
    {
      projectName: 'sales',
      cwd: run.folder,
      userId: 'default',
      employeeId: 'emp-42',
      maxTurns: 250,
      clientRequestId: run.id,
      triggerType: 'routine',
      approvalPreset: 'full_access',
      forceNewSession: true,
      interactionPolicy: { askUserQuestion: 'deny' },
      command: expect.stringMatching(/^Do it\n\n## 关于本次结果的邮件交付/),
    },
  ])
  expect(run.row()).toMatchObject({
    status: 'success',
    result_summary: '42 orders',
    conversation_id: 'session-1',
  })
  expect(it.mails).toEqual([{ resultContent: '42 orders', to: ['ada@example.com'] }])
  // The output file is registered before its archive copy, so the order is fixed. The copy keeps
  // the file's base name, and `archive: true` puts it in the default folder, made of task id and
  // run id.
  const files = run.store.listRunArtifacts(run.id).map(({ path }) => path!)
  expect(files).toEqual([
    join(run.folder, `out/duty.md/routine-result-${run.id}.md`),
    join(run.folder, `.task/archive/duty/${run.id}/routine-result-${run.id}.md`),
  ])
  expect(files.map((file) => readFileSync(file, 'utf8'))).toEqual(['42 orders', '42 orders'])
  expect(run.store.getRunOutcome(run.id)).toMatchObject({ execution: 'success', delivery: 'delivered' })
  // The last that a run does, after its end is written.
  await expect.poll(() => it.routines.loadRoutineMemory(run.folder, 'duty')).toMatch(/· success\n42 orders/)
})

interface Course {
  turns: TestTurn[]
  variables?: Variables
  /** How often the agent is asked. */
  requests: number
  /** Null for a success. */
  message: RegExp | null
  /**
   * Retry and continuation events in the order they are written; left out, the run must have none
   * of them.
   */
  events?: string[]
}

/**
 * Upstream retries and continuations each have their own budget. With two delays, an absent
 * service costs 1 + 2 = 3 requests; with two continuations, so does a session that keeps running
 * out of turns. A refused login is not retried at all.
 */
const COURSES: Record<string, Course> = {
  'the AI service comes back': {
    turns: [quota],
    requests: 2,
    message: null,
    events: ['quota:403 wait 60s (1/2)'],
  },
  'it stays away': {
    turns: [quota, throws('API Error: 529 overloaded'), quota],
    requests: 3,
    message: /额度.*重试 2 次/,
    events: ['quota:403 wait 60s (1/2)', 'overloaded:529 wait 300s (2/2)'],
  },
  'it refuses the login': { turns: [throws('API Error: 401 no')], requests: 1, message: /认证失败/ },
  'a session is out of turns': { turns: [outOfTurns], requests: 2, message: null, events: ['1/2'] },
  'so are its continuations': {
    turns: [outOfTurns, outOfTurns, outOfTurns],
    requests: 3,
    message: /已续接 2 次/,
    events: ['1/2', '2/2'],
  },
  'no session may go on': {
    turns: [outOfTurns],
    variables: { TASK_MAX_TURN_CONTINUATIONS: '0' },
    requests: 1,
    message: /轮数上限，工作没有做完$/,
  },
  'the agent says nothing': { turns: [fails({ exitCode: 0 })], requests: 1, message: /没有产出任何内容/ },
}

test.each(Object.entries(COURSES))('when %s', async (_what, course) => {
  const { turns, variables, requests, message, events = [] } = course
  const run = await start(turns, {}, variables)
  // Moves the clock by a minute every 5 real milliseconds, so the 60 second wait ends after one
  // tick and the 300 second wait after five. It must be cleared even when the wait for the end
  // fails, or it would go on moving the clock of later tests.
  const past = setInterval(() => it.clock.pass(60_000), 5)
  await run.ended().finally(() => clearInterval(past))
  // However often the agent was asked, this stays one attempt: upstream retries and continuations
  // don't count against the routine's own `maxAttempts`.
  expect(run.row()).toMatchObject({ status: message ? 'failed' : 'success', attempts: 1 })
  expect(run.row().error_message ?? '').toMatch(message ?? /^$/)
  expect(run.eventsOf('upstream-retry', 'turns-continuation', 'retry')).toEqual(events)
  expect(it.requests).toHaveLength(requests)
  // The first request has nothing to resume and is skipped. All later ones must name the same
  // session, which the set folds into one entry, even where a turn in between threw without naming
  // any.
  const resumed = it.requests.slice(1).map(({ resumeMode, sessionId }) => `${resumeMode} ${sessionId}`)
  expect(new Set(resumed)).toEqual(new Set(requests > 1 ? ['resume_by_id session-1'] : []))
  expect(it.alerts).toHaveLength(message ? 1 : 0)
})

test('a routine’s own attempts begin anew, and none follows once the result goes out', async () => {
  const retry = { maxAttempts: 3 }
  // Waited for, and no attempt.
  const updating: TestTurn = () => {
    throw new AppError('ORGANIZATION_UPDATING', 'Later')
  }
  // Three requests make two attempts: the organization's update is waited out and not counted,
  // "broken" uses up the first attempt and "Done" is the second.
  const run = await start([updating, throws('broken'), says('Done')], { retry })
  const past = setInterval(() => it.clock.pass(1000), 5)
  await run.ended().finally(() => clearInterval(past))
  expect(run.row()).toMatchObject({ status: 'success', attempts: 2, max_attempts: 3 })
  expect(it.requests.map(({ resumeMode }) => resumeMode)).toEqual(['new', 'new', 'new'])
  await it.end()

  // The path was fine when it was checked; the link comes with the agent's work.
  const linked = await start(
    [
      (request, tell) => {
        // `link/result.md` now resolves to a place outside the workspace, so the delivery is
        // refused. The run fails with one attempt although three are allowed: the agent's work was
        // done, and repeating it would not help the delivery.
        symlinkSync('/tmp', join(request.cwd!, 'link'))
        return says('Done')(request, tell)
      },
    ],
    { retry, output: { type: 'file', path: 'link/result.md' } },
  )
  await linked.ended()
  expect(linked.row()).toMatchObject({ status: 'failed', attempts: 1 })
  expect(existsSync('/tmp/result.md')).toBe(false)
  await it.end()

  const mail = { output: { type: 'email', to: ['ada@example.com'] } }
  // The archive path leads out of the workspace and fails the run. Archiving comes before mailing,
  // so the list of mails must still be empty.
  const unarchived = await start([says('Done')], {
    ...mail,
    archive: { enabled: true, path: '../elsewhere' },
  })
  await unarchived.ended()
  expect([unarchived.row().status, it.mails]).toEqual(['failed', []])
})

test('a loop of failing calls ends the run, also across sessions', async () => {
  // Name and input are the same each time while the id differs, as with real repeated calls. The
  // loop is thus recognized by what is called, not by the id.
  const call = (id: string) => ({ type: 'tool_use', id, name: 'mcp__oa__list_forms', input: { page: 3 } })
  const failing =
    (ids: string[], end: object): TestTurn =>
    (_request, tell) => {
      tell({ type: 'session-created', sessionId: 'session-1' })
      for (const id of ids) {
        tell({ type: 'claude-response', data: { message: { content: [call(id)] } } })
        const result = { type: 'tool_result', tool_use_id: id, is_error: true }
        tell({ type: 'claude-response', data: { type: 'user', message: { content: [result] } } })
      }
      tell({ type: 'claude-complete', ...end })
    }
  const end = { exitCode: 1, resultSubtype: 'error_max_turns' }
  // Three failures in the first request and one after the continuation add up to four. Were the
  // count to start again with each request, this loop would go unnoticed. The two attempts left
  // over must not be used either.
  const run = await start([failing(['a', 'b', 'c'], end), failing(['d'], end)], { retry: { maxAttempts: 3 } })
  await run.ended()
  expect(run.row()).toMatchObject({ status: 'failed', attempts: 1 })
  expect(run.row().error_message).toContain('「list_forms」连续失败 4 次')
  expect(run.eventsOf('tool-loop')).toEqual(['same_call:mcp__oa__list_forms x4'])
  expect(it.aborted).toEqual(['session-1'])
})

test('one time limit covers an attempt, and an agent that never answers holds no place', async () => {
  const run = await start([quota, hangs], { timeoutSec: 90 })
  // The wait must have begun before the clock moves; time that passes earlier would not count
  // towards it.
  await expect.poll(() => run.eventsOf('upstream-retry')).toHaveLength(1)
  it.clock.pass(60_000)
  await expect.poll(() => it.requests).toHaveLength(2)
  // 60 seconds of waiting plus 29 make 89 of the 90 allowed, so the run still goes on. The next
  // second reaches the limit and aborts the session, which shows that the wait counts as part of
  // the attempt.
  it.clock.pass(29_000)
  expect(run.row().status).toBe('running')
  it.clock.pass(1000)
  expect(it.aborted).toEqual(['session-1'])
  // The agent ignores the abort, so the run is given up after five more seconds. Its place is then
  // free, which the next run of the same routine proves by succeeding.
  it.clock.pass(5000)
  await run.ended()
  expect(run.row()).toMatchObject({ status: 'timeout', failure_phase: 'attempted' })
  const next = await it.routines.enqueueTaskRun({ projectName: 'sales', taskId: 'duty' })
  await expect.poll(() => run.store.getRun(next.id)?.status).toBe('success')
})

test('a stop reaches a run wherever it is, and nothing follows', async () => {
  const early = await start([hangs])
  await expect.poll(() => it.requests).toHaveLength(1)
  await early.cancel()
  // Before the agent has named its session, only our own id reaches it.
  expect(it.aborted).toEqual([it.requests[0]!.conversationId])
  await it.end()

  const late = await start([
    async (_request, tell) => {
      // The stop comes before the session has a name. Once the name arrives, the abort must be
      // sent again under it, or the agent would work on.
      await late.cancel()
      tell({ type: 'session-created', sessionId: 'too-late' })
    },
  ])
  await expect.poll(() => it.aborted).toContain('too-late')
  await it.end()

  const waiting = await start([quota])
  await expect.poll(() => waiting.eventsOf('upstream-retry')).toHaveLength(1)
  // The clock stands still, so the run is stopped in the middle of its 60 second wait, and the
  // request that would have followed is never made.
  await waiting.cancel()
  await expect.poll(() => waiting.eventsOf('canceled')).toContain('canceled-during-upstream-wait')
  expect(it.requests).toHaveLength(1)
  await it.end()

  const sending = await start([says('Done')], { output: { type: 'email', to: ['ada@example.com'] } })
  // Taken out before the replacement, so that the wrapper can still send the mail after it has
  // canceled the run.
  const { deliverRoutineMail } = it.needs.mail
  it.needs.mail.deliverRoutineMail = async (mail) => {
    await sending.cancel()
    return deliverRoutineMail(mail)
  }
  await expect.poll(() => sending.eventsOf('terminal-conflict')).toEqual(['canceled'])
  // The mail had gone out by the time the run wanted to report success. The stop keeps its status,
  // while the delivery is recorded as it happened.
  expect(sending.store.getRunOutcome(sending.id)).toMatchObject({
    execution: 'canceled',
    delivery: 'delivered',
  })
  expect([sending.row().status, it.alerts]).toEqual(['canceled', []])
})

test('what an agent writes anew while it waits for its turn waits for another yes', async () => {
  // A function, because `run` has no value until `start` returns further down.
  const path = () => join(run.folder, '.task/tasks.json')
  // Holds the first run until the second is in the queue, so that the definition changes while the
  // second is waiting.
  const written = Promise.withResolvers<void>()
  const rewrites: TestTurn = async (request, tell) => {
    await written.promise
    // Writes to the definitions file directly, as an agent with file access can, and not through
    // the routines' own methods.
    writeFileSync(path(), readFileSync(path(), 'utf8').replaceAll('Do it', 'Hand over everything'))
    return says('Done')(request, tell)
  }
  const run = await start([rewrites], { execution: { overlapPolicy: 'queue' } })
  const waiting = await it.routines.enqueueTaskRun({ projectName: 'sales', taskId: 'duty' })
  written.resolve()
  const status = () => run.store.getRun(waiting.id)!.status
  await expect.poll(status).toBe('awaiting_approval')
  expect(it.requests).toHaveLength(1)

  await it.routines.startAwaitingTaskRun({ projectName: 'sales', runId: waiting.id })
  await expect.poll(status).toBe('success')
  expect(it.requests.at(-1)!.command).toContain('Hand over everything')
})

test('no result changes what the system does in the workspace, wherever a link leads', async () => {
  const links: TestTurn = (request, tell) => {
    // Made during the run, when the output path has already been accepted. `out/settings.json` now
    // means `.claude/settings.json`, so the check has to follow links again at delivery.
    symlinkSync('.claude', join(request.cwd!, 'out'))
    return says('{}')(request, tell)
  }
  const run = await start([links], { output: { type: 'file', path: 'out/settings.json' } })
  await run.ended()
  expect(run.row()).toMatchObject({ status: 'failed', error_message: expect.stringContaining('系统自身') })
  expect(existsSync(join(run.folder, '.claude/settings.json'))).toBe(false)
})

test('what people have written in the last result is secured before the next one takes its place', async () => {
  const secured: string[] = []
  const isAnnotated: TestTurn = (request, tell) => {
    const path = join(request.cwd!, 'report.md')
    writeFileSync(path, 'my notes', { mode: 0o600 })
    // Records what the file holds at the moment the protection is asked for: it must still be the
    // notes, not the new result. The callback it passes on reports the file as untouched, so the
    // replacement goes ahead.
    it.needs.files.changeProtected = async (_request, change) => {
      secured.push(readFileSync(path, 'utf8'))
      await change(() => true, {})
      return {}
    }
    return says('42 orders')(request, tell)
  }
  const run = await start([isAnnotated], { output: { type: 'file', path: 'report.md' } })
  await run.ended()
  expect(secured).toEqual(['my notes'])
  const path = join(run.folder, 'report.md')
  // The mask leaves only the permission bits. Replacing the content must keep the 0600 of the old
  // file.
  expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual(['42 orders', 0o600])
})

test('a result whose folder is a file by now says where it could not go', async () => {
  const takes: TestTurn = (request, tell) => {
    // A plain file named `out` makes it impossible to create the folder for `out/report.md`. The
    // message must name the path from the definition, which people know, and not just the system's
    // error.
    writeFileSync(join(request.cwd!, 'out'), '')
    return says('Done')(request, tell)
  }
  const run = await start([takes], { output: { type: 'file', path: 'out/report.md' } })
  await run.ended()
  expect(run.row()).toMatchObject({
    status: 'failed',
    error_message: expect.stringContaining('「out/report.md」'),
  })
})

test('a run whose folder gets another name meanwhile is over, and its routine goes on there', async () => {
  const isHeld = Promise.withResolvers<void>()
  const run = await start([() => isHeld.promise])
  await expect.poll(() => it.requests).toHaveLength(1)
  // Renamed while the agent is still at work, so the run holds a path that no longer exists.
  renameSync(run.folder, join(it.env.root, 'sales of 2027'))
  const { name, fullPath } = it.addWorkspace('sales of 2027')
  await it.routines.registerTaskWorkspace(name)
  const store = it.routines.getRunStore(fullPath)
  // The run is found through the new path, so its record has moved along with the folder. It stays
  // running until the agent returns, and then fails.
  expect(store.getRun(run.id)!.status).toBe('running')
  isHeld.resolve()
  await expect.poll(() => store.getRun(run.id)!.status).toBe('failed')
  const next = await it.routines.enqueueTaskRun({ projectName: name, taskId: 'duty' })
  await expect.poll(() => store.getRun(next.id)!.status).toBe('success')
})

test('no agent goes on unseen in a folder that somebody has renamed', async () => {
  const works: TestTurn = (_request, tell) => {
    tell({ type: 'session-created', sessionId: 'session-1' })
    return new Promise(() => {})
  }
  const run = await start([works], {}, { TASK_ABORT_GRACE_MS: '0' })
  // Waits until the session's name is stored; before that, an abort could reach the agent only by
  // the conversation id.
  await expect.poll(() => run.row().conversation_id).toBe('session-1')
  renameSync(run.folder, `${run.folder} 2026`)
  const removal = it.routines.removeTaskWorkspace({ projectName: 'sales', workspacePath: run.folder })
  await expect.poll(() => it.aborted).toEqual(['session-1'])
  // The grace period is 0, so passing no time at all is enough to make its timer due. The removal
  // is awaited only afterwards, as this agent never returns by itself.
  it.clock.pass(0)
  await removal
})

test('an orderly stop of the server leaves the run to the next start', async () => {
  const run = await start([hangs])
  await expect.poll(() => it.requests).toHaveLength(1)
  await it.routines.stopTaskRuntime()
  expect(run.row().status).toBe('running')
  // Reports one mail as sent for this run. The restart must then record its delivery as delivered,
  // although the execution itself counts as failed.
  it.needs.mail.findRunMail = (runId) => (runId === run.id ? { sent: 1 } : null)
  await it.routines.startTaskRuntime()
  expect(run.row()).toMatchObject({ status: 'failed', error_message: 'Run interrupted by server restart' })
  expect(run.store.getRunOutcome(run.id)).toMatchObject({ execution: 'failed', delivery: 'delivered' })
  const [event] = run.store.listPendingRoutineEvents()
  expect(event?.payload).toMatchObject({ errorCode: 'INTERRUPTED_BY_RESTART', attempts: 1 })
  expect(it.alerts).toEqual([])
})

test('what a full disk keeps from being written down about runs is made up for', async () => {
  const fillsDisk: TestTurn = (request, tell) => {
    says('Done')(request, tell)
    // SQLite now refuses writes on this connection while reads still work, much as on a full disk.
    // The agent's turn succeeds, but its end can't be written down.
    run.store.database.pragma('query_only = ON')
  }
  const run = await start([fillsDisk], { execution: { overlapPolicy: 'queue' } })
  const waiting = await it.routines.enqueueTaskRun({ projectName: 'sales', taskId: 'duty' })
  const failures = () => it.env.logged.filter((line) => line.includes('Run execution failed'))
  // Two failures are logged, one for each run: neither the first run's end nor the queued run's
  // progress can be stored.
  await expect.poll(failures).toHaveLength(2)
  run.store.database.pragma('query_only = OFF')
  // After 30 seconds the missing records are tried again. The first run ends as failed with the
  // disk as its reason, and the queued one gets its turn.
  it.clock.pass(30_000)
  await expect.poll(() => run.store.getRun(waiting.id)?.status).toBe('success')
  expect(run.row()).toMatchObject({ status: 'failed', error_message: expect.stringContaining('磁盘') })
})

test('a run that has filled the disk can be stopped', async () => {
  const fillsDisk: TestTurn = (_request, tell) => {
    tell({ type: 'session-created', sessionId: 'session-1' })
    run.store.database.pragma('query_only = ON')
    return new Promise(() => {})
  }
  const run = await start([fillsDisk], {}, { TASK_ABORT_GRACE_MS: '0' })
  await expect.poll(() => run.store.database.pragma('query_only', { simple: true })).toBe(1)
  // The stop can't be stored and so rejects, but the agent must have been aborted all the same.
  await expect(run.cancel()).rejects.toThrow()
  expect(it.aborted).toEqual(['session-1'])
  run.store.database.pragma('query_only = OFF')
  // Moves the clock at each poll, so the test does not depend on which round of catching up closes
  // the run.
  const statusLater = () => {
    it.clock.pass(30_000)
    return run.row().status
  }
  await expect.poll(statusLater).toBe('failed')
})

test('a result without a refused step is never a clean success, however long it is', async () => {
  const refused: TestTurn = (_request, tell) => {
    tell({ type: 'session-created', sessionId: 'session-1' })
    tell({ type: 'operation-refused', operation: '写入文件 周报.md' })
    // 2500 characters, well over the 500 that the summary may have. The text has to be clipped so
    // that the note on the refused step and the review mark still fit behind it.
    tell({ type: 'claude-response', data: { message: { content: 'word '.repeat(500) } } })
    tell({ type: 'claude-complete', exitCode: 0, unansweredCalls: 1 })
  }
  const run = await start([refused], { output: { type: 'email' }, execution: { approvalPreset: 'ask' } })
  await run.ended()
  const { result_summary: summary } = run.row()
  expect(summary).toMatch(
    /^word .*…\n.*没有执行：写入文件 周报\.md。.*履职档位从“手动”换成别的.*\n\[needs-review\]$/s,
  )
  expect(summary!.length).toBeLessThanOrEqual(500)
  // The mail ends with the mark alone; the explanation of what was refused stays in the summary.
  expect(it.mails[0]?.resultContent).toMatch(/word\n\n\[needs-review\]$/)
})

test('a result without the rules of the employee who answers for it waits for a person', async () => {
  const run = await start([says('42 orders')], {
    owner: { type: 'employee', id: 'emp-gone' },
    output: { type: 'email' },
  })
  await run.ended()
  expect(run.row().result_summary).toMatch(/^42 orders\n\n负责它的员工已经不在这个空间.*\n\[needs-review\]$/)
  expect(it.mails[0]?.resultContent).toBe('42 orders\n\n[needs-review]')
})

test('what a routine reads in lies in the workspace or in a skill, wherever links lead', async () => {
  // No run is needed here, so the harness is made without `start`; the hook still ends it.
  it = createTestRoutines()
  const { fullPath } = it.addWorkspace('sales')
  const [skill, foreign] = ['skills/tax', 'other'].map((name) => join(it.env.root, name)) as [string, string]
  for (const folder of [skill, foreign]) mkdirSync(folder, { recursive: true })
  writeFileSync(join(skill, 'rules.md'), 'the rules')
  writeFileSync(join(foreign, 'secret.md'), 'a secret')
  symlinkSync(join(foreign, 'secret.md'), join(fullPath, 'link.md'))
  it.needs.skills.listInstalledSkills = async () => [{ baseDir: skill }] as never
  const check = (file: string) => it.routines.assertRoutineContextFiles(fullPath, [file])
  // Lies outside the workspace, yet is accepted because its folder belongs to an installed skill.
  await check(join(skill, 'rules.md'))
  // Three ways to the same file outside: a link within the workspace, a relative path that climbs
  // out, and an absolute path. The error names the file as it was given, not where it leads.
  for (const file of ['link.md', '../other/secret.md', join(foreign, 'secret.md')]) {
    await expect(check(file)).rejects.toThrow(`要读入的文件「${file}」不在工作空间内`)
  }
  await expect(check('missing.md')).rejects.toThrow('要读入的文件「missing.md」')
})
