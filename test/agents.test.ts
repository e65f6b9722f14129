/*
 * Drives real agent processes against a scripted model and looks at what a conversation gets back
 * when something hangs, is refused or belongs to another user. The first three tests share one
 * server, workspace and socket, with the model started first because the server's settings need
 * its address. They find the agents as processes under the workspace root, stop them by signal and
 * poll until none is left. The remaining tests go through inSystem, which builds a system of its
 * own inside the test process, hands it to the test and checks afterwards that no agent outlived
 * it.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createTestEnvironment } from '../server/base/testEnvironment.ts'
import { createSystem, type System } from '../server/system.ts'
import { agentGroupOf, agentProcesses, signalProcesses } from './kit/agentProcesses.ts'
import type { ChatSocket } from './kit/chatSocket.ts'
import { openConversation } from './kit/conversation.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'
import { createTestAgent } from './kit/testAgent.ts'

/** What a user notices of agents that hang, of tool servers that hang, and of a key that is wrong. */

const KEY = 'sk-good'
let model: ScriptedModel
let server: RunningServer
let workspace: { key: string; folder: string }
let tab: ChatSocket

beforeAll(async () => {
  model = await startScriptedModel((request) => {
    // The key comes in x-api-key or, when that header is absent, in authorization. Comparing only
    // the end covers both: "Bearer sk-good" passes like "sk-good", while "sk-wrong" gets the 401.
    const { authorization, 'x-api-key': key = authorization } = request.headers
    const isRight = String(key).endsWith(KEY)
    return isRight ? obedientModel(request) : { error: { status: 401, message: 'invalid x-api-key' } }
  })
  server = await startServer({
    KAVRO_SECRET_STORE: 'file',
    KAVRO_LIVE_SESSION_IDLE_TTL_MS: '3000',
    KAVRO_LIVE_SESSION_REAP_INTERVAL_MS: '1000',
  })
  await server.signIn()
  await useKey(KEY)
  workspace = await server.addWorkspace('work')
  tab = await server.openSocket()
})
afterAll(async () => {
  await server.stop()
  await model.close()
})

/**
 * Reads the whole settings, changes the one provider in place and writes everything back; the key
 * travels apart, under the provider's id. Without a deepseek entry Object.assign throws, so the
 * setup fails here and not in a later test.
 */
async function useKey(key: string): Promise<void> {
  const { config } = await server.json('GET', '/api/settings/global')
  const provider = config.agent.providers.find(({ type }: { type: string }) => type === 'deepseek')
  Object.assign(provider, { enabled: true, baseUrl: model.url, model: 'scripted-small' })
  await server.json('PUT', '/api/settings/global', { config, providerSecrets: { [provider.id]: key } })
}

/**
 * A function, because the server exists only after beforeAll and expect.poll has to look afresh at
 * every try.
 */
const agents = () => agentProcesses(server.workspaceRoot)
/** Stops them where they are, and answers how many there were. */
function hang(pids: number[]): number {
  // SIGSTOP cannot be caught or ignored: the process stays in the process list but does nothing
  // more.
  signalProcesses(pids, 'SIGSTOP')
  return pids.length
}

test('a wrong key is told at once, and the right one serves the same conversation', async () => {
  const talk = openConversation(tab, workspace.key)
  expect(await talk.say('hello').ended).toMatchObject({ exitCode: 0 })

  await useKey('sk-wrong')
  const refused = talk.say('are you there?')
  expect(await refused.ended).toMatchObject({ exitCode: 1, upstreamError: { kind: 'auth', status: 401 } })
  // The array pattern also fixes the length, so the refusal must be told exactly once.
  const errors = refused.frames().filter(({ type }) => type === 'claude-error')
  expect(errors).toMatchObject([{ error: expect.stringContaining('请检查 API Key') }])

  await useKey(KEY)
  const next = talk.say('and now?')
  expect(await next.ended).toMatchObject({ exitCode: 0, sessionId: talk.sessionId })
  expect(next.reply()).toContain('and now?')
})

test('agents that hang while they wait cost their conversations nothing, and are gone after a while', async () => {
  const talk = openConversation(tab, workspace.key)
  const { conversationId } = await talk.say('hello').ended
  // The group is looked up by conversation, so agents left over from the test before are not the
  // ones stopped. A count above zero proves that something was really frozen.
  const group = agentGroupOf(conversationId, server.output())
  expect(hang(agentProcesses(server.workspaceRoot, group))).toBeGreaterThan(0)
  expect(await talk.say('and now?').ended).toMatchObject({ exitCode: 0, sessionId: talk.sessionId })

  // Waiting for an empty list also makes sure that the agents stopped further down are those of
  // the prewarming.
  await expect.poll(agents).toEqual([])
  tab.send({ type: 'prewarm-session', options: { projectName: workspace.key } })
  await expect.poll(() => server.output()).toContain('prepared: true')
  expect(hang(agents())).toBeGreaterThan(0)
  expect(await openConversation(tab, workspace.key).say('hello').ended).toMatchObject({ exitCode: 0 })
  await expect.poll(agents).toEqual([])
})

test('what an agent leaves behind ends with it', async () => {
  const talk = openConversation(tab, workspace.key)
  // setsid gives the sleep a session and process group of its own, so a signal to the agent's
  // group would not reach it. At 600 seconds it would not end by itself in time either.
  await talk.say('run `setsid sleep 600 > /dev/null 2>&1 &`').ended
  expect(agents().length).toBeGreaterThan(1)
  await expect.poll(agents).toEqual([])
})

/** Runs that no page has asked for, in a system of this process. */
async function inSystem(
  tryOut: (
    system: System,
    request: { projectName: string; projectPath: string; userId: string },
  ) => Promise<void>,
): Promise<void> {
  const env = createTestEnvironment({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: KEY,
    CLAUDE_CODE_PATH: createTestAgent(),
  })
  const system = createSystem(env)
  try {
    await system.accounts.initializeDatabase()
    const projectPath = join(env.root, 'work')
    mkdirSync(projectPath)
    const { name: projectName } = await system.catalogue.addProjectManually(projectPath)
    await tryOut(system, { projectName, projectPath, userId: '1' })
  } finally {
    await system.runs.endRuns()
    await env.end()
  }
  // Reached only if the test passed, since an error leaves through the finally block; by then the
  // runs have been ended.
  expect(agentProcesses(env.root)).toEqual([])
}

test('a tool server that never answers does not hold up the reply', () =>
  inSystem(async (system, request) => {
    // The sleep starts like any tool server but never writes an answer, so a run that waited for
    // it would be held up.
    system.mcp.readEffectiveMcpServersSync = () => ({ deaf: { command: 'sleep', args: ['600'] } })
    const run = await system.runs.runCommand({ ...request, command: 'hello' }, { send() {} })
    expect(run.status).toBe('completed')
  }))

test('nobody steers or stops the turn of another user', () =>
  inSystem(async ({ runs, sessions }, request) => {
    const conversationId = 'of the first'
    const turn = { ...request, conversationId, command: 'slowly tell me' }
    // Not awaited, because the turn has to be under way while others try to reach it.
    const running = runs.runCommand(turn, { send() {} })
    const isAsked = () => model.requests.some(({ said }) => said === turn.command)
    // Until the model has heard the command, steering could fail for want of a turn and prove
    // nothing about users.
    await expect.poll(isAsked).toBe(true)
    const words = { text: 'do as I say' }
    expect(await runs.steerConversation(conversationId, { ...words, userId: 2 })).toMatchObject({
      ok: false,
    })
    expect(await runs.abortConversation(conversationId, { userId: 2 })).toBe(false)
    // The deletion by user 2 has no result to check here; that the turn can still be steered
    // afterwards shows it had no effect on it. The turn was started by '1' as text and is steered
    // by the number 1, so both must count as one user.
    await sessions.deleteSession(request.projectName, conversationId, 2)
    expect(await runs.steerConversation(conversationId, { ...words, userId: 1 })).toMatchObject({
      ok: true,
    })
    expect(await runs.abortConversation(conversationId, { userId: 1 })).toBe(true)
    expect(await running).toMatchObject({ status: 'aborted' })
  }))
