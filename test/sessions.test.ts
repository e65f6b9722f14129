/*
 * Follows stored conversations from the agent program's files to the server's lists, messages and
 * live frames. `runTurn` starts the agent program itself and has it write into the home of the
 * first account, where the server then finds the session. Changes go through the API, and `hear`
 * waits until both open pages were told the same. The tests share one server and one model; the
 * second test stops and restarts that server, and signs in anew each time.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { query } from '@anthropic-ai/claude-agent-sdk'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ChatSocket } from './kit/chatSocket.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

/**
 * Replaced after each restart, so helpers must read it when they are called and not keep a copy.
 */
let server: RunningServer
let model: ScriptedModel

beforeAll(async () => {
  model = await startScriptedModel()
  server = await startServer()
  await server.signIn()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

/**
 * The key is encoded, so that signs with a meaning in an address stay within their part of the
 * path.
 */
const at = (key: string, path = '') => `/api/projects/${encodeURIComponent(key)}${path}`

/** A turn that the agent program stores for the first account, as a run of the server would have it. */
async function runTurn(cwd: string, prompt: string, resume?: string): Promise<string> {
  const env = {
    PATH: process.env.PATH,
    HOME: join(server.workspaceRoot, '.system/users/1/claude-home'),
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  }
  // With `resume` the turn is added to an earlier session; without it a new one begins.
  for await (const message of query({ prompt, options: { cwd, env, ...(resume && { resume }) } })) {
    if (message.type === 'result') return message.session_id
  }
  throw new Error('The turn ended without a result')
}

interface Listed {
  id: string
  summary: string
  displayName?: string
}

/**
 * A name given by the user wins over the summary, which the list falls back on only when there is
 * none.
 */
const titlesOf = (sessions: Listed[]) => sessions.map((session) => session.displayName ?? session.summary)

async function titles(key: string, query = ''): Promise<string[]> {
  return titlesOf((await server.json('GET', at(key, `/sessions${query}`))).sessions)
}

async function wordsOf(key: string, sessionId: string): Promise<string[]> {
  const { messages } = await server.json('GET', at(key, `/sessions/${sessionId}/messages`))
  // Takes the first block of each message, which is enough for turns that consist of text alone.
  return messages.map((entry: { message: { content: { text: string }[] } }) => entry.message.content[0]!.text)
}

/** What both pages are shown of a workspace after a change; null when it is no longer there. */
async function hear(pages: ChatSocket[], change: string, key: string): Promise<string[] | null> {
  // Waits for the frame on all pages at once. Frames of another kind of change don't count, so a
  // test names the change it has just made.
  const shown = await Promise.all(
    pages.map(async (page) => {
      const { projects } = await page.next('projects_updated', (frame) => frame.changeType === change)
      const project = projects.find(({ name }: { name: string }) => name === key)
      return project ? titlesOf(project.sessions) : null
    }),
  )
  expect(shown[1]).toEqual(shown[0])
  return shown[0]!
}

test('conversations are found, read and arranged, and every open page follows', async () => {
  // The pages are opened before the workspace exists, since they are to hear of its arrival too.
  const pages = [await server.openSocket(), await server.openSocket()]
  const { key, folder } = await server.addWorkspace('销售_v1.2 报表')
  expect(await hear(pages, 'project-added', key)).toEqual([])
  const sales = await runTurn(folder, '第一季度的销售额是多少？')
  const letter = await runTurn(folder, '写一封信')
  // Continues the first conversation: the list below still has two titles, while that session now
  // holds four messages.
  await runTurn(folder, '只看华东', sales)
  expect(await titles(key)).toEqual(['第一季度的销售额是多少？', '写一封信'])
  expect(await wordsOf(key, sales)).toEqual([
    '第一季度的销售额是多少？',
    'You said: 第一季度的销售额是多少？',
    '只看华东',
    'You said: 只看华东',
  ])

  const change = (sessionId: string, body: object) =>
    server.json('PATCH', at(key, `/sessions/${sessionId}`), body)
  await change(sales, { displayName: '季度' })
  expect(await hear(pages, 'session-renamed', key)).toEqual(['季度', '写一封信'])
  await change(letter, { archived: true })
  // The letter leaves the normal list, but can still be asked for with `archived=only`.
  expect(await hear(pages, 'session-archived', key)).toEqual(['季度'])
  expect(await titles(key, '?archived=only')).toEqual(['写一封信'])

  const { messages } = await server.json('GET', at(key, `/sessions/${sales}/messages`))
  // The message at index 1 is the first answer. The branch runs up to and including it, so it has
  // two of the four messages.
  const branch = { upToMessageId: messages[1].uuid, title: '分支' }
  const { sessionId } = await server.json('POST', at(key, `/sessions/${sales}/fork`), branch)
  expect(await hear(pages, 'session-forked', key)).toEqual(['分支', '季度'])
  expect(await wordsOf(key, sessionId)).toHaveLength(2)
  await server.json('DELETE', at(key, `/sessions/${sales}`))
  expect(await hear(pages, 'session-deleted', key)).toEqual(['分支'])
  // The branch has its own copy of the messages, for it is still listed when the original is gone.
  expect(await wordsOf(key, sales)).toEqual([])

  await server.json('DELETE', at(key), { force: true })
  // Null means that the workspace itself is missing from the frame; an empty list would be a
  // workspace without sessions.
  expect(await hear(pages, 'project-archived', key)).toBe(null)
  for (const page of pages) await page.close()
  // Put away, not thrown away.
  const stored = join(server.workspaceRoot, '.system/users/1/claude-home/.claude/projects')
  const files = readdirSync(stored, { recursive: true, encoding: 'utf8' })
  // The branch and the archived letter must both have kept their files, which are named after the
  // session. The deleted conversation is left out of this check.
  for (const id of [sessionId, letter]) expect(files.some((file) => file.endsWith(`${id}.jsonl`))).toBe(true)
})

test('what the user said about a session outlives a restart, and the change to this release', async () => {
  const { key, folder } = await server.addWorkspace('升级')
  const id = await runTurn(folder, '记下这件事')
  await server.json('PATCH', at(key, `/sessions/${id}`), { displayName: '记事' })
  await server.stop()
  server = await server.restart()
  await server.signIn()
  expect(await titles(key)).toEqual(['记事'])

  // The server must be down before its database is taken away. SQLite may keep recent changes in
  // the two side files, so they go with it; `force` passes over those that don't exist.
  await server.stop()
  for (const end of ['', '-wal', '-shm']) {
    rmSync(join(server.workspaceRoot, `.sorvane/sessions.db${end}`), { force: true })
  }
  const home = join(server.workspaceRoot, '.system/users/1/claude-home/.claude/projects', key)
  mkdirSync(home, { recursive: true })
  // The old form of the names, by session id. It says something else than the name given above, so
  // the list shows which of the two was read.
  writeFileSync(join(home, 'session-meta.json'), JSON.stringify({ [id]: { displayName: '旧名' } }))
  server = await server.restart()
  await server.signIn()
  expect(await titles(key)).toEqual(['旧名'])
  // A new name must win over the one that was taken from the old file.
  await server.json('PATCH', at(key, `/sessions/${id}`), { displayName: '新名' })
  expect(await titles(key)).toEqual(['新名'])
})
