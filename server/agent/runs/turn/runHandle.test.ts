/*
 * Checks how a run handle ends what belongs to its run, against real child processes and the real
 * agent program talking to a scripted model. Stubborn Node children show both sides of the
 * escalation: a forced kill, and an exit in their own time. The other tests cover a stop in
 * mid-reply and the clearing of timers.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type ScriptedModel, startScriptedModel } from '../../../../test/kit/scriptedModel.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { loadAgentSdk } from '../../live/agentSdk.ts'
import { createRunHandle } from './runHandle.ts'

let env: TestEnvironment
let model: ScriptedModel
beforeAll(async () => {
  env = createTestEnvironment()
  model = await startScriptedModel()
})
afterAll(async () => {
  await model.close()
  await env.end()
})

/** A program that says when it is ready and how often it was asked to end. */
async function startStubborn(onTerm: string) {
  const script = `process.on('SIGTERM', () => { ${onTerm} }); setInterval(() => {}, 1000); console.log('ready')`
  const child = spawn(process.execPath, ['-e', script])
  // "ready" is printed after the SIGTERM handler is installed; a signal sent earlier would end the
  // child by default.
  await once(child.stdout, 'data')
  return { child, exited: once(child, 'exit') as Promise<[number | null, string | null]> }
}

it('ends a process that does not listen, even after its run is cleaned up', async () => {
  const { child, exited } = await startStubborn('')
  const handle = createRunHandle({ conversationId: 'c1' }).setProcess(child)
  await handle.abort({ forceKillDelayMs: 100 })
  const escalation = handle.forceKillTimer
  await handle.abort({ forceKillDelayMs: 100 })
  // A second abort keeps the first timer, so asking again doesn't put off the kill.
  expect(handle.forceKillTimer).toBe(escalation)
  // Clears the run's timers and lets go of the process, but the pending kill isn't among those
  // timers and still fires.
  handle.cleanup()
  expect(await exited).toEqual([null, 'SIGKILL'])
})

it('gives a process the time to end by itself', async () => {
  const { child, exited } = await startStubborn('setTimeout(() => process.exit(7), 100)')
  await createRunHandle().setProcess(child).abort({ forceKillDelayMs: 5000 })
  // The child leaves with code 7 about 100 ms after the request, long before the 5000 ms are up,
  // so no signal is recorded.
  expect(await exited).toEqual([7, null])
})

it('stops the agent program in the middle of its reply', async () => {
  model.say({ text: 'Let me think. '.repeat(400), pauseMs: 20 })
  const handle = createRunHandle()
  let exited: Promise<unknown> | undefined
  const { query } = await loadAgentSdk()
  const reply = query({
    prompt: 'Hello',
    options: {
      abortController: handle.abortController,
      includePartialMessages: true,
      env: {
        PATH: process.env.PATH,
        HOME: env.root,
        ANTHROPIC_BASE_URL: model.url,
        ANTHROPIC_API_KEY: 'any',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      },
      // Spawning here gives the handle the very process that it has to end, and the test its exit.
      spawnClaudeCodeProcess({ command, args, cwd, env: variables }) {
        const child = spawn(command, args, { cwd, env: variables, stdio: ['pipe', 'pipe', 'ignore'] })
        exited = once(child, 'exit')
        handle.setProcess(child)
        return child
      },
    },
  })
  handle.setQuery(reply)

  const read = async () => {
    // Further events may call abort again, which does no harm.
    for await (const { type } of reply) if (type === 'stream_event') await handle.abort()
  }
  await expect(read()).rejects.toThrow('aborted')
  // The rejected reply alone doesn't prove that the process is gone.
  await exited
})

it('stops what ticks', async () => {
  const handle = createRunHandle()
  let ticks = 0
  handle.addTimer(setInterval(() => ticks++, 1))
  // Runs before the first tick can, so the count stays at 0 through the 20 ms that follow.
  handle.cleanup()
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(ticks).toBe(0)
})
