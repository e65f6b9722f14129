import { setTimeout as wait } from 'node:timers/promises'
import type { CloudConnectors, EnterpriseConnector, TembryCloudError } from './cloudConnectors.ts'

export interface ConnectorListSnapshot {
  /** Whose list it is. */
  fingerprint: string
  fetchedAt: number
  connectors: EnterpriseConnector[]
  /** "unsupported": a cloud that has no connectors. */
  listState: 'ok' | 'unavailable' | 'unsupported' | 'rejected'
  status: number | null
}

const FRESH_MS = 60_000
const UNSUPPORTED_FRESH_MS = 600_000

/** The organisation's connectors as last seen. Nobody waits long for the cloud: an older list does meanwhile. */
export function createConnectorList({
  resolveIdentity,
  listConnectors,
  now = Date.now,
}: {
  resolveIdentity(): { fingerprint: string; entitlementsToken: string } | null
  listConnectors: CloudConnectors['listConnectors']
  now?: () => number
}) {
  /** Replaced as a whole, so that a request that was begun for somebody else changes nothing. */
  let held: { snapshot: ConnectorListSnapshot | null; refresh: Promise<void> | null } = empty()

  function reset(): void {
    held = empty()
  }

  function refresh(identity: { fingerprint: string; entitlementsToken: string }): Promise<void> {
    const own = held
    own.refresh ??= listConnectors(identity)
      .then(
        (connectors) => ({ connectors, listState: 'ok' as const, status: null }),
        ({ kind, status }: TembryCloudError) => {
          const isRejected = kind === 'rejected'
          if (isRejected && status === 404)
            return { connectors: [], listState: 'unsupported' as const, status }
          const connectors = own.snapshot?.connectors ?? []
          return {
            connectors,
            listState: isRejected ? ('rejected' as const) : ('unavailable' as const),
            status,
          }
        },
      )
      .then((found) => {
        own.snapshot = { fingerprint: identity.fingerprint, fetchedAt: now(), ...found }
        own.refresh = null
      })
    return own.refresh
  }

  return {
    reset,

    /** Null when nobody is signed in, or nothing is known of them yet. */
    async getSnapshot({ maxWaitMs = 3000 } = {}): Promise<ConnectorListSnapshot | null> {
      const identity = resolveIdentity()
      if (!identity || (held.snapshot && held.snapshot.fingerprint !== identity.fingerprint)) reset()
      if (!identity) return null
      const { snapshot } = held
      const freshMs = snapshot?.listState === 'unsupported' ? UNSUPPORTED_FRESH_MS : FRESH_MS
      if (!snapshot || now() - snapshot.fetchedAt >= freshMs) {
        await Promise.race([refresh(identity), wait(Math.max(0, maxWaitMs), undefined, { ref: false })])
      }
      return held.snapshot
    },
  }
}

const empty = () => ({ snapshot: null, refresh: null })
