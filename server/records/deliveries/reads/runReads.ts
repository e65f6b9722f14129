import { type DeliveryReceipt, describeDeliveryRequest } from '../requests/receipts.ts'
import type { DeliveryStores } from '../store/deliveryStores.ts'
import { REQUEST_PHASES } from '../store/requests.ts'
import type { Revision } from '../store/revisions.ts'
import { contentOf } from './envelopes.ts'

/** One revision that a run has brought. */
export interface RunDeliveryRef {
  deliveryId: string
  revision: number
  kind: Revision['kind']
  stateSeq: number
  currentRevision: number
  /** From here on what the revision holds; of a withdrawal what was withdrawn. */
  title: string | null
  sourceKind: 'file' | 'directory'
  path: string
  entry: string | null
  fileCount: number | null
  totalBytes: number | null
  /** When the revision itself was recorded. */
  publishedAt: string
}

/** What came of a run, for whoever tells of it or hands it on. */
export interface RunReads {
  /** In the order in which they were recorded; a delivery may have several revisions of one run. */
  listRunDeliveryRefs(projectName: string, runId: string): RunDeliveryRef[]
  /** The requests that haven't published anything, whether they still may or not. */
  listRunDeliveryReceipts(projectName: string, runId: string): DeliveryReceipt[]
  listSessionDeliveryRefs(
    projectName: string,
    sessionId: string,
    options?: { limit?: number },
  ): { deliveryId: string; revision: number; title: string | null }[]
  /** Null for a withdrawal. */
  getDeliveryRevisionPublishedAt(projectName: string, deliveryId: string, revision: unknown): string | null
  getDeliveryRequestStatus(projectName: string, requestId: string): DeliveryReceipt | null
  /** Whether the revision was taken back since, by an undo for instance, and not brought back. */
  isDeliveryRevisionUndone(projectName: string, deliveryId: string, revision: number): boolean
}

const UNPUBLISHED = ['failed', 'pending', 'superseded', 'cancelled']
const MOST_SESSION_REVISIONS = 200

export function createRunReads({ existing }: Pick<DeliveryStores, 'existing'>): RunReads {
  return {
    listRunDeliveryRefs(projectName, runId) {
      const store = runId ? existing(projectName) : null
      if (!store) return []
      return store.listRunOccurrences(runId).flatMap((occurrence): RunDeliveryRef[] => {
        const delivery = store.getDelivery(occurrence.delivery_id)
        const revision = store.getRevision(occurrence.delivery_id, occurrence.revision)
        if (!delivery || !revision) return []
        const content = contentOf(store, revision)
        return [
          {
            deliveryId: delivery.id,
            revision: revision.revision,
            kind: revision.kind,
            stateSeq: delivery.stateSeq,
            currentRevision: delivery.currentRevision,
            title: content?.title ?? null,
            sourceKind: delivery.sourceKind,
            path: delivery.sourceKey,
            entry: content?.entry ?? null,
            fileCount: content?.fileCount ?? null,
            totalBytes: content?.totalBytes ?? null,
            publishedAt: revision.createdAt,
          },
        ]
      })
    },

    listRunDeliveryReceipts(projectName, runId) {
      const store = runId ? existing(projectName) : null
      if (!store) return []
      return (
        store
          .listRequestsByPhase(REQUEST_PHASES, { runId })
          // Where one stands for another of the same run, the other tells how it went.
          .filter(({ origin, phase }) => origin !== 'obligation' && phase !== 'merged')
          .map((request) => describeDeliveryRequest(store, request))
          .filter(({ status }) => UNPUBLISHED.includes(status))
      )
    },

    listSessionDeliveryRefs(projectName, sessionId, { limit = 50 } = {}) {
      const store = sessionId ? existing(projectName) : null
      if (!store) return []
      return store
        .listSessionOccurrences(sessionId, { limit: Math.min(2 * limit, MOST_SESSION_REVISIONS) })
        .flatMap(({ delivery_id: deliveryId, revision }) => {
          const found = store.getRevision(deliveryId, revision)
          return found && found.kind !== 'withdraw' ? [{ deliveryId, revision, title: found.title }] : []
        })
        .slice(0, limit)
    },

    getDeliveryRevisionPublishedAt(projectName, deliveryId, revision) {
      const found = existing(projectName)?.getRevision(deliveryId, Number(revision))
      return found && found.kind !== 'withdraw' ? found.createdAt : null
    },

    getDeliveryRequestStatus(projectName, requestId) {
      const store = existing(projectName)
      const request = store?.getRequest(requestId)
      return store && request ? describeDeliveryRequest(store, request) : null
    },

    isDeliveryRevisionUndone: (projectName, deliveryId, revision) =>
      existing(projectName)?.listUndoneRevisions(deliveryId).has(revision) ?? false,
  }
}
