import type { Environment } from '../../../base/environment.ts'
import { type AgentRuntimeHome, createAgentRuntimeHome } from './agentRuntimeHome.ts'
import { type AgentVariables, createAgentVariables } from './agentVariables.ts'
import { createExecutionDomainKeychain, type ExecutionDomainKeychain } from './executionDomainKeychain.ts'
import { createRunScratchDir, type RunScratchDir } from './runScratchDir.ts'
import { createRuntimeEnvironment, type RuntimeEnvironment } from './runtimeEnvironment.ts'
import { createScratchCleanup, type ScratchCleanup } from './scratchCleanup.ts'

/** What an agent finds around it: variables, a temporary folder, a keychain; and where the server itself runs. */
export interface AgentSurroundings
  extends AgentRuntimeHome,
    AgentVariables,
    ExecutionDomainKeychain,
    RunScratchDir,
    ScratchCleanup,
    RuntimeEnvironment {}

export function createAgentEnvironment(env: Environment): AgentSurroundings {
  return {
    ...createAgentRuntimeHome(env),
    ...createAgentVariables(env),
    ...createExecutionDomainKeychain(env),
    ...createRunScratchDir(env),
    ...createScratchCleanup(env),
    ...createRuntimeEnvironment(env),
  }
}
