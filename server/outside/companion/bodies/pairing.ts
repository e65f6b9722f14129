import { createHash } from 'node:crypto'
import { REDIRECT_ALLOWLIST } from '../../../../contracts/body/bodyProtocol.ts'
import { recordOf, textOf } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { refusal } from '../refusal.ts'
import type { CompanionStore } from '../store/index.ts'
import { hashOf, isOpaqueToken, newOpaqueToken } from './opaqueTokens.ts'
import { admitDeclaration, type BodyRegistry } from './registry.ts'
import type { BodyTokens } from './tokens.ts'

const GRANT_TTL_MS = 10 * 60_000
/** An unpadded SHA-256. */
const CHALLENGE = /^[\w-]{43}$/
const VERIFIER = /^[\w.~-]{43,128}$/

interface GrantRow {
  challenge: string
  user_id: string
  expires_at: string
  used_at: string | null
}

export type HandoffFailure =
  'invalid_request' | 'redirect_not_allowed' | 'pairing_unavailable' | 'exchange_failed' | 'not_this_instance'

interface Handoff {
  code: string
  challenge: string
  redirect: string
  /** Under which address the body has to call this server. */
  origin: string
}

interface Parts {
  store: CompanionStore
  registry: BodyRegistry
  tokens: BodyTokens
  /** Who has signed in, by the code with which the cloud has sent them here. */
  exchangeHandoff(code: string): Promise<unknown>
  /** Null for anybody but the one to whom this installation belongs. */
  ownerBySub(sub: string): { userId: number | string } | null
  subOf(userId: string): string | null | undefined
  onPaired(ownerUserId: string): void
  log: Log
  now(): number
}

/**
 * A new body comes in by two steps: its owner signs in with the cloud, whose page leads back here and on into the app
 * with a grant. Only the app that began knows the secret with which the grant becomes tokens.
 */
export function createPairing({ store, registry, tokens, log, now, ...host }: Parts) {
  const { prepare } = store
  const iso = (offset = 0) => new Date(now() + offset).toISOString()

  function createGrant(userId: string, challenge: string): string {
    const grant = newOpaqueToken()
    store.inTransaction(() => {
      prepare('DELETE FROM tp_grants WHERE expires_at < ?').run(iso(-GRANT_TTL_MS))
      prepare('INSERT INTO tp_grants (grant_hash, challenge, user_id, expires_at) VALUES (?, ?, ?, ?)').run(
        ...[hashOf(grant), challenge, userId, iso(GRANT_TTL_MS)],
      )
    })
    return grant
  }

  return {
    /** Where the browser goes on. */
    async completeHandoff({
      code,
      challenge,
      redirect,
      origin,
    }: Handoff): Promise<{ location: string } | { failure: HandoffFailure }> {
      if (!REDIRECT_ALLOWLIST.includes(redirect)) return { failure: 'redirect_not_allowed' }
      if (!CHALLENGE.test(challenge) || !code) return { failure: 'invalid_request' }
      let sub: string
      try {
        sub = textOf(recordOf(await host.exchangeHandoff(code)).sub)
      } catch (error) {
        log.warn('[Touchpoints] hand-off failed:', messageOf(error))
        const isOfAnother = (error as { status?: unknown }).status === 409
        return { failure: isOfAnother ? 'not_this_instance' : 'exchange_failed' }
      }
      const owner = sub ? host.ownerBySub(sub) : null
      if (!owner) return { failure: 'not_this_instance' }
      const grant = createGrant(String(owner.userId), challenge)
      log.info('[Touchpoints] body pairing handed off to user', owner.userId)
      const query = `instance=${encodeURIComponent(origin)}&grant=${encodeURIComponent(grant)}`
      return { location: `${redirect}?${query}` }
    },

    issue(request: { grant: string; verifier: string; declaration: unknown; label: string | null }) {
      const { grant, verifier, label } = request
      if (!isOpaqueToken(grant) || !VERIFIER.test(verifier)) throw refusal('invalid_request')
      const admission = admitDeclaration(request.declaration)
      if (!admission.ok) throw refusal(admission.code)
      const row = prepare<GrantRow>('SELECT * FROM tp_grants WHERE grant_hash = ?').get(hashOf(grant))
      if (!row || row.used_at || row.expires_at <= iso()) throw refusal('token_expired')
      const proof = createHash('sha256').update(verifier).digest('base64url')
      if (proof !== row.challenge) throw refusal('invalid_request')
      const ownerSub = host.subOf(row.user_id)
      // The account went away while its phone was being paired.
      if (ownerSub === undefined) throw refusal('token_expired')
      const issued = store.inTransaction(() => {
        prepare('UPDATE tp_grants SET used_at = ? WHERE grant_hash = ?').run(iso(), hashOf(grant))
        const { declaration, effective } = admission
        const owner = { ownerUserId: row.user_id, ownerSub }
        return tokens.issue(registry.register({ ...owner, declaration, effective, label }))
      })
      log.info('[Touchpoints] body paired:', issued.bodyId)
      host.onPaired(row.user_id)
      return issued
    },

    /** For an installation that changes hands: nobody comes in any more with what was begun before. */
    forgetGrants: (): void => void prepare('DELETE FROM tp_grants').run(),
  }
}
