import type { Environment } from '../../../base/environment.ts'
import type { OptionsParts } from '../options/parts.ts'
import { createAgentReaper } from './agentReaper.ts'
import { type AgentRuntime, createAgentRuntime } from './agentRuntime.ts'
import { createSpawnAgentProcess, type SpawnAgentNeeds, type SpawnAgentProcess } from './spawnAgentProcess.ts'
import { createSpawnHooks, type SpawnHookNeeds } from './spawnHook.ts'
import { resolveTurnDeliveryRun } from './turnDelivery.ts'

export type AgentProcessesNeeds = SpawnAgentNeeds & SpawnHookNeeds

/** How the agent program is started, and that it never outlives the server. */
export interface AgentProcesses extends AgentRuntime, Pick<OptionsParts, 'createSpawnHook'> {
  /** For agents that belong to no turn; a turn's come from its spawn hook. */
  spawnClaudeCodeSdkProcess: SpawnAgentProcess
  resolveTurnDeliveryRun: typeof resolveTurnDeliveryRun
}

export function createAgentProcesses(
  env: Environment,
  needs: AgentProcessesNeeds,
  parts: { isAbortLikeError(error: unknown): boolean },
): AgentProcesses {
  const runtime = createAgentRuntime(env.variables)
  const reaper = createAgentReaper(env)
  const spawnClaudeCodeSdkProcess = createSpawnAgentProcess(env, needs, { runtime, reaper, ...parts })
  return {
    ...runtime,
    spawnClaudeCodeSdkProcess,
    createSpawnHook: createSpawnHooks(needs, spawnClaudeCodeSdkProcess),
    resolveTurnDeliveryRun,
  }
}
