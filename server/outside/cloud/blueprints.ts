/*
 * Decides when the organisation's configuration is looked at for playbooks, and compares what it
 * declares with what is here. A reconciliation passes the interval and the identity check, then
 * looks and waits for the delivery; a failure of the look or the delivery becomes a "blocked"
 * answer with a code. The list of pending playbooks asks no cloud: it reads the stored
 * entitlements.
 */
import { isJsonObject, parseJson, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import { proactiveIdentityBlock } from '../../host/identity/proactiveIdentityBlock.ts'
import type { ConfigLook } from './configLook.ts'
import { wantsSignIn } from './errors.ts'
import type { CloudNeeds } from './index.ts'

const USUAL_INTERVAL_SEC = 1800
const SHORTEST_INTERVAL_SEC = 30

export type Reconciliation = { reason: 'reconciled' | 'not-due' } | { reason: 'blocked'; code: string }

/** Sees to it that the organisation's playbooks are here, whenever it has said that another one is wanted. */
export function createBlueprints(
  { variables }: Pick<Environment, 'variables'>,
  needs: CloudNeeds,
  { look, lookAnew }: Pick<ConfigLook, 'look' | 'lookAnew'>,
) {
  // Makes the first call due, whatever the clock says.
  let lastAt = Number.NEGATIVE_INFINITY

  function intervalMs(): number {
    const seconds = Number(variables.MIVO_PROACTIVE_RECONCILE_INTERVAL)
    // Unset, unreadable, zero and negative values give 1800 seconds; "10" is raised to 30, thus
    // 30000 ms.
    return Math.max(SHORTEST_INTERVAL_SEC, seconds > 0 ? seconds : USUAL_INTERVAL_SEC) * 1000
  }

  return {
    async reconcileBlueprints({ force = false }: { force?: boolean } = {}): Promise<Reconciliation> {
      if (!force && performance.now() - lastAt < intervalMs()) return { reason: 'not-due' }
      // Noted before the look, so a blocked or failed one also waits out the interval unless
      // forced.
      lastAt = performance.now()
      const missing = proactiveIdentityBlock(needs.identity.currentEpoch())
      // A missing company id alone does not stop the look.
      if (missing && missing !== 'COMPANY_ID_MISSING') return { reason: 'blocked', code: missing }
      try {
        const { isBound, delivered } = await (force ? lookAnew() : look())
        if (!isBound) return { reason: 'blocked', code: 'INSTANCE_IDENTITY_MISSING' }
        // "reconciled" may be said only after the delivery has ended; its failure is caught below.
        await delivered
        return { reason: 'reconciled' }
      } catch (error) {
        const code = wantsSignIn(error) ? 'ENTITLEMENTS_AUTH_REQUIRED' : codeOf(error)
        return { reason: 'blocked', code: code ?? 'KAVRO_CLOUD_UNAVAILABLE' }
      }
    },

    /** What the organisation has declared and isn't here yet. Never fails. */
    async pendingDeclaredPlaybooks({
      orgId,
    }: {
      orgId?: string | null
    } = {}): Promise<{ id: string; name: string }[]> {
      try {
        const organisation = orgId ?? needs.identity.currentEpoch()?.orgId
        if (!organisation) return []
        const declared = parseJson(needs.identity.kavroDb.getEntitlements(organisation)?.playbooks ?? '[]')
        const present = await needs.playbooks.listManagedPlaybooks()
        return (Array.isArray(declared) ? declared : []).filter(isJsonObject).flatMap((entry) => {
          // An entry without `id` goes by its `key`; one with neither is left out.
          const id = textOf(entry.id) || textOf(entry.key)
          return id && !present.has(id) ? [{ id, name: textOf(entry.name) || id }] : []
        })
      } catch {
        return []
      }
    },
  }
}
