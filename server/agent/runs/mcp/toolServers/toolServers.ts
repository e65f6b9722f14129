import type { Environment } from '../../../../base/environment.ts'
import {
  type ArtifactToolServersNeeds,
  createArtifactToolServers,
} from '../../../tools/servers/artifacts/index.ts'
import {
  type ConnectorToolServersNeeds,
  createConnectorToolServers,
} from '../../../tools/servers/connectors/index.ts'
import {
  createRecordsToolServers,
  type RecordsToolServersNeeds,
} from '../../../tools/servers/records/index.ts'
import {
  createRoutineAdminServer,
  type RoutineAdminServerNeeds,
} from '../../../tools/servers/routines/routineAdminServer.ts'
import { createWorkToolServers, type WorkToolServersNeeds } from '../../../tools/servers/work/index.ts'
import {
  createWorkspaceToolServers,
  type WorkspaceToolServersNeeds,
} from '../../../tools/servers/workspace/index.ts'
import { createAskTool } from '../../decisions/questions/askTool.ts'
import { INTERACTION_SERVER } from '../../decisions/questions/interactiveTools.ts'
import type { MakeTools } from './toolServerRun.ts'

/** What the servers below are made of; each adds the subsystem that its tools call. */
export type ToolServersNeeds = WorkspaceToolServersNeeds &
  RecordsToolServersNeeds &
  ArtifactToolServersNeeds &
  ConnectorToolServersNeeds &
  RoutineAdminServerNeeds &
  WorkToolServersNeeds

/** The host's own tool servers by name, each with what makes its tools. A run is offered only what stands here. */
export type HostToolServers = Readonly<Record<string, MakeTools>>

export const createToolServers = (
  needs: ToolServersNeeds,
  /** Without it nothing stands here but the server that asks questions. */
  env?: Environment,
): HostToolServers => ({
  [INTERACTION_SERVER]: ({ sessionBridges }) => [createAskTool(sessionBridges.interaction)],
  ...(env && createWorkspaceToolServers(env, needs)),
  ...(env && createRecordsToolServers(env, needs)),
  ...(env && createConnectorToolServers(env, needs)),
  ...(env && { 'routine-admin': createRoutineAdminServer(env.log, needs) }),
  ...(env && createWorkToolServers(env, needs)),
  ...(env && createArtifactToolServers(env, needs)),
})
