/*
 * Lays the present state of deliveries over a result when it is read, for the body as well as for
 * the card. Both go through the same check of a single version and return copies, so what was
 * passed in stays as it was. Whether a whole work counts as undone is worked out from its stored
 * result in the same way.
 */
import type { Deliveries } from '../../../records/deliveries/index.ts'
import type { WorkStore } from '../store/index.ts'
import type { DeliveryEntry, Outcome, ResultBody, Work } from '../store/records.ts'
import { type DeliveryLink, linkOf } from './cardParts.ts'
import { isAllWithdrawn, WITHDRAWN_LABEL, type WorkResultCard } from './resultCard.ts'

export interface WithdrawnResultsNeeds {
  deliveries: Pick<Deliveries, 'isDeliveryRevisionUndone'>
}

/** Stored results never change: whoever shows one shows what has been taken back since. */
export interface WithdrawnResults {
  inBody(work: Work, body: ResultBody): ResultBody
  inCard(card: WorkResultCard | null): WorkResultCard | null
  /** Whether its user has undone all that the work had published. */
  isResultUndone(work: Work): boolean
}

export function createWithdrawnResults(
  needs: WithdrawnResultsNeeds,
  store: Pick<WorkStore, 'getOutcome'>,
): WithdrawnResults {
  function stateOf(state: DeliveryEntry['state'], ref: DeliveryLink | null | undefined) {
    // Only a published version with a link is looked up; a reference, for instance, stays a
    // reference even if its version has been undone.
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

  const inBody: WithdrawnResults['inBody'] = (work, body) => {
    if (!body.deliveries) return body
    const deliveries = body.deliveries.map((entry) => ({
      ...entry,
      state: stateOf(entry.state, linkOf(work, entry)),
    }))
    return { ...body, deliveries }
  }

  return {
    inBody,
    isResultUndone(work) {
      const result = work.resultOutcomeId
        ? (store.getOutcome(work.resultOutcomeId) as Outcome<'result'>)
        : null
      // A work without a result, or a result without deliveries, counts as not undone.
      return Boolean(result?.body && isAllWithdrawn(inBody(work, result.body).deliveries))
    },

    inCard(card) {
      if (!card) return card
      const deliveries = card.deliveries.map((entry) => ({
        ...entry,
        state: stateOf(entry.state, entry.ref),
      }))
      // Spreading false adds nothing, so the label of the phase stays as long as one published
      // version is left.
      return { ...card, deliveries, ...(isAllWithdrawn(deliveries) && { phaseLabel: WITHDRAWN_LABEL }) }
    },
  }
}
