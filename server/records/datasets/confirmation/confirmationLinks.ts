import { AppError } from '../../../base/errors.ts'
import { normalizeDatasetId } from '../../ledger/cites.ts'
import type { Ledger } from '../../ledger/index.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import { type Refusal, refuse } from '../refusal.ts'
import {
  type DatasetRecord,
  normalizeBusinessKey,
  type RecordKey,
  type RecordRow,
  toDatasetRecord,
} from '../writes/record.ts'
import type { RecordTable } from '../writes/recordTable.ts'

/** A record and what confirms it. Revision and hash are of one version, so that a signature fits both. */
type RecordConfirmation = Pick<
  DatasetRecord,
  | 'datasetId'
  | 'businessKey'
  | 'status'
  | 'revision'
  | 'factId'
  | 'confirmedRevision'
  | 'confirmedAt'
  | 'contentHash'
>

/**
 * One record is confirmed by one chain of facts, and stays bound to the fact that came first. Only when that
 * confirmation was withdrawn can another chain take its place.
 */
export interface ConfirmationLinks {
  /** Called inside the transaction that writes the fact, it becomes a part of it. */
  linkRecordFact(
    request: RecordKey & { factId: string; confirmedRevision?: number | null; confirmedAt?: string | null },
  ):
    | { ok: true; record: DatasetRecord }
    | Refusal<'ledger_disabled' | 'record_not_found' | 'record_not_saved'>
    | (Refusal<'record_already_confirmed'> & { factId: string })
  /**
   * Moves the confirmation to the revision that was signed again. Raises `RECORD_CHANGED` when the record
   * doesn't stand there any more, which takes back the transaction that writes the fact.
   */
  restampRecordConfirmation(request: RecordKey & { revision: number; confirmedAt?: string | null }): void
  getRecordConfirmation(ref: RecordKey): RecordConfirmation | null
  /** The type of fact that confirms most records of a dataset. */
  findDatasetConfirmationFactType(datasetId: unknown): string | null
  getRecordByFactId(factId: string): DatasetRecord | null
  /** Whatever their status. */
  listRecordsByFactIds(factIds: readonly string[]): DatasetRecord[]
}

interface ConfirmationLinksNeeds {
  ledger: Pick<Ledger, 'getFactChainHead'>
}

export function createConfirmationLinks(
  needs: ConfirmationLinksNeeds,
  records: RecordsDatabase,
  table: RecordTable,
): ConfirmationLinks {
  const { prepare } = records

  function findLive({ datasetId, businessKey }: RecordKey): RecordRow | undefined {
    const id = normalizeDatasetId(datasetId)
    const key = normalizeBusinessKey(businessKey)
    return id && key ? table.findLive(id, key) : undefined
  }

  /** A fact that can't be found isn't called withdrawn. */
  const isWithdrawn = (factId: string) => needs.ledger.getFactChainHead(factId)?.status === 'voided'

  function listRecordsByFactIds(factIds: readonly string[]): DatasetRecord[] {
    const ids = factIds.map((id) => id.trim()).filter(Boolean)
    if (ids.length === 0 || !records.isOn()) return []
    return prepare<RecordRow>(
      `SELECT * FROM records WHERE fact_id IN (SELECT value FROM json_each(?))
       ORDER BY status = 'deleted', updated_at DESC, rowid DESC`,
    )
      .all(JSON.stringify(ids))
      .map(toDatasetRecord)
  }

  return {
    linkRecordFact({ factId, confirmedRevision, confirmedAt, ...ref }) {
      if (!records.isOn()) return refuse('ledger_disabled')
      return records.write(() => {
        const row = findLive(ref)
        if (!row || !factId) return refuse('record_not_found')
        if (row.status !== 'saved') return refuse('record_not_saved')
        if (row.fact_id && !isWithdrawn(row.fact_id)) {
          return { ...refuse('record_already_confirmed'), factId: row.fact_id }
        }
        const now = new Date().toISOString()
        const linked = prepare<RecordRow>(
          `UPDATE records SET fact_id = ?, confirmed_revision = ?, confirmed_at = ?, updated_at = ?
           WHERE id = ? RETURNING *`,
        ).get(factId, confirmedRevision ?? row.revision, confirmedAt || now, now, row.id)!
        return { ok: true, record: toDatasetRecord(linked) }
      })
    },

    restampRecordConfirmation({ revision, confirmedAt, ...ref }) {
      const row = findLive(ref)
      if (!row?.fact_id || row.revision !== revision) {
        throw new AppError('RECORD_CHANGED', '这条记录刚被改过，本次确认已回滚。', { statusCode: 409 })
      }
      const now = new Date().toISOString()
      prepare('UPDATE records SET confirmed_revision = ?, confirmed_at = ?, updated_at = ? WHERE id = ?').run(
        revision,
        confirmedAt || now,
        now,
        row.id,
      )
    },

    getRecordConfirmation(ref) {
      const row = records.isOn() ? findLive(ref) : undefined
      if (!row) return null
      const record = toDatasetRecord(row)
      const { datasetId, businessKey, status, revision, factId, confirmedRevision, confirmedAt } = record
      const { contentHash } = record
      return {
        datasetId,
        businessKey,
        status,
        revision,
        factId,
        confirmedRevision,
        confirmedAt,
        contentHash,
      }
    },

    findDatasetConfirmationFactType(datasetId) {
      const id = normalizeDatasetId(datasetId)
      if (!id || !records.isOn()) return null
      const usual = prepare<{ factType: string }>(
        `SELECT f.fact_type AS factType FROM records r JOIN facts f ON f.id = r.fact_id
         WHERE r.dataset_id = ? AND f.fact_type NOT LIKE 'ledger.%'
         GROUP BY f.fact_type ORDER BY COUNT(*) DESC, f.fact_type LIMIT 1`,
      ).get(id)
      return usual?.factType ?? null
    },

    getRecordByFactId: (factId) => listRecordsByFactIds([factId])[0] ?? null,
    listRecordsByFactIds,
  }
}

export type RecordState =
  'candidate' | 'deleted' | 'saved' | 'voided' | 'corrected' | 'confirmed_drifted' | 'confirmed'

/** The fact that stands at the end of a chain of corrections. */
export interface FactChainHead {
  id: string
  status: string
  confirmationRef?: string | null
}

/**
 * Where a record stands, from the record and the fact that confirms it. Without a readable chain only the
 * revisions are compared: nothing is called corrected or voided on a guess.
 */
export function deriveRecordState({
  record,
  factChainHead: head = null,
}: {
  record: Pick<DatasetRecord, 'status' | 'revision' | 'factId' | 'confirmedRevision'> | null | undefined
  factChainHead?: FactChainHead | null | undefined
}): RecordState | null {
  if (!record) return null
  if (record.status === 'candidate' || record.status === 'deleted') return record.status
  if (!record.factId) return 'saved'
  if (head?.status === 'voided') return 'voided'
  if (head && head.id !== record.factId && !isDrawerConfirmationRef(head.confirmationRef)) return 'corrected'
  const { confirmedRevision, revision } = record
  return confirmedRevision !== null && revision > confirmedRevision ? 'confirmed_drifted' : 'confirmed'
}

/** Whether a person confirmed the record again where it is shown. That corrects nothing. */
export function isDrawerConfirmationRef(confirmationRef: unknown): boolean {
  return typeof confirmationRef === 'string' && confirmationRef.startsWith('record-ui:')
}
