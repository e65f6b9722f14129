/*
 * Puts the parts of an agent's surroundings together into one object by spreading the methods of
 * each. One instance of the tool logs serves the daily cleanup, the departure of a workspace and
 * the returned `removeToolLogs`. Calling it also registers a handler for departing workspaces, so
 * it has an effect beyond its result.
 */
import type { Environment } from '../../../base/environment.ts'
import { type AgentRuntimeHome, createAgentRuntimeHome } from './agentRuntimeHome.ts'
import { type AgentVariables, createAgentVariables } from './agentVariables.ts'
import { createExecutionDomainKeychain, type ExecutionDomainKeychain } from './executionDomainKeychain.ts'
import { createRunScratchDir, type RunScratchDir } from './runScratchDir.ts'
import { createRuntimeEnvironment, type RuntimeEnvironment } from './runtimeEnvironment.ts'
import { createScratchCleanup, type ScratchCleanup } from './scratchCleanup.ts'
import { createToolLogs, type ToolLogs } from './toolLogs.ts'

/** What an agent finds around it: variables, a temporary folder, a keychain; and where the server itself runs. */
export interface AgentSurroundings
  extends AgentRuntimeHome,
    AgentVariables,
    ExecutionDomainKeychain,
    RunScratchDir,
    ScratchCleanup,
    RuntimeEnvironment,
    Pick<ToolLogs, 'removeToolLogs'> {}

export function createAgentEnvironment(env: Environment): AgentSurroundings {
  const toolLogs = createToolLogs(env)
  const scratch = createRunScratchDir(env)
  // Scratch folders are named after user and folder together, so each user's is removed
  // separately; the tool logs are asked for by folder alone, once.
  env.departures.workspace.add(async ({ folder, users }) => {
    for (const userId of users) await scratch.removeRunScratchDir({ userId, workingDir: folder })
    await toolLogs.removeToolLogs(folder)
  })
  return {
    ...createAgentRuntimeHome(env),
    ...createAgentVariables(env),
    ...createExecutionDomainKeychain(env),
    ...scratch,
    ...createScratchCleanup(env, toolLogs),
    ...createRuntimeEnvironment(env),
    removeToolLogs: toolLogs.removeToolLogs,
  }
}
