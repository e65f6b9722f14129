import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Sockets } from '../../host/socket/index.ts'
import type { DeliveryStores } from './store/deliveryStores.ts'

export interface EventsNeeds {
  sockets: Pick<Sockets, 'broadcastToAll'>
}

/** What happens to deliveries, for the pages and for the figures of the server. */
export interface DeliveryEvents {
  /** Sends the pages what they haven't heard yet; what fails waits for the next time. Answers how many were sent. */
  dispatchDeliveryOutbox(projectName: string): number
  /** Tags name identities and codes, never a path, a title or contents. */
  countDeliveryEvent(event: string, tags?: Record<string, string>): void
}

export function createDeliveryEvents(
  { log, metrics }: Pick<Environment, 'log' | 'metrics'>,
  needs: EventsNeeds,
  { existing }: Pick<DeliveryStores, 'existing'>,
): DeliveryEvents {
  return {
    dispatchDeliveryOutbox(projectName) {
      const store = existing(projectName)
      if (!store) return 0
      let sent = 0
      for (const event of store.listPendingOutbox()) {
        const { eventId, deliveryId, stateSeq, eventType, sessionIds, createdAt } = event
        try {
          needs.sockets.broadcastToAll({
            type: 'delivery-updated',
            projectName,
            eventId,
            deliveryId,
            stateSeq,
            eventType,
            sessionIds,
          })
          store.markOutboxProcessed(eventId)
        } catch (error) {
          log.warn('[Delivery] outbox dispatch failed', { projectName, eventId, error: messageOf(error) })
          store.markOutboxAttemptFailed(eventId)
          return sent
        }
        metrics.recordTiming('delivery.projection_ms', Date.parse(createdAt), { eventType })
        sent++
      }
      return sent
    },

    countDeliveryEvent: (event, tags) => metrics.incrementMetric(`delivery.${event}`, tags),
  }
}
