import type { Environment } from '../../base/environment.ts'
import type { PreparedSession, Turn } from '../runs/turn/index.ts'
import { type AgentSurroundings, createAgentEnvironment } from './environment/index.ts'
import { createPools, type Pools, type PoolsNeeds } from './pools/index.ts'
import { createLiveSessions, type LiveSessions } from './sessions/index.ts'
import { createTitles, type Titles, type TitlesNeeds } from './titles/index.ts'

export type LiveNeeds = PoolsNeeds & TitlesNeeds

/** Agent processes beyond a single turn: what they find around them, which wait, and which live on. */
export interface Live extends AgentSurroundings, Pools<PreparedSession>, LiveSessions<Turn>, Titles {}

export function createLive(env: Environment, needs: LiveNeeds): Live {
  const pools = createPools<PreparedSession>(env, needs)
  return {
    ...createAgentEnvironment(env),
    ...pools,
    // After the pools, so that at a stop the conversations end before the processes that wait for one.
    ...createLiveSessions<Turn>(env),
    ...createTitles(env, needs),
  }
}
