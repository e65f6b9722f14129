/*
 * Tries the sources of routines and answers against real stores in a fresh test environment, with
 * small fakes for their neighbours. Each test writes rows, lists them once, then changes a store
 * or a fake and reads by key to see the item follow. The steps build on one another, so their
 * order matters.
 */
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { insertRow } from '../../../../base/data/preparedStatements.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../../base/testEnvironment.ts'
import { asNeighbours } from '../../../../base/testNeighbours.ts'
import { systemClock } from '../../../../office/routines/clock.ts'
import { createRunStores } from '../../../../office/routines/store/runStore.ts'
import { createCompanionStore, type InboundRow } from '../../store/index.ts'
import { createReadContext } from '../itemSource.ts'
import type { FileCandidate } from '../outputFiles.ts'
import { type AnswerSourceNeeds, createAnswerSource } from './answerSource.ts'
import { createRoutineSource, type RoutineSourceNeeds } from './routineSource.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(() => env.end())

const ctx = createReadContext()
/**
 * An empty start sorts before every time and a null owner stands for everybody, so nothing is left
 * out by the query's own limits.
 */
const ALL = { ownerUserId: null, sinceIso: '', isFull: true, ctx }

test('the runs of routines concern whoever has the installation, as far as they want to hear of them', async () => {
  const folder = env.paths.getAppHomeDir()
  const stores = createRunStores(env, { companion: { nudgeTouchpoints() {} } }, systemClock)
  const store = stores.getRunStore(folder)
  // An object rather than a plain number, because the fake reads it at each call and the end of
  // the test takes the owner away.
  const owner = { id: 7 as number | null }
  const tasks = [
    { id: 'report', name: '周报' },
    { id: 'silent', name: '静音', notify: { owner: 'off' } },
  ]
  const source = createRoutineSource(
    asNeighbours<RoutineSourceNeeds>({
      routines: {
        ...stores,
        // A folder this test never makes stands first, and the list has to get past it to the real
        // store.
        listRunStorePaths: () => [join(folder, 'gone'), ...stores.listRunStorePaths()],
        listRoutines: async () => ({ tasks }) as never,
        resolveRoutineRunUser: () => ({ userId: owner.id }) as never,
      },
      identity: { currentEpoch: () => null },
      catalogue: {
        findProjectByWorkspacePath: async () => null,
        loadProjectConfig: async () => ({ ws: { originalPath: folder } }),
      },
    }),
  )
  // Creates a run, starts it and lets the callback end it, then returns the key under which the
  // source should list it.
  const run = (
    taskId: string | null,
    end: (id: string) => unknown,
    triggerType: 'cron' | 'delegated' = 'cron',
  ) => {
    const { id } = store.createRun({ workspaceId: 'ws', taskId, triggerType })
    if (store.markRunning(id)) end(id)
    return `ws:${id}`
  }
  const succeed =
    (summary: string, status: 'delivered' | 'held' = 'delivered') =>
    (id: string) =>
      store.markSuccess(id, summary, { delivery: { status } } as never)
  // Left waiting for approval while the list is read, and canceled further down.
  const waiting = store.createRun({ workspaceId: 'ws', taskId: 'report', triggerType: 'cron' })
  store.markAwaitingApproval(waiting.id)
  // The task "gone" is not among the definitions, so its failed run is expected under the general
  // title. The waiting run has no outcome yet.
  const expected = {
    [run('report', succeed('好了'))]: 'done',
    [run('report', succeed('看一下 [NEEDS-REVIEW]'))]: 'done_review',
    [run('report', succeed('好了', 'held'))]: 'done_review',
    [run('gone', (id) => store.markFailed(id, 'no'))]: 'failed',
    [`ws:${waiting.id}`]: null,
  }
  // This run and the next must be missing from the list: one routine is silenced, and the other
  // run was delegated instead of scheduled.
  run('silent', succeed('好了'))
  run(null, succeed('好了'), 'delegated')
  const facts = await Array.fromAsync(source.list(ALL))
  expect(Object.fromEntries(facts.map(({ key, outcome }) => [key, outcome]))).toEqual(expected)
  expect(facts.map(({ title }) => title)).toContain('例行工作')
  expect(facts.every(({ ownerUserId }) => ownerUserId === '7')).toBe(true)

  const cutOff = store.createRun({ workspaceId: 'ws', taskId: 'report', triggerType: 'cron' })
  store.markRunning(cutOff.id)
  // A failed status alone doesn't promise a mail; the run has no error event until one is appended
  // below.
  store.markFailed(cutOff.id, 'The server was stopped')
  const readRef = async () => (await source.read(`ws:${cutOff.id}`, createReadContext()))!.sourceRef
  expect(await readRef()).not.toHaveProperty('hasOwnMail')
  // Whoever mails the owner of a failure writes it down first.
  store.appendEvent(cutOff.id, 'error', 'no')
  expect(await readRef()).toHaveProperty('hasOwnMail', true)

  const key = `ws:${waiting.id}`
  store.markCanceled(waiting.id)
  expect(await source.read(key, ctx)).toMatchObject({ phase: 'closed', outcome: 'cancelled' })
  // Nobody can say whether it is gone.
  await expect(source.read('other:run', ctx)).rejects.toThrow('not open')
  // The archived workspace is looked up by the name of its folder, so this run needs that name as
  // its workspace id, where "ws" would not be found.
  const workspaceId = basename(folder)
  const { id: calledOff } = store.createRun({ workspaceId, taskId: 'report', triggerType: 'cron' })
  store.markCanceled(calledOff)
  // With the store released, the read has to open it by itself to learn that the run was canceled.
  stores.releaseRunStore(folder)
  // Its workspace was archived, and stays closed.
  expect(await source.read(`${workspaceId}:${calledOff}`, ctx)).toBeNull()
  // The read has given back the store it opened.
  expect(stores.listRunStorePaths()).toEqual([])
  owner.id = null
  await expect(source.read(key, ctx)).rejects.toThrow('belongs to nobody')
})

test('an answer has one page, on which later questions and their files stand, too', async () => {
  const store = createCompanionStore(env)
  // Filled and changed as the test goes on, as is the message below; the fakes look at them at
  // each call.
  const files = new Map<string, FileCandidate[]>()
  let message: object | null = null
  const source = createAnswerSource(
    asNeighbours<AnswerSourceNeeds>({
      rooms: { sessionRoomStore: { getMessage: () => ({ ok: true, message }) as never } },
    }),
    {
      store,
      runDeliveryFiles: async (_, runId) => files.get(runId) ?? [],
      // Anything but "timeout" lets the source go on to the files.
      awaitRunDeliveries: async () => 'none',
      now: Date.now,
    },
  )
  // Each file made here belongs to the same delivery, so two revisions compete for one place in
  // the list.
  const file = (revision: number): FileCandidate => ({
    name: '表.xlsx',
    skip: 'type',
    publishedAt: '',
    ref: { projectName: 'mivo', deliveryId: 'dlv_1', revision, member: null },
  })
  const at = new Date().toISOString()
  // Writes a question that is already answered and settled just now, unless the last argument
  // overrides it.
  const say = (id: string, text: string, result: object, more: Partial<InboundRow> = {}) =>
    insertRow<InboundRow>(store.prepare, 'tp_inbound', {
      inbound_id: id,
      request_id: id,
      body_id: 'bdy_1',
      owner_user_id: '1',
      fingerprint: '',
      payload: JSON.stringify({ text }),
      state: 'routed',
      route: 'answer',
      result: JSON.stringify({ projectName: 'mivo', sessionId: 's', ...result }),
      received_at: at,
      settled_at: at,
      ...more,
    })
  const followUp = { parent_inbound_id: 'in_1' }
  say('in_1', '上周卖了多少？', { text: '结论 B。\n\n- 一\n- 二', gist: '结论 B。', deliveryRunId: 'run-1' })
  say('in_2', '为什么？', { text: '因为。', deliveryRunId: 'run-2' }, followUp)
  say('in_3', '', {}, { ...followUp, state: 'judging', route: null })
  // Routed, but as a note, so the list must not give a second item.
  say('in_4', '记一下', {}, { route: 'note' })
  files.set('run-1', [file(1)])

  const [fact, ...others] = await Array.fromAsync(source.list(ALL))
  expect(others).toEqual([])
  expect(fact).toMatchObject({
    key: 'in_1',
    title: '上周卖了多少？',
    gist: '结论 B。',
    page: { mode: 'native' },
  })
  // The first answer has a file already, but no follow-up has, so there is no edition yet.
  expect(fact!.edition).toBeUndefined()
  expect(await source.paper!('in_1', ctx)).toMatchObject({
    blocks: [{ type: 'bullets', items: ['一', '二'] }],
    followUps: [
      { id: 'fu_2', question: '为什么？', done: true },
      { question: '（接着问）', blocks: [], done: false },
    ],
  })
  // The list has just found no files for this run. As it was settled moments ago, that was not
  // remembered, and the next read sees the file and counts 1 + 1 = 2.
  files.set('run-2', [file(2)])
  expect(await source.read('in_1', ctx)).toMatchObject({ edition: 2 })
  // Both runs bring the same delivery, and revision 2 takes the place of revision 1.
  expect(await source.files!('in_1', ctx)).toEqual([file(2)])

  // Its text lies in a room message. While the store returns none there is no page, and once a
  // complete message arrives the same row has one.
  say('in_5', '在吗', { roomMessageId: 'm' })
  expect(await source.read('in_5', ctx)).toMatchObject({ page: { mode: 'none' } })
  message = { status: 'complete', content: '在。' }
  expect(await source.read('in_5', ctx)).toMatchObject({ page: { mode: 'native' } })
})
