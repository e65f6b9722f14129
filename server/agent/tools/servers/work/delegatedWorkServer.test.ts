/*
 * Calls the tools of a delegated run through a test tool server, with a test store behind them.
 * Before each test a work is accepted, its run is registered, and the granted request is put into
 * the server's turn, which is how the tools find the run. Declarations go through the real
 * declaring code into the store, while revising is made to fail. The last test needs none of this:
 * it checks directly which paths and commands the inbox rule denies.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createDeclaring } from '../../../../office/work/service/declaring.ts'
import type { SupplementItem } from '../../../../office/work/store/index.ts'
import { createTestStore, scope, type TestStore } from '../../../../office/work/store/testStore.ts'
import { workInboxToolDenial } from '../../../../office/work/workInbox.ts'
import { createRunCapabilities } from '../../../runs/request/runCapabilities.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createDelegatedWorkServer } from './delegatedWorkServer.ts'

let it: TestStore
let server: Awaited<ReturnType<typeof startTestToolServer>>
let workId: string
let revoke: () => void
/** What the run was not allowed to do. */
let refused: string[]

beforeEach(async () => {
  refused = []
  it = createTestStore()
  const runs = createRunCapabilities({ identity: { assertCurrentEpoch: () => {} } as never })
  const work = {
    continuousWorkService: {
      ...createDeclaring({ store: it.store, runs: { listRefusedOperations: async () => refused } }),
      // Not a WorkError, so the tool must answer with its fixed failure text instead of a refusal
      // code.
      reviseWorkFromExecution: () => Promise.reject(new Error('The disk is full')),
    },
  }
  const makeTools = createDelegatedWorkServer(it.env.log, { runs, work })
  server = await startTestToolServer('delegated-work', makeTools, { workspacePath: it.env.root })
  workId = it.acceptRunning().workId
  const runId = it.runOf(workId)
  const place = { workspaceId: 'finance', projectName: 'p-finance' }
  revoke = runs.registerWorkRun(runId, { ...scope, ...place, workId, contractHash: 'hash-1' })
  // The tools read the request at the time of a call, so it can be set after the server has
  // started.
  server.turnRef.request = runs.grantWorkRunRequest({ clientRequestId: runId }, runId) as never
})
afterEach(async () => {
  await server.end()
  await it.env.end()
})

/**
 * The declaration is spread last, so a test can override the outcome and the summary.
 */
const submit = (declaration: object) =>
  server.call('submit_work_outcome', { outcome: 'completed', summary: '两个部门都好了', ...declaration })

/** Something that somebody has brought for a work of the same workspace. */
function supply(to: string, ...names: string[]): void {
  const items = names.map((name): SupplementItem => {
    // The copy lies in the inbox folder of the work that it is for; the refusals below depend on
    // that id in the path.
    const copy = { path: `.kavro/work-inbox/${to}/1/${name}`, fingerprint: 'f' }
    return { kind: 'attachment', name, source: { workspaceId: null, path: name, fingerprint: 'f' }, copy }
  })
  it.store.supplyWork({ workId: to, scope, source: 'mivo_turn', body: { material: true, items } })
}

test('a declaration that can’t be shown or isn’t true is refused, and uses nothing up', async () => {
  const other = it.acceptRunning().workId
  // '共用.csv' goes to both works and '销售.csv' to the other one only, so of these two names just the
  // second may be refused.
  supply(other, '销售.csv', '共用.csv')
  supply(workId, '共用.csv')
  // It lies in the workspace, where everybody works with it.
  const placed: SupplementItem = { kind: 'workspace_file', path: '放好的.csv', fingerprint: 'f' }
  const body = { material: true, items: [placed] }
  it.store.supplyWork({ workId: other, scope, source: 'mivo_turn', body })
  // Each row has a declaration and a piece of text for each expected issue. The lists must match
  // in length and order, so an extra issue fails the test too: the row with two source names
  // expects a single issue, for '销售.csv'.
  const refusals: [object, issues: string[]][] = [
    [{ outcome: 'done' }, ['outcome: ']],
    [{ summary: '见 out/a.csv，用 mcp__x__y 做的' }, ['summary: out/a.csv', 'summary: mcp__x__y']],
    [{ openIssues: ['缺 dept_name'] }, ['openIssues[0]: dept_name']],
    [{ coverage: { includedUnits: [], missingUnits: ['销售部'] } }, ['销售部']],
    [{ sourceRefs: ['销售.csv', '共用.csv'] }, ['销售.csv: 销售.csv']],
    [{ sourceRefs: [`.kavro/work-inbox/${other}/1/未登记.csv`] }, [`.kavro/work-inbox/${other}`]],
  ]
  for (const [declaration, issues] of refusals) {
    expect(await submit(declaration)).toMatchObject({
      ok: false,
      code: 'WORK_SCOPE_UNCLEAR',
      issues: issues.map((issue) => expect.stringContaining(issue)),
    })
  }
  // No refusal has left a submission behind, so the good declaration below is a first one and not
  // a replay.
  expect(it.store.listOutcomes(workId, { kind: 'submission' })).toEqual([])
  // Three accepted ways to name a source: by the name of a supplied file, by the path of a file
  // placed in the workspace, even one supplied to another work, and by the path of the copy in its
  // own inbox.
  const sourceRefs = ['共用.csv', '放好的.csv', `.kavro/work-inbox/${workId}/1/共用.csv`]
  expect(await submit({ sourceRefs })).toMatchObject({ ok: true, replayed: false })
})

test('whoever was not allowed to do something says what became of it', async () => {
  refused = ['以你的名义发送邮件']
  // The issues are exactly the refused operations. The next call passes with the same outcome
  // because an open issue now tells what happened to the mail.
  expect(await submit({})).toMatchObject({ ok: false, code: 'WORK_SCOPE_UNCLEAR', issues: refused })
  expect(await submit({ openIssues: ['报告写好了，邮件没有发出'] })).toMatchObject({ ok: true })
})

test('only the run of an unfinished work can speak for it, and a busy disk is no fault of the words', async () => {
  const database = it.env.databases.open(it.file)
  // Kept so that the real method can be put back after the faked lock.
  const { appendSubmission } = it.store
  it.store.appendSubmission = () => {
    throw Object.assign(new Error('database is locked'), { code: 'SQLITE_BUSY' })
  }
  // The lock is not a WorkError, so the answer tells the employee to submit the same words again.
  expect(await submit({})).toMatchObject({ ok: false, message: expect.stringContaining('内容没有问题') })
  it.store.appendSubmission = appendSubmission
  // The message is the fixed text alone; 'The disk is full' doesn't get through.
  expect(await server.call('revise_work_contract', {})).toMatchObject({
    message: '改约定时出了内部错误，没有改动；可以继续按当前约定做。',
  })
  // The work ends before the run loses its rights. This order shows both refusals: first the state
  // of the work, then the missing permission, which is checked before the service is reached.
  it.store.commitResult(workId, { to: 'failed' })
  expect(await submit({})).toMatchObject({ code: 'WORK_STATE_CONFLICT' })
  revoke()
  expect(await submit({})).toMatchObject({ code: 'WORK_PERMISSION_REQUIRED' })
  // Counts in the database itself that none of the failed declarations has left a row.
  expect(database.prepare(`SELECT count(*) FROM cw_outcomes WHERE kind = 'submission'`).pluck().get()).toBe(0)
})

test('an employee reaches no other work’s inbox, by whatever way', () => {
  const run = { workId: 'wk_1' }
  // Besides the plain path of another work: wildcards, other case with backslashes, a way out of
  // the own folder through '..', and commands on the folder above, which would list the others
  // too.
  const denied = [
    ...[
      '.kavro/work-inbox/wk_2/1/a.csv',
      'ls -R .kavro',
      'cat .kavro/w*/*/*',
      '.KAVRO\\work-inbox\\wk_2\\a.csv',
    ],
    ...[
      '.kavro/work-inbox/wk_1/../wk_2/a.csv',
      'find .kavro/work-inbox -name "*.csv"',
      '/w/.kavro/work-inbox',
    ],
  ]
  // Its own folder, quoted or not, a path that merely has 'inbox' in it, and an empty text stay
  // usable.
  const allowed = [
    '.kavro/work-inbox/wk_1/1/a.csv',
    'cat ".kavro/work-inbox/wk_1/1/a.csv"',
    'inbox/a.csv',
    '',
  ]
  // The text sits in an object inside an array, so the check has to search nested input as well.
  const isDenied = (text: string) => workInboxToolDenial(run, { nested: [{ text }] }) !== null
  // Filtering down to the wrongly judged texts makes a failure name them.
  expect(denied.filter((text) => !isDenied(text))).toEqual([])
  expect(allowed.filter(isDenied)).toEqual([])
  // Without a work run this rule denies nothing, even for a path that a run may not touch.
  expect(workInboxToolDenial(null, { path: denied[0] })).toBeNull()
})
