/*
 * Drives whole works through a test execution, from their acceptance to the phase in which they
 * rest, and checks the run's status, the stored results and the requests that reached the agent.
 * The agent is played by scripted turns, functions that get a request and a callback for telling
 * events; the first goes to `begin`, and those for later attempts are queued in `it.turns`. Tests
 * share the variable `it`, which is rebuilt before each of them together with its store, clock and
 * requests. Attempts go on in the background, so a test polls for a phase or blocker before it
 * takes a step that depends on it.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { AppError } from '../../../base/errors.ts'
import { says, type TestTurn } from '../../routines/testRoutines.ts'
import { sha256File } from '../inputs/workspaceFiles.ts'
import type { ResultBody, SupplementItem } from '../store/records.ts'
import { inputKeyOf } from '../store/rows.ts'
import { blocker, contract, EXPIRES_AT, scope } from '../store/testStore.ts'
import { createTestExecution, DONE, type TestExecution } from './testExecution.ts'

/**
 * This is the execution under test, not vitest's function of the same name. It is assigned in
 * `beforeEach`, so tables built while the module loads must reach it through functions that run
 * later.
 */
let it: TestExecution
beforeEach(async () => {
  it = await createTestExecution()
})
afterEach(() => it.end())

/**
 * `end` is spread last and may replace even the event's type: `ends({ type: 'session-aborted' })`
 * tells of an aborted session instead of a completed one.
 */
const ends =
  (end: object, sessionId = 'session-1'): TestTurn =>
  (_request, tell) => {
    tell({ type: 'session-created', sessionId })
    tell({ type: 'claude-complete', exitCode: 1, ...end })
  }
/**
 * The promise never settles, so the turn doesn't end by itself, whatever it is told.
 */
const hangs: TestTurn = (_request, tell) => {
  tell({ type: 'session-created', sessionId: 'session-1' })
  return new Promise(() => {})
}
/**
 * By default nobody can resolve the gap. Tests that want the work to wait for input pass
 * `resolvableBy` with a file.
 */
const gap = (more: object = {}) => ({
  key: 'sales',
  need: '销售部的表',
  impact: '缺一个部门',
  resolvableBy: [],
  ...more,
})

/** Where a work stands when nothing moves any more, and why. */
async function settled(workId: string) {
  // The pattern leaves out phases such as `running`, `finalizing` and `attempt_stopping`, because
  // a work in them still moves by itself.
  const { store } = it
  await expect
    .poll(() => it.phaseOf(workId))
    .toMatch(/^(?:succeeded|incomplete|failed|canceled|waiting_input|handover_pending)$/)
  const work = store.getWorkForHost(workId)!
  const result = work.resultOutcomeId ? (store.getOutcome(work.resultOutcomeId)!.body as ResultBody) : null
  // The result's reason goes before the blocker's. A waiting work without a result gets its reason
  // from the blocker, and a success without either yields null.
  return {
    work,
    result,
    blocker: store.getOpenBlocker(workId),
    reason: result?.reason ?? store.getOpenBlocker(workId)?.reason.code ?? null,
  }
}

/** How a turn ends, and what comes of it: the run's status, the work's phase and the reason. */
const COURSES: Record<
  string,
  [turn: (it: TestExecution) => TestTurn, status: string, phase: string, reason: string | null]
> = {
  'everything is handed in': [({ declares }) => declares({}), 'success', 'succeeded', null],
  'nothing was declared': [() => says('Done'), 'success', 'incomplete', 'outcome_missing'],
  'the report was not delivered': [
    ({ declares }) => declares({}, null),
    'success',
    'incomplete',
    'delivery_missing',
  ],
  'the report failed': [
    ({ declares }) => declares({}, { status: 'failed' }),
    'success',
    'incomplete',
    'delivery_failed',
  ],
  'the report is another run’s': [
    ({ declares }) => declares({}, { runId: 'other' }),
    'success',
    'incomplete',
    'delivery_not_owned',
  ],
  'a unit is missing after all': [
    ({ declares }) => declares({ coverage: { includedUnits: [], missingUnits: ['销售部'] } }),
    'success',
    'incomplete',
    'partial',
  ],
  'somebody can supply the rest': [
    ({ declares }) => declares({ outcome: 'partial', gaps: [gap({ resolvableBy: [{ kind: 'file' }] })] }),
    'success',
    'waiting_input',
    'partial',
  ],
  'somebody would have to approve': [
    ({ declares }) =>
      declares({
        outcome: 'blocked',
        gaps: [gap({ kind: 'approval_required' }), gap({ resolvableBy: [{ kind: 'file' }] })],
      }),
    'success',
    'incomplete',
    'permission_required',
  ],
  'the quota is used up': [
    () => ends({ upstreamError: { retryable: true, kind: 'quota', status: 403 } }),
    'failed',
    'waiting_input',
    'upstream_unavailable',
  ],
  'the quota is used up after the declaration': [
    ({ declares }) =>
      declares({}, {}, ends({ upstreamError: { retryable: true, kind: 'quota', status: 403 } })),
    'failed',
    'succeeded',
    null,
  ],
  'the agent fails': [
    () => ends({ resultSubtype: 'error_max_turns' }),
    'failed',
    'failed',
    'execution_failed',
  ],
  'somebody aborts the session': [
    () => (_request, tell) => tell({ type: 'session-aborted' }),
    'canceled',
    'waiting_input',
    'session_aborted',
  ],
  'somebody deletes the session at this very moment': [
    () => () => Promise.reject(new AppError('BEING_DELETED', '这里正在删除，不能开始新的任务。')),
    'canceled',
    'waiting_input',
    'session_deleted',
  ],
}

// Run and work are judged apart. An agent that declares nothing has a run with `success` but an
// `incomplete` work, and a quota error after a complete declaration gives a `failed` run with a
// `succeeded` work. One attempt and one request in every course also show that none of these
// endings starts another attempt by itself.
test.each(Object.entries(COURSES))('when %s', async (_, [turn, status, phase, reason]) => {
  const { workId, runId } = await it.begin(turn(it))
  expect(await settled(workId)).toMatchObject({ work: { phase }, reason })
  expect(it.rows.getRun(runId)).toMatchObject({ status, executor: 'delegated', attempts: 1 })
  expect(it.requests).toHaveLength(1)
})

test('a work that waits gets what arrives while its member is away, and goes on when they are back', async () => {
  const { workId } = await it.begin(
    it.declares({ outcome: 'partial', gaps: [gap({ resolvableBy: [{ kind: 'file' }] })] }),
  )
  expect(await settled(workId)).toMatchObject({ work: { phase: 'waiting_input' } })
  // The work was accepted under the epoch in `scope`. With another epoch in force, the sweep must
  // leave it waiting although material has arrived.
  it.state.localEpoch = 'epoch-2'
  const source = 'material_event'
  await it.execution.nextAttempts.supply({ workId, source, body: { material: true, items: [] } }, source)
  await it.recovery.sweepWorks()
  expect(it.phaseOf(workId)).toBe('waiting_input')

  it.state.localEpoch = scope.localEpoch
  // The turn has to be queued before the sweep, because the sweep is what starts the next attempt.
  it.turns.push(it.declares({}))
  await it.recovery.sweepWorks()
  expect(await settled(workId)).toMatchObject({ work: { phase: 'succeeded' } })
})

test('a result says on which version of its data it rests, also beside single records of them', async () => {
  // Three different revisions keep the comparisons apart: 42 was accepted, 41 is what the agent
  // says it used, and 43 is current when the result is taken in.
  it.datasets.set('fees', { revision: 43, status: 'active' })
  const ofFees = { datasetId: 'fees' } as const
  const record = { ...ofFees, kind: 'record', recordId: 'r' } as const
  const { workId } = await it.begin(it.declares({ inputRevisionsUsed: [{ ...ofFees, revision: 41 }] }), {
    contract: {
      ...contract,
      inputRefs: [
        { ...ofFees, kind: 'dataset_revision', revision: 42 },
        { ...record, revision: 3 },
      ],
    },
    inputs: [
      { ...ofFees, kind: 'dataset_revision', inputKey: 'dataset:fees', datasetRevision: 42 },
      { ...record, inputKey: 'record:r@3', recordRevision: 3 },
    ],
  })
  // The input check compares 43 with 42 and says `changed`, while the mismatch compares 42 with
  // 41. The record belongs to the same dataset and comes after it in the list, without a dataset
  // revision; if it counted as a pin, it would replace the 42 and the mismatch would vanish.
  expect((await settled(workId)).result).toMatchObject({
    inputChecks: [{ check: 'changed', acceptedRevision: 42, currentRevision: 43 }, { check: 'unchanged' }],
    inputRevisionMismatch: [{ ...ofFees, accepted: 42, used: 41 }],
  })
})

test('an input is looked at where it lay, and not wherever a link in its place leads', async () => {
  const folder = join(it.env.root, 'finance')
  mkdirSync(folder, { recursive: true })
  // The file outside has the same content as the accepted ones. Following the link would therefore
  // give a matching fingerprint and `unchanged`, so `unavailable` shows that the link was not
  // followed.
  writeFileSync(join(it.env.root, 'outside.csv'), 'a')
  const inputRefs = ['same.csv', 'edited.csv', 'link.csv', 'gone.csv'].map((path) => {
    writeFileSync(join(folder, path), 'a')
    return { kind: 'workspace_file' as const, path }
  })
  // All four files hold the same single letter at this point, so one fingerprint serves for each
  // of them.
  const acceptedFingerprint = await sha256File(join(folder, 'same.csv'))
  const inputs = inputRefs.map((ref) => ({ ...ref, inputKey: inputKeyOf(ref), acceptedFingerprint }))
  const { workId } = await it.begin(
    (request, tell) => {
      // The files change inside the turn: after their fingerprints were accepted and before the
      // finalizer compares them.
      writeFileSync(join(folder, 'edited.csv'), 'b')
      for (const path of ['link.csv', 'gone.csv']) rmSync(join(folder, path))
      symlinkSync(join(it.env.root, 'outside.csv'), join(folder, 'link.csv'))
      return it.declares({})(request, tell)
    },
    { inputs, contract: { ...contract, inputRefs } },
  )
  const checks = (await settled(workId)).result?.inputChecks?.map(({ check }) => check)
  expect(checks).toEqual(['unchanged', 'changed', 'unavailable', 'unavailable'])
})

test('the employee gets the work, and nobody else can speak for it afterwards', async () => {
  it.staff.push({ id: 'emp-1' })
  const target = {
    workspaceId: 'finance',
    projectName: 'finance',
    executor: { kind: 'employee', employeeId: 'emp-1' } as const,
  }
  const { workId, runId } = await it.begin(it.declares({}), { target, approvalPreset: 'full_access' })
  const { work } = await settled(workId)
  expect(work).toMatchObject({
    engineRunId: runId,
    providerSessionRef: 'session-1',
    report: { state: 'pending' },
  })
  // The request carries the run's id as its `clientRequestId`, which ties what the agent does to
  // this run.
  const [request] = it.requests
  expect(request).toMatchObject({
    employeeId: 'emp-1',
    clientRequestId: runId,
    triggerType: 'delegated',
    approvalPreset: 'full_access',
    conversationId: expect.stringMatching(/^[\da-f-]{36}$/),
    command: expect.stringContaining('- 目标：周汇总'),
  })
  // The request's capability must be gone once the work has settled, so that a later call with the
  // same request can't act for the work.
  expect(it.capabilities.getWorkRunCapability(request!)).toBeNull()
})

// The preparations are functions because `it` is still unassigned when this table is built. They
// change the installation before the work begins.
test.each<[why: string, prepare: () => void, phase: string]>([
  ['belongs to somebody else now', () => (it.state.localEpoch = 'epoch-2'), 'failed'],
  ['has another owner', () => (it.state.owner = 2), 'failed'],
  [
    'asks before everything',
    () => vi.spyOn(it.needs.routines, 'resolveRoutineApprovalPreset').mockReturnValue('ask'),
    'incomplete',
  ],
])('nothing begins where the installation %s', async (_, prepare, phase) => {
  prepare()
  // The scripted turn must not be used. Zero attempts, the failure phase `before_attempt` and the
  // empty list of requests together show that the run was turned down before an agent was asked.
  const { workId, runId } = await it.begin(says('never'))
  expect((await settled(workId)).work.phase).toBe(phase)
  expect(it.rows.getRun(runId)).toMatchObject({
    status: 'failed',
    attempts: 0,
    failure_phase: 'before_attempt',
  })
  expect(it.requests).toEqual([])
})

describe('what comes while an attempt', () => {
  const revise = (workId: string) => {
    const { appendRevision } = it.store
    const revised = appendRevision({
      workId,
      scope,
      baseRevision: 1,
      kind: 'amend',
      source: 'mivo_turn',
      contract: { ...contract, requirements: ['按部门分表'] },
      contractHash: 'hash-2',
      diff: { addedRequirements: ['按部门分表'] },
      runId: `revision-${workId}`,
    })
    // The store names a run here when one has to stop for the new contract. Without one there is
    // nothing to cancel.
    if (revised.stoppingRun) stop(workId, revised.stoppingRun.runId)
  }
  /** As the service does it: the run is told, and somebody sees to it that it ends. */
  const stop = (workId: string, runId: string) => {
    // Neither promise is awaited. Events are fired from inside a turn, and waiting there for the
    // run to end could hold up the very turn that has to end.
    void it.execution.stopProof.watchStopProof(workId, { runId })
    void it.routines.cancelTaskRun({ projectName: 'finance', runId })
  }
  // Each event first writes to the store what is wanted and then has the run stopped. The run ends
  // as `canceled` in all three cases, so what becomes of the work has to come from what the store
  // was told.
  const EVENTS = {
    stop(workId: string) {
      const { work } = it.store.requestCancel(scope, workId, { source: 'user_button' })
      stop(workId, work.run!.runId)
    },
    pause(workId: string) {
      const { stoppingRun } = it.store.markAttemptStopping(workId, { reason: 'pause' })
      stop(workId, stoppingRun!.runId)
    },
    revise,
  }
  // A revised work ends as `succeeded` because a second attempt under the new contract follows the
  // one that was stopped.
  const OUTCOMES = { stop: 'canceled', pause: 'waiting_input', revise: 'succeeded' } as const

  /** The moments at which an attempt waits for something. */
  const MOMENTS: Record<string, (event: () => void) => TestTurn | null> = {
    'chooses its session': (event) => {
      const { catalogue } = it.needs
      const find = catalogue.findProjectByName
      let calls = 0
      // The event fires after the project was found but before the caller gets the answer, which
      // puts it in the middle of the preparation. The counter lets it happen once; later lookups
      // pass through unchanged.
      catalogue.findProjectByName = async (...given) => {
        const found = await find(...given)
        if (++calls === 1) event()
        return found
      }
      // There is no turn to script, since the attempt is stopped before it asks an agent.
      return null
    },
    'waits for its agent': (event) => async () => {
      // No session has been announced yet, so the stop comes while the run has no session id to go
      // by.
      event()
      // A short real delay keeps the turn open, so that the stop can take effect before the turn
      // returns.
      await new Promise((resolve) => setTimeout(resolve, 20))
    },
    'is at work': (event) => async (_request, tell) => {
      tell({ type: 'session-created', sessionId: 'session-1' })
      event()
      await new Promise((resolve) => setTimeout(resolve, 20))
      tell({ type: 'session-aborted' })
    },
  }

  // Crosses three moments with three events, which gives nine cases.
  const CASES = Object.keys(MOMENTS).flatMap((moment) =>
    (Object.keys(EVENTS) as (keyof typeof EVENTS)[]).map((event) => [moment, event] as const),
  )
  test.each(CASES)('%s: %s', async (moment, event) => {
    // The event looks the work up in the store because it can fire before `begin` has returned an
    // id. The store is new for each test, so the first running work is the right one.
    const turn = MOMENTS[moment]!(() =>
      EVENTS[event](it.store.listWorksByPhaseForHost(['running'])[0]!.workId),
    )
    const begun = await it.begin(turn)
    // A changed contract lets the next attempt begin by itself.
    it.turns.push(it.declares({}, {}, says('Done', 'session-2')))
    await expect.poll(() => it.phaseOf(begun.workId)).toBe(OUTCOMES[event])
    await expect.poll(() => it.rows.getRun(begun.runId)!.status).toBe('canceled')
    // A stop during the choice of a session leaves the agent unasked, and a revision adds the
    // request of the next attempt. So `chooses its session` with `revise` expects 0 + 1 requests,
    // and `is at work` with `revise` expects 1 + 1.
    const asked = moment === 'chooses its session' ? 0 : 1
    expect(it.requests).toHaveLength(asked + (event === 'revise' ? 1 : 0))
    if (event !== 'revise') return
    expect(it.store.listAttempts(begun.workId)).toMatchObject([
      { endState: 'superseded' },
      { trigger: 'revision' },
    ])
    // The `s` flag lets the pattern run across line breaks, as the command has several lines.
    expect(it.requests.at(-1)!.command).toMatch(/按新约定接着做.*新加要求：按部门分表/s)
  })

  test('an agent that doesn’t stop keeps the next one away, until the user says so', async () => {
    const { workId } = await it.begin(hangs)
    // The revision waits until the session is known, because the abort that is checked next is
    // addressed to `session-1`.
    await expect.poll(() => it.store.getWorkForHost(workId)!.providerSessionRef).toBe('session-1')
    EVENTS.revise(workId)
    await expect.poll(() => it.aborted).toContain('session-1')
    it.clock.pass(5000)
    // The test's clock jumps at once, but what it sets off goes on in promises, so a little real
    // time must pass before the phase is checked. After 5 seconds on that clock the work is still
    // stopping; only the further 120 seconds make it give up with `stop_unconfirmed`.
    await new Promise((resolve) => setTimeout(resolve, 20))
    expect(it.phaseOf(workId)).toBe('attempt_stopping')
    it.clock.pass(120_000)
    expect(await settled(workId)).toMatchObject({ reason: 'stop_unconfirmed' })
    // The new contract has not led to a second request, so two agents never work on it side by
    // side.
    expect(it.requests).toHaveLength(1)
  })

  test.each(['stop', 'revise'] as const)('has its result taken in: %s', async (event) => {
    // A delivery that stays `pending` holds the work in `finalizing`, which leaves time for the
    // event to come in between.
    const { workId, runId } = await it.begin(it.declares({}, { status: 'pending' }))
    await expect.poll(() => it.phaseOf(workId)).toBe('finalizing')
    EVENTS[event](workId)
    it.turns.push(it.declares({ summary: '第二版' }, {}, says('Done', 'session-2')))
    it.deliveries.get(`request-of-${runId}`)!.status = 'published'
    // Each try moves the clock on by 2000 ms, the interval at which the finalizer looks for
    // pending deliveries. Without this it would not notice that the delivery is published now.
    await vi.waitFor(() => {
      it.clock.pass(2000)
      expect(it.phaseOf(workId)).toBe(OUTCOMES[event])
      // The first version ends as `succeeded` too, so the phase alone doesn't show that the
      // revision has been taken up.
      if (event === 'revise') expect(it.store.getWorkForHost(workId)!.contractRevision).toBe(2)
    }, 20_000)
    // A stop leaves a single canceled result, although its report was published. A revision keeps
    // the first result and adds a second that points back to revision 1 and its deliveries.
    const results = it.store.listOutcomes(workId, { kind: 'result' }).map(({ body }) => body)
    if (event === 'stop') expect(results).toMatchObject([{ phase: 'canceled', stoppedBy: 'user_button' }])
    else {
      expect(results).toMatchObject([
        { phase: 'succeeded', summary: DONE.summary },
        {
          phase: 'succeeded',
          summary: '第二版',
          previousVersion: { revision: 1, deliveries: [{ revision: 1 }] },
        },
      ])
    }
  })

  const item: SupplementItem = {
    kind: 'attachment',
    name: '销售.csv',
    source: { workspaceId: 'mivo', path: null, fingerprint: null },
    copy: { path: 'inbox/销售.csv', fingerprint: 'sha256:abc' },
  }
  // Finds the work by its phase, since it is called from inside turns that don't know its id.
  // There must be one that is running or being finalised.
  const supply = () => {
    const [work] = it.store.listWorksByPhaseForHost(['running', 'finalizing'])
    const body = { material: true, items: [item] }
    it.store.supplyWork({ workId: work!.workId, source: 'mivo_turn', messageRef: 'm', body })
  }
  // A function and not a constant, because `it.declares` exists only once a test has begun. The
  // declared gap can be filled by a file, so the work comes to wait for input.
  const lacksFile = () =>
    it.declares({ outcome: 'partial', gaps: [gap({ resolvableBy: [{ kind: 'file' }] })] })
  /** Something arrives for the waiting work, which goes on with it. */
  const bring = (workId: string, body: object, runId: string) => {
    // The same run id goes to the store and to the queue: supplying with `resume` prepares the
    // next attempt under it, and `enqueue` then starts that run.
    const resume = { runId, trigger: 'supplement' } as const
    const given = { material: true, items: [], ...body }
    const { work } = it.store.supplyWork({ workId, source: 'execution_session', body: given, resume })
    return it.execution.runs.enqueue(work, runId)
  }

  test('is stopped before it has an agent: the next one hears what has arrived for it', async () => {
    const { workId } = await it.begin(lacksFile())
    await expect.poll(() => it.phaseOf(workId)).toBe('waiting_input')
    // Only the replaced project lookup matters here, so the returned null is dropped. It pauses
    // the next attempt, `run-2`, before that one reaches an agent.
    MOMENTS['chooses its session']!(() => EVENTS.pause(workId))
    await bring(workId, { items: [item], text: '一共 42 笔' }, 'run-2')
    await expect.poll(() => it.store.getOpenBlocker(workId)?.kind).toBe('paused')
    it.turns.push(it.declares({}))
    await bring(workId, { continue: true }, 'run-3')
    await expect.poll(() => it.phaseOf(workId)).toBe('succeeded')
    // Three runs make two requests, as `run-2` never asked its agent. `run-3` brings nothing but
    // the wish to continue, yet its command has to contain the file and the text that came with
    // `run-2`.
    expect(it.requests).toHaveLength(2)
    expect(it.requests[1]!.command).toMatch(/用户补充的文件 inbox\/销售.csv.*「一共 42 笔」/s)
  })

  test('can’t go on in its session: a new one hears everything that was said, and each thing once', async () => {
    const { workId } = await it.begin(lacksFile())
    await expect.poll(() => it.phaseOf(workId)).toBe('waiting_input')
    // From now on the session counts as not belonging to the project, so the next attempt can't
    // resume it and needs a new one.
    it.needs.runs.projectOwnsSession = async () => false
    it.turns.push(it.declares({}, {}, says('Done', 'session-2')))
    await bring(workId, { text: '一共 42 笔' }, 'run-2')
    await expect.poll(() => it.phaseOf(workId)).toBe('succeeded')
    // Splitting by a phrase that occurs exactly once yields two parts; a repetition would yield
    // three.
    expect(String(it.requests[1]!.command).split('一共 42 笔')).toHaveLength(2)
  })

  test('is stopped before its agent has kept what it was told: the next one is told again, and no more', async () => {
    const isStopped = ends({ type: 'session-aborted' })
    // Stands for an agent whose conversation has not kept the prompt when the session is aborted.
    it.state.keepsPrompts = false
    const { workId } = await it.begin(isStopped)
    const bringLater = async (body: object, runId: string, turn: TestTurn, keepsPrompts: boolean) => {
      await expect.poll(() => it.phaseOf(workId)).toBe('waiting_input')
      it.clock.pass(1000)
      // The setting and the turn must be in place before `bring` starts the attempt that they are
      // meant for.
      it.state.keepsPrompts = keepsPrompts
      it.turns.push(turn)
      await bring(workId, body, runId)
    }
    await bringLater({ text: '一共 42 笔' }, 'run-2', lacksFile(), true)
    await bringLater({ text: '只要含税的' }, 'run-3', isStopped, false)
    await bringLater({ continue: true }, 'run-4', it.declares({}), true)
    await expect.poll(() => it.phaseOf(workId)).toBe('succeeded')
    const told = ['这是一件由 Oza 跟进的工作', '一共 42 笔', '只要含税的'].map((words) =>
      it.requests.map(({ command }) => String(command).includes(words)),
    )
    // Rows are phrases and columns are the four requests. The first prompt was lost, so the second
    // request repeats the opening and adds the 42. That one was kept, so the third carries just
    // the new remark about tax; it was lost again, so the fourth repeats that remark alone.
    expect(told).toEqual([
      [true, true, false, false],
      [false, true, false, false],
      [false, false, true, true],
    ])
  })

  test('of a claimed job waits for its turn: what is said and done then reaches it in its conversation', async () => {
    const claim = { originKind: 'claimed', initialPhase: 'handover_pending', executionSession: 's1' } as const
    const origin = { workspaceId: 'finance', conversationId: 's1', requestRef: 'takeover:1' }
    const { workId } = it.accept({ ...claim, origin })
    // The handover is queued but parked before an agent is asked. The remark supplied in between
    // therefore has to wait for the first request that is really made.
    it.store.queueHandover(workId, { runId: 'run-1' })
    const body = { material: true, items: [], text: '差旅费单独列' }
    it.store.supplyWork({ workId, source: 'execution_session', body })
    const wait = { blocker: blocker('paused'), expiresAt: EXPIRES_AT, attemptEndState: 'paused' } as const
    it.store.parkWaiting(workId, wait)
    const name = vi.spyOn(it.needs.sessions, 'setSessionOriginIfAbsent')
    const gaps = [gap({ resolvableBy: [{ kind: 'file' }] })]
    it.turns.push(it.declares({ outcome: 'partial', gaps }, {}, says('Done', 's1')))
    await bring(workId, { continue: true }, 'run-2')
    // Polls the kind of the blocker rather than the phase, because the pause has already left a
    // blocker. `missing_input` shows that the resumed attempt has run and declared its gap.
    await expect.poll(() => it.store.getOpenBlocker(workId)?.kind).toBe('missing_input')
    const [request] = it.requests
    // A claimed job already has its conversation, so even the first request resumes `s1` instead
    // of opening a new session.
    expect(request).toMatchObject({ providerConversationRef: 's1', resumeMode: 'resume_by_id' })
    expect(request!.command).toMatch(/先核对进展再接着做.*「差旅费单独列」/s)

    it.turns.push(it.declares({}, {}, says('Done', 's1')))
    await bring(workId, { items: [item] }, 'run-3')
    await expect.poll(() => it.phaseOf(workId)).toBe('succeeded')
    expect(it.requests[1]).toMatchObject({ providerConversationRef: 's1' })
    // It keeps the name that it has.
    expect(name).not.toHaveBeenCalled()
  })

  const SUPPLIED: Record<string, () => TestTurn> = {
    'is at work': () => (request, tell) => {
      // The material comes after the request was written, so this attempt can't have been told of
      // it. Its partial declaration would otherwise leave the work waiting.
      supply()
      return lacksFile()(request, tell)
    },
    'is cut off': () => (_request, tell) => {
      supply()
      tell({ type: 'session-aborted' })
    },
    'has its result taken in'() {
      // Supplies the material while the finalizer waits for deliveries. The check of the phase
      // keeps it from landing in the running attempt, and `none` lets the finalizer go on, where
      // `timeout` would send it round again.
      it.needs.progress.awaitRunDeliveryFinalization = async () => {
        if (it.store.listWorksByPhaseForHost(['finalizing']).length > 0) supply()
        return 'none'
      }
      return lacksFile()
    },
  }
  test.each(Object.entries(SUPPLIED))('%s: new material', async (_, turn) => {
    const { workId } = await it.begin(turn())
    it.turns.push(it.declares({}, {}, says('Done', 'session-2')))
    await expect.poll(() => it.phaseOf(workId)).toBe('succeeded')
    // Exactly two requests are expected: the material starts a second attempt without anybody
    // asking for it, and that one is told of the file.
    const isTold = it.requests.map(({ command }) => String(command).includes('用户补充的文件 inbox/销售.csv'))
    expect(isTold).toEqual([false, true])
  })
})
