import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import jwt from 'jsonwebtoken'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { type Card, type Conversation, openConversation } from './kit/conversation.ts'
import { callsAsTold, type DelegatingHouse, startDelegatingHouse, WORKS } from './kit/delegatingHouse.ts'

/** Two people share a workspace. Of what one of them does there with an agent, the other learns nothing. */

const JWT_SECRET = randomUUID()
const CREATE = 'mcp__artifact__create_artifact'
const REPORT = { source: { kind: 'data', data: '# 只给安娜看' }, title: '安娜的报告' }

let house: DelegatingHouse
/** Somebody else, who knows every id. */
let other: { token: string; socket: ChatSocket }
/** A conversation that has made a card, and one that waits behind a question. */
let done: Conversation
let waiting: Conversation & { id: string; card: Card }
let artifactId: string
let work: { workId: string; runId: string }

const inFinance = (path: string) => `/api/projects/${encodeURIComponent(house.finance.key)}${path}`
const inSession = (path: string) => (id: string) => inFinance(`/sessions/${id}${path}`)
const inRuns = (path: string) => (id: string) =>
  `/api/workspace-tasks/${encodeURIComponent(house.finance.key)}/runs/${id}${path}`

const listArtifacts = async (): Promise<{ id: string }[]> =>
  (await house.server.json('GET', inSession('/artifacts')(done.sessionId!))).artifacts

beforeAll(async () => {
  house = await startDelegatingHouse({ JWT_SECRET })
  house.others = (request) =>
    request.said.endsWith('写文件') && request.toolResults.length === 0
      ? { toolCalls: [{ name: 'Bash', input: { command: 'echo 1 > 1.txt' } }] }
      : callsAsTold(request)
  house.employee = ({ toolResults }) =>
    toolResults.length > 0 ? new Promise(() => {}) : { toolCalls: [{ name: CREATE, input: REPORT }] }

  done = openConversation(house.socket, house.finance.key)
  await done.say(`${CREATE} ${JSON.stringify(REPORT)}`).ended
  artifactId = (await listArtifacts())[0]!.id

  const conversation = openConversation(house.socket, house.finance.key)
  const turn = conversation.say('写文件', { approvalPreset: 'ask' })
  const card = await turn.card()
  waiting = Object.assign(conversation, { card, id: turn.frames().at(-1)!.conversationId as string })

  const { workId } = await house.delegate()
  work = { workId, runId: (await house.work(workId)).run.runId }
  const results = async () => (await house.server.json('GET', inRuns('/artifacts')(work.runId))).items
  await vi.waitUntil(async () => (await results()).length > 0, { timeout: 20_000 })

  const token = addColleague()
  other = { token, socket: await house.server.openSocket({ token }) }
})
afterAll(() => house.end())

/** The cloud lets one member at a time sign in here; who did so before has a session for some days more. */
function addColleague(): string {
  const accounts = new Sqlite(join(house.server.workspaceRoot, '.sorvane/auth.db'))
  const [username, authMode, sub, orgId] = ['ben@example.com', 'kavro-cloud', 'm-2', 'org-1']
  const { lastInsertRowid } = accounts
    .prepare(
      `INSERT INTO users (username, password_hash, auth_mode, kavro_sub, kavro_org_id) VALUES (?, '', ?, ?, ?)`,
    )
    .run(username, authMode, sub, orgId)
  accounts.close()
  return jwt.sign({ userId: Number(lastInsertRowid), username, authMode, sub, orgId }, JWT_SECRET)
}

async function ask(method: string, path: string, body?: object): Promise<string> {
  const headers = { authorization: `Bearer ${other.token}` }
  const answer = await house.server.request(method, path, body, headers)
  return `${answer.status} ${await answer.text()}`
}

test('what is somebody else’s answers like what isn’t there, and nothing happens to it', async () => {
  const [session, asking, { workId, runId }] = [done.sessionId!, waiting.sessionId!, work]
  const requests: [id: string, method: string, path: (id: string) => string, body?: object][] = [
    [session, 'GET', inSession('/messages')],
    [session, 'GET', inSession('/participants')],
    [session, 'GET', inSession('/artifacts')],
    [session, 'GET', inSession(`/artifacts/${artifactId}/file`)],
    [session, 'PATCH', inSession(''), { archived: true }],
    [session, 'POST', inSession('/fork'), { upToMessageId: randomUUID(), title: '我的' }],
    [session, 'DELETE', inSession('')],
    [asking, 'DELETE', inSession('')],
    [waiting.id, 'GET', (id) => `/api/agent/conversations/${id}/decisions/${waiting.card.id}`],
    [waiting.id, 'GET', (id) => `/api/permissions/audit/summary?conversationId=${id}`],
    [session, 'GET', (id) => `${WORKS}?originSessionId=${id}`],
    [workId, 'GET', (id) => `${WORKS}/${id}`],
    [workId, 'POST', (id) => `${WORKS}/${id}/pause`, {}],
    [workId, 'POST', (id) => `${WORKS}/${id}/cancel`, {}],
    [runId, 'GET', inRuns('')],
    [runId, 'GET', inRuns('/events')],
    [runId, 'GET', inRuns('/artifacts')],
    [runId, 'POST', inRuns('/skip'), {}],
    [runId, 'POST', inRuns('/cancel'), {}],
  ]
  for (const [id, method, path, body] of requests) {
    const about = async (named: string) =>
      `${method} ${path('…')} ${(await ask(method, path(named), body)).replaceAll(named, '…')}`
    expect(await about(id)).toBe(await about(randomUUID()))
  }
  expect(await ask('GET', inRuns('')('').slice(0, -1))).toBe('200 {"items":[]}')
  expect(await ask('GET', '/api/agent/active-runs')).toBe('200 {"runs":[]}')

  const { socket } = other
  for (const id of [asking, waiting.id, waiting.clientSessionId]) {
    const theirs = openConversation(socket, house.finance.key, id)
    expect(await theirs.steer('停下')).toMatchObject({ ok: false, reason: 'no_live_session' })
    expect(await theirs.answer(waiting.card, { allow: true })).toMatchObject({ type: 'tool-result-error' })
    theirs.stop()
  }
  const own = openConversation(socket, house.finance.key)
  const listing = own.say('mcp__artifact__list_artifacts {}')
  await listing.ended
  expect(JSON.parse(listing.reply())).toMatchObject({ items: [] })
  expect(await own.answer(waiting.card, { allow: true })).toMatchObject({ type: 'tool-result-error' })

  expect(await listArtifacts()).toMatchObject([{ id: artifactId }])
  const { runs } = await house.server.json('GET', '/api/agent/active-runs')
  const run = runs.find(({ sessionId }: Frame) => sessionId === asking)
  expect(run.progress.waits).toMatchObject([{ id: waiting.card.id }])
  expect(['queued', 'running']).toContain((await house.work(workId)).executionStatus)
  // Nor has any page of theirs heard of it.
  const heard = socket.frames.filter(({ type }) => !/^(?:steer|tool)-/.test(type))
  for (const id of [session, asking, waiting.id, workId, runId])
    expect(JSON.stringify(heard)).not.toContain(id)
})
