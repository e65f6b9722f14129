/*
 * Deletes one record by its business key, or with dryRun only tells what that would change. The
 * work runs in the callback handed to writeInto, where a key that is empty or has no live row is
 * refused before anything is written. Listeners hear of a deletion once writeInto has answered.
 */
import { type Refusal, refuse } from '../refusal.ts'
import type { WriteRequest } from './importRecords.ts'
import { normalizeBusinessKey } from './record.ts'
import type { RecordTable } from './recordTable.ts'
import type { RevisionListeners } from './revisionListeners.ts'
import type { WriteCounts } from './stagedBatches.ts'
import type { NotWritable, WriteGate } from './writeGate.ts'

interface DeleteAnswer {
  ok: true
  datasetId: string
  businessKey: string
  revision: number
  counts: WriteCounts
}

/** Takes the live record of a key out of the dataset; its row and its history stay. */
export type DeleteRecord = (
  request: WriteRequest & { businessKey: unknown },
) =>
  | (DeleteAnswer & ({ executed: false } | { executed: true; changed: true }))
  | NotWritable
  | Refusal<'business_key_required' | 'record_not_found'>

export function createDeleteRecord(
  table: RecordTable,
  { writeInto }: WriteGate,
  { announce }: Pick<RevisionListeners, 'announce'>,
): DeleteRecord {
  return ({ datasetId, actor, originInstanceId = null, dryRun, ...request }) => {
    const answer = writeInto(datasetId, dryRun, (dataset) => {
      const businessKey = normalizeBusinessKey(request.businessKey)
      if (!businessKey) return refuse('business_key_required')
      const row = table.findLive(dataset.id, businessKey)
      if (!row) return refuse('record_not_found')

      const preview: DeleteAnswer = {
        ok: true,
        datasetId: dataset.id,
        businessKey,
        revision: dataset.revision,
        counts: { insert: 0, update: 0, unchanged: 0, delete: 1 },
      }
      if (dryRun) return { ...preview, executed: false as const }
      // The removed row and the dataset must carry the same new revision: at dataset revision 7
      // both get 8. The record's own revision is counted apart, in table.remove.
      const revision = dataset.revision + 1
      table.remove({ actor, sourceKind: 'tool', originInstanceId, datasetRevision: revision }, row)
      table.advanceDataset(dataset.id, revision)
      return { ...preview, executed: true as const, changed: true as const, revision }
    })
    // Refusals and dry runs changed nothing, so they aren't announced.
    if (answer.ok && answer.executed) announce(answer.datasetId)
    return answer
  }
}
