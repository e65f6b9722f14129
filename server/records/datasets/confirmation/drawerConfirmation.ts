import { randomUUID } from 'node:crypto'
import { AppError, codeOf } from '../../../base/errors.ts'
import type { UserId } from '../../../base/installation/userId.ts'
import { buildRecordCite } from '../../ledger/cites.ts'
import type { Ledger } from '../../ledger/index.ts'
import type { DatasetRecord, RecordKey } from '../writes/record.ts'
import type { ConfirmationGate } from './confirmationGate.ts'
import type { DatasetAccess } from './datasetAccess.ts'
import type { FactRecords } from './factRecords.ts'
import type { RecordsLayer } from './recordsLayer.ts'
import type { Standing, Standings } from './standing.ts'

export interface DrawerConfirmationNeeds {
  ledger: Pick<Ledger, 'correctFact' | 'findActiveFact' | 'getFactType' | 'recordFact' | 'registerFactType'>
}

/** For tables of which no record was ever confirmed; afterwards the kind that is usual there counts. */
const RECORD_CONFIRMED = {
  type: 'record.confirmed',
  description: '人对某一版业务记录的确认',
  subjectKeyRule: '记录编号；别的表已有同号记录时为“表/记录编号”',
  origin: 'system',
  originRef: 'platform',
}

interface DrawerRequest extends RecordKey {
  /** The revision that the person saw. */
  revision: unknown
  orgId: string | null
  /** Who signs, as the session knows them. */
  confirmedBy: string
  userId: UserId
}

export interface DrawerConfirmation {
  /**
   * A person confirms the version of a record that they have in front of them. Raises `RECORD_CHANGED` when it
   * is no longer the current one, and `RECORD_CONFIRM_UNAVAILABLE` with the reason for which it isn't possible.
   */
  confirmRecordVersionFromDrawer(request: DrawerRequest): {
    ok: true
    /** Nothing was written: the fact in force covers this version. */
    alreadyConfirmed: boolean
    factId: string
    cite: string | null
  }
}

export function createDrawerConfirmation(
  needs: DrawerConfirmationNeeds,
  layer: RecordsLayer,
  parts: DatasetAccess & Standings & FactRecords & ConfirmationGate,
): DrawerConfirmation {
  function readRecord({ datasetId, businessKey, revision, orgId }: DrawerRequest): DatasetRecord {
    const access = parts.resolveAccessibleDataset({ datasetId, orgId, notWrittenNote: '本次未确认。' })
    if (!access.ok) {
      const statusCode = access.code === 'RECORDS_DATASET_FOREIGN' ? 403 : 400
      throw new AppError(access.code, access.message, { statusCode })
    }
    const record = layer.getRecordForDisplay({ datasetId, businessKey })
    if (!record) {
      throw new AppError('RECORDS_RECORD_NOT_FOUND', '这张表里没有这条记录。本次未确认。', {
        statusCode: 400,
      })
    }
    if (record.revision !== revision) throw recordChanged(record.revision)
    return record
  }

  function findFactType(datasetId: string): string {
    const usual = layer.findDatasetConfirmationFactType(datasetId)
    if (usual) return usual
    const { type } = RECORD_CONFIRMED
    if (!needs.ledger.getFactType(type)) needs.ledger.registerFactType(RECORD_CONFIRMED)
    return type
  }

  /** Signs a record that nobody has confirmed yet, with the kind of fact that is usual in its dataset. */
  function confirmFirst(record: DatasetRecord, stamp: ReturnType<typeof stampOf>, request: DrawerRequest) {
    const { datasetId, businessKey, revision, contentHash } = record
    const factType = findFactType(datasetId)
    const signed = {
      ...stamp,
      linkInTransaction({ factId }: { factId: string }) {
        const current = layer.getRecordConfirmation(record)?.revision
        if (current !== revision) throw recordChanged(current)
        parts.attachRecordToFact({
          datasetId,
          businessKey,
          factId,
          confirmedRevision: revision,
          boundRecordHash: contentHash,
          provenance: { userId: request.userId },
          inTransaction: true,
        })
      },
    }
    // A subject has one active fact of a type, and another table may have a record of the same number.
    for (const subjectKey of [businessKey, `${datasetId}/${businessKey}`]) {
      const standing = needs.ledger.findActiveFact({ factType, subjectKey })
      if (!standing) return needs.ledger.recordFact({ ...signed, factType, subjectKey })
      // This one is left from a deleted record, or was never about any.
      if (!parts.confirmsLiveRecord(standing.id)) {
        return needs.ledger.correctFact({ ...signed, factId: standing.id, auditAction: 'resign' })
      }
    }
    throw unavailable('同一编号的确认已经属于另一条记录，不能在这里确认；请让员工按流程确认。')
  }

  return {
    confirmRecordVersionFromDrawer(request) {
      const record = readRecord(request)
      const { datasetId, businessKey, revision } = record
      const { cite } = buildRecordCite(record)
      const standing = parts.readStanding(record)
      const { headFact, coversCurrent } = standing
      if (record.factId && coversCurrent) {
        return { ok: true, alreadyConfirmed: true, factId: headFact?.id ?? record.factId, cite }
      }
      const offer = describeConfirmOffer(record, standing)
      if (!offer.available) throw unavailable(offer.reason ?? '这条记录现在不能确认。')
      if (record.factId && !headFact) throw unavailable('读不到当初的确认，现在不能重新确认，请稍后再试。')

      const stamp = stampOf(record, request)
      const signAgain = (factId: string) =>
        needs.ledger.correctFact({
          ...stamp,
          factId,
          auditAction: 'resign',
          linkInTransaction: () => layer.restampRecordConfirmation({ datasetId, businessKey, revision }),
        })
      const written = whileUnchanged(() =>
        headFact ? signAgain(headFact.id) : confirmFirst(record, stamp, request),
      )
      // Where another process has stamped the subject meanwhile, this signature was dropped.
      if (!written.ok || ('duplicate' in written && written.duplicate)) throw recordChanged()
      return { ok: true, alreadyConfirmed: false, factId: written.id, cite }
    },
  }
}

/** What the person signs is the content of the record, so the fact says it too. */
const stampOf = (record: DatasetRecord, { confirmedBy, userId }: DrawerRequest) => ({
  payload: record.payload,
  actorKind: 'human',
  confirmedBy,
  confirmationRef: `record-ui:${randomUUID()}`,
  boundRecordHash: record.contentHash,
  auditContext: { channel: 'ui', sessionActor: { userId } },
})

/** What another process may have done since the record was read: replaced its fact, or confirmed it. */
const OVERTAKEN = ['LEDGER_FACT_NOT_ACTIVE', 'LEDGER_RECORD_LINK_FAILED']

function whileUnchanged<Written>(write: () => Written): Written {
  try {
    return write()
  } catch (error) {
    throw OVERTAKEN.includes(codeOf(error) ?? '') ? recordChanged() : error
  }
}

function recordChanged(currentRevision?: number): AppError {
  const now = currentRevision === undefined ? '' : `，现在是第 ${currentRevision} 版`
  return new AppError('RECORD_CHANGED', `这条记录已经改过${now}。请看过最新内容再确认，本次未确认。`, {
    statusCode: 409,
    ...(currentRevision !== undefined && { details: { currentRevision } }),
  })
}

const unavailable = (reason: string) =>
  new AppError('RECORD_CONFIRM_UNAVAILABLE', reason, { statusCode: 409 })

/** Whether a person can confirm a record where it is shown. Without a reason there is nothing to confirm. */
interface ConfirmOffer {
  available: boolean
  reason?: string
}

const refuse = (reason: string): ConfirmOffer => ({ available: false, reason })

export function describeConfirmOffer(
  record: DatasetRecord,
  { state, headFact, coversCurrent }: Standing,
): ConfirmOffer {
  if (record.status !== 'saved') return { available: false }
  if (state === 'voided' || headFact?.status === 'voided') {
    return refuse('当初的确认已作废，不能在这里直接重新确认；请让员工按流程重新确认。')
  }
  if (!record.contentHash) return refuse('这一版的指纹还在生成，稍后再确认。')
  return { available: !record.factId || coversCurrent !== true }
}
