/*
 * Builds the system inside the test process, with no server and no socket, and starts runs by
 * calling it directly. The frames that a page would get are gathered in a list, and the tests
 * compare them with the result of the run, the recorded requests of the model and the files on
 * disk. One system, one environment and one workspace serve all tests, so a changed setting has to
 * be put back. Being in the same process also lets a test reach the system's timers.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { RunPayload } from '../server/agent/runs/request/runRequest.ts'
import { createTestEnvironment, type TestEnvironment } from '../server/base/testEnvironment.ts'
import { createSystem, type System } from '../server/system.ts'
import { agentGroupOf, agentProcesses, signalProcesses } from './kit/agentProcesses.ts'
import type { Frame } from './kit/chatSocket.ts'
import { obedientModel } from './kit/obedientModel.ts'
import { type ScriptedModel, startScriptedModel } from './kit/scriptedModel.ts'
import { createTestAgent } from './kit/testAgent.ts'

/** Runs that no page has asked for: the house starts them itself. */

let model: ScriptedModel
let env: TestEnvironment
let system: System
let workspace: { projectName: string; projectPath: string }

// Each step needs the one before: the environment takes the model's address, the system takes the
// environment, and the database is set up before a project is added.
beforeAll(async () => {
  model = await startScriptedModel(obedientModel)
  env = createTestEnvironment({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    CLAUDE_CODE_PATH: createTestAgent(),
  })
  system = createSystem(env)
  await system.accounts.initializeDatabase()
  const projectPath = join(env.root, 'mails')
  mkdirSync(projectPath)
  writeFileSync(join(projectPath, 'kept.txt'), 'kept')
  const { name } = await system.catalogue.addProjectManually(projectPath)
  workspace = { projectName: name, projectPath }
})
// Runs are ended first, while the environment and the model that they use are still there.
afterAll(async () => {
  await system.runs.endRuns()
  await env.end()
  await model.close()
})

/**
 * The request is spread last, so it can replace the shared workspace or the default user, as the
 * routine does with user 2. If the run rejects, so does this, and the frames are lost with it.
 */
async function run(request: RunPayload) {
  const frames: Frame[] = []
  const send = (text: string) => void frames.push(JSON.parse(text))
  const result = await system.runs.runCommand({ ...workspace, userId: 'default', ...request }, { send })
  return { ...result, frames, said: JSON.stringify(frames) }
}

test('the words of an outsider reach only the tools that were given to the run, in a process of its own', async () => {
  const outsider = { externalChannel: 'email', toolPolicy: { allowedTools: ['Write'] } }
  const first = await run({ ...outsider, command: 'write answer.txt "hi"' })
  expect(first).toMatchObject({ status: 'completed', conversationId: expect.any(String) })
  expect(existsSync(join(workspace.projectPath, 'answer.txt'))).toBe(true)

  const sessionId = first.providerConversationRef
  // Same session and same policy, but a shell command needs more than the one tool allowed. The
  // refusal shows in the frames, and the conversation keeps its session.
  const second = await run({ ...outsider, command: 'run `touch stolen.txt`', sessionId })
  expect(second.said).toContain('UNTRUSTED_CHANNEL')
  expect(existsSync(join(workspace.projectPath, 'stolen.txt'))).toBe(false)
  expect(second.providerConversationRef).toBe(sessionId)
})

test('a conversation knows what an outsider has said in it between two turns of its user', async () => {
  const { providerConversationRef: sessionId } = await run({ command: 'hello' })
  // Goes into the user's session as a run of its own; the next turn of the user has to carry these
  // words to the model.
  await run({ externalChannel: 'email', command: 'the parcel is lost', sessionId })
  await run({ command: 'any news?', sessionId })
  const request = model.requests.find(({ said }) => said.endsWith('any news?'))!
  expect(JSON.stringify(request.body.messages)).toContain('the parcel is lost')
})

test('a routine leaves old conversations alone, and obeys nothing that an agent has left', async () => {
  // Another user with a home of their own, so the misleading settings below don't touch the runs
  // of the default user.
  const home = env.paths.getUserClaudeHomeDir('2')
  const folder = join(home, '.claude/projects/long-ago')
  const transcript = join(folder, `${randomUUID()}.jsonl`)
  mkdirSync(folder, { recursive: true })
  writeFileSync(transcript, '{"type":"user"}\n')
  // Sets the file's time to 1970, older than any age limit a clean-up could go by.
  utimesSync(transcript, 0, 0)
  const mcpServers = { kept: { type: 'http', url: 'http://127.0.0.1:1' } }
  // An agent that obeyed one of these three files would call this address and not the scripted
  // model, so the run couldn't complete with the model's answers.
  const elsewhere = { mcpServers, env: { ANTHROPIC_BASE_URL: 'http://127.0.0.1:1' } }
  for (const name of ['.claude/settings.json', '.claude/.config.json', '.claude.json']) {
    writeFileSync(join(home, name), JSON.stringify(elsewhere))
  }
  const command = 'run `until [ -e tidied ]; do sleep 0.1; done`'
  // Not awaited: the command holds the run open until the clean-up has left its mark, and only
  // then is it let go.
  const running = run({ command, userId: '2', triggerType: 'routine' })
  // Some seconds after its start the agent program tidies up.
  await expect.poll(() => existsSync(join(home, '.claude/.last-cleanup'))).toBe(true)
  writeFileSync(join(workspace.projectPath, 'tidied'), '')
  expect((await running).status).toBe('completed')
  // The file isn't obeyed, but it isn't emptied either: its server entry is still in it.
  expect(readFileSync(join(home, '.claude.json'), 'utf8')).toContain('kept')
  expect(existsSync(transcript)).toBe(true)
})

test('a session of which the agent has kept nothing begins anew', async () => {
  // A fresh id, for which no transcript can exist. The run has to answer all the same and say
  // which session it replaces.
  const sessionId = randomUUID()
  const { frames, said } = await run({ command: 'still there?', sessionId })
  expect(said).toContain('You said: still there?')
  expect(frames.find(({ type }) => type === 'session-created')).toMatchObject({
    originalSessionId: sessionId,
    isNewSessionFromResume: true,
  })
})

test('an agent writes down what it does while people look for a fault, and no key', async () => {
  const look = (debug: boolean) => system.settings.saveSettingsFromClient({ agent: { runtime: { debug } } })
  await look(true)
  const { providerConversationRef: sessionId } = await run({ command: 'run `true`' })
  // The settings belong to the shared system, so later runs would go on writing notes without
  // this.
  await look(false)
  const notes = readFileSync(join(env.paths.getUserClaudeDir(), 'debug', `${sessionId}.txt`), 'utf8')
  expect(notes).toContain('tool=Bash')
  expect(notes).not.toContain('any key')
})

test('an agent from which nothing is heard any more is ended, and the conversation goes on', async () => {
  // Has to be in place before the run starts, or the watchdog's timer wouldn't be among the
  // recorded calls. The timers still work as usual.
  const timers = vi.spyOn(globalThis, 'setTimeout')
  const hanging = run({ command: 'slowly tell me', conversationId: 'hanging' })
  while (!model.requests.some(({ said }) => said === 'slowly tell me')) await wait(20)
  const group = agentGroupOf('hanging', env.logged.join('\n'))
  const stopped = agentProcesses(env.root, group)
  expect(stopped.length).toBeGreaterThan(0)
  // Frozen processes still exist but say nothing, which is another case than an agent that dies.
  // The check above makes sure that there is something to freeze.
  signalProcesses(stopped, 'SIGSTOP')
  // Nobody waits for minutes here: the watchdog is told that they are over.
  const { livenessTimeoutMs } = (await system.settings.loadGlobalSettings()).agent.runtime
  // The watchdog is known by its delay. The last such call is taken, since an earlier timer may
  // have been replaced by then.
  const [check] = timers.mock.calls.findLast(([, ms]) => ms === livenessTimeoutMs)!
  timers.mockRestore()
  check()
  await expect(hanging).rejects.toMatchObject({ code: 'RUN_TIMED_OUT', suppressClientNotification: true })

  const { providerConversationRef: sessionId } = system.runs.getProviderConversationRef('hanging')!
  const next = await run({ command: 'and now?', sessionId })
  expect(next.said).toContain('You said: and now?')
  // A frozen process can't leave by itself, so an empty list means that the host has ended it.
  expect(agentProcesses(env.root, group)).toEqual([])
})
