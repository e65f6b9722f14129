import { createHash } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { CloudConnectors, TembryCloudError } from './cloudConnectors.ts'

/** Somebody whom the organisation's cloud knows. */
export interface CloudAccessIdentity {
  employeeId: string
  companyId: string
  instanceId: string
  entitlementsToken: string
}

export type AccessState = 'ok' | 'revoked' | 'token_too_large' | 'unavailable'

export interface AccessTokenState {
  state: AccessState
  /** With which the cloud has answered. */
  status: number | null
  at: number
}

export type CloudTokenErrorCode = 'no_identity' | Exclude<AccessState, 'ok'>

export class CloudTokenError extends Error {
  override readonly name = 'CloudTokenError'
  readonly code: CloudTokenErrorCode
  readonly status: number | null

  constructor(code: CloudTokenErrorCode, message: string, status: number | null = null) {
    super(message)
    this.code = code
    this.status = status
  }
}

interface Token {
  accessToken: string
  expiresAt: number
}

interface AccessTokensNeeds {
  /** Asked at every use: the next person on this machine must not work with the keys of the last one. */
  resolveIdentity(): CloudAccessIdentity | null
  requestToken: CloudConnectors['requestToken']
  onStateChange?(change: { resource: string; state: AccessState; status: number | null }): void
  now?: () => number
}

const RENEW_BEFORE_MS = 120_000
/** For so long after a refusal the cloud isn't asked again. */
const COOL_DOWN_MS = 30_000
const RECOVERY_WAIT_MS = 1500

export type AccessTokens = ReturnType<typeof createAccessTokens>

/** The short-lived keys to what the organisation publishes. They are in memory only, and bound to a person. */
export function createAccessTokens({
  resolveIdentity,
  requestToken,
  onStateChange,
  now = Date.now,
}: AccessTokensNeeds) {
  let boundTo: string | null = null
  let tokens = new Map<string, Token>()
  let renewals = new Map<string, Promise<Token>>()
  let states = new Map<string, AccessTokenState>()

  /** Whatever is still under way writes into what was forgotten. */
  function clear(): void {
    boundTo = null
    tokens = new Map()
    renewals = new Map()
    states = new Map()
  }

  function identify(): { identity: CloudAccessIdentity; fingerprint: string } | null {
    let identity: CloudAccessIdentity | null = null
    try {
      identity = resolveIdentity()
    } catch {
      // Nobody is known then.
    }
    const { employeeId, companyId, instanceId, entitlementsToken } = identity ?? {}
    if (!identity || !employeeId || !companyId || !instanceId || !entitlementsToken) {
      if (boundTo !== null) clear()
      return null
    }
    const fingerprint = JSON.stringify([employeeId, companyId, instanceId])
    if (fingerprint !== boundTo) {
      clear()
      boundTo = fingerprint
    }
    return { identity, fingerprint }
  }

  function setState(resource: string, state: AccessState, status: number | null): void {
    const before = states.get(resource)?.state
    states.set(resource, { state, status, at: now() })
    if (before === state) return
    try {
      onStateChange?.({ resource, state, status })
    } catch {
      // Whoever listens must not cost anybody a key.
    }
  }

  const isCoolingDown = (resource: string) => {
    const found = states.get(resource)
    return found?.state === 'revoked' && now() - found.at < COOL_DOWN_MS
  }

  /** All who need a new token at the same time wait for one. */
  function renew(resource: string, identity: CloudAccessIdentity): Promise<Token> {
    const running = renewals.get(resource)
    if (running) return running
    const held = { tokens, renewals }
    const isCurrent = () => held.tokens === tokens
    const renewal = requestToken({ resource, entitlementsToken: identity.entitlementsToken }).then(
      ({ accessToken, expiresIn }) => {
        const token = { accessToken, expiresAt: now() + expiresIn * 1000 }
        if (isCurrent()) {
          tokens.set(resource, token)
          setState(resource, 'ok', null)
        }
        return token
      },
      (error: TembryCloudError) => {
        if (isCurrent()) {
          const isRefused = error.kind === 'rejected'
          if (isRefused) tokens.delete(resource)
          const state = isRefused ? 'revoked' : error.kind === 'token_too_large' ? error.kind : 'unavailable'
          setState(resource, state, error.status ?? null)
        }
        throw error
      },
    )
    renewals.set(resource, renewal)
    const forget = () => void held.renewals.delete(resource)
    renewal.then(forget, forget)
    return renewal
  }

  async function getToken(
    given: string,
    { rejectedTokenHash }: { rejectedTokenHash?: string | undefined } = {},
  ) {
    const resource = given.trim()
    if (!resource) throw new CloudTokenError('unavailable', 'resource is required')
    const known = identify()
    if (!known) throw new CloudTokenError('no_identity', '尚未登录 Kavro Cloud 员工身份')
    const held = tokens.get(resource)
    const isUseless =
      held && (held.expiresAt <= now() || hashAccessToken(held.accessToken) === rejectedTokenHash)
    if (isUseless) tokens.delete(resource)
    const token = tokens.get(resource)
    if (token && token.expiresAt - now() >= RENEW_BEFORE_MS) return token
    if (!token && isCoolingDown(resource) && !renewals.has(resource))
      throw revoked(states.get(resource)!.status)
    try {
      return await renew(resource, known.identity)
    } catch (error) {
      const { kind, status } = error as TembryCloudError
      if (kind === 'rejected') throw revoked(status)
      // Granted earlier, and good for as long as it was.
      const kept = boundTo === known.fingerprint ? tokens.get(resource) : undefined
      if (kept && kept.expiresAt > now()) return kept
      if (kind === 'token_too_large') {
        throw new CloudTokenError(
          'token_too_large',
          '授权的工具过多，访问令牌超过大小上限；请联系管理员改用类别或全部授权',
          422,
        )
      }
      throw new CloudTokenError(
        'unavailable',
        'Kavro Cloud 暂不可用，且没有尚未过期的访问令牌',
        status ?? null,
      )
    }
  }

  return {
    getToken,
    clear,
    getState: (resource: string) => states.get(resource) ?? null,
    getIdentityFingerprint: () => identify()?.fingerprint ?? null,

    /** False for a token that has been replaced meanwhile: its refusal says nothing about the present one. */
    reportRejectedToken(given: string, tokenHash: string): boolean {
      const resource = given.trim()
      if (!identify()) return false
      const token = tokens.get(resource)
      if (!token || !tokenHash || hashAccessToken(token.accessToken) !== tokenHash) return false
      tokens.delete(resource)
      setState(resource, 'revoked', 401)
      return true
    },

    /** Asks once more for what was refused a while ago, and waits a moment for the answer. */
    async recoverIfCooledDown(
      resource: string,
      { maxWaitMs = RECOVERY_WAIT_MS } = {},
    ): Promise<AccessTokenState | null> {
      if (states.get(resource)?.state === 'revoked' && !isCoolingDown(resource)) {
        const settled = getToken(resource).then(
          () => {},
          () => {},
        )
        await Promise.race([settled, wait(Math.max(0, maxWaitMs), undefined, { ref: false })])
      }
      return states.get(resource) ?? null
    },
  }
}

/** By which a token is named to others. */
export const hashAccessToken = (token: string): string => createHash('sha256').update(token).digest('hex')

const revoked = (status: number | null) => new CloudTokenError('revoked', '企业连接器授权失效', status)
