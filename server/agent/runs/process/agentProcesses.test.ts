/*
 * Starts real processes and checks what they get, what they leave behind and what is logged about
 * them. A scripted model stands in for the real one and makes the agent run a chosen shell
 * command, whose output or process id is then examined. Each test has its own environment, model
 * and set of processes; capabilities and log lines are read from these while and after a process
 * runs.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { type ScriptedModel, startScriptedModel } from '../../../../test/kit/scriptedModel.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createTestProcesses, isAlive } from './testProcesses.ts'

let env: TestEnvironment
let model: ScriptedModel
let agents: ReturnType<typeof createTestProcesses>
beforeEach(async () => {
  // The same word is used for each secret in these tests, so one search finds any that gets out.
  env = createTestEnvironment({ JWT_SECRET: 'precious' })
  model = await startScriptedModel()
  agents = createTestProcesses(env)
})
afterEach(async () => {
  await env.end()
  await model.close()
})

/**
 * A turn of the model that asks for one shell command.
 */
const bash = (command: string) => ({
  toolCalls: [{ name: 'Bash', input: { command, description: 'A command' } }],
})

it('starts the agent of a run, whose commands can deliver and read no secret', async () => {
  // The command prints its whole environment, which comes back as the result of the run.
  model.say(bash('env'))
  const run = agents.createRun('c1')
  const said: string[] = []
  // Two secrets that must not get through and a setting that must, all handed over by the same
  // way.
  const added = { SDK_PASSWORD: 'precious', JWT_SECRET: 'precious', MCP_TIMEOUT: '77' }
  // The init message is the moment at which the process surely runs, so its mark and its valid
  // capability are checked there, inside the loop.
  for await (const message of await agents.converse(run, model.url, added)) {
    if (message.type === 'system' && message.subtype === 'init') {
      const { pid } = run.handle.process as ChildProcess
      expect(run.marks).toEqual([{ stage: 'process_spawned', pid }])
      expect(agents.capabilities).toEqual({ 'capability-1': 'valid' })
    }
    if (message.type === 'result' && message.subtype === 'success') said.push(message.result)
  }
  const variables = said.join().split('\n')
  expect(variables).toEqual(
    expect.arrayContaining([
      'MIVO_DELIVERY_CAPABILITY=capability-1',
      'MCP_TIMEOUT=77',
      'MCP_TOOL_TIMEOUT=2000',
    ]),
  )
  // Searches the log as well as the command's output.
  expect(variables.join() + env.logged.join()).not.toContain('precious')
  // Polled, because the end of the messages may come before the capability is taken back.
  await expect.poll(() => agents.capabilities).toEqual({ 'capability-1': 'revoked' })
})

describe.skipIf(process.platform !== 'linux')('nothing is left over', () => {
  /** What the agent waits for, by its id on this side of the wall. */
  const WAITING = 'sleep 300'
  // Finds the command from outside by its working directory and its exact arguments, since the
  // agent tells no process id for it.
  async function commandOf(workingDir: string): Promise<number> {
    const find = () =>
      readdirSync('/proc').filter((id) => {
        // Entries of /proc that are no processes, have just ended or belong to others throw here
        // and count as no match.
        try {
          const isIts = readlinkSync(`/proc/${id}/cwd`) === workingDir
          // The kernel ends each argument with a zero byte, so this is "sleep" and "300" and
          // nothing more.
          return isIts && readFileSync(`/proc/${id}/cmdline`, 'latin1') === 'sleep\x00300\x00'
        } catch {
          return false
        }
      })
    // Exactly one match is needed; the command may take a while to appear, then sleeps long enough
    // to be found again below.
    await expect.poll(find).toHaveLength(1)
    return Number(find()[0])
  }

  it('of an agent that was killed', async () => {
    model.say(bash(WAITING))
    const run = agents.createRun('c1')
    const reply = await agents.converse(run, model.url)
    // The expectation is attached before the kill, so the rejection has a handler when it comes.
    const reading = expect(Array.fromAsync(reply)).rejects.toThrow('SIGKILL')
    // Has to be found before the kill, as afterwards there would be nothing to tell its
    // disappearance from its never having started.
    const command = await commandOf(run.workingDir)
    run.handle.process?.kill('SIGKILL')
    await reading
    await expect.poll(() => isAlive(command)).toBe(false)
  })

  it('of a server that was killed', async () => {
    model.say(bash(WAITING))
    // A process of its own, because it is to die by SIGKILL, which no program can catch: no
    // cleanup code of the server gets to run.
    const server = spawn(
      process.execPath,
      [fileURLToPath(new URL('testServer.ts', import.meta.url)), model.url],
      { env: env.variables, stdio: ['ignore', 'ignore', 'pipe'] },
    )
    let told = ''
    // Reads on until a line consists of two numbers, the process ids; other lines are passed over.
    for await (const line of createInterface(server.stderr)) {
      told = line
      if (/^\d+ \d+$/.test(line)) break
    }
    const pids = [...told.split(' ').map(Number), await commandOf(join(env.root, 'w'))]
    // Shows that all three ran, without which the check after the kill would prove nothing.
    expect(pids.map(isAlive)).toEqual([true, true, true])
    server.kill('SIGKILL')
    await expect.poll(() => pids.map(isAlive)).toEqual([false, false, false])
  })
})

/** Stands in for an agent program. */
const programOf = (script: string) => ({ command: process.execPath, args: ['-e', script], env: {} })

it('tells why a program gave up, however much it has complained before', async () => {
  // Setting exitCode instead of calling exit lets the program write out its million characters and
  // the reason before it ends.
  const script = `console.error('x'.repeat(1e6)); console.error('no such model'); process.exitCode = 1`
  const program = { ...programOf(script), conversationId: 'c1', diagnosticScope: 'SessionTitle' }
  const child = agents.spawnClaudeCodeSdkProcess(program)
  // Nobody reads the output here, and 'close' comes only after the streams have ended.
  child.stdout.resume()
  await once(child, 'close')
  // The reason was written last, so the end of the complaints has to survive; the s flag lets the
  // pattern run across line breaks.
  expect(env.logged.at(-1)).toMatch(/^error \[SessionTitle\].*no such model/s)
})

it('reports a program that cannot be started, and takes back what it was given', async () => {
  const { hook, marks } = agents.createRun('c1')
  const child = hook({ command: '/no/such/program', args: [], env: {}, signal: AbortSignal.timeout(9) })
  // A missing program is told by an event, not by an exception from the call.
  await new Promise<void>((resolve) => child.once('error', () => resolve()))
  expect(env.logged.at(-1)).toMatch(/^error \[AgentDiag\].*ENOENT/s)
  expect(agents.capabilities).toEqual({ 'capability-1': 'revoked' })
  // Without a process there is no 'process_spawned' mark.
  expect(marks).toEqual([])
})
