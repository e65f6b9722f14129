import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { CloudClient } from './cloudClient.ts'
import type { CloudSecrets } from './cloudSecrets.ts'
import type { Deliveries } from './deliveries/index.ts'
import type { EntitlementStore } from './entitlementStore.ts'
import type { KavroEntitlements } from './entitlements.ts'
import { wantsSignIn } from './errors.ts'
import type { CloudNeeds } from './index.ts'
import type { Installation } from './installation.ts'

interface Parts {
  client: CloudClient
  secrets: CloudSecrets
  store: EntitlementStore
  installation: Installation
  deliveries: Pick<Deliveries, 'deliver'>
  /** What the cloud hasn't accepted yet goes now. */
  sendWaitingReceipts(): void
}

interface Look {
  /** False where nobody could be asked for. */
  isBound: boolean
  /** Settles when everything is installed that came with the answer. */
  delivered: Promise<void>
}

export type ConfigLook = ReturnType<typeof createConfigLook>

/** Asks the cloud for the present configuration of whoever has the installation, and takes over what is new in it. */
export function createConfigLook({ closing, log }: Environment, needs: CloudNeeds, parts: Parts) {
  const { kavroDb } = needs.identity
  const ending = new AbortController()
  closing.add('the look at the configuration', () => ending.abort())
  let running: Promise<Look> | null = null
  let another: Promise<Look> | null = null
  /** Without a version only the contents tell whether it is another one. */
  let lastTaken = ''

  async function ask(): Promise<Look> {
    const { org_id: orgId, sub } = kavroDb.getBinding() ?? {}
    const credentials = parts.installation.resolveInstanceCredentials()
    if (!orgId || !sub || !credentials) return { isBound: false, delivered: Promise.resolve() }
    const isSameBinding = parts.installation.rememberBinding()
    const entitlements = await parts.client
      .refreshEntitlements(credentials, ending.signal)
      .catch((error: unknown) => {
        if (!wantsSignIn(error) || !isSameBinding()) throw error
        // A sign-in on another device has renewed them meanwhile.
        const present = parts.installation.resolveInstanceCredentials()
        if (present && present.instanceToken !== credentials.instanceToken) return null
        blockOf('recordIdentityBlock')
        throw error
      })
    if (!entitlements) return ask()
    ending.signal.throwIfAborted()
    if (!isSameBinding()) return { isBound: false, delivered: Promise.resolve() }
    blockOf('resolveIdentityBlock')
    if (isNew(entitlements)) {
      parts.store.persistKavroEntitlements(entitlements, {
        reason: 'config-probe',
        identitySource: credentials.source,
        trustedIdentity: { orgId, sub },
      })
    }
    parts.sendWaitingReceipts()
    return { isBound: true, delivered: parts.deliveries.deliver({ entitlements, isForced: false }) }
  }

  function isNew(entitlements: KavroEntitlements): boolean {
    const { config_version: version, org_id: orgId } = entitlements
    if (version) return version !== kavroDb.getConfigVersion(orgId)
    const lasting = JSON.parse(
      JSON.stringify(entitlements, (name, value) => (name === 'bundle_url' ? null : value)),
    )
    const present = parts.secrets.fingerprintOf([kavroDb.getBinding()?.local_epoch, lasting])
    if (present === lastTaken && kavroDb.getEntitlements(orgId)) return false
    lastTaken = present
    return true
  }

  function blockOf(change: 'recordIdentityBlock' | 'resolveIdentityBlock'): void {
    try {
      const epoch = needs.identity.currentEpoch()
      if (epoch) needs.assistant[change]('ENTITLEMENTS_AUTH_REQUIRED', epoch.localEpoch)
    } catch (error) {
      log.warn('[KavroCloud] Whether the member has to sign in could not be noted:', messageOf(error))
    }
  }

  function look(): Promise<Look> {
    running ??= ask().finally(() => {
      running = null
    })
    return running
  }

  return {
    /** Whoever asks meanwhile gets the same answer. */
    look,

    /** An answer that is under way may be older than what one has heard; one more serves everybody who waits for it. */
    lookAnew(): Promise<Look> {
      if (!running) return look()
      another ??= running
        .catch(() => {})
        .then(() => {
          another = null
          return look()
        })
      return another
    },

    resolveAuthBlock: () => blockOf('resolveIdentityBlock'),
  }
}
