/*
 * Runs the work service against a harness with a store, folders on disk and scripted agent turns,
 * and checks what is left behind as well as what is answered. The harness is built anew for each
 * test and ended after it. A test usually brings a work into a certain phase, through a scripted
 * turn or straight through the store, then lets a user, a button or an employee act on it. Many
 * cases are about two requests at once, a repeated message or a failing write, where the count of
 * runs, attempts or notices shows that nothing happened twice.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { parseDelegateWorkInput } from '../../../../contracts/work/workInputs.ts'
import type { TestTurn } from '../../routines/testRoutines.ts'
import { FIXED_WORK_LIMITS } from '../execution/workPrompt.ts'
import { MAX_ACTIVE_WORKS_PER_USER, WORK_INBOX_DIR } from '../limits.ts'
import { blocker, contract, EXPIRES_AT, scope } from '../store/testStore.ts'
import { createTestService, type TestService } from './testService.ts'

let it: TestService
beforeEach(async () => {
  it = await createTestService()
})
afterEach(() => it.end())

/**
 * Names its session and then never settles, so the work stays in its running attempt for as long
 * as a test needs it.
 */
const hangs: TestTurn = (_request, tell) => {
  tell({ type: 'session-created', sessionId: 's1' })
  return new Promise(() => {})
}
/**
 * Null stands for success, so a list of outcomes can be compared in one go, refusals and successes
 * alike.
 */
const codeOf = (work: Promise<unknown>) =>
  work.then(
    () => null,
    ({ code }) => code,
  )
/**
 * Polls because the phase changes in the background after the call that caused it has answered.
 */
const until = (workId: string, phase: string) => expect.poll(() => it.phaseOf(workId)).toBe(phase)

/** A work whose employee has said that something is missing. */
async function waiting(): Promise<string> {
  // One gap that a file could close; the outcome "blocked" is what brings the work to
  // waiting_input.
  const gaps = [{ key: 'sales', need: '明细', impact: '不完整', resolvableBy: [{ kind: 'file' as const }] }]
  const { workId } = await it.begin(it.declares({ outcome: 'blocked', gaps }, null))
  await until(workId, 'waiting_input')
  return workId
}

// Goes through the refusals with one and the same message id, then accepts that message, which
// shows that no refusal has used it up.
test('a refused delegation leaves nothing, and the message can still be accepted', async () => {
  const { service, ctx, store, skills } = it
  const asking = ctx('汇总一下')
  const input = await it.delegation(asking)
  const employee = { kind: 'employee', employeeId: 'nobody' } as const
  const foreign = await it.delegation(ctx('', { sessionId: 'elsewhere' }))
  // A path in the goal and a field name in a requirement: each is an issue of its own and is
  // reported with its place.
  const technical = { ...input.contract, goal: '读 out/a.csv', requirements: ['按 dept_name 分'] }
  // Each case holds the input, the expected code and, where the turn is at fault, what differs in
  // its context.
  const refusals: [object, string, Parameters<typeof ctx>[1]?][] = [
    [input, 'WORK_PERMISSION_REQUIRED', { untrusted: true }],
    [input, 'WORK_BINDING_FAILED', { sessionId: 'new-session-1' }],
    [input, 'WORK_BINDING_FAILED', { clientRequestId: null }],
    // A colleague: the installation works for its member alone.
    [input, 'WORK_BINDING_FAILED', { userId: 2 }],
    [{ ...input, contract: {} }, 'WORK_SCOPE_UNCLEAR'],
    [{ ...input, contract: technical }, 'WORK_SCOPE_UNCLEAR'],
    [{ ...input, routingId: foreign.routingId }, 'WORK_TARGET_UNAVAILABLE'],
    [{ ...input, evidenceRefs: ['skill:other'] }, 'WORK_TARGET_EVIDENCE_INVALID'],
    [{ ...input, target: { ...input.target, executor: employee } }, 'WORK_EXECUTOR_MISMATCH'],
    [
      { ...input, contract: { ...input.contract, inputRefs: [{ kind: 'workspace_file', path: '../a' }] } },
      'WORK_INPUT_UNAVAILABLE',
    ],
  ]
  for (const [raw, code, more] of refusals) {
    // The expected code is compared along with the actual one, so a failure shows which case it
    // was.
    expect([code, await codeOf(service.delegateWork(ctx('汇总一下', more), raw))]).toEqual([code, code])
  }
  await expect(service.delegateWork(asking, { ...input, contract: technical })).rejects.toMatchObject({
    details: {
      issues: [expect.stringContaining('contract.goal'), expect.stringContaining('requirements[0]')],
    },
  })
  // After all these refusals no active work exists for the user.
  expect(store.countActiveWorks(scope)).toBe(0)

  // Another workspace that can do the same: the user is asked once.
  it.addWorkspace('twin')
  expect(skills).toHaveLength(1)
  const both = await it.delegation(asking)
  await expect(service.delegateWork(asking, both)).rejects.toMatchObject({
    code: 'WORK_TARGET_AMBIGUOUS',
    details: { candidates: [{ name: 'finance' }, { name: 'twin' }] },
  })
  it.turns.push(hangs)
  // The same choice of target passes once it is marked as the user's own.
  const chosen = { ...both, userChoice: true }
  // Both calls carry the same message id. One creates the work, the other gets that work back as a
  // replay, and a single run is ordered.
  const [first, second] = await Promise.all([1, 2].map(() => service.delegateWork(asking, chosen)))
  expect([first, second]).toMatchObject([{ replayed: false }, { replayed: true, workId: first!.workId }])
  expect(it.rows.listRuns()).toHaveLength(1)
  // The routing keeps the ambiguous answer beside the accepted one, in the order in which they
  // fell.
  expect(store.getRouting(scope, both.routingId)?.decisions).toMatchObject([
    { result: 'ambiguous' },
    { result: 'accepted', userChoice: true, workId: first!.workId },
  ])
  // Another goal under the message id that is already bound: neither a replay nor a new work, but
  // a conflict.
  const other = { ...chosen, contract: { ...chosen.contract, goal: '月汇总' } }
  expect(await codeOf(service.delegateWork(asking, other))).toBe('WORK_REQUEST_CONFLICT')
})

// First the run can't be ordered but the failure can be stored; then neither works.
test('a work whose run can’t be ordered has failed, and says so however often it is asked for', async () => {
  const { service, store, ctx } = it
  const input = await it.delegation(ctx())
  const { enqueueDelegatedRun } = it.needs.routines
  it.needs.routines.enqueueDelegatedRun = async () => {
    throw new Error('The disk is full')
  }
  const refused = { code: 'WORK_TARGET_UNAVAILABLE', message: expect.stringContaining('没有开始') }
  await expect(service.delegateWork(ctx(), input)).rejects.toMatchObject(refused)
  // Ordering works again, yet the same message gets the same refusal: the answer comes from the
  // failed work in the store, not from a new try.
  it.needs.routines.enqueueDelegatedRun = enqueueDelegatedRun
  await expect(service.delegateWork(ctx(), input)).rejects.toMatchObject(refused)
  const work = store.findWorkByOrigin(scope, 'm1')!
  expect(work).toMatchObject({ phase: 'failed', report: { state: 'pending' } })
  expect(it.rows.listRuns()).toEqual([])

  // Where not even that can be written down, the work goes on as soon as it can.
  it.needs.routines.enqueueDelegatedRun = store.commitResult = () => {
    throw new Error('The disk is full')
  }
  // The first message is bound to the failed work; a fresh id is needed to get a new one.
  const later = ctx('', { clientRequestId: 'm2' })
  expect(await service.delegateWork(later, input)).toMatchObject({
    phase: 'queued',
    displayLabel: '等待开始',
  })
})

// Shows that a repeated message finishes what was cut off between storing the work and ordering
// its run.
test('a work that was stored when the server ended goes on when its message comes again', async () => {
  const { service, store, ctx } = it
  const args = parseDelegateWorkInput(await it.delegation(ctx()))
  const origin = { workspaceId: 'mivo', conversationId: 'talk', requestRef: 'm1' }
  const delegation = { scope, origin, args, requestFingerprint: 'f' }
  // Never resolves, so the first call hangs after the work is stored and before a run is ordered,
  // as if the process had ended there.
  const ended = new Promise<void>(() => {})
  void service.acceptDelegation({ ...delegation, beforeEnqueue: () => ended })
  await expect.poll(() => store.findWorkByOrigin(scope, 'm1')).toBeTruthy()
  expect(it.rows.listRuns()).toEqual([])

  it.turns.push(hangs)
  const beforeEnqueue = vi.fn()
  const again = await it.openService().acceptDelegation({ ...delegation, beforeEnqueue })
  expect(again).toMatchObject({ replayed: true })
  // The step before ordering belongs to the part that was missed, so it runs for the replay too.
  expect(beforeEnqueue).toHaveBeenCalledOnce()
  await until(again.workId, 'running')
  expect(it.rows.listRuns()).toHaveLength(1)
})

// Recovery and acceptance meet on the same work, and both could give it an attempt.
test('a work that is accepted while the server still starts is begun by whoever is faster', async () => {
  const { service, store, ctx } = it
  const args = parseDelegateWorkInput(await it.delegation(ctx()))
  const origin = { workspaceId: 'mivo', conversationId: 'talk', requestRef: 'm1' }
  // A work that hangs is already running, and the one accepted next is expected to stay queued.
  await until((await it.begin(hangs)).workId, 'running')
  const { workId } = await service.acceptDelegation({
    scope,
    origin,
    args,
    requestFingerprint: 'f',
    // Recovery runs in the very gap between storing the work and ordering its run. One attempt at
    // the end means that the slower side did not add a second.
    beforeEnqueue: async () => void (await it.recovery.reconcileContinuousWork()),
  })
  expect([it.phaseOf(workId), store.listAttempts(workId).length]).toEqual(['queued', 1])
})

test('an agent that nobody saw end is ended before its work counts as stopped', async () => {
  // Held open by the test, which thereby decides when the agent has really ended.
  const agent = Promise.withResolvers<void>()
  const { workId } = await it.begin((_request, tell) => {
    tell({ type: 'session-created', sessionId: 's1' })
    return agent.promise
  })
  await expect.poll(() => it.store.getActiveExecutionSession(workId)).toBe('s1')
  const unconfirmed = blocker('execution_interrupted', 'stop_unconfirmed')
  const wait = { blocker: unconfirmed, expiresAt: EXPIRES_AT, attemptEndState: 'interrupted' } as const
  // The work is parked as interrupted with an unconfirmed stop while its agent in fact still goes
  // on.
  it.store.parkWaiting(workId, wait)
  // The assistant's tool needs a user who asks for a stop; a question about progress is none. A
  // press of the button below needs no words.
  expect(await codeOf(it.service.cancelWork(it.ctx('进度怎么样'), { workId }, toolStop))).toBe(
    'WORK_PERMISSION_REQUIRED',
  )
  const stopping = it.service.cancelWork(it.ctx('停下'), { workId }, { source: 'user_button' })
  await expect.poll(() => it.aborted).toContain('s1')
  // The abort has been sent but the agent has not ended, so the work is not yet called canceled.
  expect(it.phaseOf(workId)).toBe('cancel_requested')
  agent.resolve()
  expect(await stopping).toMatchObject({ status: 'canceled', displayLabel: '已停止' })
})
/**
 * Declared below the test that uses it: the test body runs after the module has been evaluated,
 * when the constant is set.
 */
const toolStop = { source: 'mivo_tool', requireUserIntent: true }

// The abort of the agent must not depend on the write that cancels its run.
test('a stop reaches the agent, also when its run can’t be written to', async () => {
  const { workId } = await it.begin(hangs)
  await expect.poll(() => it.store.getActiveExecutionSession(workId)).toBe('s1')
  it.needs.routines.cancelTaskRun = async () => {
    throw new Error('The disk is full')
  }
  await it.service.pauseWork(it.ctx(), { workId })
  await expect.poll(() => it.aborted).toEqual(['s1'])
})

// Follows one waiting work through refused supplies, an accepted one, its replay, and supplies
// that come too late.
test('a work that waits takes what is missing, or less to do, at the user’s word', async () => {
  const { service, ctx, store } = it
  const workId = await waiting()
  // The words double as the message id unless another is given, so saying the same again is a
  // replay.
  const supply = (words: string, input: object, request = words) =>
    service.supplyWork(ctx(words, { clientRequestId: request }), { workId, ...input })
  const narrowScope = { expectedUnits: ['财务部'] }
  // In turn: nothing supplied, a bare "go on" although something is missing, a smaller scope
  // without words that ask for it, a department that was not agreed on, and a file that does not
  // exist.
  const refusals: [string, object, string][] = [
    ['看看', {}, 'WORK_SUPPLY_REJECTED'],
    ['继续', { continue: true }, 'WORK_SUPPLY_REJECTED'],
    ['销售部的补上了', { narrowScope }, 'WORK_PERMISSION_REQUIRED'],
    ['不等了，只要法务部', { narrowScope: { expectedUnits: ['法务部'] } }, 'WORK_SUPPLY_REJECTED'],
    ['在附件里', { attachments: [{ path: '没有.csv' }] }, 'WORK_INPUT_UNAVAILABLE'],
  ]
  for (const [words, input, code] of refusals) {
    expect([words, await codeOf(supply(words, input))]).toEqual([words, code])
  }
  writeFileSync(join(it.env.root, 'mivo/明细.csv'), 'a')
  it.turns.push(hangs)
  const attachments = [{ path: '明细.csv' }]
  const words = '不等了，只要财务部，明细在附件里'
  const receipt = await supply(words, { attachments, narrowScope })
  // Of three departments one is kept, so the answer names the other two as left out.
  expect(receipt).toMatchObject({ queued: true, reply: expect.stringContaining('这次不含：销售部、市场部') })
  expect(await supply(words, { attachments, narrowScope })).toMatchObject({ replayed: true, queued: false })
  const inbox = join(it.env.root, 'finance/.kavro/work-inbox', workId)
  // The file was written in the workspace of the conversation and is now in a numbered folder of
  // the inbox where the work is done. The replay has not laid it there a second time.
  expect(readdirSync(inbox, { recursive: true })).toEqual(['1', '1/明细.csv'])
  expect(store.getWorkForHost(workId)).toMatchObject({ contractRevision: 2, currentAttemptNo: 2 })

  // The attempt that runs keeps its agreement, and a stopped work takes nothing at all.
  await until(workId, 'running')
  // The words do ask for less, but an attempt is running by the agreement and the change is
  // refused.
  expect(await codeOf(supply('只做财务部', { narrowScope }))).toBe('WORK_STATE_CONFLICT')
  store.requestCancel(scope, workId, { source: 'x' })
  expect(await codeOf(supply('还有一份', { attachments }))).toBe('WORK_STATE_CONFLICT')
  // Still just the first folder: the refused attachment has left nothing behind.
  expect(readdirSync(inbox)).toEqual(['1'])
})

// Both ways to continue have to give the same answer and leave the work waiting.
test.each([
  ['a button', async (workId: string) => (await it.service.continueWork(it.ctx(), { workId })).note],
  [
    'a word',
    async (workId: string) => (await it.service.supplyWork(it.ctx('继续'), { workId, continue: true })).reply,
  ],
])('%s can’t continue a work whose workspace was archived, and says so', async (_, press) => {
  const { workId } = await it.begin(hangs)
  await expect.poll(() => it.store.getActiveExecutionSession(workId)).toBe('s1')
  const wait = { blocker: blocker('execution_interrupted'), expiresAt: EXPIRES_AT } as const
  it.store.parkWaiting(workId, { ...wait, attemptEndState: 'interrupted' })
  // The catalogue finds no such workspace, which is how an archived one looks to the service.
  const away = vi.spyOn(it.needs.catalogue, 'findProjectByName').mockResolvedValue(null)
  expect(await press(workId)).toContain('工作空间已经归档或移走')
  expect(it.phaseOf(workId)).toBe('waiting_input')
  away.mockRestore()
  await it.recovery.sweepWorks()
  // Once the workspace is there again the sweep resumes the work without another press, so the
  // wish to continue was kept.
  expect(it.phaseOf(workId)).toBe('resume_queued')
})

// Each wish drops a different department; carried out one over the other, the second would restore
// what the first has dropped.
test('of two wishes for less at the same moment none brings back what the other leaves out', async () => {
  const { workId } = await it.begin(hangs)
  await until(workId, 'running')
  const paused = { blocker: blocker('paused'), expiresAt: EXPIRES_AT, attemptEndState: 'paused' } as const
  it.store.parkWaiting(workId, paused)
  // The units make up the message id, so the two wishes are separate messages and not replays.
  const keep = (...expectedUnits: string[]) =>
    it.service.supplyWork(it.ctx('不等了', { clientRequestId: expectedUnits.join() }), {
      workId,
      narrowScope: { expectedUnits },
    })
  const both = [keep('财务部', '销售部'), keep('财务部', '市场部')]
  // The result is not sorted: the first wish wins, and the second fails because the agreement has
  // changed under it.
  expect(await Promise.all(both.map(codeOf))).toEqual([null, 'WORK_STATE_CONFLICT'])
  await keep('财务部')
  const { contract: agreed, phase } = it.store.getWorkForHost(workId)!
  // The work was paused by the user, so a smaller scope alone does not set it going.
  expect([agreed!.coverage!.expectedUnits, phase]).toEqual([['财务部'], 'waiting_input'])
})

// While the work is finalizing, changes wait as pending revisions, and each has to build on the
// last.
test('changes that come while a result is taken in build on each other', async () => {
  const { service, ctx, store, notices } = it
  const { workId } = await it.begin(hangs)
  await until(workId, 'running')
  store.transitionPhase(workId, { to: 'finalizing' })
  expect(await codeOf(service.pauseWork(ctx(), { workId }))).toBe('WORK_STATE_CONFLICT')
  // The message holds the quote with other words before it, so the quote is found as part of what
  // was said.
  const revise = (baseRevision: number, userQuote: string, change: object) =>
    service.reviseWork(ctx(`这件事${userQuote}`), {
      workId,
      baseRevision,
      userQuote,
      contract: { ...contract, period: null, ...change },
    })
  const requirements = ['按部门分表']
  // Pending, because the result being taken in was made under revision 1.
  expect(await revise(1, '改成按部门分表', { requirements })).toMatchObject({
    revision: 2,
    effect: 'pending',
  })
  // Revision 2 is the newest by now, although the work still runs by 1. The details give its
  // number and text so that the caller can add to it.
  await expect(revise(1, '再加一张图表', { requirements: ['加图表'] })).rejects.toMatchObject({
    code: 'WORK_REVISION_CONFLICT',
    details: { currentRevision: 2, current: { requirements } },
  })
  const both = { requirements: [...requirements, '加图表'] }
  expect(await revise(2, '再加一张图表', both)).toMatchObject({ revision: 3, effect: 'pending' })
  // Two changes were stored, but the version in force is still the first and only the latest is
  // kept as pending.
  expect(store.getWorkForHost(workId)).toMatchObject({ contractRevision: 1, pendingRevision: 3 })
  expect(notices).toEqual([`revision:${workId}:2`, `revision:${workId}:3`])
  // What the assistant reads is what it can hand back.
  const { work } = (await service.getWork(ctx(), workId)) as { work: { revision: number; contract: object } }
  // Sends back exactly what was read. Any field lost or rewritten on the way would show up as a
  // change.
  const copy = { workId, baseRevision: work.revision, userQuote: '再加一张图表', contract: work.contract }
  expect(await service.reviseWork(ctx('再加一张图表'), copy)).toMatchObject({ status: 'unchanged' })

  // Asking for one more chart does not allow fewer departments, and a path in the goal is refused
  // here as it is in a delegation.
  const refused: [string, object, string][] = [
    ['再加一张图表', { requirements: [], coverage: { expectedUnits: ['财务部'] } }, 'WORK_REVISION_REJECTED'],
    ['改成月报', { goal: '读 out/a.csv' }, 'WORK_SCOPE_UNCLEAR'],
  ]
  for (const [quote, change, code] of refused) expect(await codeOf(revise(3, quote, change))).toBe(code)
  // The contract could pass, but the quoted sentence is not in the user's message.
  const made = service.reviseWork(ctx('看看进度'), {
    workId,
    baseRevision: 3,
    userQuote: '改成按月汇总',
    contract: { ...contract, period: null },
  })
  expect(await codeOf(made)).toBe('WORK_REVISION_REJECTED')
})

// The change still goes through; only its card has nobody to reach.
test('nobody goes on trying to tell a deleted conversation of a change', async () => {
  const workId = await waiting()
  const { service, store, ctx } = it
  it.gone.push(store.getWorkForHost(workId)!.reportTo.conversationId)
  it.turns.push(hangs)
  const asked = { ...contract, period: null, requirements: ['按部门分表'] }
  const words = '请按部门分表'
  const revision = { workId, baseRevision: 1, contract: asked, userQuote: words }
  expect(await service.reviseWork(ctx(words), revision)).toMatchObject({ status: 'revised' })
  // The revision is marked although its card could not be delivered, so the sweep has nothing to
  // take up.
  expect(store.listRevisionsNeedingNoticeForHost()).toEqual([])
})

// The same change is tried before the user has spoken, after they have, and once more after it was
// made.
test('the employee changes the agreement only at words that it has heard itself', async () => {
  const { service, store, sessions } = it
  const { workId, runId } = await it.begin(hangs)
  await until(workId, 'running')
  const { contractHash } = store.getWorkForHost(workId)!
  // The base of 7 is wrong on purpose: the run is known by its hash and the number is not used.
  // The fixed limits are sent along as an employee would copy them.
  const change = {
    baseRevision: 7,
    userQuote: '加上图表',
    contract: {
      ...contract,
      period: null,
      requirements: ['加上图表'],
      constraints: [...FIXED_WORK_LIMITS],
    },
  }
  const revise = () => service.reviseWorkFromExecution({ workId, runId, contractHash }, change)
  // Nobody has said the quoted words in the session yet.
  expect(await codeOf(revise())).toBe('WORK_PERMISSION_REQUIRED')
  await expect.poll(() => store.getActiveExecutionSession(workId)).toBe('s1')
  const steer = (userId: number) =>
    sessions.recordExecutionSessionSupplement({
      sessionIds: ['new-session-1', 's1'],
      userId,
      messageRef: 'm9',
      text: '加上图表',
    })
  // Words from another user are not recorded and give null; those of the owner are.
  expect([steer(2), steer(1)]).toMatchObject([null, { body: { text: '加上图表' } }])
  expect(await revise()).toMatchObject({ status: 'revised', effect: 'stopping' })
  // Requirements are the one thing that changed: the fixed limits were taken out again before the
  // comparison.
  expect(store.getRevision(workId, 2)?.diff).toMatchObject({ changed: ['requirements'] })
  // The run still carries the old hash, so it can't change the agreement twice.
  expect(await codeOf(revise())).toBe('WORK_STATE_CONFLICT')
})

// Starts with words that do not concern the work, goes on to refused and accepted supplements, and
// ends with a stopped work.
test('words in the session of a work belong to it, with their pictures, while it is its user’s', async () => {
  const workId = await waiting()
  const { store, sessions, epoch } = it
  store.bindExecution(workId, { providerSessionRef: 's1' })
  const say = (text: string, more: object = {}) =>
    sessions.routeExecutionSessionCommand({
      sessionId: 's1',
      userId: 1,
      text,
      clientRequestId: text,
      ...more,
    })
  // Another user's words go on as an ordinary turn, and so do the owner's under another
  // organisation.
  expect(await say('你好', { userId: 2 })).toEqual({ route: 'pass' })
  epoch.current = { localEpoch: 'somebody else’s' }
  expect(await say('你好')).toEqual({ route: 'pass' })
  epoch.current = { localEpoch: scope.localEpoch }
  // A picture has to come with its data; a mere address is not taken.
  expect(await codeOf(say('看图', { images: ['https://example.com/a.png'] }))).toBe('WORK_INPUT_UNAVAILABLE')
  expect(await codeOf(say('长'.repeat(100_001)))).toBe('WORK_SUPPLY_REJECTED')
  it.turns.push(hangs)
  const images = [{ name: '发票.png', data: 'data:image/png;base64,AAAA' }]
  // Sent twice by a client that heard no answer.
  const sent = { images, clientRequestId: 'picture' }
  const answers = await Promise.all([say('', sent), say('', sent)])
  // Which of the two answers names the resumption is left open, since they run at the same time.
  expect(answers.map(({ route }) => route)).toContain('supplement_and_resume')
  const [supplement] = store.listOutcomes(workId, { kind: 'supplement' })
  const laid = readdirSync(join(it.env.root, 'finance', WORK_INBOX_DIR, workId, '1'))
  // One file and not two, though the picture was sent twice.
  expect(laid).toHaveLength(1)
  expect(supplement?.body?.items).toMatchObject([{ kind: 'attachment', name: laid[0] }])
  const long = '一行明细\n'.repeat(5000)
  // The picture has already set the work going, so this text is added without another start. Its
  // 25,000 characters stay below the refused length and are stored whole but for the last line
  // break.
  expect(await say(long)).toMatchObject({ route: 'supplement_only' })
  expect(store.listOutcomes(workId, { kind: 'supplement' })[1]?.body?.text).toBe(long.trim())
  store.requestCancel(scope, workId, { source: 'x' })
  // Once a stop is requested, the session is an ordinary conversation again.
  expect(await say('还在吗')).toMatchObject({ route: 'pass' })
})

// Tries three states: a work that waits, one that runs, and one that was claimed but not yet
// begun.
test('an order to the employee holds or ends its work, and starts none', async () => {
  const { store, sessions } = it
  const say = (text: string) =>
    sessions.routeExecutionSessionCommand({ sessionId: 's1', userId: 1, text, clientRequestId: text })
  const workId = await waiting()
  store.bindExecution(workId, { providerSessionRef: 's1' })
  // There is no attempt to hold, so the user is told what the work is waiting for.
  expect(await say('先停一下')).toMatchObject({ note: expect.stringContaining('补上材料') })
  expect(await say('停下')).toMatchObject({
    route: 'supplement_only',
    note: expect.stringContaining('已停止'),
  })
  // Canceled with the one attempt it had: neither order has started another.
  expect([it.phaseOf(workId), store.listAttempts(workId).length]).toEqual(['canceled', 1])

  // Said into the turn in which it works.
  const running = await it.begin(hangs)
  await expect.poll(() => store.getActiveExecutionSession(running.workId)).toBe('s1')
  const steered = { sessionIds: ['s1'], userId: 1, messageRef: 'm1' }
  // Null because the words were carried out as an order and not kept as a supplement; the empty
  // list below confirms it.
  expect(sessions.recordExecutionSessionSupplement({ ...steered, text: '先停一下' })).toBeNull()
  expect(store.getWorkForHost(running.workId)).toMatchObject({
    phase: 'attempt_stopping',
    stopReason: 'pause',
  })
  expect(store.listOutcomes(running.workId, { kind: 'user_supplement' })).toEqual([])
  await it.service.cancelWork(it.ctx(), running, { source: 'user_button' })

  // A claimed job that nobody has taken over yet: the turn that goes on there hears the word as well.
  const target = { workspaceId: 'finance', projectName: 'finance', executor: { kind: 'workspace' } } as const
  const initialPhase = 'handover_pending'
  const claimed = it.accept({ target, originKind: 'claimed', executionSession: 's2', initialPhase })
  const words = { sessionId: 's2', userId: 1, clientRequestId: 'm2' }
  // The work is canceled, and the words still pass on to the turn, which would otherwise not know
  // that it should stop.
  expect(await sessions.routeExecutionSessionCommand({ ...words, text: '停下' })).toMatchObject({
    route: 'pass',
  })
  expect(it.phaseOf(claimed.workId)).toBe('canceled')
})

// Covers the move itself, the release of a held card, and what the new conversation then means to
// the work.
test('results follow the user to another conversation, with what the old one could not take', async () => {
  const workId = await waiting()
  const { service, store, ctx, notices } = it
  // Set by hand to stand for a card that the old conversation could not take.
  store.setBlockerCardState(store.getOpenBlocker(workId)!.blockerId, { to: 'held' })
  const follow = (sessionId: string) => service.followWork(ctx('发到这里', { sessionId }), { workId })
  expect(await codeOf(follow('new-session-7'))).toBe('WORK_BINDING_FAILED')
  // The awaits run in order, so the second request finds the place already set. One notice in all
  // is the proof that it did nothing more.
  expect([await follow('talk-2'), await follow('talk-2')]).toMatchObject([
    { status: 'moved' },
    { status: 'unchanged' },
  ])
  expect(store.getOpenBlocker(workId)?.card.state).toBe('pending')
  expect(notices).toEqual([`location:${workId}:talk-2`])
  // The new conversation is just the place for reports; the work did not begin there, so origin is
  // not among its roles.
  expect(await service.originDeletionGuard({ userId: '1' }, { sessionId: 'talk-2' })).toMatchObject({
    activeWorks: 1,
    roles: ['report'],
    message: expect.stringContaining('结果原本要送回这里'),
  })
  // The work still waits for input, and a reminder can't be put away before there is a result.
  expect(await codeOf(service.acknowledgeWorkNotice(ctx(), { workId }))).toBe('WORK_STATE_CONFLICT')
})

// Refusals first, then the claim, its replay, and a second takeover of the same conversation.
test('a job is claimed in the words of its user, with the files that they have named', async () => {
  const { service, ctx, said, store } = it
  // Two files are named and one of them is created, so the answer has to tell them apart.
  said.push('每周把费用汇总一下，用 fees.csv 和 missing.xlsx')
  writeFileSync(join(it.env.root, 'finance/fees.csv'), 'a')
  const taken = ctx('@Oza 你来跟进吧', { takeover: it.takeover('@Oza 你来跟进吧') })
  const claim = (quote: string, field = 'goal') =>
    service.claimSessionWork(taken, {
      contract: { ...contract, period: null },
      basisQuotes: [{ field, quote }],
    })
  // Without a takeover there is nothing to claim.
  expect(await codeOf(service.claimSessionWork(ctx(), {}))).toBe('WORK_PERMISSION_REQUIRED')
  // The user said "every week", so a quote with "every month" is not theirs. The next case uses
  // their true words, but to support the coverage, which those words do not give.
  expect(await codeOf(claim('每月汇总费用'))).toBe('WORK_SCOPE_UNCLEAR')
  expect(await codeOf(claim('每周把费用汇总一下', 'coverage'))).toBe('WORK_SCOPE_UNCLEAR')
  // The workspace can't be found for one call; the same claim succeeds afterwards, so the failure
  // has left nothing in its way.
  vi.spyOn(it.needs.catalogue, 'findProjectByName').mockResolvedValueOnce(null)
  await expect(claim('每周把费用汇总一下')).rejects.toThrow('所在的空间现在接不了')
  // A turn still runs in the session, so the claimed work begins as waiting for its handover.
  it.active.push({ projectName: 'finance', sessionId: 's1', aliases: [] } as never)
  const receipt = await claim('每周把费用汇总一下')
  expect(receipt).toMatchObject({ status: 'claimed', phase: 'handover_pending', replayed: false })
  expect(receipt.reply).toMatch(/已记下当前版本：fees\.csv。话里提到的「missing\.xlsx」在这个空间里没找到/)
  expect(await claim('每周把费用汇总一下')).toMatchObject({ workId: receipt.workId, replayed: true })
  const again = ctx('', { takeover: it.takeover('', { takeoverId: 'tko_2' }) })
  const input = { contract: { ...contract, period: null }, basisQuotes: [{ field: 'goal', quote: 'x' }] }
  // The quote is made up, yet the answer is that the conversation has its work already and not
  // that the quote is wrong.
  expect(await service.claimSessionWork(again, input)).toMatchObject({ status: 'already_bound' })
  // The missing file is mentioned to the user but not stored as an input.
  expect(store.listInputs(receipt.workId)).toMatchObject([{ path: 'fees.csv' }])
  // One card for the claim, in spite of the replay and the second takeover.
  expect(it.notices).toEqual([`claim:${receipt.workId}`])
})

test('of two messages at once, one finds the last place', async () => {
  const { service, ctx, store } = it
  // Starts at 1 and so leaves exactly one place free.
  for (let place = 1; place < MAX_ACTIVE_WORKS_PER_USER; place++) it.accept()
  const asked = await Promise.all(
    ['m1', 'm2'].map(async (clientRequestId) => {
      // Two message ids make two separate requests, so neither can pass as a replay of the other.
      const asking = ctx('汇总一下', { clientRequestId })
      return { asking, input: await it.delegation(asking) }
    }),
  )
  it.turns.push(hangs)
  const codes = await Promise.all(
    asked.map(({ asking, input }) => codeOf(service.delegateWork(asking, input))),
  )
  // Either message may win, so the codes are sorted. Null sorts as the text "null", which comes
  // after capital letters.
  expect(codes.toSorted()).toEqual(['WORK_CAPACITY_EXCEEDED', null])
  expect(store.countActiveWorks(scope)).toBe(MAX_ACTIVE_WORKS_PER_USER)
})
