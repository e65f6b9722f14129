import { randomBytes } from 'node:crypto'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Deliveries } from '../deliveries/index.ts'
import type { EntitlementStore } from '../entitlementStore.ts'
import { bindingNotStored } from '../errors.ts'
import type { CloudNeeds } from '../index.ts'
import type { Installation } from '../installation.ts'
import type { SecretStore } from '../secretStore.ts'

const TICKET_LIFE_MS = 600_000

interface Parts {
  store: EntitlementStore
  installation: Installation
  secretStore: SecretStore
  deliveries: Pick<Deliveries, 'settleOwner'>
  publishConnectors(): Promise<void>
}

interface Ticket {
  value: string
  endsAt: number
  isSameBinding: () => boolean
  release?: Promise<void>
}

/** Takes the installation from the person to whom it belongs, after somebody has confirmed it. */
export function createRebinding({ log, departures }: Environment, needs: CloudNeeds, parts: Parts) {
  let ticket: Ticket | null = null

  async function release(): Promise<void> {
    const { kavroDb } = needs.identity
    const { org_id: orgId = null, sub = null } = kavroDb.getBinding() ?? {}
    const leaver = needs.identity.boundUserFor({ orgId, sub })
    const unbind = () => {
      kavroDb.clearInstanceCredentials()
      kavroDb.unbindBinding()
      // It reports no failure by itself.
      if (kavroDb.getBinding()?.org_id) throw bindingNotStored(new Error('The binding is still there'))
      if (orgId) parts.store.leaveOrganisation(orgId)
    }
    // First, so that a release that is cut off leaves none of them to the next person.
    await departures.owner.tell({ orgId, sub })
    await parts.secretStore.forgetSecrets()
    needs.accounts.db.transaction(unbind).immediate()
    await parts.deliveries.settleOwner()
    needs.connectors.clearCloudAccessState('rebind')
    await parts.publishConnectors()
    for (const page of needs.sockets.connectedClients) page.close(1008, 'Signed out')
    if (leaver) needs.live.spareProcessPool.discardForUser(leaver.id, 'rebind')
    await endWork()
    log.info('[KavroCloud] This installation was released from its account')
  }

  /** What was begun for one person doesn't go on under the next. */
  async function endWork(): Promise<void> {
    await orWarn(needs.runs.stopRuns())
    await orWarn(needs.live.shutdownLiveSessionRuntimes('rebind'))
  }

  /** What can't be ended keeps nothing else alive. */
  const orWarn = (end: Promise<unknown>) =>
    end.catch((error) => log.warn('[KavroCloud] Some work goes on:', messageOf(error)))

  return {
    /** Good for one release of the present binding; whoever is offered it meanwhile shares it. */
    issueTicket(): string {
      if (!ticket || ticket.release || !ticket.isSameBinding()) {
        const value = randomBytes(32).toString('base64url')
        ticket = { value, endsAt: 0, isSameBinding: parts.installation.rememberBinding() }
      }
      ticket.endsAt = performance.now() + TICKET_LIFE_MS
      return ticket.value
    },

    /** False when the ticket isn't good any more. */
    async rebind(value: unknown): Promise<boolean> {
      if (!ticket || ticket.value !== value) return false
      if (!ticket.release && (ticket.endsAt < performance.now() || !ticket.isSameBinding())) return false
      // Of a double click, a browser shows only what the second one is told.
      ticket.release ??= release()
      await ticket.release
      return true
    },
  }
}
