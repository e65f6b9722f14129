/*
 * Reads the rows of `records` that still have the status `candidate`, by dataset, as counts per
 * dataset, or by the conversation that proposed them. The three reads run straight on the database
 * and change nothing. They differ in what they answer while the records are switched off: a
 * refusal, a summary with `enabled: false`, or an empty list. The read by conversation also turns
 * a failure into an empty list, while the other two let it through.
 */
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { normalizeDatasetId } from '../../ledger/cites.ts'
import { type DatasetCatalogue, MAX_LIST_LIMIT } from '../catalogue/datasetCatalogue.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import { type Refusal, refuse } from '../refusal.ts'
import { clampLimit } from '../valueText.ts'
import { type DatasetRecord, type RecordRow, toDatasetRecord } from '../writes/record.ts'

const USUAL_LIMIT = 50

export interface CandidateReads {
  /** The newest first. `total` counts what is listed. */
  listCandidateRecords(request: {
    datasetId: unknown
    limit?: unknown
  }):
    | { ok: true; datasetId: string; datasetLabel: string; total: number; records: DatasetRecord[] }
    | Refusal<'ledger_disabled' | 'invalid_dataset_id' | 'dataset_not_found'>
  /** Where candidates wait, the most first. */
  getCandidateSummary(request?: { limit?: unknown }): {
    enabled: boolean
    total: number
    datasets: { datasetId: string; datasetLabel: string; count: number; lastProposedAt: string | null }[]
  }
  /** What a conversation proposed, the oldest first; nothing when it can't be read. */
  listCandidatesByConversation(
    conversationId: string | null | undefined,
    options?: { limit?: unknown },
  ): { datasetId: string; datasetLabel: string; businessKey: string; reason: string | null }[]
}

export function createCandidateReads(
  records: RecordsDatabase,
  { getDataset }: Pick<DatasetCatalogue, 'getDataset'>,
  log: Log,
): CandidateReads {
  // Called apart from `records` from here on, so it must not depend on `this`.
  const { prepare } = records
  return {
    listCandidateRecords({ datasetId, limit }) {
      if (!records.isOn()) return refuse('ledger_disabled')
      if (!normalizeDatasetId(datasetId)) return refuse('invalid_dataset_id')
      const dataset = getDataset(datasetId)
      if (!dataset) return refuse('dataset_not_found')
      // The rowid settles the order of candidates created at the same time, so the later insert
      // comes first.
      const candidates = prepare<RecordRow>(
        `SELECT * FROM records WHERE dataset_id = ? AND status = 'candidate'
         ORDER BY created_at DESC, rowid DESC LIMIT ?`,
      ).all(dataset.id, clampLimit(limit, { usual: USUAL_LIMIT, most: MAX_LIST_LIMIT, zeroIsUsual: true }))
      return {
        ok: true,
        datasetId: dataset.id,
        datasetLabel: dataset.label,
        total: candidates.length,
        records: candidates.map(toDatasetRecord),
      }
    },

    getCandidateSummary({ limit } = {}) {
      if (!records.isOn()) return { enabled: false, total: 0, datasets: [] }
      // The left join keeps candidates whose dataset has no row in `datasets`; they, and datasets
      // with an empty label, show the id as their label. Equal counts are ordered by id, so the
      // limit cuts at a stable place.
      const datasets = prepare<{
        datasetId: string
        datasetLabel: string
        count: number
        lastProposedAt: string | null
      }>(
        `SELECT r.dataset_id AS datasetId, COALESCE(NULLIF(d.label, ''), r.dataset_id) AS datasetLabel,
           COUNT(*) AS count, MAX(r.created_at) AS lastProposedAt
         FROM records r LEFT JOIN datasets d ON d.id = r.dataset_id
         WHERE r.status = 'candidate' GROUP BY r.dataset_id ORDER BY count DESC, r.dataset_id LIMIT ?`,
      ).all(clampLimit(limit, { usual: USUAL_LIMIT, most: MAX_LIST_LIMIT, zeroIsUsual: true }))
      // Adds up the listed datasets, not all of them: counts of 7, 4 and 3 under a limit of 2 give
      // 11.
      const total = datasets.reduce((sum, { count }) => sum + count, 0)
      return { enabled: true, total, datasets }
    },

    listCandidatesByConversation(conversationId, { limit } = {}) {
      if (!conversationId) return []
      // The check for the switch is inside as well, so a throw from it is also logged and answered
      // with an empty list.
      try {
        if (!records.isOn()) return []
        // With more candidates than the limit, the oldest are kept and the newest drop out. An
        // empty reason comes back as null.
        return prepare<{
          datasetId: string
          datasetLabel: string
          businessKey: string
          reason: string | null
        }>(
          `SELECT r.dataset_id AS datasetId, COALESCE(NULLIF(d.label, ''), r.dataset_id) AS datasetLabel,
             r.business_key AS businessKey, NULLIF(r.proposed_reason, '') AS reason
           FROM records r LEFT JOIN datasets d ON d.id = r.dataset_id
           WHERE r.status = 'candidate' AND r.proposed_conversation_id = ?
           ORDER BY r.created_at, r.rowid LIMIT ?`,
        ).all(conversationId, clampLimit(limit, { usual: 20, most: 100, zeroIsUsual: true }))
      } catch (error) {
        log.warn('[RecordStore] candidates of a conversation not readable:', messageOf(error))
        return []
      }
    },
  }
}
