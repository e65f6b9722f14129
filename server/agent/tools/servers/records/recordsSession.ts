/*
 * Holds the name of the records server and the types through which its tools reach the rest of the
 * program. The needs are narrowed with Pick, so a tool can call just the methods listed, and a
 * further one has to be added here before it compiles. For a run, createRecordsServer puts needs,
 * paths and actor into one session, which the factories of the reading and writing tools then
 * share.
 */
import type { AppPaths } from '../../../../base/appPaths.ts'
import type { Datasets } from '../../../../records/datasets/index.ts'
import type { Ledger } from '../../../../records/ledger/index.ts'
import type { Permissions } from '../../../permissions/index.ts'
import type { Telemetry } from '../../../progress/index.ts'
import type { ToolServerActor } from '../../../runs/index.ts'

export const RECORDS_MCP_SERVER_NAME = 'records'

export interface RecordsServerNeeds {
  datasets: Pick<
    Datasets,
    | 'adoptRecord'
    | 'checkDatasetAccess'
    | 'describeRecordForReceipt'
    | 'discardRecord'
    | 'getDataset'
    | 'getDatasetRecordSummary'
    | 'getRecord'
    | 'importRecordsInTurns'
    | 'listActiveRecords'
    | 'listDatasets'
    | 'materializeDatasetQuietly'
    | 'proposeRecord'
    | 'provideMaterializedFile'
    | 'queryRecords'
    | 'registerDeclaredDatasets'
    | 'resolveAccessibleDataset'
    | 'resolveWritableDataset'
    | 'saveRecord'
  >
  /** Whose data it is comes from here and never from what a call says. */
  ledger: Pick<Ledger, 'createActorNameResolver' | 'deriveOriginInstanceId' | 'isLedgerEnabled' | 'readOrgId'>
  permissions: Pick<
    Permissions,
    | 'createConfirmationTool'
    | 'createTakeApproval'
    | 'enforceLocalToolUse'
    | 'planError'
    | 'previewAnswer'
    | 'readConfirmationPlan'
  >
  progress: { telemetry: Pick<Telemetry, 'recordDatasetRead'> }
}

/** What the tools of one server share. */
export interface RecordsSession {
  paths: AppPaths
  needs: RecordsServerNeeds
  /**
   * Comes from the run. Writes are made in the name of its employeeId, or of its userId where that
   * is null or undefined.
   */
  actor: ToolServerActor
  /** The conversation, as its runs will name it. */
  sessionId(): string
}
