import type { Environment } from '../../base/environment.ts'
import { codeOf } from '../../base/errors.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { CloudClient } from './cloudClient.ts'
import type { CloudSecrets } from './cloudSecrets.ts'
import type { Deliveries } from './deliveries/index.ts'
import type { EntitlementStore } from './entitlementStore.ts'
import { bindingChanged } from './errors.ts'
import type { CloudNeeds } from './index.ts'
import type { Installation } from './installation.ts'

interface Parts {
  client: CloudClient
  secrets: CloudSecrets
  store: EntitlementStore
  installation: Installation
  deliveries: Pick<Deliveries, 'deliver'>
}

/** Without a user the session has ended, and `isRefused` tells whether that is what the cloud wants. */
export interface SessionRenewal {
  user: RequestUser | null
  /** False also where nobody could be asked for: the account is gone, or has never signed in through the cloud. */
  isRefused: boolean
}

const REFUSED: SessionRenewal = { user: null, isRefused: true }
const NOBODY: SessionRenewal = { user: null, isRefused: false }

export function createSessionRefresh({ variables }: Environment, needs: CloudNeeds, parts: Parts) {
  const { installation } = parts
  const running = new Map<number, Promise<SessionRenewal>>()

  async function refresh(userId: number): Promise<SessionRenewal> {
    const { userDb } = needs.accounts
    const account = userDb.getUserRefreshTokenById(userId)
    if (account?.auth_mode !== 'kavro-cloud' || !account.kavro_refresh_token) return NOBODY
    const { kavro_sub: sub, kavro_org_id: orgId } = account
    if (!sub || !orgId || installation.belongsToSomebodyElse(sub)) return NOBODY

    const token = parts.secrets.decryptKavroSecret(account.kavro_refresh_token)
    const isSameBinding = installation.rememberBinding()
    try {
      const entitlements = await parts.client.loadEntitlements(token)
      if (entitlements.sub !== sub || entitlements.org_id !== orgId) return REFUSED
      if (variables.KAVRO_PROVISION_ON_REFRESH !== 'false') {
        if (!isSameBinding()) throw bindingChanged()
        parts.store.persistKavroEntitlements(entitlements, {
          reason: 'session-refresh',
          identitySource: installation.resolveInstanceCredentials()?.source ?? 'enrolled',
          trustedIdentity: { orgId, sub },
        })
        void parts.deliveries.deliver({ entitlements, isForced: false })
      }
    } catch (error) {
      if (codeOf(error) === 'KAVRO_CLOUD_REFUSED') return REFUSED
      throw error
    }
    return { user: userDb.getUserById(userId) ?? null, isRefused: false }
  }

  return {
    /** A page that wakes up sends many requests at once; the cloud is asked once for all of them. */
    refreshKavroSessionForUser(userId: number): Promise<SessionRenewal> {
      const known = running.get(userId)
      if (known) return known
      const renewal = refresh(userId).finally(() => running.delete(userId))
      running.set(userId, renewal)
      return renewal
    },
  }
}
