import { type Refusal, refuse } from '../refusal.ts'
import type { WriteRequest } from './importRecords.ts'
import { type BatchPlan, countsOf, type WriteCounts } from './planBatch.ts'
import { normalizeBusinessKey } from './record.ts'
import type { RecordTable } from './recordTable.ts'
import type { RevisionListeners } from './revisionListeners.ts'
import type { NotWritable, WriteGate } from './writeGate.ts'
import { writePlan } from './writePlan.ts'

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
  | (DeleteAnswer & ({ executed: false } | { executed: true; changed: boolean }))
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

      const plan: BatchPlan = { creates: [], updates: [], deletes: [row], unchanged: 0, conflicts: [] }
      const { revision, id } = dataset
      const preview: DeleteAnswer = { ok: true, datasetId: id, businessKey, revision, counts: countsOf(plan) }
      if (dryRun) return { ...preview, executed: false as const }
      const written = writePlan(table, dataset, plan, { actor, sourceKind: 'tool', originInstanceId })
      return { ...preview, executed: true as const, changed: written.changed, revision: written.revision }
    })
    if (answer.ok && answer.executed) announce(answer.datasetId)
    return answer
  }
}
