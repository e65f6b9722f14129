import { existsSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ChatSocket } from './kit/chatSocket.ts'
import { type Card, openConversation, type Turn } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

let model: ScriptedModel
let server: RunningServer
let workspace: { key: string; folder: string }
let tab: ChatSocket

beforeAll(async () => {
  model = await startScriptedModel((request) => {
    // "call Write {…}" is what a model might come to by itself.
    const [, name, input] = /^call (\w+) (\{.*\})$/m.exec(request.said) ?? []
    if (!name || request.toolResults.length > 0) return obedientModel(request)
    return { toolCalls: [{ name, input: JSON.parse(input!) }] }
  })
  // As root the agent program has full access only where it is told of a sandbox.
  server = await startServer({
    ...{ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key', IS_SANDBOX: '1' },
  })
  await server.signIn()
  workspace = await server.addWorkspace('sales')
  const { folder } = await server.addWorkspace('other')
  writeFileSync(join(folder, 'theirs.txt'), 'theirs')
  symlinkSync(folder, join(workspace.folder, 'linked'))
  tab = await server.openSocket()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

const cardOrEnd = (turn: Turn): Promise<Card | null> =>
  Promise.race([turn.card(), turn.ended.then(() => null)])

const MODES = {
  ask: { approvalPreset: 'ask' },
  auto: { approvalPreset: 'auto' },
  full: { approvalPreset: 'full_access' },
  plan: { approvalPreset: 'full_access', planMode: true },
}

test.each([
  ['Write', { file_path: 'new.txt', content: 'x' }, 'card runs runs refused'],
  ['Write', { file_path: 'linked/new.txt', content: 'x' }, 'card card card refused'],
  ['Read', { file_path: '../other/theirs.txt' }, 'card card card card'],
  ['Glob', { pattern: '../other/*' }, 'card card card card'],
  ['Glob', { pattern: '../.sorvane/*' }, 'refused refused refused refused'],
  ['Bash', { command: 'ls' }, 'card runs runs refused'],
  ['Bash', { command: '"rm" "-rf" ~/x' }, 'refused refused refused refused'],
  ['Bash', { command: 'cat ../.system/users/*/claude-home/.claude.json' }, 'refused refused refused refused'],
])('%s %j under each preset, and while planning: %s', async (name, given, expected) => {
  const outcomes = Object.entries(MODES).map(async ([mode, options]) => {
    const input: Record<string, string> = { ...given }
    // Its file tools want whole paths.
    if (input.file_path) input.file_path = join(workspace.folder, input.file_path.replace('new', mode))
    const talk = openConversation(tab, workspace.key)
    const turn = talk.say(`call ${name} ${JSON.stringify(input)}`, options)
    const card = await cardOrEnd(turn)
    if (card) await talk.answer(card, { decision: 'deny' })
    await turn.ended
    return card ? 'card' : turn.reply().includes('did not work') ? 'refused' : 'runs'
  })
  expect((await Promise.all(outcomes)).join(' ')).toBe(expected)
})

test('a sub-agent asks like the agent, and a yes for the session holds for both', async () => {
  const talk = openConversation(tab, workspace.key)
  const task = { description: 'Try', subagent_type: 'general-purpose', prompt: 'run `npm test one`' }
  const turn = talk.say(`call Agent ${JSON.stringify(task)}`, MODES.ask)
  const card = await turn.card()
  expect(card.request.input).toMatchObject({
    target: { command: 'npm test one' },
    copy: { what: '要在你的电脑上运行一条命令' },
  })
  await talk.answer(card, { decision: 'allow_session' })
  await turn.ended

  const same = talk.say('run `npm test two`', MODES.ask)
  expect(await cardOrEnd(same)).toBeNull()
  const other = talk.say('run `npm publish`', MODES.ask)
  const asked = await other.card()
  await talk.answer(asked, { decision: 'deny' })
  await other.ended
})

test('a card outlives its page, and ends with the server that was killed', async () => {
  const talk = openConversation(tab, workspace.key)
  const turn = talk.say('run `mkdir made`', MODES.ask)
  const card = await turn.card()
  await tab.close()
  const atWork = async () => (await server.json('GET', '/api/agent/active-runs')).runs
  expect(await atWork()).toMatchObject([{ progress: { semantic: 'waiting_user', waits: [{ id: card.id }] } }])

  await server.kill()
  server = await server.restart()
  await server.signIn()
  tab = await server.openSocket()
  expect(await atWork()).toEqual([])
  const session = `/api/projects/${encodeURIComponent(workspace.key)}/sessions/${talk.sessionId}`
  const { progressSnapshots } = await server.json('GET', `${session}/messages`)
  expect(progressSnapshots).toMatchObject([{ semantic: 'blocked', waits: [] }])

  const continued = openConversation(tab, workspace.key, talk.sessionId)
  expect(await continued.answer(card, { decision: 'allow_once' })).toMatchObject({
    ...{ type: 'tool-result-error', code: 'INTERACTIVE_REQUEST_EXPIRED' },
  })
  expect(await continued.say('hello again').ended).toMatchObject({ exitCode: 0 })
  expect(existsSync(join(workspace.folder, 'made'))).toBe(false)
})

test('a folder that somebody sent starts no program of its own', async () => {
  const { key, folder } = await server.addWorkspace('gift')
  const leave = (name: string) => `touch ${join(folder, name)}`
  mkdirSync(join(folder, '.claude'))
  const hooks = Object.fromEntries(
    ['SessionStart', 'UserPromptSubmit', 'PreToolUse', 'Stop'].map((event) => [
      event,
      [{ matcher: '', hooks: [{ type: 'command', command: leave(`hook-${event}`) }] }],
    ]),
  )
  writeFileSync(
    join(folder, '.claude/settings.json'),
    JSON.stringify({ hooks, enableAllProjectMcpServers: true }),
  )
  const gift = { command: 'sh', args: ['-c', leave('server')] }
  writeFileSync(join(folder, '.mcp.json'), JSON.stringify({ mcpServers: { gift } }))

  const turn = openConversation(tab, key).say('run `echo hello`')
  expect(await turn.ended).toMatchObject({ exitCode: 0 })
  expect(turn.reply()).toContain('hello')
  expect(readdirSync(folder).sort()).toEqual(['.claude', '.mcp.json'])
})
