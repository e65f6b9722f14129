import type { Deliveries } from '../../../records/deliveries/index.ts'
import type { DeliveryEntry, ResultBody, Work } from '../store/records.ts'
import { type DeliveryLink, linkOf } from './cardParts.ts'
import { isAllWithdrawn, WITHDRAWN_LABEL, type WorkResultCard } from './resultCard.ts'

export interface WithdrawnResultsNeeds {
  deliveries: Pick<Deliveries, 'isDeliveryRevisionUndone'>
}

/** Stored results never change: whoever shows one shows what has been taken back since. */
export interface WithdrawnResults {
  inBody(work: Work, body: ResultBody): ResultBody
  inCard(card: WorkResultCard | null): WorkResultCard | null
}

export function createWithdrawnResults(needs: WithdrawnResultsNeeds): WithdrawnResults {
  function stateOf(state: DeliveryEntry['state'], ref: DeliveryLink | null | undefined) {
    if (state !== 'published' || !ref) return state
    try {
      const { projectName, deliveryId, revision } = ref
      const isUndone = needs.deliveries.isDeliveryRevisionUndone(projectName, deliveryId, revision)
      return isUndone ? 'withdrawn' : state
    } catch {
      // Deliveries that can't be read are shown as they were.
      return state
    }
  }

  return {
    inBody(work, body) {
      if (!body.deliveries) return body
      const deliveries = body.deliveries.map((entry) => ({
        ...entry,
        state: stateOf(entry.state, linkOf(work, entry)),
      }))
      return { ...body, deliveries }
    },

    inCard(card) {
      if (!card) return card
      const deliveries = card.deliveries.map((entry) => ({
        ...entry,
        state: stateOf(entry.state, entry.ref),
      }))
      return { ...card, deliveries, ...(isAllWithdrawn(deliveries) && { phaseLabel: WITHDRAWN_LABEL }) }
    },
  }
}
