/*
 * Answers two read-only questions about the records of one dataset: which are saved, and how many
 * there are in which status. Both look at the ledger's switch first, then resolve the dataset
 * through the catalogue, and only then query the records table. They differ in how they fail: the
 * list refuses with a reason, the summary answers a zero total. Nothing is cached between calls.
 */
import { normalizeDatasetId } from '../../ledger/cites.ts'
import type { DatasetCatalogue } from '../catalogue/datasetCatalogue.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import { refuse } from '../refusal.ts'
import { type DatasetRecord, type RecordRow, type RecordStatus, toDatasetRecord } from '../writes/record.ts'
import { SAVED } from '../writes/recordTable.ts'
import type { NotReadable } from './queryRecords.ts'

export interface ActiveRecords {
  /** Every saved record in the order of the keys, or as many as the limit says. */
  listActiveRecords(
    datasetId: unknown,
    options?: { limit?: number | null },
  ):
    | {
        ok: true
        datasetId: string
        datasetRevision: number
        total: number
        /**
         * True when a limit left saved records out; total still counts those.
         */
        truncated: boolean
        records: DatasetRecord[]
      }
    | NotReadable
  /** `total` counts what is saved: candidates don't count yet, deleted records no longer. */
  getDatasetRecordSummary(datasetId: unknown): RecordSummary
}

/** Only the first two for what isn't a dataset. */
interface RecordSummary {
  enabled: boolean
  total: number
  datasetId?: string
  revision?: number
  candidates?: number
  /**
   * Has no key for a status in which the dataset has no record.
   */
  statuses?: Partial<Record<RecordStatus, number>>
  lastUpdatedAt?: string | null
}

export function createActiveRecords(
  records: RecordsDatabase,
  { getDataset }: Pick<DatasetCatalogue, 'getDataset'>,
): ActiveRecords {
  const { prepare } = records
  return {
    listActiveRecords(givenId, { limit = null } = {}) {
      // The reasons go from general to particular: a ledger that is off is reported before a
      // malformed id, and that before an id with no dataset behind it.
      if (!records.isOn()) return refuse('ledger_disabled')
      if (!normalizeDatasetId(givenId)) return refuse('invalid_dataset_id')
      return records.read(() => {
        const dataset = getDataset(givenId)
        if (!dataset) return refuse('dataset_not_found')
        // SQLite takes a negative LIMIT as no limit. So null, 0, -3 and 2.5 all list everything,
        // and only a positive whole number cuts the list.
        const most = limit !== null && Number.isInteger(limit) && limit > 0 ? limit : -1
        const listed = prepare<RecordRow>(
          `SELECT * FROM records WHERE dataset_id = ? AND ${SAVED} ORDER BY business_key LIMIT ?`,
        ).all(dataset.id, most)
        // Counted apart from the list, because the list may have been cut: 30 saved records with a
        // limit of 10 give total 30, 10 records and truncated true.
        const { total } = prepare<{ total: number }>(
          `SELECT COUNT(*) AS total FROM records WHERE dataset_id = ? AND ${SAVED}`,
        ).get(dataset.id)!
        return {
          ok: true,
          datasetId: dataset.id,
          datasetRevision: dataset.revision,
          total,
          truncated: total > listed.length,
          records: listed.map(toDatasetRecord),
        }
      })
    },

    getDatasetRecordSummary(givenId) {
      if (!records.isOn()) return { enabled: false, total: 0 }
      const dataset = getDataset(givenId)
      // With the ledger on, an unknown dataset is told from an empty one only by the absent
      // datasetId.
      if (!dataset) return { enabled: true, total: 0 }
      const rows = prepare<{ status: RecordStatus; count: number; lastUpdatedAt: string }>(
        `SELECT status, COUNT(*) AS count, MAX(updated_at) AS lastUpdatedAt
         FROM records WHERE dataset_id = ? AND updated_at > '' GROUP BY status`,
      ).all(dataset.id)
      // The query isn't narrowed to saved records, so candidates and deleted ones get their counts
      // here too, and lastUpdatedAt moves with them.
      const statuses: Partial<Record<RecordStatus, number>> = {}
      for (const { status, count } of rows) statuses[status] = count
      return {
        enabled: true,
        datasetId: dataset.id,
        revision: dataset.revision,
        total: statuses.saved ?? 0,
        candidates: statuses.candidate ?? 0,
        statuses,
        lastUpdatedAt:
          rows
            .map((row) => row.lastUpdatedAt)
            .sort()
            .at(-1) ?? null,
      }
    },
  }
}
