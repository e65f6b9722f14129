import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { Environment } from '../../../base/environment.ts'
import { AGENT_MARK } from '../../../base/processes/agentMark.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import type { AgentVariables } from '../environment/agentVariables.ts'
import { type AgentEnds, createAgentReaper } from './agentReaper.ts'
import { type AgentRuntime, createAgentRuntime } from './agentRuntime.ts'
import { createSpawnAgentProcess, type SpawnAgentProcess } from './spawnAgentProcess.ts'
import { createWall, type Wall } from './wall.ts'

/** How the agent program is started, and that it never outlives the server. */
export interface AgentProcesses extends AgentRuntime, AgentEnds {
  /** Whether the system itself keeps agents away from what is the server's. */
  isWalled(): boolean
  /** For other programs that an agent may have had a say in. */
  behindWall: Wall['around']
  spawnClaudeCodeSdkProcess: SpawnAgentProcess
  /**
   * For a program that otherwise only agents start, and behind the same wall. `untilGone` waits also for what has left
   * its group.
   */
  startToolServer(
    command: string,
    args: readonly string[],
    options: { variables: Variables; cwd?: string },
  ): ChildProcessWithoutNullStreams
}

export function createAgentProcesses(
  env: Environment,
  surroundings: Pick<AgentVariables, 'stripServerSecretsFromEnv'>,
): AgentProcesses {
  const runtime = createAgentRuntime(env.variables)
  const reaper = createAgentReaper(env)
  const wall = createWall(env)
  return {
    ...runtime,
    isWalled: wall.stands,
    behindWall: wall.around,
    untilGone: reaper.untilGone,
    endAgentsOf: reaper.endAgentsOf,
    startToolServer(command, args, options) {
      const mark = `${reaper.house}.${randomUUID()}`
      const variables = { ...options.variables, [AGENT_MARK]: mark }
      const program = wall.around({ command, args })
      const child = env.processes.start(program.command, program.args, {
        ...options,
        variables,
      }) as ChildProcessWithoutNullStreams
      reaper.watch(child, { mark })
      return child
    },
    spawnClaudeCodeSdkProcess: createSpawnAgentProcess(env, { runtime, reaper, wall, surroundings }),
  }
}
