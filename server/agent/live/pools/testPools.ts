/*
 * Sets up what the pool tests share: a test environment, a scripted model in place of the real
 * one, the pools, and agent options that lead real child processes to that model. Each child is
 * noted in one list as it starts, through which tests count, kill and await processes. Callers
 * finish with `end`.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { startScriptedModel } from '../../../../test/kit/scriptedModel.ts'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { type AgentSdk, loadAgentSdk, type Options, type Query } from '../agentSdk.ts'
import { createPools } from './index.ts'
import type { PreparedSpare } from './spareProcessPool.ts'

/** A spare as the SDK makes it. */
export interface RealSpare extends PreparedSpare {
  spare: Awaited<ReturnType<AgentSdk['prewarm']>>
}

/** The pools beside real agent processes that talk to a scripted model. */
export async function createTestPools() {
  const env = createTestEnvironment()
  const model = await startScriptedModel()
  // A fixed reading keeps the host's memory out of the result; 4000 is well above the 772 MB (260
  // + 512) that spares need by default.
  const pools = createPools<RealSpare>(env, { readMemoryMb: () => 4000 })
  const folder = join(env.root, 'workspace')
  mkdirSync(folder)
  const { prewarm, startup } = await loadAgentSdk()
  const children: ChildProcessWithoutNullStreams[] = []

  const options: Options = {
    cwd: folder,
    permissionMode: 'default',
    canUseTool: async () => ({ behavior: 'deny', message: 'Not expected here' }),
    spawnClaudeCodeProcess({ command, args, cwd = folder, env: childVariables }) {
      const child = env.processes.start(command, args, { cwd, variables: childVariables })
      // The SDK alone listens for its end more than ten times.
      child.setMaxListeners(20)
      children.push(child as ChildProcessWithoutNullStreams)
      return child as ChildProcessWithoutNullStreams
    },
    env: {
      PATH: env.variables.PATH,
      HOME: env.variables.HOME,
      ANTHROPIC_BASE_URL: model.url,
      ANTHROPIC_API_KEY: 'any',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    },
  }

  return {
    env,
    model,
    pools,
    folder,
    children,
    options,
    startup,

    /** Starts an agent that has no conversation yet. */
    async createSpare(): Promise<RealSpare> {
      // The start gets no folder; the fingerprint names it instead, for comparison when the spare
      // is claimed.
      const { cwd: _, ...hostLevel } = options
      return { spare: await prewarm({ options: hostLevel }), fingerprint: { workspace: folder } }
    },

    // A child killed by a signal keeps a null exitCode, so both fields must be null.
    alive: () => children.filter((child) => child.exitCode === null && child.signalCode === null).length,

    async end() {
      await env.end()
      await model.close()
    },
  }
}

/** The reply to the first message; the agent ends with it. */
export async function replyOf(reply: Query): Promise<string> {
  // Skips everything before the result. A failed result comes back as its joined errors, so a text
  // comparison shows them.
  for await (const message of reply) {
    if (message.type !== 'result') continue
    reply.close()
    return message.subtype === 'success' ? message.result : message.errors.join()
  }
  throw new Error('The agent ended without a result')
}
