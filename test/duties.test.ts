/*
 * Lets routines fail against a scripted model and follows how the assistant looks into them, tells
 * the member and gets through a kill or a damaged file. A routine's prompt decides whether the
 * model refuses it; the follow-up then asks for two tools in turn and ends with lastWord, which a
 * test can hold back to look at the state in between. The tests run in order and build on each
 * other: talk comes from the first, conversations and follow-ups add up, and server and page are
 * replaced after a restart.
 */
import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { PROACTIVE_SOURCE_MARKER } from '../contracts/conversation/injectedPromptContext.ts'
import { addColleague } from './kit/addColleague.ts'
import type { ChatSocket, Frame } from './kit/chatSocket.ts'
import { type Conversation, openConversation } from './kit/conversation.ts'
import { rows } from './kit/delegatingHouse.ts'
import { type ScriptedCloud, startScriptedCloud } from './kit/scriptedCloud.ts'
import { type Script, type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/** What the assistant looks after by itself: routines of a member that fail for good. */

const STATUS = '/api/mivo/proactive'
const LOOK = 'mcp__mivo-proactive__inspect_duty_work'
const DECIDE = 'mcp__mivo-proactive__decide_duty_contact'

let model: ScriptedModel
let cloud: ScriptedCloud
let server: RunningServer
let page: ChatSocket
/** What the assistant says when it has looked into the matter. */
let lastWord: () => string | Promise<string>
let refusesKey = false

/**
 * Goes by the tool used last: none yet leads to LOOK, LOOK leads to DECIDE with the decision to
 * contact, and DECIDE leads to the closing words.
 */
const looksIntoIt: Script = async ({ body, toolResults }) => {
  if (toolResults.length === 0) return { toolCalls: [{ name: LOOK, input: {} }] }
  // Content that is plain text holds no blocks. A tool_use must exist, because at this point there
  // are tool results.
  const blocks = body.messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content))
  const { name } = blocks.findLast(({ type }) => type === 'tool_use')!
  return name === LOOK ? { toolCalls: [{ name: DECIDE, input: { decision: 'contact' } }] } : lastWord()
}

beforeAll(async () => {
  model = await startScriptedModel((request) => {
    const { said, toolResults } = request
    // The order matters: a refused key fails all requests, the follow-ups included, before any
    // other rule is looked at.
    if (refusesKey) return { error: { status: 401, message: 'Refused as asked' } }
    if (said.includes('fail for good')) return { error: { status: 400, message: 'Refused as asked' } }
    // The marker opens a follow-up; its later rounds are known by their tool results, since the
    // script calls tools nowhere else.
    const isDuty = said.startsWith(PROACTIVE_SOURCE_MARKER) || toolResults.length > 0
    return isDuty ? looksIntoIt(request) : `You said: ${said}`
  })
  cloud = await startScriptedCloud({ ai: { api_key: 'any key', base_url: model.url, model: 'scripted' } })
  server = await startServer({ ...cloud.variables, KAVRO_LOCAL_ROUTINES: '1', JWT_SECRET: randomUUID() })
  await enter()
  await server.addWorkspace('费用')
})
afterAll(async () => {
  await server.stop()
  await Promise.all([model.close(), cloud.close()])
})

async function enter(): Promise<void> {
  await server.signIn()
  page = await server.openSocket()
}

const ROUTINES = `/api/workspace-tasks/${encodeURIComponent('费用')}/tasks`
async function runRoutine(name: string, prompt: string): Promise<void> {
  const routine = { id: name, name, schedule: { type: 'daily', time: '09:00' }, action: { prompt } }
  // PUT changes a routine that exists and fails for one that doesn't, which POST then creates.
  // That lets the same name run first with a prompt that fails and later with one that works.
  const isThere = (await server.request('PUT', `${ROUTINES}/${name}`, routine)).ok
  if (!isThere) await server.json('POST', ROUTINES, routine)
  await server.json('POST', `${ROUTINES}/${name}/run`)
}

/** Holds back the assistant's last word about something. */
function holdLastWord() {
  // isAsked settles when the model is asked for the closing words, and the answer stays pending
  // until say. Between the two the follow-up is open, for as long as a test needs.
  const isAsked = Promise.withResolvers<void>()
  const words = Promise.withResolvers<string>()
  lastWord = () => {
    isAsked.resolve()
    return words.promise
  }
  return { isAsked: isAsked.promise, say: words.resolve }
}

const status = () => server.json('GET', STATUS)
const isPublished = (frame: Frame) => typeof frame.sessionId === 'string'
const countInvestigations = (name: string) =>
  model.requests.filter(({ said }) => said.startsWith(`${PROACTIVE_SOURCE_MARKER}\nOza 主动跟进：${name}`))
    .length

/** The assistant's own workspace, with what lists show of it. */
async function readAssistantsWorkspace() {
  const projects: Frame[] = await server.json('GET', '/api/projects')
  const { name } = projects.find(({ type }) => type === 'mivo')!
  const path = `/api/projects/${encodeURIComponent(name)}/sessions`
  return { key: name as string, path, sessions: (await server.json('GET', path)).sessions as Frame[] }
}

/** In which the user has heard of the first routine. */
let talk: Conversation

test('a routine that fails for good is looked into once, unseen, and then told', async () => {
  const word = holdLastWord()
  await runRoutine('周报', 'fail for good')
  await word.isAsked
  // The word is still held here, so the status knows of the work, but neither the sessions nor the
  // active runs may show it.
  expect(await status()).toMatchObject({ sessions: [], work: [{ state: 'investigating' }] })
  expect((await readAssistantsWorkspace()).sessions).toEqual([])
  expect(await server.json('GET', '/api/agent/active-runs')).toEqual({ runs: [] })

  word.say('「周报」没跑成，今天的报告还没有。')
  const { sessionId } = await page.next('mivo-proactive-updated', isPublished)
  // The first frame that mentions the session must be the one that publishes it; an earlier one of
  // another type would have given it away.
  const first = page.frames.findIndex((frame) => JSON.stringify(frame).includes(sessionId))
  expect(page.frames[first]).toMatchObject({ type: 'mivo-proactive-updated' })
  expect(countInvestigations('周报')).toBe(1)
  const { key, path, sessions } = await readAssistantsWorkspace()
  expect(sessions).toMatchObject([{ id: sessionId, displayName: '周报' }])
  const { messages } = await server.json('GET', `${path}/${sessionId}/messages`)
  // The prompt the model got begins with the marker; the history shows the line without it.
  expect(messages[0].message.content).toBe('Oza 主动跟进：周报')
  expect(JSON.stringify(messages)).toContain('今天的报告还没有')

  const unread = async () => (await status()).sessions.map(({ unreadSince }: Frame) => unreadSince)
  expect(await unread()).toEqual([expect.any(String)])
  const read = `${STATUS}/sessions/${sessionId}/read`
  const colleague = { authorization: `Bearer ${addColleague(server)}` }
  expect((await server.request('POST', read, undefined, colleague)).status).toBe(404)
  // It would run as the member, with her mailbox.
  expect((await server.request('POST', `${ROUTINES}/周报/run`, undefined, colleague)).status).toBe(403)
  const theirs = await (await server.request('GET', STATUS, undefined, colleague)).json()
  expect(theirs).toMatchObject({ sessions: [], work: [], blocks: [{ code: 'PROACTIVE_ACCESS_UNAVAILABLE' }] })
  // Still unread: the refused request of the colleague must not have marked it.
  expect(await unread()).toEqual([expect.any(String)])
  expect(await server.json('POST', read)).toEqual({ success: true })
  expect(await unread()).toEqual([null])
  talk = openConversation(page, key, sessionId)
})

test('what the user says there meanwhile waits, and can be taken back', async () => {
  const word = holdLastWord()
  await runRoutine('周报', 'work well')
  await word.isAsked
  // Two sentences wait while the follow-up is open, and the third is turned away. stop then ends
  // the wait of both.
  const [one, two, three] = ['第一句', '第二句', '第三句'].map((words) => talk.say(words))
  expect(await three!.ended).toMatchObject({ type: 'claude-error' })
  expect(JSON.stringify(one!.frames())).toContain('Oza 正在跟进这件事')
  talk.stop()
  expect(await one!.ended).toMatchObject({ type: 'session-aborted' })
  expect(await two!.ended).toMatchObject({ type: 'session-aborted' })

  const last = talk.say('那就好')
  word.say('「周报」已经恢复了。')
  expect(await last.ended).toMatchObject({ exitCode: 0, sessionId: talk.sessionId })
  expect(last.reply()).toContain('You said: 那就好')
  const asked = JSON.stringify(model.requests.map(({ body }) => body))
  // None of the three has reached the model, neither as a prompt nor as history sent along with
  // the last one.
  expect(asked).not.toMatch(/第[一二三]句/)
  expect((await status()).sessions).toMatchObject([
    { firstReplyAt: expect.any(String), unreadSince: null, originInstanceId: expect.any(String) },
  ])
})

test('what it has said when the server is killed is published once, and nothing is asked again', async () => {
  const news = '「日报」没跑成。'
  lastWord = () => news
  await runRoutine('日报', 'fail for good')
  const home = join(server.workspaceRoot, '.system/users')
  const isWritten = () =>
    readdirSync(home, { recursive: true, encoding: 'utf8' }).some(
      (name) =>
        name.endsWith('.jsonl') && readFileSync(join(home, name), 'utf8').includes(`"text":"${news}"`),
    )
  // Polls every 5 ms to kill the server as soon as the words are in a transcript, which leaves
  // little time for anything after that.
  await expect.poll(isWritten, { interval: 5 }).toBe(true)
  await server.kill()
  server = await server.restart()
  await enter()
  await expect.poll(async () => (await status()).sessions.length).toBe(2)
  const { path, sessions } = await readAssistantsWorkspace()
  expect(sessions.map(({ displayName }) => displayName).sort()).toEqual(['周报', '日报'].sort())
  // Still one: the restart published what was written and didn't ask the model again.
  expect(countInvestigations('日报')).toBe(1)

  // Whoever deletes the conversation leaves no copy of what was said there.
  await server.json('DELETE', `${path}/${sessions.find(({ displayName }) => displayName === '日报')!.id}`)
  expect((await status()).sessions).toHaveLength(1)
  // Read straight from the database, since the lists would no longer show a deleted conversation
  // anyway.
  const kept = rows(join(server.workspaceRoot, '.sorvane/proactive.db'), 'SELECT * FROM mivo_attempts')
  expect(JSON.stringify(kept)).not.toContain(news)

  // A new workspace of the same name has failed only once, and its user hears of it in a conversation of its own.
  const finance = (await server.json('GET', '/api/projects')).find(({ id }: Frame) => id === '费用')
  const deletion = { force: true, deleteWorkspace: true }
  await server.json('DELETE', `/api/projects/${encodeURIComponent(finance.name)}`, deletion)
  await server.addWorkspace('费用')
  await runRoutine('周报', 'fail for good')
  await expect.poll(async () => (await status()).sessions.length).toBe(2)
  // Three in all: the failure and the recovery in the first two tests, and this new failure. The
  // history of the former workspace doesn't hold the last one back.
  expect(countInvestigations('周报')).toBe(3)
  const seen = model.requests.flatMap(({ toolResults }) => toolResults.map(({ text }) => text))
  // The last tool result with occurrences is what the latest follow-up got to see. A longer list
  // would mean that failures of the deleted workspace were counted in.
  const { occurrences } = JSON.parse(seen.findLast((text) => text.includes('"occurrences"'))!)
  expect(occurrences).toHaveLength(1)
})

test('one notice says that the AI service refuses the key, until it answers again', async () => {
  const { key } = await readAssistantsWorkspace()
  const notices = async () => (await status()).notices.map(({ reasonCode }: Frame) => reasonCode)
  refusesKey = true
  // Three refused turns, yet one notice; a turn that succeeds removes it.
  for (let count = 0; count < 3; count++) await openConversation(page, key).say('你好').ended
  await expect.poll(notices).toEqual(['ai_auth_failed'])
  refusesKey = false
  await openConversation(page, key).say('你好').ended
  await expect.poll(notices).toEqual([])
})

test('a damaged file costs the duties, and nothing else', async () => {
  const { key } = await readAssistantsWorkspace()
  await server.stop()
  const file = join(server.workspaceRoot, '.sorvane/proactive.db')
  const letter = 'This is a letter and no database. '.repeat(50)
  writeFileSync(file, letter)
  server = await server.restart()
  await enter()
  const chat = openConversation(page, key)
  const turn = chat.say('你好')
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
  expect(turn.reply()).toContain('你好')
  expect((await server.request('GET', '/api/standing-instructions')).ok).toBe(true)
  const { path } = await readAssistantsWorkspace()
  await server.json('DELETE', `${path}/${chat.sessionId}`)
  // The status fails openly with 500, and the file is left as it was found and not replaced by an
  // empty database.
  expect((await server.request('GET', STATUS)).status).toBe(500)
  expect(readFileSync(file, 'utf8')).toBe(letter)
})
