/*
 * Turns a stored request into the answer that its sender gets. A merged request is followed along
 * mergedInto to the one that stands for it, whose phase, delivery and revision are then described
 * under the id that was asked for. Nothing is written here, and a broken chain comes out as a
 * failed receipt instead of an exception.
 */
import type { DeliverySource } from '../declaration/declaration.ts'
import { DELIVERY_ERROR_CODES, type DeliveryErrorCode } from '../deliveryError.ts'
import type { DeliveryStore } from '../store/deliveryStores.ts'
import type { DeliveryRequest, RequestPhase } from '../store/requests.ts'

/** "pending" is neither a success nor a failure: what was accepted is on its way. */
export type ReceiptStatus =
  'open' | 'pending' | 'published' | 'failed' | 'superseded' | 'cancelled' | 'member_ref'

/** What everybody hears of a request, whichever way it came. */
export interface DeliveryReceipt {
  requestId: string
  status: ReceiptStatus
  phase: RequestPhase
  source?: DeliverySource | null
  title?: string | null
  deliveryId?: string | null
  revision?: number | null
  stateSeq?: number | null
  currentRevision?: number
  attempt?: number
  /**
   * Also set while a retry waits: the status is then "pending", with the code of the last failure.
   */
  error: { code: DeliveryErrorCode; detail?: unknown } | null
  /** Of a file that belongs to a delivered folder. */
  memberPath?: string | null
  fileCount?: number | null
  totalBytes?: number | null
  entry?: string | null
  /** The request for which this one stands aside. */
  mergedInto?: string
}

/**
 * "merged" has no status of its own, since the chain is followed first. The Record type makes a
 * new phase without a status a type error.
 */
const STATUS: Record<Exclude<RequestPhase, 'merged'>, ReceiptStatus> = {
  open: 'open',
  accepted: 'pending',
  sealed: 'pending',
  retry_wait: 'pending',
  published: 'published',
  failed: 'failed',
  superseded: 'superseded',
  cancelled: 'cancelled',
  member_ref: 'member_ref',
}

export function describeDeliveryRequest(store: DeliveryStore, request: DeliveryRequest): DeliveryReceipt {
  const { requestId } = request
  // Guards against a circle: with A merged into B and B into A, the second step finds A again and
  // stops.
  const seen = new Set([requestId])
  let target = request
  while (target.phase === 'merged') {
    const next = target.mergedInto
    if (!next || seen.has(next)) {
      return lost(requestId, DELIVERY_ERROR_CODES.SOURCE_UNAVAILABLE, '请求汇合关系不可恢复')
    }
    seen.add(next)
    const found = store.getRequest(next)
    if (!found) return lost(requestId, DELIVERY_ERROR_CODES.NOT_FOUND)
    target = found
  }
  const receipt = describe(store, target, STATUS[target.phase])
  // If A was merged into B, the receipt has A's id, B's phase and result, and B as mergedInto.
  return target === request ? receipt : { ...receipt, requestId, mergedInto: target.requestId }
}

/**
 * The failed phase exists in this receipt alone; the stored request stays merged.
 */
function lost(requestId: string, code: DeliveryErrorCode, detail?: string): DeliveryReceipt {
  return { requestId, status: 'failed', phase: 'failed', error: { code, ...(detail && { detail }) } }
}

function describe(store: DeliveryStore, request: DeliveryRequest, status: ReceiptStatus): DeliveryReceipt {
  const { requestId, phase, declaration, deliveryId, errorCode, errorDetail, attempt, memberPath } = request
  const delivery = store.getDelivery(deliveryId)
  // The sizes and the entry belong to the request's own revision, while currentRevision tells
  // whether the delivery has moved on since.
  const revision = deliveryId ? store.getRevision(deliveryId, request.revision) : null
  return {
    requestId,
    status,
    phase,
    deliveryId,
    revision: request.revision,
    attempt,
    source: declaration?.source ?? null,
    title: declaration?.title ?? null,
    stateSeq: delivery?.stateSeq ?? null,
    ...(delivery && { currentRevision: delivery.currentRevision }),
    error: errorCode && { code: errorCode, detail: errorDetail },
    ...(status === 'member_ref' && { memberPath }),
    ...(revision && {
      fileCount: revision.fileCount,
      totalBytes: revision.totalBytes,
      entry: revision.entry,
    }),
  }
}
