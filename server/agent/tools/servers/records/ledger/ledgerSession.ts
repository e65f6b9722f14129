import type { Log } from '../../../../../base/log.ts'
import type { Datasets } from '../../../../../records/datasets/index.ts'
import type { Ledger } from '../../../../../records/ledger/index.ts'
import type { ToolServerActor } from '../../../../runs/mcp/toolServers/toolServerRun.ts'
import type { WorkspaceNamesNeeds } from './workspaceNames.ts'

export const LEDGER_MCP_SERVER_NAME = 'ledger'

export type LedgerServerNeeds = WorkspaceNamesNeeds & {
  datasets: Pick<
    Datasets,
    'attachRecordToFact' | 'buildFactRecordBlock' | 'buildFactRecordBlocks' | 'prepareRecordConfirmation'
  >
  ledger: Pick<
    Ledger,
    | 'backfillFactTypeFieldHints'
    | 'createActorNameResolver'
    | 'getFactType'
    | 'getLedgerSummary'
    | 'isLedgerEnabled'
    | 'listFactTypes'
    | 'queryFacts'
    | 'readOrgId'
    | 'recordFact'
    | 'registerFactType'
    | 'resolveSignerName'
  >
}

/** What the tools of one server share. */
export interface LedgerSession {
  log: Log
  needs: LedgerServerNeeds
  actor: ToolServerActor
  /** What the run's skills declare of the ledger, as its projection publishes it. */
  declared: unknown
}
