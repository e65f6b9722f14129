import { ENVELOPE_KEYS, envelopeSchema, type WakeEnvelope } from '../../../../contracts/body/notification.ts'
import { isJsonObject, parseJson, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { OwnersBody } from '../bodies/kinds.ts'
import type { NoticeResult } from './channel.ts'

/** Where a phone can be woken. */
interface WakeAddress {
  platform: string
  address: string
  environment: string
  bundle: string | null
}

/** The cloud, with the credentials of this installation. */
interface CloudWake {
  available(): Promise<boolean>
  putAddress(bodyId: string, address: WakeAddress, options: { signal: AbortSignal }): Promise<unknown>
  deleteAddress(bodyId: string, options: { signal: AbortSignal }): Promise<unknown>
  send(request: object, options: { signal: AbortSignal }): Promise<unknown>
}

/** The cloud itself answers within five seconds. */
const WAKE_TIMEOUT_MS = 8000
/** For how long the push platform keeps a notice for a phone that is off. */
const WAKE_TTL_SEC = { needed: 6 * 3600, none: 3600 }
const AVAILABLE_CACHE_MS = 60_000
const MOST_ON_BADGE = 999
const ADDRESS_GONE = ['address_invalid', 'no_address']
/** What trying again can't mend. */
const REGISTER_DENIED = ['platform_unsupported', 'bundle_not_allowed', 'too_many_addresses']

/** Wakes phones through the cloud, which never learns what there is to tell. */
export interface WakeRelay {
  canWake(body: OwnersBody): boolean
  send(envelope: WakeEnvelope): Promise<NoticeResult>
  /** Passes a phone's address on; it is kept nowhere here. */
  register(
    bodyId: string,
    address: WakeAddress,
  ): Promise<{ ok: true } | { ok: false; code: 'capability_denied' | 'instance_busy' }>
  /** Never fails: whoever revokes a body doesn't wait for the cloud. */
  forget(bodyId: string): Promise<boolean>
}

export interface WakeRelayParts {
  /** Null where nobody signs in through a cloud. */
  cloud: CloudWake | null
  /** The cloud has no address of this body any more. */
  onAddressGone(bodyId: string): void
  now(): number
}

export function createWakeRelay(log: Log, { cloud, onAddressGone, now }: WakeRelayParts): WakeRelay {
  let isAvailable = false
  let askedAt = Number.NEGATIVE_INFINITY

  async function ask(): Promise<boolean> {
    askedAt = now()
    isAvailable = (await cloud?.available().catch(() => false)) ?? false
    return isAvailable
  }

  /** A no is asked about again: the installation may have joined its organisation a moment ago. */
  const configured = async () => (isAvailable && now() - askedAt < AVAILABLE_CACHE_MS ? true : ask())
  void ask()

  const limit = () => ({ signal: AbortSignal.timeout(WAKE_TIMEOUT_MS) })

  return {
    canWake({ wakePlatform, effective }) {
      if (cloud && now() - askedAt >= AVAILABLE_CACHE_MS) void ask()
      return isAvailable && wakePlatform !== null && effective.wake !== 'none'
    },

    async send(envelope) {
      const refuse = (reason: string): NoticeResult => ({ ok: false, retryable: false, reason })
      if (!cloud || !(await configured())) return refuse('relay_unavailable')
      // Key by key, so that nothing else can ever leave with it.
      const given = Object.fromEntries(ENVELOPE_KEYS.map((key) => [key, envelope[key]]))
      const checked = envelopeSchema.safeParse(given)
      if (!checked.success) return refuse('envelope_off_contract')
      const { badge, attention } = checked.data
      const request = {
        ...checked.data,
        badge: Math.min(badge, MOST_ON_BADGE),
        ttlSec: WAKE_TTL_SEC[attention],
      }
      try {
        const answer = recordOf(await cloud.send(request, limit()))
        if (answer.accepted === true) return { ok: true, ref: `wake:${String(answer.ref ?? '')}` }
        const reason = stringOf(answer.reason) || 'relay_rejected'
        if (ADDRESS_GONE.includes(reason)) onAddressGone(envelope.bodyId)
        return { ok: false, retryable: answer.retryable === true, reason }
      } catch (error) {
        const reason = failureOf(error)
        return { ok: false, retryable: reason === 'relay_unreachable', reason }
      }
    },

    async register(bodyId, address) {
      if (!cloud || !(await configured())) return { ok: false, code: 'capability_denied' }
      try {
        await cloud.putAddress(bodyId, address, limit())
        return { ok: true }
      } catch (error) {
        const isDenied =
          REGISTER_DENIED.includes(refusalCodeOf(error)) || failureOf(error) !== 'relay_unreachable'
        return { ok: false, code: isDenied ? 'capability_denied' : 'instance_busy' }
      }
    },

    async forget(bodyId) {
      if (!cloud || !(await configured())) return false
      try {
        await cloud.deleteAddress(bodyId, limit())
        return true
      } catch (error) {
        log.warn('[Touchpoints] wake address not withdrawn:', bodyId, messageOf(error))
        return false
      }
    },
  }
}

/** Only a cloud that wasn't reached is worth another try; our own mistakes and credentials are not. */
function failureOf(error: unknown): 'relay_unauthorized' | 'relay_rejected' | 'relay_unreachable' {
  if (codeOf(error) === 'NO_INSTANCE_CREDENTIALS') return 'relay_unauthorized'
  const { status } = recordOf(error)
  if (typeof status !== 'number' || status >= 500 || status === 429) return 'relay_unreachable'
  return status === 401 || status === 403 ? 'relay_unauthorized' : 'relay_rejected'
}

function refusalCodeOf(error: unknown): string {
  const answer = parseJson(stringOf(recordOf(error).responseText))
  const { code, error: nested } = recordOf(answer)
  return stringOf(code) || stringOf(isJsonObject(nested) ? nested.code : nested)
}
