import { z } from 'zod'
import { masterDataRoot } from '../../../../../records/datasets/packages/masterDataRoot.ts'
import { planError } from '../../../../permissions/errors.ts'
import type { BuiltInTool } from '../../../builtInTool.ts'
import { mcpToolName } from '../../../registry/mcpToolName.ts'
import { RECORDS_MCP_SERVER_NAME, type RecordsSession } from '../recordsSession.ts'
import { rejection, writeRejection } from '../rejections.ts'
import type { RecordWriting } from './recordWriting.ts'
import { readRowsFromFile } from './rowsFile.ts'

export const row = z.record(z.string(), z.unknown())
export const datasetId = z.string().describe('Id as list_datasets returns it')

const savedMessage = (revision: number, changed: boolean) =>
  changed
    ? `已写入，数据集修订号现在是 ${revision}。`
    : `内容与现有的完全一致，没有改动。数据集修订号仍是 ${revision}。`

/** What changes the contents of a dataset, and therefore waits for a person. */
export function createSaveTools(
  { paths, needs, actor }: RecordsSession,
  { declare, assertWritableDataset, writeActor, writeApproved }: RecordWriting,
): BuiltInTool[] {
  const { datasets, permissions } = needs
  const folders = () => [actor.workspacePath, masterDataRoot(paths, { userId: actor.userId })]

  return [
    declare(
      'save_record',
      'Save one record: creates it, or updates the one with the same business key. Previews first; a person approves.',
      { datasetId, payload: row.describe('The whole record, with its business key field') },
      async (input) => {
        const dataset = assertWritableDataset(input.datasetId)
        const request = { datasetId: dataset.id, payload: input.payload, ...writeActor() }
        return writeApproved({
          ...{ action: 'save_record', input, dataset, message: savedMessage, withRecord: true },
          attempt: (dryRun) => datasets.saveRecord({ ...request, dryRun }),
        })
      },
    ),
    declare(
      'import_records',
      'Save many records at once, all or none: give either rows or filePath. Previews first; a person approves.',
      {
        datasetId,
        rows: z.array(row).optional().describe('At most 2000; put more of them into a file'),
        filePath: z
          .string()
          .optional()
          .describe('Absolute path of a JSON file with an array of records, in the workspace or master data'),
        mode: z
          .enum(['upsert', 'replace'])
          .optional()
          .describe('upsert (default) keeps the other records; replace retires those that are not given'),
      },
      async (input) => {
        const dataset = assertWritableDataset(input.datasetId)
        const { filePath, mode } = input
        if ((input.rows === undefined) === (filePath === undefined)) throw ambiguousRows()
        const file = filePath === undefined ? null : await readRowsFromFile(filePath, folders())
        const request = {
          ...{ datasetId: dataset.id, rows: file?.rows ?? input.rows, mode, sourceKind: 'import' as const },
          ...{ unbounded: file !== null, ...writeActor() },
        }
        return writeApproved({
          ...{ action: 'import_records', input, dataset, message: savedMessage },
          ...(file && { target: { fileSha256: file.sha256 } }),
          attempt(dryRun) {
            if (file && !dryRun) assertApprovedFile(input, file.sha256)
            return datasets.importRecordsInTurns({ ...request, dryRun })
          },
        })
      },
    ),
  ]

  /** The card shows the path of a file. What was approved are the contents that it had then. */
  function assertApprovedFile(input: object, sha256: string): void {
    const toolName = mcpToolName(RECORDS_MCP_SERVER_NAME, 'import_records')
    const context = actor.confirmationContext
    const call = { input: { ...input }, toolName, context, states: ['executing'] }
    if (permissions.readConfirmationPlan(call).summary.fileSha256 !== sha256) throw planError()
  }
}

const ambiguousRows = () =>
  rejection('ROWS_SOURCE_AMBIGUOUS', writeRejection({ reason: 'rows_required' }).message)
