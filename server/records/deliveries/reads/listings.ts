import { type Scope, scopeOf } from '../declaration/scopes.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import type { DeliveryStore, DeliveryStores } from '../store/deliveryStores.ts'
import { buildDeliveryEnvelope, contentOf, type DeliveryEnvelope, type DeliveryState } from './envelopes.ts'

export interface PageRequest {
  /** Taken from the page before. */
  cursor?: string | null | undefined
  limit?: unknown
  /** Of the first page. A list that has changed since is refused: some of it would be missing or come twice. */
  watermark?: unknown
}

interface Page {
  items: DeliveryEnvelope[]
  nextCursor: string | null
  watermark: number
}

/** What the pages show of a session and of a workspace. To look creates nothing. */
export interface Listings {
  /** In the order in which the deliveries came into the session, each as the session has seen it last. */
  listSessionDeliveries(projectName: string, sessionId: string, page?: PageRequest): Page & { total: number }
  /** A branch shows what its own part of the conversation has brought: all that came before the time, if there is one. */
  branchSessionDeliveries(
    projectName: string,
    branch: { from: string; to: string; before: string | null },
  ): void
  /** Everything that the workspace ever delivered, the last changed first. */
  listProjectDeliveries(projectName: string, page?: PageRequest): Page
  /** Which paths of the workspace belong to deliveries. */
  listProjectDeliveryScopes(
    projectName: string,
  ): (Scope & { deliveryId: string; status: 'active' | 'withdrawn' })[]
  /** Of the current revision when none is named. */
  getDeliveryEnvelope(
    projectName: string,
    deliveryId: string,
    revision?: number | null,
  ): DeliveryEnvelope | null
}

const USUAL_PAGE = 50
const LARGEST_PAGE = 200

export function createListings({ existing }: Pick<DeliveryStores, 'existing'>): Listings {
  return {
    listSessionDeliveries(projectName, sessionId, page = {}) {
      const store = sessionId ? existing(projectName) : null
      if (!store) return { items: [], total: 0, nextCursor: null, watermark: 0 }
      return store.read(() => {
        const watermark = assertWatermark(store, page.watermark)
        const limit = limitOf(page.limit)
        const afterOccurrenceId = Number.parseInt(page.cursor ?? '', 10) || 0
        const rows = store.listSessionDeliveryRows(sessionId, { afterOccurrenceId, limit })
        return {
          items: rows.flatMap((row) => describeInSession(store, row.delivery_id, row.shown_revision) ?? []),
          total: store.countSessionDeliveries(sessionId),
          nextCursor: rows.length === limit ? String(rows.at(-1)!.first_occurrence_id) : null,
          watermark,
        }
      })
    },

    branchSessionDeliveries: (projectName, branch) => existing(projectName)?.branchOccurrences(branch),

    listProjectDeliveries(projectName, page = {}) {
      const store = existing(projectName)
      if (!store) return { items: [], nextCursor: null, watermark: 0 }
      return store.read(() => {
        const watermark = assertWatermark(store, page.watermark)
        const limit = limitOf(page.limit)
        const rows = store.listProjectDeliveryRows({ afterUpdatedAt: page.cursor || null, limit })
        const last = rows.at(-1)
        return {
          items: rows.map((delivery) => {
            const revision = store.getLatestContentRevision(delivery.id)
            // Left out, its files would look like ordinary ones of the workspace.
            if (!revision) {
              const message = '交付记录缺少可读版本，请稍后重试'
              throw new DeliveryError(DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE, message)
            }
            const { status: state, currentRevision: shownRevision } = delivery
            return buildDeliveryEnvelope({ delivery, revision, shownRevision, state })
          }),
          nextCursor: last && rows.length === limit ? `${last.updatedAt}|${last.id}` : null,
          watermark,
        }
      })
    },

    listProjectDeliveryScopes: (projectName) =>
      (existing(projectName)?.listDeliveries() ?? []).map(({ id, sourceKind, sourceKey, status }) => ({
        deliveryId: id,
        ...scopeOf(sourceKind, sourceKey),
        status,
      })),

    getDeliveryEnvelope(projectName, deliveryId, number) {
      const store = existing(projectName)
      const delivery = store?.getDelivery(deliveryId)
      if (!store || !delivery) return null
      const shownRevision = Number.isInteger(number) ? number! : delivery.currentRevision
      const shown = store.getRevision(deliveryId, shownRevision)
      const revision = contentOf(store, shown)
      if (!revision) return null
      const state = shown?.kind === 'withdraw' ? 'withdrawn' : delivery.status
      return buildDeliveryEnvelope({ delivery, revision, shownRevision, state })
    },
  }
}

/** A session keeps what it has seen, also when others have gone on. */
function describeInSession(
  store: DeliveryStore,
  deliveryId: string,
  shownRevision: number,
): DeliveryEnvelope | null {
  const delivery = store.getDelivery(deliveryId)
  const shown = store.getRevision(deliveryId, shownRevision)
  const revision = contentOf(store, shown)
  if (!delivery || !revision) return null
  let state: DeliveryState = delivery.status
  if (shown?.kind === 'withdraw') state = 'withdrawn'
  else if (store.listUndoneRevisions(deliveryId).has(shownRevision)) state = 'undone'
  return buildDeliveryEnvelope({ delivery, revision, shownRevision, state })
}

function assertWatermark(store: DeliveryStore, given: unknown): number {
  const watermark = store.getEventWatermark()
  if (given === undefined || given === null || Number(given) === watermark) return watermark
  throw new DeliveryError(DELIVERY_ERROR_CODES.SOURCE_UNSTABLE, '交付列表已更新，请重新读取')
}

function limitOf(value: unknown): number {
  const limit = Number.parseInt(String(value), 10)
  return Math.min(Math.max(limit || USUAL_PAGE, 1), LARGEST_PAGE)
}
