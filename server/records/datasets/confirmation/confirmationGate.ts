/*
 * Decides whether a record may be confirmed, and ties it to the fact that confirms it.
 * prepareRecordConfirmation comes first, before there is a fact; the caller then writes the fact,
 * and attachRecordToFact links the record, notes the reference and stamps the hash as one unit.
 * Within the caller's transaction a refusal is thrown so that the fact goes too, while on its own
 * the attachment opens a transaction and returns the refusal. Both steps name the record by the
 * same normalised `record:` text.
 */
import { AppError } from '../../../base/errors.ts'
import type { UserId } from '../../../base/installation/userId.ts'
import { buildFactCite, normalizeDatasetId } from '../../ledger/cites.ts'
import type { Ledger } from '../../ledger/index.ts'
import type { Dataset } from '../catalogue/dataset.ts'
import { type Refusal, refuse } from '../refusal.ts'
import { type DatasetRecord, normalizeBusinessKey, type RecordKey } from '../writes/record.ts'
import type { ConfirmationLinks } from './confirmationLinks.ts'
import type { AccessRefusal, DatasetAccess } from './datasetAccess.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import type { Standings } from './standing.ts'

export interface ConfirmationGateNeeds {
  ledger: Pick<Ledger, 'recordFactReferences' | 'stampFactBoundRecordHash'>
}

/** What already confirms a record, so that it can be cited instead. */
interface ConfirmedRecord {
  datasetId: string
  businessKey: string
  factId: string
  cite: string | null
  confirmedRevision: number | null
}

interface AttachRequest extends RecordKey {
  factId: string
  confirmedRevision?: number | null
  confirmedAt?: string | null
  /** Of the version that the fact signs. */
  boundRecordHash?: string | null
  provenance?: {
    runId?: string | null
    conversationId?: string | null
    workspaceId?: string | null
    employeeId?: string | null
    userId?: UserId
  }
  /** Set by whoever calls this in the transaction that writes the fact: a failure then takes the fact back. */
  inTransaction?: boolean
}

/**
 * Derived from what linkRecordFact returns, so a reason added there is accepted here without a
 * second list to keep in step.
 */
type LinkRefusal = Extract<ReturnType<ConfirmationLinks['linkRecordFact']>, { ok: false }>['reason']

export interface ConfirmationGate {
  /**
   * What a fact has to pass before it may confirm a record. Revision and hash of the answer belong together: the
   * fact is written with this hash, and attached with this revision.
   */
  prepareRecordConfirmation(request: { recordRef: Partial<RecordKey>; orgId: string | null }):
    | {
        ok: true
        dataset: Dataset
        record: { datasetId: string; businessKey: string; revision: number; contentHash: string | null }
        sourceRef: string
      }
    | (AccessRefusal & { record?: ConfirmedRecord })
  /** Binds a record to the fact that confirms it, and notes the record as what cites the fact. */
  attachRecordToFact(
    request: AttachRequest,
  ): { ok: true; record: DatasetRecord } | Refusal<LinkRefusal | 'record_ref_invalid' | 'link_failed'>
}

const NOTHING_WRITTEN = '本次未确认，台账里也没有记账。'

const deny = (code: string, message: string): AccessRefusal => ({
  ok: false,
  code,
  message: message + NOTHING_WRITTEN,
})

export function createConfirmationGate(
  needs: ConfirmationGateNeeds,
  { records, getRecordConfirmation, linkRecordFact, log }: RecordsLayer,
  { resolveAccessibleDataset, resolveFactChainHead }: DatasetAccess & Standings,
): ConfirmationGate {
  // Throws its refusals, since an exception is what makes the surrounding transaction undo what
  // was already written.
  function attach(request: AttachRequest): DatasetRecord {
    const { factId, boundRecordHash, provenance } = request
    const sourceRef = buildRecordSourceRef(request)
    if (!sourceRef) throw notBound('record_ref_invalid')
    const linked = linkRecordFact(request)
    if (!linked.ok) throw notBound(linked.reason)
    const { record } = linked
    // `provenance` is spread first, so it can't replace the fact or the source named below it. The
    // time comes from the linked record, which keeps the reference and the confirmation at the
    // same moment.
    needs.ledger.recordFactReferences({
      ...provenance,
      factIds: factId,
      sourceKind: 'record',
      sourceRef,
      citedAt: record.confirmedAt,
    })
    // Without a hash in the request, the fact is left as it was written.
    if (boundRecordHash) needs.ledger.stampFactBoundRecordHash({ factId, boundRecordHash })
    return record
  }

  return {
    prepareRecordConfirmation({ recordRef, orgId }) {
      // Both parts are normalised once, and the lookup, the messages and the answer use these
      // forms, so they can't name different records.
      const datasetId = normalizeDatasetId(recordRef.datasetId)
      const businessKey = normalizeBusinessKey(recordRef.businessKey)
      const sourceRef = buildRecordSourceRef({ datasetId, businessKey })
      if (!sourceRef) {
        return deny(
          'LEDGER_RECORD_REF_INVALID',
          'recordRef 需要同时给 datasetId 与 businessKey（都不能为空）。',
        )
      }
      // Access is settled before the record is looked up: a dataset of another organisation is
      // refused without saying whether it holds this key.
      const access = resolveAccessibleDataset({ datasetId, orgId, notWrittenNote: NOTHING_WRITTEN })
      if (!access.ok) return access

      const record = getRecordConfirmation({ datasetId, businessKey })
      if (!record) {
        const missing = `数据集 "${datasetId}" 里没有编号为 "${businessKey}" 的记录。`
        return deny('LEDGER_RECORD_NOT_FOUND', missing)
      }
      if (record.status !== 'saved') {
        return deny(
          'LEDGER_RECORD_NOT_SAVED',
          `编号 "${businessKey}" 现在还是一条待补记录，不能直接确认。请先把它采纳成正式记录（adopt_record），再来确认。`,
        )
      }
      const { factId, confirmedRevision, revision, contentHash } = record
      const head = resolveFactChainHead(factId)
      // A voided head frees the record for a new confirmation, although `factId` is still set. If
      // no head can be found, its status is undefined, which isn't 'voided', so the record is
      // refused as confirmed rather than signed twice.
      if (factId && head?.status !== 'voided') {
        // Cites the fact in force, which after a correction isn't the one the record links to; the
        // linked id serves only when there is no head.
        const { cite } = buildFactCite(head ?? factId, businessKey)
        return {
          ...deny(
            'LEDGER_RECORD_ALREADY_CONFIRMED',
            `编号 "${businessKey}" 已经确认过了，不需要再确认一次。`,
          ),
          record: { datasetId, businessKey, factId, cite, confirmedRevision },
        }
      }
      const { dataset } = access
      return { ok: true, dataset, record: { datasetId, businessKey, revision, contentHash }, sourceRef }
    },

    attachRecordToFact(request) {
      // Nothing is caught on this path: the error has to reach the caller's transaction, which
      // holds the fact.
      if (request.inTransaction) return { ok: true, record: attach(request) }
      if (!records.isOn()) return refuse('ledger_disabled')
      try {
        return { ok: true, record: records.write(() => attach(request)) }
      } catch (error) {
        // An error with a reason, such as those from `notBound`, becomes an ordinary refusal.
        // Anything else is logged here and told to the caller only as `link_failed`.
        const reason = error instanceof AppError ? error.details?.reason : undefined
        if (reason) return refuse(reason as LinkRefusal)
        log.warn('[RecordFactLink] 记录绑定失败:', error)
        return refuse('link_failed')
      }
    },
  }
}

/**
 * The reason is given twice: in the message for people, and in `details`, where attachRecordToFact
 * reads it back.
 */
const notBound = (reason: LinkRefusal | 'record_ref_invalid') =>
  new AppError('LEDGER_RECORD_LINK_FAILED', `记录绑定失败：${reason}`, {
    statusCode: 409,
    details: { reason },
  })

const PREFIX = 'record:'

/** How the trail of a fact's references names a record: as it is stored, without any escaping. */
export function buildRecordSourceRef({ datasetId, businessKey }: RecordKey): string | null {
  // Null as soon as either part is blank. Roster and E-1 give `record:roster/E-1`.
  const id = normalizeDatasetId(datasetId)
  const key = normalizeBusinessKey(businessKey)
  return id && key ? `${PREFIX}${id}/${key}` : null
}

/** Null for what names no record. */
export function parseRecordSourceRef(sourceRef: unknown): { datasetId: string; businessKey: string } | null {
  const text = typeof sourceRef === 'string' ? sourceRef.trim() : ''
  if (!text.startsWith(PREFIX)) return null
  // As nothing is escaped, only the first slash can be the separator: `roster/a/b` splits into
  // roster, a and b, and the rest is joined to `a/b` again. This relies on dataset ids without a
  // slash. `roster/` leaves an empty key and so gives null.
  const [id = '', ...key] = text.slice(PREFIX.length).split('/')
  const datasetId = normalizeDatasetId(id)
  const businessKey = normalizeBusinessKey(key.join('/'))
  return datasetId && businessKey ? { datasetId, businessKey } : null
}
