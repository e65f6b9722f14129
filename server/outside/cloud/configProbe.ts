import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { CloudClient } from './cloudClient.ts'
import type { EntitlementStore } from './entitlementStore.ts'
import type { CloudNeeds } from './index.ts'
import type { Installation } from './installation.ts'

const USUAL_INTERVAL_SEC = 300
const SHORTEST_INTERVAL_SEC = 30
/** A timer for longer than this would fire at once. */
const LONGEST_INTERVAL_SEC = 2_147_483

interface Parts {
  client: CloudClient
  store: EntitlementStore
  isKavroOAuthConfigured(): boolean
  installation: Installation
}

export type ProbeStart =
  | { started: true; intervalMs: number }
  | { started: false; reason: 'already-running' | 'disabled' | 'cloud-not-configured' }

/** Asks the cloud now and then whether the organisation has changed something for the member. */
export function createConfigProbe(env: Environment, needs: CloudNeeds, parts: Parts) {
  let stop: (() => void) | null = null

  function startConfigProbe(): ProbeStart {
    if (stop) return { started: false, reason: 'already-running' }
    if (!parts.isKavroOAuthConfigured()) return { started: false, reason: 'cloud-not-configured' }
    const seconds = intervalSeconds(env.variables.KAVRO_CONFIG_PROBE_INTERVAL)
    if (seconds === 0) return { started: false, reason: 'disabled' }

    const stopping = new AbortController()
    let isAsking = false
    const ask = async () => {
      if (isAsking) return
      isAsking = true
      try {
        await probe(stopping.signal)
      } catch (error) {
        if (!stopping.signal.aborted) {
          env.log.warn('[KavroCloud] The configuration could not be compared:', messageOf(error))
        }
      } finally {
        isAsking = false
      }
    }
    const timer = setInterval(() => void ask(), seconds * 1000).unref()
    const forget = env.closing.add('the configuration probe', stopConfigProbe)
    stop = () => {
      clearInterval(timer)
      stopping.abort()
      forget()
    }
    // What has changed while the server was off is in force before the first run.
    void ask()
    return { started: true, intervalMs: seconds * 1000 }
  }

  function stopConfigProbe(): void {
    stop?.()
    stop = null
  }

  async function probe(signal: AbortSignal): Promise<void> {
    const { kavroDb } = needs.identity
    const { org_id: orgId, sub } = kavroDb.getBinding() ?? {}
    const credentials = parts.installation.resolveInstanceCredentials()
    if (!orgId || !sub || !credentials) return
    const isSameBinding = parts.installation.rememberBinding()
    const entitlements = await parts.client.refreshEntitlements(credentials, signal)
    signal.throwIfAborted()
    const { config_version: version } = entitlements
    if (version && version === kavroDb.getConfigVersion(orgId)) return
    if (!isSameBinding()) return
    parts.store.persistKavroEntitlements(entitlements, {
      reason: 'config-probe',
      identitySource: credentials.source,
      trustedIdentity: { orgId, sub },
    })
  }

  return { startConfigProbe }
}

/** Nothing for 0, which switches the probe off. */
function intervalSeconds(setting: string | undefined): number {
  const seconds = setting?.trim() ? Number(setting) : Number.NaN
  if (seconds === 0) return 0
  if (!(seconds > 0)) return USUAL_INTERVAL_SEC
  return Math.min(LONGEST_INTERVAL_SEC, Math.max(SHORTEST_INTERVAL_SEC, seconds))
}
