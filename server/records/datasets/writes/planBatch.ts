import type { Batch, BatchRow } from './readBatch.ts'
import { type RecordRow, storedContentHash } from './record.ts'

export interface WriteCounts {
  insert: number
  update: number
  unchanged: number
  delete: number
}

/** What a batch would change, decided from the stored records alone. */
export interface BatchPlan {
  creates: BatchRow[]
  updates: { stored: RecordRow; row: BatchRow }[]
  deletes: RecordRow[]
  unchanged: number
  /** Rows whose key belongs to a candidate, on which a person still has to decide. */
  conflicts: BatchRow[]
}

export function planBatch(
  batch: Batch,
  findLive: (datasetId: string, businessKey: string) => RecordRow | undefined,
  /** The saved records that go when the batch doesn't carry them. */
  replaced: Iterable<RecordRow>,
): BatchPlan {
  const plan: BatchPlan = { creates: [], updates: [], deletes: [], unchanged: batch.repeated, conflicts: [] }
  for (const row of batch.rows) {
    const stored = findLive(row.datasetId, row.businessKey)
    if (!stored) plan.creates.push(row)
    else if (stored.status === 'candidate') plan.conflicts.push(row)
    else if (storedContentHash(stored) === row.contentHash) plan.unchanged++
    else plan.updates.push({ stored, row })
  }
  const carried = new Set(batch.rows.map((row) => row.businessKey))
  for (const record of replaced) {
    if (!carried.has(record.business_key)) plan.deletes.push(record)
  }
  return plan
}

export function countsOf({ creates, updates, deletes, unchanged }: BatchPlan): WriteCounts {
  return { insert: creates.length, update: updates.length, unchanged, delete: deletes.length }
}
