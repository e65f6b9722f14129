import type { Environment } from '../../../base/environment.ts'
import type { AgentVariables } from '../environment/agentVariables.ts'
import { createAgentReaper } from './agentReaper.ts'
import { type AgentRuntime, createAgentRuntime } from './agentRuntime.ts'
import { createSpawnAgentProcess, type SpawnAgentProcess } from './spawnAgentProcess.ts'

/** How the agent program is started, and that it never outlives the server. */
export interface AgentProcesses extends AgentRuntime {
  spawnClaudeCodeSdkProcess: SpawnAgentProcess
}

export function createAgentProcesses(
  env: Environment,
  surroundings: Pick<AgentVariables, 'stripServerSecretsFromEnv'>,
): AgentProcesses {
  const runtime = createAgentRuntime(env.variables)
  const reaper = createAgentReaper(env)
  return {
    ...runtime,
    spawnClaudeCodeSdkProcess: createSpawnAgentProcess(env, { runtime, reaper, surroundings }),
  }
}
