import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import type { TestProject } from 'vitest/node'
import { findAgentProgram } from '../../server/agent/live/agentSdk.ts'
import { cleanVariables } from './cleanVariables.ts'
import { startScriptedModel } from './scriptedModel.ts'

/** On a quiet machine, for which the limits are made. */
const USUAL_ANSWER_MS = 1000
const LONGEST_ANSWER_MS = 20_000

/**
 * Looks once how long an agent program takes to answer here, and stretches all limits by that: a slow machine, or one
 * that is busy with other things, is no fault of the system.
 */
export default async function setup({ config }: TestProject): Promise<void> {
  const slowness = Math.max(1, (await measureAnswer()) / USUAL_ANSWER_MS)
  process.env.TEST_SLOWNESS = String(slowness)
  config.testTimeout *= slowness
  config.hookTimeout *= slowness
  const { poll } = config.expect
  if (poll?.timeout) config.expect = { ...config.expect, poll: { ...poll, timeout: poll.timeout * slowness } }
}

async function measureAnswer(): Promise<number> {
  const program = findAgentProgram()
  if (!program) return 0
  const model = await startScriptedModel()
  const env = cleanVariables({
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'any key',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  })
  mkdirSync(env.HOME!, { recursive: true })
  const startedAt = performance.now()
  const agent = spawn(program, ['--print', 'hello'], { env, stdio: 'ignore', timeout: LONGEST_ANSWER_MS })
  await once(agent, 'exit')
  await model.close()
  return performance.now() - startedAt
}
