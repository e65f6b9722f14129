import type { Environment } from '../../../../base/environment.ts'
import type { MakeTools } from '../../../runs/mcp/toolServers/toolServerRun.ts'
import { createDelegatedWorkServer, type DelegatedWorkServerNeeds } from './delegatedWorkServer.ts'
import { createTakeoverServer, type TakeoverServerNeeds } from './takeoverServer.ts'
import { createWorkServer, type WorkServerNeeds } from './workServer.ts'

export type WorkToolServersNeeds = DelegatedWorkServerNeeds & TakeoverServerNeeds & WorkServerNeeds

/** The tools around delegated work: for whoever gives it away, carries it out, or takes it over. */
export const createWorkToolServers = ({ log }: Pick<Environment, 'log'>, needs: WorkToolServersNeeds) =>
  ({
    'mivo-work': createWorkServer(log, needs),
    'delegated-work': createDelegatedWorkServer(log, needs),
    'mivo-takeover': createTakeoverServer(log, needs),
  }) satisfies Record<string, MakeTools>
