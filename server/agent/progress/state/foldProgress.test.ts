/*
 * Folds short scripts of events into a progress state and checks either that state or its
 * projection. A script entry is a tuple of type, data and optional overrides for the rest of the
 * event; small builders make the common ones, and one helper numbers them, stamps their times and
 * folds them. The state that one fold returns can be handed to the next, which is how a test goes
 * on into a later turn or changes its mind about a step.
 */
import { expect, test } from 'vitest'
import { foldProgress } from './foldProgress.ts'
import {
  PROGRESS_VERSION,
  type ProgressEvent,
  type ProgressEventData,
  type ProgressEventType,
} from './progressEvent.ts'
import { createProgressState, type ProgressState } from './progressState.ts'
import { projectProgress } from './projectProgress.ts'

/**
 * Maps each event type to its own tuple and then takes the union, so an entry's data is checked
 * against the type named beside it.
 */
type Script = {
  [Type in ProgressEventType]: [type: Type, data: ProgressEventData[Type], target?: Partial<ProgressEvent>]
}[ProgressEventType][]

const START: Script = [['run.start', {}]]

/** Folds both ways, which must come to the same. */
function fold(script: Script, state: ProgressState = createProgressState('talk')): ProgressState {
  // The in-place run needs its own copy, because tests fold on from one state more than once and
  // the other run returns frozen states.
  const inPlace = structuredClone(state)
  let copied = state
  for (const [type, data, target] of script) {
    // Numbering goes on from the given state, so the third event of a conversation gets seq 3 and
    // time 3000. The target is spread last and can therefore replace the run or name a skill's
    // stage.
    const seq = copied.seq + 1
    const event = { version: PROGRESS_VERSION, runId: 'r1', seq, at: seq * 1000, type, data, ...target }
    copied = foldProgress(copied, event as ProgressEvent)
    // Some event data, such as a skill's contract, is put into the state as it is. Without this
    // second copy both results would share those objects.
    foldProgress(inPlace, structuredClone(event) as ProgressEvent, { inPlace: true })
  }
  expect(copied).toEqual(inPlace)
  return copied
}

const project = (...script: Script) => projectProgress(fold([...START, ...script]))
/**
 * Two calls bound with the defaults have the same category, so a success of one answers a failure
 * of the other.
 */
const bind = (toolUseId: string, fields: object = {}): Script[number] => [
  'tool.bind',
  {
    toolUseId,
    parentToolUseId: null,
    toolName: 'Write',
    line: '写入 a',
    category: 'write',
    objectKind: 'file',
    object: 'a',
    ...fields,
  },
]
const wrote = (toolUseId: string, ref = 'Write'): Script[number] => [
  'fact.tool',
  { toolUseId, ref, activity: true },
]
const failed = (toolUseId: string): Script[number] => [
  'fact.fail',
  { toolUseId, line: '写入 a失败', error: 'no space' },
]
const add = (taskId: string, subject: string): Script[number] => [
  'plan.step.add',
  { taskId, input: { subject } },
]
/**
 * The status may also be 'deleted', which removes the step instead of moving it.
 */
const move = (taskId: string, status: string): Script[number] => [
  'plan.step.update',
  { taskId, input: { status } },
]
const end = (outcome = 'done'): Script[number] => ['run.end', { outcome }]
const wait: Script[number] = ['wait.begin', { id: 'w', line: '等待' }]

const started: Script[number] = ['runtime', { started: true }]
const block: Script[number] = ['block.begin', { id: 'b', line: '停' }]

// The expected semantic stands first because the test's name prints it first. In the row that
// makes its failure good, both calls are of category 'write', so the second clears the issue. In
// the connector row the failed work is 'mail' and the later one 'write', so the issue stays and
// the end shows as blocked.
test.each<[expected: string, name: string, script: Script]>([
  ['preparing', 'began', []],
  ['working', 'has heard of the model', [started]],
  ['waiting_user', 'asked its user', [started, wait]],
  ['working', 'has the answer', [started, wait, ['wait.end', { id: 'w', resolution: 'answered' }]]],
  ['done', 'ended while it waited', [wait, end()]],
  ['blocked', 'ended blocked while it waited', [wait, end('blocked')]],
  ['blocked', 'ended with an error', [end('error')]],
  ['blocked', 'met an obstacle', [block]],
  ['preparing', 'overcame the obstacle', [block, ['block.end', { id: 'b' }]]],
  ['cancelled', 'was stopped at the obstacle', [block, end('cancelled')]],
  ['preparing', 'failed at something, and goes on', [bind('t'), failed('t')]],
  ['blocked', 'ended after a failure', [bind('t'), failed('t'), end()]],
  ['done', 'made the failure good', [bind('t'), failed('t'), bind('u'), wrote('u'), end()]],
  [
    'blocked',
    'did something else well after a connector had failed',
    [bind('t', { category: 'other', toolName: 'mail' }), failed('t'), bind('u'), wrote('u'), end()],
  ],
  ['done', 'only looked for something in vain', [bind('t', { category: 'read' }), failed('t'), end()]],
  [
    'blocked',
    'calls a failed step completed',
    [add('1', '写'), move('1', 'in_progress'), bind('t'), failed('t'), move('1', 'completed')],
  ],
])('%s: a turn that %s', (semantic, _name, script) => {
  const shown = project(...script)
  expect(shown.semantic).toBe(semantic)
  expect(shown.waits).toHaveLength(semantic === 'waiting_user' ? 1 : 0)
})

test('a turn promises once, and its marks stay readable when the next one begins', () => {
  const promise = (reach: string): Script[number] => ['run.promise', { reach, copy: '…', desktop: false }]
  const first = fold([['run.start', { deliveryRunId: 'd1', trigger: 'interactive' }], promise('body')])
  // The state already holds a promise, so this one is dropped and leaves no entry in the changes
  // either.
  const second = fold([promise('mail')], first)
  expect(second).toMatchObject({ deliveryRunId: 'd1', promise: { reach: 'body' } })
  // Only the start is sent as r2. The last end falls back to r1, so it is logged but must not
  // close the new turn.
  const next = fold([end(), ['run.start', {}, { runId: 'r2' }], end('blocked')], second)
  // The first turn ended once more, when it was no longer the current one.
  expect(next).toMatchObject({ runId: 'r2', promise: null, endedAt: null, trigger: null })
  // The key itself has to be gone, since a start without a delivery run deletes it.
  expect(next).not.toHaveProperty('deliveryRunId')
  expect(
    next.changes.map(({ op, runId, deliveryRunId, reach, outcome }) => [
      op,
      runId,
      deliveryRunId ?? reach ?? outcome,
    ]),
  ).toEqual([
    ['run.start', 'r1', 'd1'],
    ['run.promise', 'r1', 'body'],
    ['run.end', 'r1', 'done'],
    ['run.start', 'r2', undefined],
    ['run.end', 'r1', 'blocked'],
  ])
})

test('a step taken up again starts without its old evidence', () => {
  const state = fold([
    ...START,
    add('1', '核对'),
    move('1', 'in_progress'),
    bind('t'),
    wrote('t'),
    move('1', 'completed'),
  ])
  expect(projectProgress(state)).toMatchObject({
    summary: { completed: 1, activity: 1 },
    currentStepId: null,
  })
  // Leaving 'completed' moves the evidence into the history. Completing again is then only a
  // claim, which counts as completed but with nothing to support it.
  const again = fold([move('1', 'in_progress'), move('1', 'completed')], state)
  expect(projectProgress(again)).toMatchObject({ summary: { completed: 1, activity: 0, none: 1 } })
  expect(again.plans['talk:1']!.steps[0]).toMatchObject({
    revision: 1,
    completion: { evidence: [] },
    evidenceHistory: [{ ref: 'Write' }],
  })
})

test('a task table takes over from the list of todos', () => {
  const todo = (content: string, status: string) => ({ content, status, activeForm: `正在${content}` })
  const state = fold([
    ...START,
    [
      'plan.todo',
      { todos: [todo('读取', 'completed'), todo('核对', 'in_progress'), todo('成文', 'pending')] },
    ],
    ['plan.todo', { todos: [todo('读取', 'completed'), todo('成文', 'in_progress')] }],
  ])
  expect(projectProgress(state)).toMatchObject({
    headline: '正在成文',
    currentStepNumber: 2,
    panel: true,
    steps: [{ title: '读取' }, { title: '成文' }],
  })
  const table = projectProgress(fold([add('1', ' 读取 '), add('2', '发送')], state))
  const [first, second] = projectProgress(state).steps
  expect(table.steps).toMatchObject([
    { id: first!.id, taskId: '1', source: 'plan', state: 'completed', migrated: true },
    { taskId: '2', state: 'pending', migrated: false },
  ])
  expect(table.steps.some(({ id }) => id === second!.id)).toBe(false)
  expect(table.changes.map(({ note }) => note)).toContain('计划改用任务表')
})

test('a finished plan makes room for the next turn, which can take it up again', () => {
  const finished = fold([...START, add('1', '核对'), move('1', 'completed'), end()])
  const next = fold([['run.start', {}, { runId: 'r2' }]], finished)
  expect(projectProgress(next)).toMatchObject({ steps: [], panel: false, headline: '正在准备' })
  // The task is still found in the dormant plan, and moving it to 'in_progress' makes that plan
  // active again. Adding a task instead, as below, archives it and opens 'talk:2'.
  expect(projectProgress(fold([move('1', 'in_progress')], next))).toMatchObject({ headline: '核对' })
  const fresh = fold([add('2', '成文')], next)
  expect(fresh.plans).toMatchObject({ 'talk:1': { status: 'archived' }, 'talk:2': { status: 'active' } })

  // A plan with an open step stays active when the next turn starts.
  const open = fold([...START, add('1', '核对'), end(), ['run.start', {}, { runId: 'r2' }]])
  expect(projectProgress(open).steps).toHaveLength(1)
})

test('removing a step frees those that wait for it', () => {
  const state = fold([
    ...START,
    add('1', '甲'),
    add('2', '乙'),
    ['plan.step.update', { taskId: '1', input: { addBlocks: ['2'] } }],
  ])
  // The input names task ids, but the step keeps step ids.
  expect(projectProgress(state).steps[1]!.blockedBy).toEqual(['talk:1:step:1'])
  expect(projectProgress(fold([move('1', 'deleted')], state)).steps).toMatchObject([
    { title: '乙', blockedBy: [] },
  ])
})

test('a stage is believed when what its skill asks for was seen, also below it, until that changes', () => {
  // Goes in as the event's target, not its data. The step then takes the stage's title and ignores
  // the subject.
  const stage = { skillInstanceId: 'report:1', stageId: 'write' }
  const state = fold([
    ...START,
    [
      'skill.engaged',
      {
        skillName: 'report',
        contract: {
          stages: [
            {
              id: 'write',
              title: '成表',
              done: { any: [{ file: { path: 'out/*.xlsx' } }, { tool: { name: 'x' } }] },
            },
          ],
        },
      },
    ],
    ['plan.step.add', { taskId: '1', input: { subject: '…' } }, stage],
    move('1', 'in_progress'),
    bind('t'),
    ['fact.file', { toolUseId: 't', ref: 'out/a.xlsx', fileVersion: '1:1', activity: true }],
    move('1', 'completed'),
  ])
  // The file fits the path pattern, and 'any' needs only one of its two conditions.
  expect(projectProgress(state)).toMatchObject({
    summary: { contract: 1 },
    steps: [{ title: '成表', source: 'skill' }],
    plan: { skillInstances: [{ skillName: 'report' }] },
  })
  // The stale file supports neither the contract nor plain activity, so the step drops to 'none'.
  const changed = fold([['fact.invalidate', { kind: 'file', ref: 'out/a.xlsx' }]], state)
  expect(projectProgress(changed).summary).toMatchObject({ contract: 0, none: 1 })
})

test('work without a step is told apart by who did it', () => {
  const { runtime } = project(
    bind('t'),
    wrote('t'),
    bind('s', { toolName: 'Task', category: 'subtask' }),
    wrote('s', 'Task'),
    bind('c', { parentToolUseId: 's' }),
    wrote('c'),
  )
  expect(runtime.unattributed.map(({ toolUseId }) => toolUseId)).toEqual(['t'])
  expect(runtime.delegated.map(({ toolUseId }) => toolUseId)).toEqual(['s', 'c'])
  // The start is event 1 at 1000 and the last fact is event 7 at 7000.
  expect(runtime.elapsedMs).toBe(6000)
})

test('only the last hundred changes are kept', () => {
  // Repeating a status is logged each time. Start, plan, step, 101 moves and end make 105 entries,
  // of which the first five fall out.
  const moves = Array.from({ length: 101 }, (): Script[number] => move('1', 'in_progress'))
  const { changes } = fold([...START, add('1', '甲'), ...moves, end()])
  expect(changes).toHaveLength(100)
  expect(changes.at(-1)).toMatchObject({ op: 'run.end' })
})
