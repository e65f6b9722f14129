/*
 * Brings run cards up to date once deliveries they show as pending have been settled. The returned
 * function asks the project's store for runs with late requests since a given time, picks those
 * runs' cards that still have pending entries, and passes renew to sessions as the change to make.
 * renew rebuilds the delivery fields from the present receipts and refs; a card that was changed
 * is then broadcast to its user.
 */
import { isJsonObject, listOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Sockets } from '../../../host/socket/index.ts'
import type { RunChangeSummary, Sessions } from '../../../workspaces/sessions/index.ts'
import type { RunReads } from '../reads/runReads.ts'
import type { DeliveryStores } from '../store/deliveryStores.ts'
import { applyDeliveryRefsToSummary } from './runDeliveryProjection.ts'

export interface LateDeliveriesNeeds {
  sessions: Pick<Sessions, 'listRunChangeSummaries' | 'changeSessionRunChangeSummary'>
  sockets: Pick<Sockets, 'broadcastToUser'>
}

/** Tells the cards of runs what came of deliveries that were still pending when the card was made. */
export type TellLateDeliveries = (projectName: string, since: string) => Promise<void>

export function createTellLateDeliveries(
  needs: LateDeliveriesNeeds,
  { stores, reads }: { stores: Pick<DeliveryStores, 'existing'>; reads: RunReads },
): TellLateDeliveries {
  function renew(projectName: string, card: RunChangeSummary): RunChangeSummary | null {
    const pending = listOf(card.deliveryPending).filter(isJsonObject)
    const receipts = pending.flatMap(({ requestId, skillName }) => {
      const receipt = reads.getDeliveryRequestStatus(projectName, stringOf(requestId))
      return receipt ? { ...receipt, ...(skillName ? { skillName: stringOf(skillName) } : {}) } : []
    })
    // Also true for an empty list, so a card none of whose requests is found gives null too. One
    // settled receipt is enough to rebuild the card.
    if (receipts.every(({ status }) => status === 'pending')) return null
    // Both fields must leave the card before it is rebuilt: old pending entries would survive the
    // spread, and old failures, which are joined with the new ones below, could be listed twice.
    const { deliveryPending: _, deliveryFailures, ...rest } = card
    const deliveryRefs = reads.listRunDeliveryRefs(projectName, card.runId)
    const renewed = { stat: {}, ...rest }
    const told = applyDeliveryRefsToSummary(renewed, { deliveryRefs, receipts, missing: [] })
    const failures = [...listOf(deliveryFailures), ...listOf((told as RunChangeSummary).deliveryFailures)]
    return { ...told, ...(failures.length > 0 && { deliveryFailures: failures }) }
  }

  return async (projectName, since) => {
    const runIds = stores.existing(projectName)?.listRunsWithLateRequests(since) ?? []
    if (runIds.length === 0) return
    for (const { userId, summary } of await needs.sessions.listRunChangeSummaries(projectName)) {
      if (!runIds.includes(summary.runId) || !summary.deliveryPending) continue
      const change = (card: RunChangeSummary) => renew(projectName, card)
      const { sessionId, runId } = summary
      const { changeSessionRunChangeSummary } = needs.sessions
      const changed = await changeSessionRunChangeSummary(projectName, sessionId, runId, change, userId)
      if (changed) needs.sockets.broadcastToUser(userId, { type: 'run-change-summary', ...changed })
    }
  }
}
