/*
 * Builds the records and ledger tool servers from one environment and one set of needs, and
 * returns them under the names by which they are known.
 */
import type { Environment } from '../../../../base/environment.ts'
import type { MakeTools } from '../../../runs/mcp/toolServers/toolServerRun.ts'
import type { LedgerServerNeeds } from './ledger/ledgerSession.ts'
import { createLedgerServer } from './ledgerServer.ts'
import { createRecordsServer } from './recordsServer.ts'
import type { RecordsServerNeeds } from './recordsSession.ts'

/**
 * One object serves both servers, so it has to meet the needs of each.
 */
export type RecordsToolServersNeeds = RecordsServerNeeds & LedgerServerNeeds

/** The tools with which an agent works on what the organisation has on record. */
export const createRecordsToolServers = (
  env: Pick<Environment, 'log' | 'paths'>,
  needs: RecordsToolServersNeeds,
) =>
  ({
    records: createRecordsServer(env, needs),
    ledger: createLedgerServer(env, needs),
  }) satisfies Record<string, MakeTools>
