import { createHmac } from 'node:crypto'
import jwt from 'jsonwebtoken'
import { ACTIONS, PROTOCOL, PROTOCOL_MAX, PROTOCOL_MIN } from '../../../../contracts/body/bodyProtocol.ts'
import type { Log } from '../../../base/log.ts'
import { refusal } from '../refusal.ts'
import type { CompanionStore } from '../store/index.ts'
import { allow, canReadContent } from './gate.ts'
import type { EffectiveDeclaration } from './kinds.ts'
import { hashOf, isOpaqueToken, newOpaqueToken } from './opaqueTokens.ts'
import type { BodyRecord, BodyRegistry } from './registry.ts'

const ACCESS_TTL_SEC = 900
/** For an answer that got lost on its way: who asks again with the old token is no thief. */
const REFRESH_GRACE_MS = 60_000
const DAY_MS = 24 * 3_600_000
const WAKE_READ_TTL_MS = 90 * DAY_MS
const WAKE_READ_RENEW_MS = 30 * DAY_MS
const AUDIENCE = 'oza-body'
/** Never changed: every access token that is out there would end. */
const KEY_LABEL = 'oza-body-access-v1'

interface TokenRow {
  token_hash: string
  body_id: string
  purpose: 'refresh' | 'wake_read'
  state: 'active' | 'rotated' | 'revoked'
  created_at: string
  expires_at: string | null
  rotated_at: string | null
}

export interface TokensParts {
  store: CompanionStore
  registry: BodyRegistry
  /** Of the sessions of pages; from it comes another key, so that neither's tokens are good for the other. */
  jwtSecret: string
  /** Whom the cloud knows as this user: null for nobody, undefined for a user who is gone. */
  subOf(userId: string): string | null | undefined
  /** After a body has lost its place, by whoever it was taken. */
  onRevoked(body: BodyRecord): void
  log: Log
  now(): number
}

export interface AccessTokens {
  accessToken: string
  accessExpiresIn: number
}

export type BodyTokens = ReturnType<typeof createBodyTokens>

/** The credentials of paired bodies. Only their hashes are kept. */
export function createBodyTokens(parts: TokensParts) {
  const { store, registry, log, now } = parts
  const { prepare } = store
  const key = createHmac('sha256', parts.jwtSecret).update(KEY_LABEL).digest()
  const iso = (offset = 0) => new Date(now() + offset).toISOString()
  const find = (token: string) =>
    prepare<TokenRow>('SELECT * FROM tp_body_tokens WHERE token_hash = ?').get(hashOf(token))

  function insert(bodyId: string, purpose: TokenRow['purpose']): string {
    const token = newOpaqueToken()
    const expiresAt = purpose === 'wake_read' ? iso(WAKE_READ_TTL_MS) : null
    prepare(
      `INSERT INTO tp_body_tokens (token_hash, body_id, purpose, state, created_at, expires_at)
       VALUES (?, ?, ?, 'active', ?, ?)`,
    ).run(hashOf(token), bodyId, purpose, iso(), expiresAt)
    return token
  }

  function signAccess({ bodyId, ownerUserId, ownerSub, effective }: BodyRecord): AccessTokens {
    const claims = { bid: bodyId, uid: ownerUserId, sub: ownerSub, scp: scopeOf(effective), pv: PROTOCOL }
    // By the clock of this room, which reads the token again.
    const seconds = Math.floor(now() / 1000)
    const accessToken = jwt.sign(
      { ...claims, aud: AUDIENCE, iat: seconds, exp: seconds + ACCESS_TTL_SEC },
      key,
      { algorithm: 'HS256' },
    )
    return { accessToken, accessExpiresIn: ACCESS_TTL_SEC }
  }

  function activeBody(bodyId: string): BodyRecord {
    const body = registry.get(bodyId)
    if (body?.state !== 'active') throw refusal('body_revoked')
    return body
  }

  /** The one way in which a body loses its place. */
  function revoke(bodyId: string): boolean {
    const body = registry.get(bodyId)
    const isRevoked = store.inTransaction(() => {
      prepare(`UPDATE tp_body_tokens SET state = 'revoked' WHERE body_id = ?`).run(bodyId)
      return registry.revoke(bodyId)
    })
    if (!isRevoked || !body) return false
    log.info('[Touchpoints] body revoked:', bodyId)
    try {
      parts.onRevoked(body)
    } catch (error) {
      log.warn('[Touchpoints] body revoke follow-up failed:', error)
    }
    return true
  }

  function rotate(presented: TokenRow): string {
    if (presented.state === 'active') {
      // Of several answers to one refresh the body has kept one: the others end with its use.
      prepare(
        `UPDATE tp_body_tokens SET state = 'rotated', rotated_at = ?
         WHERE body_id = ? AND purpose = 'refresh' AND state = 'active'`,
      ).run(iso(), presented.body_id)
    }
    return insert(presented.body_id, 'refresh')
  }

  /** Null as long as the one that the body has is good. */
  function renewWakeRead(presented: TokenRow): string | null {
    const newest = prepare<TokenRow>(
      `SELECT * FROM tp_body_tokens WHERE body_id = ? AND purpose = 'wake_read' AND state = 'active'
       ORDER BY created_at DESC`,
    ).get(presented.body_id)
    const lostAt = presented.state === 'rotated' ? presented.rotated_at : null
    const mayBeLost = Boolean(newest && lostAt && newest.created_at >= lostAt)
    if (newest && !mayBeLost && newest.expires_at! >= iso(WAKE_READ_RENEW_MS)) return null
    if (!mayBeLost) {
      prepare(
        `UPDATE tp_body_tokens SET state = 'revoked', rotated_at = ?
         WHERE body_id = ? AND purpose = 'wake_read' AND state = 'active'`,
      ).run(iso(), presented.body_id)
    }
    return insert(presented.body_id, 'wake_read')
  }

  /** A refresh token that is good, or was until a moment ago. */
  function requireRefresh(refreshToken: string): { presented: TokenRow; body: BodyRecord } {
    if (!isOpaqueToken(refreshToken)) throw refusal('invalid_request')
    const presented = find(refreshToken)
    if (presented?.purpose !== 'refresh') throw refusal('body_revoked')
    const isInGrace =
      presented.state === 'rotated' && now() - Date.parse(presented.rotated_at!) <= REFRESH_GRACE_MS
    if (presented.state !== 'active' && !isInGrace) throw refusal('body_revoked')
    return { presented, body: activeBody(presented.body_id) }
  }

  return {
    revoke,

    /** Whose token this is; it stays as it is. */
    bodyOfRefresh: (refreshToken: string): BodyRecord => requireRefresh(refreshToken).body,

    /** For a body that has just been registered, in the transaction that did it. */
    issue(bodyId: string) {
      const body = activeBody(bodyId)
      return {
        bodyId,
        refreshToken: insert(bodyId, 'refresh'),
        ...signAccess(body),
        wakeReadToken: wantsWakeRead(body) ? insert(bodyId, 'wake_read') : null,
        protocol: Math.min(Math.max(body.protocol, PROTOCOL_MIN), PROTOCOL_MAX),
        serverTime: iso(),
      }
    },

    refresh(refreshToken: string) {
      const { presented, body } = requireRefresh(refreshToken)
      // What can't be found out throws, and takes nothing from anybody.
      const sub = parts.subOf(body.ownerUserId)
      if (sub === undefined || (sub ?? '') !== (body.ownerSub ?? '')) {
        log.info('[Touchpoints] body revoked: owner changed', body.bodyId)
        revoke(body.bodyId)
        throw refusal('body_revoked')
      }
      const renewed = store.inTransaction(() => {
        const refreshToken = rotate(presented)
        const wakeReadToken = wantsWakeRead(body) ? renewWakeRead(presented) : null
        prepare(
          `DELETE FROM tp_body_tokens WHERE state <> 'active' AND coalesce(rotated_at, created_at) < ?`,
        ).run(iso(-DAY_MS))
        return { refreshToken, ...(wakeReadToken && { wakeReadToken }) }
      })
      registry.touch(body.bodyId)
      return { ...signAccess(body), ...renewed }
    },

    /** Whose token this is, and until when. */
    verifyAccess(token: string): { body: BodyRecord; expiresAt: number } {
      let claims: jwt.JwtPayload
      try {
        const options = { algorithms: ['HS256' as const], audience: AUDIENCE }
        const clockTimestamp = Math.floor(now() / 1000)
        claims = jwt.verify(token, key, { ...options, clockTimestamp }) as jwt.JwtPayload
      } catch {
        throw refusal('token_expired')
      }
      const body = activeBody(String(claims.bid))
      if (body.ownerUserId !== claims.uid) throw refusal('body_revoked')
      return { body, expiresAt: claims.exp! * 1000 }
    },

    /** For whoever shows a notice while the app itself sleeps: it can read that, and nothing else. */
    verifyWakeRead(token: string): BodyRecord {
      const row = isOpaqueToken(token) ? find(token) : null
      if (row?.purpose !== 'wake_read' || row.state !== 'active') throw refusal('body_revoked')
      if (!row.expires_at || row.expires_at <= iso()) throw refusal('token_expired')
      return activeBody(row.body_id)
    },
  }
}

const wantsWakeRead = ({ effective }: BodyRecord) => effective.wake !== 'none'

/** For the body to know what to offer; every request is asked about again. */
function scopeOf(effective: EffectiveDeclaration): string[] {
  return [
    'now',
    'stream',
    ...(canReadContent(effective) ? ['sync', 'items'] : []),
    ...ACTIONS.filter((action) => allow(action, effective).ok),
  ]
}
