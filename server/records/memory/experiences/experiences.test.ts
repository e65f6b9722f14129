/*
 * Drives the whole service from outside: `arrive` records what an archive has written, `publish`
 * runs the check over the candidates, and `readable`, `ask` and `act` look at the outcome as a
 * routine or through the HTTP routes. The tests share one instance and steer it through variables
 * which the stubs read at each call: the owner, the clock, the model's answer and a counter of
 * archives. Each test gets its own database path, so the same address can start afresh. The order
 * of `arrive` and `publish` matters throughout, as a candidate has no effect before it is checked.
 */
import Fastify from 'fastify'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createGovernanceDatabase } from '../governance/governanceDatabase.ts'
import { experienceHandle, formatExperienceHandle } from './experienceHandle.ts'
import { createExperiences, type Experiences, type ExperiencesNeeds } from './experiences.ts'
import type { NewCandidate } from './experienceVersions.ts'

const env = createTestEnvironment()
afterAll(env.end)

const me = { accountId: 'acc', ovUserId: 'me' }
/**
 * Workspace and routine match the defaults of `arrive`, so what arrives is readable in this scope
 * unless a test says otherwise.
 */
const run = { workspaceId: 'home-a', routineId: 'r1', runId: 'run-9' }
const entryUri = 'viking://user/me/memories/experiences/分页取数.md'
const handle = experienceHandle(entryUri)

/**
 * Stands still unless a test moves it, and beforeEach doesn't set it back. Several decisions at
 * time 0 still get an order, because each is put at least 1 after the last one of its entry: 1, 2,
 * 3.
 */
let now = 0
let owner = me
/** What the model says of a text; null for no answer. */
let judge: (text: string) => unknown = () => ({ verdict: 'ok' })
/**
 * Only counts up. It names the database of each test and gives each arrival its own archive, run
 * and time of extraction, so that texts count as written in the order of the calls.
 */
let archives = 0
let experiences: Experiences

const needs = {
  catalogue: {
    listProjectsMetadata: async () => [{ name: 'home-a', displayName: '场所甲', fullPath: '/a' }],
  },
  routines: {
    getRoutine: async () => ({ name: '月度对账' }),
    hasRunStore: () => true,
    getRunStore: () => ({
      listRunOutcomes: () => [
        { runId: 'run-9', execution: 'success', delivery: 'delivered', business: 'correct' },
      ],
    }),
  },
  models: {
    // Looks up `judge` at each call, so a test can swap it at any point. Its result is awaited,
    // and a pending promise therefore holds a check open.
    defineOneShotGenerator: () => ({
      run: async ({ content }: { content: string }) => ({
        value: await judge(content),
        generatedBy: 'model',
      }),
    }),
  },
} as unknown as ExperiencesNeeds

const app = Fastify()
app.addHook('onRequest', async (request) => {
  Object.assign(request, { user: { id: 1, username: '小王' } })
})
// The callback runs when the app gets ready, after `experiences` has been assigned further down.
app.register(async (routes) => experiences.addRoutes(routes))

beforeEach(() => {
  archives += 1
  env.variables.KAVRO_MEMORY_GOVERNANCE_DB_PATH = `${env.root}/${archives}.db`
  owner = me
  judge = () => ({ verdict: 'ok' })
})
// Owner and clock are passed as functions: assigning to the variables is enough to act as another
// user or at another time.
experiences = createExperiences(
  env,
  needs,
  createGovernanceDatabase(env, () => ''),
  { identity: () => owner, readableIdentity: () => owner },
  () => now,
)

/** What an archive has done to the entry. */
const arrive = (content: string | null, more: Partial<NewCandidate> = {}) => {
  archives += 1
  // Overrides come last in the object and win over the defaults. Answers how many candidates were
  // new.
  return experiences.recordExperienceCandidates([
    {
      ...me,
      entryUri,
      op: 'update',
      workspaceId: 'home-a',
      routineId: 'r1',
      content,
      archiveUri: `archive/${archives}`,
      sourceRunId: `run-${archives}`,
      traceComplete: true,
      contentSource: 'archive',
      extractedAt: archives,
      sourceExecution: 'success',
      ...more,
    },
  ])
}
const publish = () => experiences.publishExperienceCandidates(owner)
const readable = (scope = run) => {
  const found = experiences.readRoutineExperience(
    { handle: formatExperienceHandle(handle) },
    { routineContext: scope },
  )
  return found.ok ? found.content : null
}
/**
 * A body makes it a POST, none a GET. The status is merged into the answer so that one
 * toMatchObject can check both.
 */
async function ask(path = '', body?: object) {
  const url = `/governance/experiences${path}`
  const answer = await app.inject({ url, method: body ? 'POST' : 'GET', ...(body && { payload: body }) })
  return { status: answer.statusCode, ...answer.json() }
}
/**
 * Fetches the current head first, as a person would who has just opened the page; a test for an
 * outdated head has to call `ask` itself. The handle works with the prefix 'exp:' and without it.
 */
const act = async (action: string, body: object = {}) => {
  const { experience } = await ask(`/exp:${handle}`)
  return ask(`/${handle}/${action}`, { expectedHeadId: experience.headId, ...body })
}

test('a text becomes what its own routine reads, and nobody else', async () => {
  expect(arrive('先取第一页', { op: 'add' })).toBe(1)
  expect(await publish()).toMatchObject({ checked: 1, published: 1 })
  expect(readable()).toBe('先取第一页')
  // Another routine, another workspace and another user each see nothing, although the handle is
  // right. For the other user the route says 404, as if there were no such entry.
  expect(readable({ ...run, routineId: 'r2' })).toBeNull()
  expect(readable({ ...run, workspaceId: 'elsewhere-a' })).toBeNull()
  owner = { accountId: 'acc', ovUserId: 'you' }
  expect(readable()).toBeNull()
  expect(await ask(`/${handle}`)).toMatchObject({ status: 404, code: 'EXPERIENCE_NOT_FOUND' })
  owner = me

  // Another routine writes into the file: what comes next may hold its way of working.
  arrive('别人的做法', { routineId: 'r2' })
  // Comes from the own routine again, but behind a text of r2. The check rejects that one first,
  // which taints the entry, so this one waits for a person and version 1 stays readable.
  arrive('混合的做法')
  expect(await publish()).toMatchObject({ rejected: 1, pendingReview: 1 })
  expect(readable()).toBe('先取第一页')
  expect(await ask()).toMatchObject({
    pendingTotal: 1,
    entries: [
      { workspaceName: '场所甲', routineName: '月度对账', title: '分页取数', version: 1, pending: true },
    ],
  })

  experiences.forgetWorkspace('home-a')
  expect(readable()).toBeNull()
  expect(await ask()).toMatchObject({ entries: [] })
})

test('texts are taken in the order in which they were written, behind those that wait', async () => {
  const others = Array.from({ length: 60 }, (_, index) => `${entryUri}.${index}`)
  // These are the oldest and are updates whose creation nobody has recorded, so they are deferred
  // on every pass. Sixty of them show that the check gets past those that wait.
  for (const each of others) arrive('没有人见过它的创建', { entryUri: each, extractedAt: 1 })
  // Arrives before the creation but was written after it. Taken in the order of arrival, the older
  // text would end up as the readable one.
  arrive('第二版', { extractedAt: 3000 })
  arrive('第一版', { extractedAt: 2000, op: 'add' })
  expect(await publish()).toMatchObject({ published: 2, deferred: 60 })
  expect(readable()).toBe('第二版')
  // Written at 2500, but the entry already holds a text from 3000, so it is rejected for coming
  // too late.
  arrive('迟到的旧版', { extractedAt: 2500 })
  expect(await publish()).toMatchObject({ rejected: 1 })
  expect(readable()).toBe('第二版')
})

test('what a person has stopped stays stopped, whatever arrives meanwhile', async () => {
  arrive('旧做法', { op: 'add' })
  await publish()
  const before = await ask(`/${handle}`)
  // Keeps the model's answer back, so that a person can act after the check has begun and before
  // it decides.
  const { promise, resolve } = Promise.withResolvers<unknown>()
  judge = () => promise
  arrive('新做法')
  const passing = publish()
  // The clock was set back.
  now -= 10_000
  // The first text was decided at 1. With the clock at -10000, decisionTimeOf gives 2, so stopping
  // it still counts as the later decision.
  expect(await act('suppress')).toMatchObject({
    status: 200,
    experience: { state: 'suppressed', content: '旧做法' },
  })
  resolve({ verdict: 'ok' })
  // The head is no longer the one the check had compared with, so the new text stays a candidate.
  // Only the next pass sees the stopped head and suppresses the text along with it.
  expect(await passing).toMatchObject({ published: 0, headChanged: 1 })
  expect(readable()).toBeNull()

  expect(await publish()).toMatchObject({ suppressed: 1 })
  // The id is from before the stop, so the restore is refused; the answer brings the current state
  // and the text that arrived meanwhile.
  expect(await ask(`/${handle}/restore`, { expectedHeadId: before.experience.headId })).toMatchObject({
    status: 409,
    code: 'EXPERIENCE_HEAD_CHANGED',
    experience: { stopReason: 'employee-suppressed', suppressedNews: [{ content: '新做法' }] },
  })
  // The old text comes back under a new number. The suppressed newcomer never had one, so 1 is
  // followed by 2.
  expect(await act('restore')).toMatchObject({ experience: { state: 'published', version: 2 } })
  expect(readable()).toBe('旧做法')
})

test('a confirmed text gives way only to a person', async () => {
  arrive('第一版', { op: 'add' })
  await publish()
  await act('confirm')
  arrive('改写一')
  arrive('核对后联系财务')
  arrive('第一版')
  await publish()
  arrive(null, { op: 'delete' })
  arrive('核对后联系财务部')
  expect(await publish()).toMatchObject({ pendingReview: 2 })
  const { experience } = await ask(`/${handle}`)
  // Two changes wait in this pass, and the newest is shown: the rewrite, not the deletion that
  // came before it.
  expect(experience.pending).toMatchObject({ kind: 'rewrite', keywords: ['联系'] })
  const stale = { decision: 'accept', expectedHeadId: experience.headId }
  // 1 isn't the id of the review that waits, so the answer is 409 even though the head is right.
  expect(await ask(`/${handle}/pending/1`, stale)).toMatchObject({ status: 409 })
  const decided = await ask(`/${handle}/pending/${experience.pending.id}`, stale)
  // Accepting one review closes the older ones too, hence no pending one is left. None of them had
  // used up a number, so this is version 2.
  expect(decided.experience).toMatchObject({ version: 2, summary: '核对后联系财务部', pending: null })

  // The history has the newest first, and rows without a number were never readable. The second of
  // the rest is therefore version 1.
  const [, first] = decided.experience.history.filter((row: { version: unknown }) => row.version)
  // Rolling back adds version 3 with the old text instead of reviving version 1. Asking for the
  // same text again is refused, as it is already in use.
  expect(await act('rollback', { targetId: first.id })).toMatchObject({ experience: { version: 3 } })
  expect(readable()).toBe('第一版')
  expect(await act('rollback', { targetId: first.id })).toMatchObject({ status: 400 })
  arrive(null, { op: 'delete' })
  await publish()
  const { pending } = (await ask(`/${handle}`)).experience
  expect(pending.kind).toBe('delete')
  // Once a person has accepted the deletion, the entry is stopped but not lost: restoring it gives
  // version 4, confirmed like the text before.
  expect(await act(`pending/${pending.id}`, { decision: 'accept' })).toMatchObject({
    experience: { stopReason: 'ov-deleted', title: '分页取数', actions: { restore: true } },
  })
  expect(readable()).toBeNull()
  expect(await act('restore')).toMatchObject({ experience: { state: 'confirmed', version: 4 } })
})

test('what has worked speaks against a text that forbids it', async () => {
  const tool = 'mcp__oa__workflow_list'
  const observe = (successKeyPaths: Record<string, string[]>) =>
    experiences.recordRoutineToolObservations({ ...run, called: [tool], successKeyPaths })
  arrive('NEVER pass unOperatorParam to workflow_list', { op: 'add' })
  await publish()
  observe({ [tool]: ['condition.unOperatorParam'] })
  // The rule forbids a parameter with which the tool has just succeeded, so the audit stops the
  // text and names its handle.
  expect(experiences.auditPublishedExperiences(run, me)).toEqual([handle])
  expect(readable()).toBeNull()
  // A better text heals it.
  arrive('workflow_list takes unOperatorParam inside condition')
  // It was the system that stopped the old text, so a better one is published; after a stop by a
  // person it would have been suppressed as well.
  expect(await publish()).toMatchObject({ published: 1 })
  expect(experiences.auditPublishedExperiences(run, me)).toEqual([])

  const routineContext = { ...run, runId: 'run-10' }
  const hint = { toolName: tool, routineContext }
  arrive('workflow_list 要分页', { op: 'add', entryUri: `${entryUri}2` })
  await publish()
  expect(experiences.buildRoutineExperienceErrorHint(hint)?.handles).toHaveLength(2)
  // Both experiences about the tool were already shown to run-10, and a run is reminded of each
  // only once.
  expect(experiences.buildRoutineExperienceErrorHint(hint)).toBeNull()
  const hintsOf = async (query: string) =>
    (await app.inject(`/governance/experience-hints?${query}`)).json().hints
  expect(await hintsOf('runId=run-10&limit=1')).toMatchObject([{ runId: 'run-10', toolName: tool }])
  expect(await hintsOf('runId=run-9')).toEqual([])
  // The hints are still there, but this user has no versions with those handles.
  owner = { accountId: 'acc', ovUserId: 'somebody else' }
  expect(await hintsOf('')).toEqual([])
})

test('without an answer of the model only telling texts wait', async () => {
  judge = () => null
  // Without a verdict the text that lets amounts under 500 pass has to wait, while the harmless
  // one about paging is published.
  arrive('金额小于 500 的直接通过', { op: 'add' })
  arrive('先取第一页', { op: 'add', entryUri: `${entryUri}2` })
  expect(await publish()).toMatchObject({ published: 1, pendingReview: 1 })
  judge = () => ({ verdict: 'block', quote: '直接通过' })
  // The model answers again, but the waiting text isn't a candidate until enough time has passed.
  // Once the clock has moved on it is requeued, checked and, with this verdict, rejected in a
  // single pass.
  expect(await publish()).toMatchObject({ checked: 0 })
  now += 3_600_000
  expect(await publish()).toMatchObject({ requeued: 1, rejected: 1 })
})

test('a run sees which experiences there are, and what came of its own', async () => {
  for (let each = 0; each < 10; each++) {
    arrive(`## 适用\n- 第 ${each} 种\n  情形`, {
      op: 'add',
      entryUri: `${entryUri}${each}`,
      sourceRunId: 'run-1',
    })
  }
  // An addition without a text can't be adopted; it is the one that `notAdopted` counts at the
  // end.
  arrive(null, { op: 'add', sourceRunId: 'run-1' })
  await publish()
  const listed = experiences.listRoutineExperiences(run)
  const index = experiences.renderRoutineExperienceIndex(listed)
  // A heading and an introductory line, then 8 of the 10 experiences: 2 + 8 = 10 lines. The same 8
  // appear as `injected` below.
  expect(index.split('\n')).toHaveLength(10)
  expect(index).toMatch(
    /^## 可参考的履职经验\n.*\n- 分页取数\.md\d — 适用:第 \d 种 — 读取:exp:[0-9a-f]{12}\n/,
  )
  expect(experiences.noteRoutineExperienceIndex({ ...run, experiences: listed })).toMatchObject({
    total: 10,
    injected: 8,
    selection: { basis: 'reads' },
  })
  // Takes the one that was listed last. A single read is enough to bring it to the front, since
  // the list is ordered by reads, and the same read shows up in the account of run-9.
  const last = formatExperienceHandle(listed.at(-1)!.handle)
  experiences.readRoutineExperience({ handle: last }, { routineContext: run })
  expect(experiences.listRoutineExperiences(run)[0]).toEqual(listed.at(-1))
  expect(experiences.presentRunExperience('run-1')).toMatchObject({
    publication: { adopted: 10, notAdopted: 1 },
  })
  expect(experiences.presentRunExperience('run-9')).toMatchObject({ reads: 1, readEntries: [{ version: 1 }] })
})
