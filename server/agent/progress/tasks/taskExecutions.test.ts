/*
 * Feeds engine messages through the task tracking and checks what the page would get. Each test
 * has its own set of tasks from createTestTasks; report takes one message, with an optional scope
 * laid over the defaults, and answers whether it changed anything. Results are read either by
 * asking for a snapshot or from sent, the list of snapshots pushed to the page. Most of the cases
 * are about order: late, repeated or missing messages must not spoil what is already known.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { SNAPSHOT_THROTTLE_MS } from './taskTimers.ts'
import { backgroundSet, createTestTasks, ended, message, started } from './testTasks.ts'

/**
 * Holds the fixture of the current test, not the function of that name from vitest; cases are
 * declared with test.
 */
let it: ReturnType<typeof createTestTasks>
beforeEach(() => {
  it = createTestTasks()
})
// Real timers come back first, since a fake clock left in place could stall the awaited end and
// would carry over into the next test.
afterEach(async () => {
  vi.useRealTimers()
  await it.end()
})

test('a sub-agent and its command, in the words of the engine', () => {
  const agent = { task_id: 'agent', run_id: 'a1', task_type: 'local_agent', description: 'Look around' }
  const command = { task_id: 'command', run_id: 'a2', task_type: 'local_bash', parent_task_id: 'agent' }
  // The set comes before the start, and after the end.
  it.report(backgroundSet(agent))
  it.report(started({ ...agent, tool_use_id: 'tool1' }))
  it.report(
    message('task_progress', {
      ...agent,
      description: 'Running something',
      last_tool_name: 'Bash',
      usage: { tool_uses: 3 },
    }),
  )
  // Later messages come in under another run, yet the snapshot must still show run1 for both
  // tasks.
  const laterRun = { hostRunId: 'run2', progressRunId: 'progress2' }
  it.report(backgroundSet(agent, command), laterRun)
  // Without a description the command has nothing to be called by, so the fallback title is
  // expected below.
  it.report(started({ ...command, description: undefined }), laterRun)

  // Five reports lead to revision 4, so one of them must have added nothing.
  expect(it.snapshot()).toMatchObject({
    version: 'task-executions.v1',
    conversationId: 'talk',
    revision: 4,
    counts: { active: 2, background: 2, total: 2 },
    tasks: [
      {
        key: 'agent:a1',
        kind: 'agent',
        title: 'Look around',
        line: '已执行 3 步 · 最近一步：Bash',
        statusLabel: '进行中',
        hostRunId: 'run1',
      },
      // Work that the agent starts stays with the run that started the agent.
      {
        key: 'command:a2',
        parentTaskId: 'agent',
        title: '后台任务',
        hostRunId: 'run1',
        progressRunId: 'progress1',
      },
    ],
  })

  // The end time comes with this update and the closing text with the next message; the final
  // record needs both. The progress that follows must neither reopen the task nor replace its
  // line, and the shorter list leaves only the command active.
  it.report(message('task_updated', { ...agent, patch: { status: 'completed', end_time: 5000 } }), laterRun)
  it.report(ended('completed', { ...agent, usage: { tool_uses: 4 } }), laterRun)
  it.report(message('task_progress', { ...agent, summary: 'Still at it' }), laterRun)
  it.report(backgroundSet(command), laterRun)
  expect(it.snapshot()).toMatchObject({
    counts: { active: 1, total: 2 },
    tasks: [
      { status: 'completed', line: 'It completed', endedAt: 5000, hostRunId: 'run1' },
      { status: 'running' },
    ],
  })
})

// Each row gives a name, the messages in order, and the status and line expected at the end. In
// the second row the later end doesn't change failed, but its text is still taken up because the
// first brought none.
test.each([
  ['a killed task', [started(), message('task_updated', { patch: { status: 'killed' } })], 'stopped', ''],
  ['the first end stands', [started(), ended('failed'), ended('completed')], 'failed', 'It completed'],
  ['a task first heard of at its end', [ended('completed')], 'completed', 'It completed'],
  [
    'an unknown status word',
    [started(), message('task_updated', { patch: { status: 'odd' } })],
    'running',
    '',
  ],
  [
    'a new start without attempt ids',
    [started({ run_id: undefined }), ended('failed', { run_id: undefined }), started({ run_id: undefined })],
    'running',
    '',
  ],
  [
    'a task that left the set without a word',
    [backgroundSet({ task_id: 't1', run_id: 'a1' }), backgroundSet()],
    'running',
    '',
  ],
])('%s', (_, facts, status, line) => {
  for (const fact of facts) it.report(fact)
  const [task] = it.snapshot().tasks
  // A task with nothing to say has the line null, which is compared as an empty text to keep the
  // table plain.
  expect([task!.status, task!.line ?? '']).toEqual([status, line])
})

test('what says nothing new changes nothing', () => {
  expect(it.report(started())).toBe(true)
  // Taken after the first start. Of the reports that follow only the readable list counts, which
  // is why the end expects just one more.
  const { revision } = it.snapshot()
  expect(it.report(started())).toBe(false)
  // A message without a task, or without a conversation in the next line, can't be filed and must
  // be dropped quietly.
  expect(it.report(started({ task_id: undefined }))).toBe(false)
  expect(it.report(started({ task_id: 't2' }), { conversationId: '' })).toBe(false)
  // A list that can't be read is not an empty one.
  expect(it.report(backgroundSet({ task_id: 't1', run_id: 'a1' }))).toBe(true)
  // Has no list of tasks at all. Read as an empty one, it would take t1 out of the set and raise
  // the revision once more.
  expect(it.report({ subtype: 'background_tasks_changed' })).toBe(false)
  expect(it.snapshot()).toMatchObject({ revision: revision + 1, tasks: [{ background: true }] })
})

test('the page sees the latest attempt of each task, and housekeeping is not counted', () => {
  // The second attempt is reported before the first, so the attempt ids and not the order of
  // arrival must decide which title is shown.
  it.report(started({ run_id: 'a2', description: 'Second' }))
  it.report(started({ run_id: 'a1', description: 'First, heard of late' }))
  // Listed but not counted, as it is ambient: two tasks and a total of 1. Its parent was never
  // reported, so the parent id must come out as null.
  it.report(started({ task_id: 'watcher', ambient: true, parent_task_id: 'unlisted' }))
  expect(it.snapshot()).toMatchObject({
    tasks: [{ title: 'Second' }, { taskId: 'watcher', parentTaskId: null }],
    counts: { active: 1, background: 1, total: 1 },
  })
})

test('tasks end with their engine process, but not with another', () => {
  // They are listed as they started, and two can start in one millisecond.
  vi.useFakeTimers()
  it.startProcess()
  it.report(started())
  // One millisecond between the starts gives them different times and so a fixed order in the
  // list.
  vi.advanceTimersByTime(1)
  it.report(started({ task_id: 'new' }), { processEpoch: 'p2' })
  vi.advanceTimersByTime(1)
  // Names 'session', while the snapshot is that of 'talk'; the task of p1 has to end all the same,
  // and the one of p2 must go on.
  it.tasks.closeTaskProcess({ conversationId: 'session', processEpoch: 'p1', reason: 'idle'.repeat(100) })

  const ends = () => it.snapshot().tasks.map(({ taskId, status }) => [taskId, status])
  expect(ends()).toEqual([
    ['t1', 'interrupted'],
    ['new', 'running'],
  ])
  // The 400 characters of the reason are cut to 120, which is 'idle' 30 times.
  expect(it.sent.at(-1)).toMatchObject({ tasks: [{ endReason: 'idle'.repeat(30) }, {}] })

  // The last words of the closed process are still on their way.
  it.report(message('task_progress', { last_tool_name: 'Bash' }))
  // A start that arrives after its process has closed must not leave a task running for good; it
  // is expected as interrupted.
  it.report(started({ task_id: 'late' }))
  // A real end is worth more than the assumed one, so t1 goes from interrupted to completed.
  it.report(ended('completed'))
  // The next process of the engine finds a task lost, and has no id for the attempt.
  it.report(ended('stopped', { task_id: 'late', run_id: undefined }), { processEpoch: 'p2' })
  expect(ends()).toEqual([
    ['t1', 'completed'],
    ['new', 'running'],
    ['late', 'interrupted'],
  ])
})

test('the page is told of starts and ends at once, and of progress now and then', () => {
  vi.useFakeTimers()
  const progress = (steps: number) => it.report(message('task_progress', { usage: { tool_uses: steps } }))
  it.report(started())
  expect(it.sent).toHaveLength(1)
  // The clock stands still during these twenty steps, so none of them may be sent yet.
  for (let steps = 1; steps <= 20; steps++) progress(steps)
  expect(it.sent).toHaveLength(1)
  vi.advanceTimersByTime(SNAPSHOT_THROTTLE_MS)
  // One snapshot stands for all twenty steps and carries the last count. The first, sent at the
  // start, had no line.
  expect(it.sent.map((snapshot) => snapshot.tasks[0]!.line)).toEqual([null, '已执行 20 步'])

  progress(21)
  // The end goes out at once and takes step 21 with it. The waiting snapshot must then be dropped,
  // so that the count stays at 3 however far the clock runs.
  it.report(ended('completed'))
  expect(it.sent).toHaveLength(3)
  vi.advanceTimersByTime(SNAPSHOT_THROTTLE_MS * 2)
  expect(it.sent).toHaveLength(3)

  // A page that can't be reached doesn't cost the fact.
  const emit = () => {
    throw new Error('gone')
  }
  // The answer is still true, because the fact is stored even if sending fails; the failure shows
  // only in the log.
  expect(it.report(started({ task_id: 't2' }), { emit })).toBe(true)
  expect(it.env.logged).toEqual([expect.stringContaining('[TaskExecutions] snapshot not sent: gone')])
})

test('what is deleted stays deleted, although its process lives on', () => {
  const { taskExecutionStore } = it.tasks
  for (const conversationId of ['talk', 'second', 'third']) it.report(started(), { conversationId })
  // Belongs to another user, so deleting the project for user 1 must leave it.
  it.report(started(), { conversationId: 'foreign', userId: 2 })
  taskExecutionStore.deleteConversation('talk')
  taskExecutionStore.deleteProject('sales', '1')
  // A new task id is no way back in: the deleted conversation refuses it, and the count for 'talk'
  // below stays 0.
  expect(it.report(started({ task_id: 't2' }))).toBe(false)
  const left = (conversationId: string) => taskExecutionStore.executions(conversationId).length
  expect(['talk', 'second', 'third', 'foreign'].map(left)).toEqual([0, 0, 0, 1])
})

test('a damaged file never disturbs the run', () => {
  // 1,100 characters of plain text take the place of the database before the process starts.
  writeFileSync(join(it.env.paths.getSorvaneDir(), 'task-executions.db'), 'no database'.repeat(100))
  it.startProcess()
  expect(it.report(started())).toBe(false)
  expect(it.tasks.recoverTaskExecutionsOnStartup()).toBeNull()
  // Passes by not throwing, as it has no result to check.
  it.tasks.closeTaskProcess({ conversationId: 'talk', processEpoch: 'p1' })
  const record = { processEpoch: 'p1', attemptId: 'a1' }
  expect(it.tasks.stopAvailabilityFor(record)).toEqual({ available: false, reason: 'process_gone' })
  // Four calls were made on the broken store, but only three lines may be logged.
  expect(it.env.logged).toHaveLength(3)
})
