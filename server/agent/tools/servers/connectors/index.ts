/*
 * Builds two tool servers right away, not at a run's first call, and keys them by server name. One
 * needs object feeds both factories, while the log goes to the database server alone. Each value
 * still waits for a run before it makes tools.
 */
import type { Environment } from '../../../../base/environment.ts'
import type { MakeTools } from '../../../runs/mcp/toolServers/toolServerRun.ts'
import {
  type ActivationServerNeeds,
  CONNECTOR_ACTIVATION_MCP_SERVER_NAME,
  createActivationServer,
} from './activationServer.ts'
import { createDatabaseServer, type DatabaseServerNeeds } from './databaseServer.ts'

export type ConnectorToolServersNeeds = ActivationServerNeeds & DatabaseServerNeeds

/** The tools with which an agent reaches what somebody has connected. */
export const createConnectorToolServers = (
  { log }: Pick<Environment, 'log'>,
  needs: ConnectorToolServersNeeds,
) =>
  ({
    database: createDatabaseServer(log, needs),
    [CONNECTOR_ACTIVATION_MCP_SERVER_NAME]: createActivationServer(needs),
  }) satisfies Record<string, MakeTools>
