import type { Environment } from '../../base/environment.ts'
import { type AgentSurroundings, createAgentEnvironment } from './environment/index.ts'
import { createPools, type Pools } from './pools/index.ts'
import type { PreparedSpare } from './pools/spareProcessPool.ts'
import { type AgentProcesses, createAgentProcesses } from './processes/index.ts'
import { createLiveSessions, type LiveSessions } from './sessions/index.ts'

export type { AgentVariables } from './environment/agentVariables.ts'
export type { RuntimeEnvironment, RuntimeEnvironmentKind } from './environment/runtimeEnvironment.ts'
export type { Fingerprint } from './fingerprint.ts'
export type { PreparedSpare, SpareOwner, SpareProcessPool, SpareResult } from './pools/spareProcessPool.ts'
export type { McpStartupService, PrewarmResult } from './pools/warmRuntimes.ts'
export type { AgentRuntime } from './processes/agentRuntime.ts'
export type { AgentProcesses } from './processes/index.ts'
export type { RunMcpTimeouts } from './processes/spawnAgentProcess.ts'
export type { BackgroundSink } from './sessions/backgroundFrames.ts'
export type { LiveSessions } from './sessions/index.ts'
export type { AgentQuery, LiveSessionRuntime } from './sessions/liveSessionRuntime.ts'
export type { AppliedReconcile, OwnToolServer } from './sessions/reconcile.ts'
export type { AskAnswer, BridgeImplementations, SessionBridges } from './sessions/sessionBridges.ts'

/**
 * The agent program and its processes: what they find around them, how they start, which wait, and which live on
 * between turns. Nothing here knows what a turn is; `Prepared` and `Context` are what turns leave here for themselves.
 */
export interface Live<Prepared extends PreparedSpare = PreparedSpare, Context = unknown>
  extends AgentSurroundings,
    AgentProcesses,
    Pools<Prepared>,
    LiveSessions<Context> {}

export function createLive<Prepared extends PreparedSpare, Context>(
  env: Environment,
): Live<Prepared, Context> {
  const surroundings = createAgentEnvironment(env)
  const processes = createAgentProcesses(env, surroundings)
  const pools = createPools<Prepared>(env)
  // After the pools, so that at a stop the conversations end before the processes that wait for one.
  const sessions = createLiveSessions<Context>(env)
  return { ...surroundings, ...processes, ...pools, ...sessions }
}
