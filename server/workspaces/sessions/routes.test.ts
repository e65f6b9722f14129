/*
 * Sends injected requests to the session routes and checks status, body, broadcasts and deletions.
 * Before each test a fresh set of sessions with one workspace is made, and its routes are
 * registered on a server where each request comes from user 1. Many tests replace functions in the
 * shared needs after that registration, so a route has to look such a function up when it handles
 * a request; one that kept its own reference would miss the replacement.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import fastify, { type FastifyInstance } from 'fastify'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { VerifiedRoom } from '../../agent/rooms/roomResolver.ts'
import { GitError } from '../../base/git/runGit.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { createListRoutes } from './listRoutes.ts'
import { createTestSessions, type TestSessions, turnOf } from './testSessions.ts'

let it: TestSessions
let key: string
let app: FastifyInstance
beforeEach(async () => {
  it = createTestSessions()
  key = it.addWorkspace('季度 报表')
  app = signedIn()
  await app.register(it.sessions.routes)
})
// The server closes first, so no route is still served when the sessions end.
afterEach(async () => {
  await app.close()
  await it.end()
})

function signedIn(): FastifyInstance {
  const server = fastify()
  server.decorateRequest('user')
  // The id is a number here and the routes turn it into text, so tests that store summaries
  // directly pass '1' to reach the same user.
  server.addHook('onRequest', async (request) => {
    request.user = { id: 1, username: 'somebody' } as RequestUser
  })
  return server
}

/**
 * The key comes from a name with a space and Chinese characters, so it has to be encoded before it
 * enters a URL.
 */
const pathOf = (rest: string) => `/api/projects/${encodeURIComponent(key)}/sessions${rest}`

async function ask(method: 'GET' | 'POST' | 'PATCH' | 'DELETE', path: string, body?: object) {
  // A path under /api/ is taken as it is; '/s1/messages' and the like are put behind the
  // workspace's sessions.
  const url = path.startsWith('/api/') ? path : pathOf(path)
  const answer = await app.inject({ method, url, ...(body && { payload: body }) })
  return { status: answer.statusCode, body: answer.json() }
}

const addSession = (sessionId: string, minutesAgo = 0) =>
  it.writeTranscript(key, sessionId, turnOf(sessionId, 'words', { minutesAgo, cwd: it.folderOf(key) }))

test('the lists name the sessions, also those that were put away', async () => {
  for (const id of ['s1', 's2']) addSession(id)
  expect(await ask('PATCH', '/s2', { archived: true })).toMatchObject({ status: 200 })
  // A limit that is no number is not refused, and the archived s2 is missing from both the list
  // and the total.
  expect(await ask('GET', '?limit=abc')).toMatchObject({ body: { sessions: [{ id: 's1' }], total: 1 } })
  // The total stays at 1 although archived sessions are asked for too: s2 shows only in
  // hasArchived.
  expect(await ask('GET', '/summary?archived=include')).toMatchObject({
    body: { total: 1, hasArchived: true },
  })
  expect(await ask('GET', '/summary?archived=only')).toMatchObject({ body: { sessions: [{ id: 's2' }] } })
})

test('a list is tried again, and answered in time', async () => {
  const load = vi.fn<() => Promise<never>>().mockRejectedValue(new Error('broken'))
  // The summary never settles, so nothing but the deadline of 300 ms can end that request, while
  // the failing list shows the three attempts.
  const lists = { getSessions: load, getSessionsSummary: () => new Promise<never>(() => {}) }
  const server = signedIn()
  await server.register(createListRoutes(it.env, lists, { deadlineMs: 300 }))
  expect((await server.inject(pathOf(''))).statusCode).toBe(500)
  expect(load).toHaveBeenCalledTimes(3)
  const late = await server.inject(pathOf('/summary'))
  expect([late.statusCode, late.json()]).toEqual([408, { error: 'Sessions loading timeout' }])
  // The hook after each test closes only the shared app, so this server has to be closed here.
  await server.close()
})

test('a history has the run’s changes between the messages', async () => {
  addSession('s1', 1)
  addSession('s1')
  // The earliest possible date puts the summary in front of both messages, which shows that it is
  // sorted in by time and not appended.
  const createdAt = new Date(0).toISOString()
  await it.sessions.upsertSessionRunChangeSummary(key, 's1', { runId: 'r', createdAt }, '1')
  const { body } = await ask('GET', '/s1/messages')
  expect(body).toMatchObject({
    messages: [
      { type: 'system', content: '本次任务修改了 0 个文件', runChangeSummary: { runId: 'r' } },
      { message: { content: 'words' } },
      { message: { role: 'assistant' } },
    ],
    progressSnapshots: [],
    historyOmitted: { shortenedTexts: 0 },
  })
})

// The first two changes carry a valid model beside a bad name and are refused as a whole. The last
// is well formed and fails only because the session doesn't exist.
test.each([
  [{ displayName: 5, model: 'm' }, 400, 'displayName must be a string'],
  [{ displayName: ' ', model: 'm' }, 400, '会话名称不能为空'],
  [{ displayName: '😀'.repeat(201) }, 400, '会话名称最多 200 个字'],
  [{ archived: 'yes' }, 400, 'displayName, model or archived is required'],
  [{ archived: true }, 404, 'Session not found in current project'],
])('a session doesn’t take %j', async (change, status, error) => {
  expect(await ask('PATCH', '/unknown', change)).toEqual({ status, body: { error } })
  // No refused change may leave anything behind in the metadata of the user who asked.
  expect(await it.sessions.loadSessionMetadata(key, '1')).toEqual({})
})

test('a session is renamed and archived, and the pages hear of it', async () => {
  addSession('s1')
  // Each of these takes two UTF-16 units, so a length of 400 passes: the limit of 200 counts
  // characters, and 201 of them are refused above.
  const displayName = '😀'.repeat(200)
  expect(await ask('PATCH', '/s1', { displayName, archived: false })).toEqual({
    status: 200,
    body: { success: true, metadata: { displayName, displayNameSource: 'user', archivedAt: null } },
  })
  await ask('PATCH', '/s1', { model: 'm' })
  await ask('PATCH', '/s1', { archived: true })
  await ask('PATCH', '/s1', { displayName: 'x' })
  // Four changes make three broadcasts. The new model is not announced, and the first request,
  // which also renames, is announced as unarchiving alone.
  expect(it.broadcasts).toEqual(['session-unarchived', 'session-archived', 'session-renamed'])
})

test('a branching is refused in codes', async () => {
  const branch = { upToMessageId: ' m ', title: 't' }
  const error = 'upToMessageId and title are required'
  // A title of blanks counts as missing, and this is found before the source is looked for: s1
  // doesn't exist here either, yet the answer is 400.
  expect(await ask('POST', '/s1/fork', { ...branch, title: ' ' })).toEqual({ status: 400, body: { error } })
  const missing = { status: 404, body: { error: 'SESSION_FORK_SOURCE_NOT_FOUND' } }
  expect(await ask('POST', '/s1/fork', branch)).toEqual(missing)
  expect(it.broadcasts).toEqual([])
})

test('a session that works depend on is deleted only when the user knows', async () => {
  // Collects the ids whose progress is deleted; the sessions themselves are recorded in
  // it.deleted.
  const deleted: string[] = []
  const { progress, work } = it.needs
  progress.progressEventStore = {
    // s1 belongs to the user who asks and s2 to another, which decides at the end whose progress
    // may go.
    owner: (id) => ({ conversation_id: id, user_id: id === 's1' ? '1' : '2', project_name: key }),
    delete: (id) => deleted.push(id),
  }
  // Fails on purpose: the deletions below still have to succeed when this store can't do its part.
  progress.taskExecutionStore.deleteConversation = () => {
    throw new Error('locked')
  }
  work.continuousWorkService.originDeletionGuard = () => ({ activeWorks: 2, roles: ['origin'] })
  // Only the value 1 counts as knowing about the work; 'true' is refused just like a missing
  // parameter.
  for (const query of ['', '?acknowledgeActiveWork=true']) {
    expect(await ask('DELETE', `/s1${query}`)).toEqual({
      status: 409,
      body: {
        code: 'SESSION_HAS_ACTIVE_WORK',
        activeWorks: 2,
        roles: ['origin'],
        error: '这个会话绑着 2 件还没结束的工作。删除后工作会继续做完。',
      },
    })
  }
  expect([...it.deleted]).toEqual([])
  expect(await ask('DELETE', '/s1?acknowledgeActiveWork=1')).toEqual({ status: 200, body: { success: true } })
  // A guard that fails, unlike one that reports active work, doesn't hold up the deletion.
  work.continuousWorkService.originDeletionGuard = async () => {
    throw new Error('locked')
  }
  expect((await ask('DELETE', '/s2')).status).toBe(200)
  expect([...it.deleted]).toEqual(['s1', 's2'])
  // Another user's progress stays.
  expect(deleted).toEqual(['s1'])
})

test('a room tells who is in it', async () => {
  expect(await ask('GET', '/s1/participants')).toEqual({ status: 404, body: { error: '会话不存在' } })
  const someone = { kind: 'user', id: '1', name: null, joinedAt: '2026-01-01', brainRef: null } as const
  const participants = (['founder', 'guest'] as const).map((role) => ({ ...someone, role }))
  it.needs.rooms.createSessionRoomResolver = () => async () => ({ participants }) as VerifiedRoom
  expect((await ask('GET', '/s1/participants')).body).toEqual({ participants })
  // With rooms switched off, the same resolver's answer is cut down to the founder.
  it.needs.rooms.isSessionRoomEnabled = () => false
  expect((await ask('GET', '/s1/participants')).body).toEqual({ participants: [participants[0]] })
})

// 200 is cut to 90, -3 is raised to 1, so that the window begins today, and text without a number
// gets the default of 7.
test.each([
  ['?days=200', 90],
  ['?days=-3', 1],
  ['?days=abc', 7],
])('the use of rooms is counted for %s', async (query, days) => {
  const since = new Date(Date.now() - (days - 1) * 24 * 60 * 60 * 1000).toISOString().slice(0, 10)
  const { body } = await ask('GET', `/api/session-room/metrics${query}`)
  expect(body).toMatchObject({ enabled: true, days, since: `${since}T00:00:00.000Z` })
})

test('what can’t be counted is said', async () => {
  // Summarising happens in the same try as counting the population, so its failure is told in the
  // same words.
  it.needs.rooms.summarizeRoomMetrics = () => {
    throw new Error('broken')
  }
  const path = '/api/session-room/metrics'
  expect(await ask('GET', path)).toEqual({ status: 503, body: { error: '会话统计暂不可用' } })
  // The rows are checked before anything is summarised, so this refusal comes first although the
  // summary would still throw.
  it.needs.rooms.sessionRoomStore.listMetricRows = () => ({
    ok: false,
    persisted: false,
    reason: 'store-unavailable',
  })
  expect(await ask('GET', path)).toEqual({ status: 503, body: { error: '房间度量暂不可用' } })
})

test('a run is undone through the deliveries, and a conflict is told as one', async () => {
  const url = '/s1/runs/r1/undo'
  const clearCache = vi.fn()
  const undo = vi.fn<typeof it.needs.deliveries.undoRunWithDeliveries>()
  it.needs.files.clearProjectFileCache = clearCache
  it.needs.deliveries.undoRunWithDeliveries = undo
  // Two undos that were taken back make the next one generation 2, as is checked below.
  const summary = { runId: 'r1', undoHistory: [{}, {}] }
  await it.sessions.upsertSessionRunChangeSummary(key, 's1', summary, '1')

  // The name of a ref is not enough, since it can move; only a commit id is taken.
  expect(await ask('POST', url, { preRef: 'HEAD' })).toEqual({
    status: 400,
    body: { error: 'Invalid snapshot ref' },
  })
  expect(await ask('POST', '/api/projects/none/sessions/s1/runs/r1/undo', { preRef: 'abcdef1' })).toEqual({
    status: 404,
    body: { error: 'Project not found' },
  })
  // The run belongs to user 2. User 1 is told that it doesn't exist, and the undo is never
  // started.
  await it.sessions.upsertSessionRunChangeSummary(key, 's2', { runId: 'r9' }, '2')
  expect((await ask('POST', '/s2/runs/r9/undo', { preRef: 'abcdef1' })).status).toBe(404)
  expect(undo).not.toHaveBeenCalled()

  undo.mockImplementationOnce(async ({ markSummaryUndone }) => {
    // Stands in for the deliveries, which mark the summary through this callback; without the call
    // the answer would have no changed summary.
    await markSummaryUndone!({ backupRef: 'b1' })
    return { opId: 'o1' }
  })
  expect(await ask('POST', url, { preRef: ' abcdef1 ' })).toMatchObject({
    status: 200,
    body: { success: true, opId: 'o1', runChangeSummary: { runId: 'r1', backupRef: 'b1' } },
  })
  // The blanks around the id in the request are gone by the time it reaches the deliveries.
  expect(undo.mock.lastCall?.[0]).toMatchObject({
    workspacePath: it.folderOf(key),
    targetRef: 'abcdef1',
    actor: 'somebody',
    undoGeneration: 2,
  })

  // This undo ends without marking the summary, so the answer carries null for it.
  undo.mockResolvedValueOnce({ conflict: true, reason: '撤销基线已失效' })
  expect(await ask('POST', url, { preRef: 'abcdef1' })).toMatchObject({
    status: 409,
    body: { success: false, error: '撤销基线已失效', runChangeSummary: null },
  })
  undo.mockRejectedValueOnce(Object.assign(new Error('late'), { code: 'SNAPSHOT_LOCK_TIMEOUT' }))
  expect(await ask('POST', url, { preRef: 'abcdef1' })).toEqual({
    status: 423,
    body: { error: 'Snapshot busy, please retry' },
  })
  undo.mockRejectedValueOnce(new GitError('fatal: Needed a single revision', 128, '', ''))
  expect(await ask('POST', url, { preRef: 'abcdef1' })).toMatchObject({ status: 404 })
  // Four requests got as far as the undo: one success, one conflict, a lock timeout and an unknown
  // ref. The three refused before it leave the cache alone.
  expect(clearCache).toHaveBeenCalledTimes(4)

  const marks = '/s1/run-change-summaries'
  // The same route can also take the mark away, when undone is explicitly false.
  expect((await ask('PATCH', `${marks}/r1`, { undone: false })).body.runChangeSummary).toMatchObject({
    undone: false,
  })
  expect(await ask('PATCH', `${marks}/r2`)).toEqual({
    status: 404,
    body: { error: 'Run change summary not found' },
  })
})

test('deliverables are looked for inside the workspace only', async () => {
  mkdirSync(join(it.folderOf(key), 'out'))
  writeFileSync(join(it.folderOf(key), 'out/报表.xlsx'), '')
  // This file exists, so the refusals below are due to where it lies and not to its absence.
  writeFileSync(join(it.env.root, 'secret.txt'), '')
  const verdicts: unknown[] = []
  it.needs.deliveries.aggregateProjectDeliverables = async (_metadata, { limit, resolvePath, exists }) => {
    // A path recorded with a backslash has to find the same file as one with a slash.
    const inside = resolvePath('out\\报表.xlsx')
    verdicts.push(limit, inside, await exists(inside), await exists(resolvePath('gone.txt')))
    // One path climbs out and one is absolute; '.' and the empty path both resolve to the
    // workspace folder itself, which is no deliverable.
    for (const path of ['../secret.txt', join(it.env.root, 'secret.txt'), '.', '']) {
      expect(() => resolvePath(path), path).toThrow('Path must stay within project directory')
    }
    const stats = { missing: 1, outOfRoot: 0, capped: false }
    return { deliverables: [{ path: 'out/报表.xlsx' }], total: 1, truncated: false, stats } as never
  }
  const answer = await ask('GET', `/api/projects/${encodeURIComponent(key)}/deliverables?limit=5`)
  // An exact comparison: the stats must not show up in the answer.
  expect(answer.body).toEqual({
    success: true,
    deliverables: [{ path: 'out/报表.xlsx' }],
    total: 1,
    truncated: false,
  })
  // The limit arrives as the text of the query, and a missing file inside the workspace resolves
  // without an error.
  expect(verdicts).toEqual(['5', join(it.folderOf(key), 'out/报表.xlsx'), true, false])
})
