/*
 * Carries out a planned batch: creates, then updates, then deletes go to the record table under
 * one shared revision number, and the dataset itself is advanced to that number last. A plan with
 * nothing in it touches no table and answers the present revision.
 */
import type { BatchPlan } from './planBatch.ts'
import { type DatasetRecord, toDatasetRecord } from './record.ts'
import type { Change, RecordTable } from './recordTable.ts'
import type { WritableDataset } from './writeGate.ts'

/** Writes what was planned as one revision of the dataset; nothing at all when there is nothing to change. */
export function writePlan(
  table: RecordTable,
  dataset: WritableDataset,
  { creates, updates, deletes }: BatchPlan,
  who: Omit<Change, 'datasetRevision'>,
): { changed: boolean; revision: number; records: DatasetRecord[] } {
  const changed = creates.length + updates.length + deletes.length > 0
  if (!changed) return { changed, revision: dataset.revision, records: [] }

  const revision = dataset.revision + 1
  const change = { ...who, datasetRevision: revision }
  const written = [
    ...creates.map((row) => table.create(change, row)),
    ...updates.map(({ stored, row }) => table.update(change, stored, row)),
  ]
  // Removed rows are missing from the returned records, which hold the creates first and then the
  // updates.
  for (const row of deletes) table.remove(change, row)
  table.advanceDataset(dataset.id, revision)
  return { changed, revision, records: written.map(toDatasetRecord) }
}
