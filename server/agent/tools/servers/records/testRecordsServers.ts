/*
 * Sets up the records server and the ledger server for tests, on one shared set of datasets,
 * ledger and permissions. What a test changes through the returned fixtures is therefore what the
 * tools see on their next call. The records server is started at once, a ledger server only when a
 * test asks for it through startLedger. Both run at the same place: the workspace "sales" with the
 * employee "employee-1". Whoever calls this has to call end() afterwards.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Variables } from '../../../../base/processes/processes.ts'
import { asNeighbours } from '../../../../base/testNeighbours.ts'
import { createTestConfirmation } from '../../../../records/datasets/confirmation/testConfirmation.ts'
import { createTestPermissions } from '../../../permissions/testPermissions.ts'
import { createTelemetry } from '../../../progress/telemetry/index.ts'
import type { MakeTools } from '../../../runs/mcp/toolServers/toolServerRun.ts'
import { applyTurnRefUpdate } from '../../../runs/request/sessionTurnRef.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import type { LedgerServerNeeds } from './ledger/ledgerSession.ts'
import { createLedgerServer } from './ledgerServer.ts'
import { createRecordsServer } from './recordsServer.ts'
import type { RecordsServerNeeds } from './recordsSession.ts'

/** What a skill declares that stamps facts about the roster. */
export const ROSTER_CHECK = {
  type: 'roster.check',
  description: '花名册核对',
  subjectKeyRule: '工号',
  fieldHints: { level: '职级' },
  declaredBy: 'hr-skill',
}

/** Both servers on real records, a real ledger and real permissions, in the installation of "org-1". */
export async function startRecordsServers(variables: Variables = {}) {
  const known = createTestConfirmation(variables)
  const given = createTestPermissions()
  const { env, datasets, ledger } = known
  const workspacePath = join(env.root, 'sales')
  mkdirSync(workspacePath)
  const catalogue = {
    listProjectsMetadata: async (): Promise<{ id: string; name: string; displayName: string }[]> => [
      { id: 'sales', name: 'sales-key', displayName: '销售部' },
    ],
  }
  const { permissions } = given
  const telemetry = createTelemetry(env)
  const needs = asNeighbours<LedgerServerNeeds & RecordsServerNeeds>({
    datasets,
    ledger,
    catalogue,
    permissions,
    progress: { telemetry },
  })
  const servers = { records: createRecordsServer(env, needs), ledger: createLedgerServer(env, needs) }
  const place = {
    workspacePath,
    projectName: 'sales-key',
    employee: { employeeId: 'employee-1', name: '小林', skills: [], directiveVersion: 1 },
  }
  // Starts a ledger server for which the given fact types count as declared; without an argument
  // that is the roster check alone.
  const startLedger = (factTypes: object[] = [ROSTER_CHECK]) => {
    const makeTools: MakeTools = (run) => {
      // The fact types have to be on the turn ref before the server makes its tools from the run.
      applyTurnRefUpdate(run.turnRef, { runtimeGatewayContext: { projection: { ledger: { factTypes } } } })
      return servers.ledger(run)
    }
    return startTestToolServer('ledger', makeTools, place)
  }
  const records = await startTestToolServer('records', servers.records, place)
  // The spread stands first, so that the end() below replaces the one of the confirmation fixture,
  // which it calls itself.
  return {
    ...known,
    catalogue,
    servers,
    records,
    startLedger,
    workspacePath,
    permissions,
    telemetry,
    // Goes from the user to what is used: the server stops before the permissions and the records
    // that its tools work on.
    async end() {
      await records.end()
      await given.end()
      await known.end()
    },
  }
}
