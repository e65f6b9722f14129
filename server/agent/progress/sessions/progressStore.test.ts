/*
 * Exercises sessions, the event store and the reading functions together on a test database. Each
 * test gets its own harness, whose restart gives a second reader that has to rebuild states from
 * the stored events, and whose breakWrites makes writes fail until the function it returns is
 * called. Comparing a session's state with that of a restarted reader shows that memory and
 * storage agree.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestProgress } from '../testProgress.ts'

/**
 * The harness, not vitest's function of the same name; it is replaced before each test, so nothing
 * carries over.
 */
let it: ReturnType<typeof createTestProgress>
beforeEach(() => {
  it = createTestProgress()
})
afterEach(() => it.end())

/**
 * Ordering by rowid shows the sequence in which the events reached the table, not merely which
 * ones did.
 */
const storedTypes = () =>
  it
    .database()
    .prepare<[], { type: string }>('SELECT type FROM progress_events ORDER BY rowid')
    .all()
    .map((row) => row.type)

const addStep = (taskId: string, subject: string) => ({ taskId, input: { subject } })

test('a failed write keeps its place before the events that follow it', () => {
  const session = it.open()
  const repair = it.breakWrites()
  session.dispatch('plan.step.add', addStep('1', '核对'))
  session.dispatch('plan.step.update', { taskId: '1', input: { status: 'in_progress' } })
  expect(session.degraded).toBe(true)
  // The state has moved on in memory although the table still holds only the start of the turn.
  expect(it.progress.readProgressSnapshot('talk')).toMatchObject({
    persistence: 'degraded',
    headline: '核对',
  })
  expect(storedTypes()).toEqual(['run.start'])

  repair()
  // This one dispatch must write three events: the two that waited, then its own. Were its own
  // written first, a replay would apply them in the wrong order.
  session.dispatch('plan.step.update', { taskId: '1', input: { status: 'completed' } })
  expect(storedTypes()).toEqual(['run.start', 'plan.step.add', 'plan.step.update', 'plan.step.update'])
  expect(it.restart().readProgressState('talk')).toEqual(session.state)
})

test('what a turn could not write outlives it, and the next read writes it', () => {
  const session = it.open()
  const repair = it.breakWrites()
  // The alias is given while writes fail too, yet it has to work at once and after the restart
  // below.
  session.alias('sdk-1')
  session.dispatch('plan.step.add', addStep('1', '核对'))
  session.close('done')
  session.dispose()
  expect(it.progress.liveProgressSession('talk')).toBeNull()
  // Writes are still broken here, so the finished turn can only come from memory.
  expect(it.progress.restoreProgressHistory('talk', 1).progressSnapshots).toMatchObject([
    { semantic: 'done', steps: [{ title: '核对' }] },
  ])
  expect(it.progress.readProgressState('sdk-1')).toMatchObject({ outcome: 'done' })

  repair()
  // No event is dispatched after the repair; the read alone has to bring the waiting events into
  // the table.
  expect(it.progress.readProgressSnapshot('sdk-1')).toMatchObject({
    persistence: 'healthy',
    semantic: 'done',
  })
  expect(storedTypes()).toEqual(['run.start', 'plan.step.add', 'run.end'])
  expect(it.restart().readProgressState('sdk-1')).toEqual(session.state)
})

test('a state that was read before goes on with the new events only, and stays as it was for its readers', () => {
  it.open().dispose()
  const reader = it.restart()
  const before = reader.readProgressState('talk')
  // toBe asks for the very same object: with no new events, the kept state is returned rather than
  // built again.
  expect(reader.readProgressState('talk')).toBe(before)

  // The turn is opened in the first instance, so the reader can learn of it only through the
  // database.
  const session = it.open({ runId: 'run-2', deliveryRunId: 'd-2' })
  session.dispatch('tool.bind', {
    toolUseId: 't1',
    parentToolUseId: null,
    toolName: 'Read',
    line: '读取 a',
    category: 'read',
    objectKind: null,
    object: 'a',
  })
  expect(reader.readProgressState('talk')).toEqual(session.state)
  // The earlier object must not have been changed in place: it still shows run-1 and no bindings.
  expect(before).toMatchObject({ runId: 'run-1', bindings: {} })
})

test('the states of the 64 conversations read last are kept', () => {
  const read = (index: number) => it.progress.readProgressState(`talk-${index}`)
  const states = Array.from({ length: 64 }, (_, index) => read(index))
  // Reading 0 again makes it the most recent, which leaves 1 as the oldest. Conversation 64 is the
  // 65th, so 1 is dropped and 0 stays.
  expect(read(0)).toBe(states[0])
  read(64)
  expect(read(0)).toBe(states[0])
  expect(read(1)).not.toBe(states[1])
})

test('a conversation is found under every id, and goes on when its agent session is resumed', () => {
  const first = it.open({ conversationId: 'temp-1' })
  first.alias('sdk-1')
  first.dispose()
  const second = it.open({ conversationId: 'temp-2', knownAs: ['sdk-1'], runId: 'run-2' })
  // temp-2 has no owner, but sdk-1 leads to temp-1, which has one; the second turn therefore goes
  // on under temp-1.
  expect(second.conversationId).toBe('temp-1')
  expect(it.progress.liveProgressSession('temp-2')).toBe(second)
  // Asked by an alias, the store lists the ids that lead to the conversation, without its own id
  // temp-1.
  expect(it.progress.progressEventStore.aliasesOf('temp-2').sort()).toEqual(['sdk-1', 'temp-2'])
  expect(it.progress.progressEventStore.recentConversations(Date.now() - 1000)).toEqual([
    { conversation_id: 'temp-1', user_id: '1', project_name: 'sales' },
  ])
  // The argument is the earliest time that counts, so one in the future leaves nothing.
  expect(it.progress.progressEventStore.recentConversations(Date.now() + 1000)).toEqual([])
})

test('nobody else gets at a conversation', () => {
  const session = it.open()
  session.dispatch('plan.step.add', { taskId: '1', input: { subject: '核对', status: 'completed' } })
  const { seq, steps } = session.snapshot()
  const accept = (userId: number, expectedSeq = seq) =>
    it.progress.acceptProgressStep('talk', steps[0]!.id, userId, expectedSeq)

  expect(() => it.open({ userId: 2, runId: 'run-2' })).toThrow(expect.objectContaining({ statusCode: 403 }))
  expect(() => accept(2)).toThrow(expect.objectContaining({ statusCode: 403 }))
  const messages = [{ uuid: 'm1' }]
  const foreign = it.progress.restoreProgressHistory('talk', 2, messages)
  // A foreign user gets the messages back without progress instead of an error.
  expect(foreign).toEqual({ messages, progressSnapshots: [] })
  expect(it.progress.readProgressSnapshot('other')).toBeNull()

  // The owner is refused as well when the seq is not the current one, here one behind.
  expect(() => accept(1, seq - 1)).toThrow('进度已更新，请刷新后确认')
  expect(accept(1)).toMatchObject({ summary: { completed: 1, accepted: 1 } })
})

test('a completed step can be accepted after its turn, another one cannot', () => {
  const session = it.open()
  session.dispatch('plan.step.add', { taskId: '1', input: { subject: '核对', status: 'completed' } })
  session.dispatch('plan.step.add', addStep('2', '成文'))
  session.close('done')
  session.dispose()
  const { seq, steps } = it.progress.readProgressSnapshot('talk')!
  // With the turn disposed of, the acceptance is recorded without a session. The user id is a
  // string here and a number in the test above; both have to match.
  const accept = (step: number) => it.progress.acceptProgressStep('talk', steps[step]!.id, '1', seq)
  expect(() => accept(1)).toThrow('只能确认已完成的步骤')
  // Accepting is an event of its own, so it raises seq by exactly one.
  expect(accept(0)).toMatchObject({ seq: seq + 1, summary: { accepted: 1 } })
  expect(it.restart().readProgressSnapshot('talk')).toMatchObject({ summary: { accepted: 1 } })
})

test('the history tells of every turn, and of each tool call what it was for', () => {
  const bind = (toolUseId: string) => ({
    toolUseId,
    parentToolUseId: null,
    toolName: 'Write',
    line: '写入 a.xlsx',
    category: 'write',
    objectKind: 'spreadsheet',
    object: 'a.xlsx',
  })
  const first = it.open()
  first.dispatch('plan.step.add', { taskId: '1', input: { subject: '成表', status: 'in_progress' } })
  first.dispatch('tool.bind', bind('t1'))
  // Binds both content blocks of m1, the text and the tool call, to the step in progress.
  first.dispatch('message.bind', { uuid: 'm1', parts: 2 })
  first.close('done')
  first.dispose()
  // Left open on purpose: the second turn has to appear as working beside the first, which is
  // done.
  it.open({ runId: 'run-2' }).dispatch('runtime', { started: true })

  const content = [{ type: 'text' }, { type: 'tool_use', id: 't1' }]
  // m2 has the same content but was never bound, so it must come back without identities.
  const messages = [
    { uuid: 'm1', message: { content } },
    { uuid: 'm2', message: { content } },
  ]
  const step = { runId: 'run-1', stepId: 'talk:1:step:1', stepTitle: '成表' }
  expect(it.progress.restoreProgressHistory('talk', 1, messages)).toMatchObject({
    messages: [
      {
        progressIdentities: [
          step,
          { ...step, runtimeLine: '写入 a.xlsx', evidenceKind: 'spreadsheet', taskProgressEnabled: true },
        ],
      },
      messages[1],
    ],
    progressSnapshots: [
      { scope: { currentRunId: 'run-1' }, semantic: 'done' },
      { scope: { currentRunId: 'run-2' }, semantic: 'working' },
    ],
  })
})

test('an event of a later release stops the replay, but neither the next turn nor the reading of messages', () => {
  it.open().dispose()
  it.database().exec(`UPDATE progress_events SET event_json = '{"version":"task-progress.v2"}'`)
  // The restart matters: this instance has no state kept in memory and must replay the altered
  // events.
  const later = it.restart()
  expect(() => later.readProgressState('talk')).toThrow('Unsupported progress version: task-progress.v2')
  expect(later.restoreProgressHistory('talk', 1, ['m'])).toEqual({ messages: ['m'], progressSnapshots: [] })
  const session = it.open({ runId: 'run-2' })
  expect(session.dispatch('runtime', { started: true })).toMatchObject({ semantic: 'working' })
})

test('deleting a conversation takes along what was confirmed under any of its ids, and its running turn', () => {
  const session = it.open()
  session.alias('sdk-1')
  it.open({ conversationId: 'other', runId: 'run-9' })
  // Only the fields that the test needs are filled in, hence the cast.
  const plan = (id: string, conversationId: string) =>
    ({ confirmationPlanId: id, conversationId, runId: 'run-1' }) as Parameters<
      typeof it.progress.putConfirmationPlan
    >[0]
  // Stored under the alias, so deleting has to look beyond the conversation's own id.
  it.progress.putConfirmationPlan(plan('p1', 'sdk-1'))
  it.progress.putConfirmationPlan(plan('p2', 'other'))
  const fact = { confirmationPlanId: 'p1', toolName: 't', conversationId: 'sdk-1', runId: 'run-1' }
  it.progress.putConfirmationExecution({ ...fact, outcome: 'executed', approvedBy: 'user', executedAt: 1 })

  it.progress.progressEventStore.delete('sdk-1')
  expect(session.disposed).toBe(true)
  // An event after disposal is dropped; if it were recorded, the deleted conversation would have
  // an owner or a seq above 0 again.
  session.dispatch('runtime', { started: true })
  expect(it.progress.readProgressOwner('talk')).toBeNull()
  expect(it.progress.readProgressState('talk').seq).toBe(0)
  expect(it.progress.confirmationPlan('p1')).toBeNull()
  expect(it.progress.confirmationExecutions('run-1')).toEqual([])
  expect(it.progress.confirmationPlan('p2')).toMatchObject({ state: 'preview' })

  // Another user's project of the same name must leave this conversation alone.
  it.progress.progressEventStore.deleteProject('sales', 2)
  expect(it.progress.readProgressOwner('other')).not.toBeNull()
  it.progress.progressEventStore.deleteProject('sales', 1)
  expect(it.progress.readProgressOwner('other')).toBeNull()
})

test('a confirmation plan moves on once', () => {
  const plan = { confirmationPlanId: 'p1', conversationId: 'talk' }
  it.progress.putConfirmationPlan(plan as Parameters<typeof it.progress.putConfirmationPlan>[0])
  const approve = () =>
    it.progress.transitionConfirmationPlan('p1', 'preview', 'authorized', { approvedBy: 'user' })
  // The first call finds the plan in "preview" and moves it; the second finds it "authorized"
  // already and gets false.
  expect([approve(), approve()]).toEqual([true, false])
  expect(it.progress.confirmationPlan('p1')).toMatchObject({ state: 'authorized', approvedBy: 'user' })
})
