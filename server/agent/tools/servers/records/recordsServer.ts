import { isRecord } from '../../../../../contracts/isRecord.ts'
import type { Environment } from '../../../../base/environment.ts'
import type { CollectedDatasets } from '../../../../records/datasets/index.ts'
import type { MakeTools } from '../../../runs/index.ts'
import type { ToolAnswer } from '../../builtInTool.ts'
import { sessionIdOf } from '../frame/sessionIdOf.ts'
import { type CallEnd, createToolCallLog } from '../frame/toolCallLog.ts'
import { answering } from './answering.ts'
import { createCatalogueTools } from './reads/catalogueTools.ts'
import { createQueryTool } from './reads/queryTool.ts'
import { RECORDS_MCP_SERVER_NAME, type RecordsServerNeeds, type RecordsSession } from './recordsSession.ts'
import { createCandidateTools } from './writes/candidateTools.ts'
import { createRecordWriting } from './writes/recordWriting.ts'
import { createSaveTools } from './writes/saveTools.ts'

/**
 * Lets a workspace agent read the organisation's tables of records and write into them. It can't make a table:
 * those come from what skills declare.
 */
export function createRecordsServer(
  { log, paths }: Pick<Environment, 'log' | 'paths'>,
  needs: RecordsServerNeeds,
): MakeTools {
  return async (run) => {
    const { actor, scope } = run
    // A skill that was added since the start has its tables before the first call asks for them.
    const { records: declared } = scope.projection
    if (declaresDatasets(declared)) await needs.datasets.registerDeclaredDatasets(declared)
    const session: RecordsSession = { paths, needs, actor, sessionId: () => sessionIdOf(run.turnRef) }
    const writing = createRecordWriting(session)
    const calls = createToolCallLog(log, RECORDS_MCP_SERVER_NAME, run, { employeeId: actor.employeeId })

    return [
      ...createCatalogueTools(session),
      createQueryTool(session),
      ...createSaveTools(session, writing),
      ...createCandidateTools(session, writing),
    ].map((tool) =>
      answering(tool, {
        isOn: () => needs.ledger.isLedgerEnabled(),
        defaultCode: 'RECORDS_TOOL_ERROR',
        begin: (input) => calls.begin(tool.name, summaryOf(input)),
        endOf,
      }),
    )
  }
}

/** Whether the tools are there for what skills declare, and not for what somebody has said. */
function declaresDatasets(view: unknown): view is CollectedDatasets {
  return isRecord(view) && Array.isArray(view.declarations) && isRecord(view.usage)
}

/** Shapes and counts: what the records say has no place in a log. */
function summaryOf(input: Record<string, unknown>) {
  const { datasetId = null, status = null, mode = null, atRevision, dryRun } = input
  const { rows, filePath, outputFile, allPages, fields } = input
  return {
    datasetId,
    status,
    mode,
    rowCount: Array.isArray(rows) ? rows.length : null,
    hasFilePath: filePath ? true : null,
    hasOutputFile: outputFile ? true : null,
    allPages: allPages === true ? true : null,
    fieldCount: Array.isArray(fields) ? fields.length : null,
    dryRun: dryRun === undefined ? null : dryRun === true,
    atRevision: Number.isFinite(atRevision) ? atRevision : null,
  }
}

function endOf({ stage, data, error }: Record<string, unknown>, { isError }: ToolAnswer): CallEnd {
  if (isError) return { outcome: 'rejected', ...(isRecord(error) && { error: String(error.code) }) }
  if (stage === 'preview') return { outcome: 'preview' }
  return { outcome: isRecord(data) && data.found === false ? 'not_found' : 'ok' }
}
