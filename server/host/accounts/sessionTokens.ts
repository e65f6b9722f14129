import { createSecretKey } from 'node:crypto'
import { createRequire } from 'node:module'
import type { JwtPayload, SignOptions } from 'jsonwebtoken'
import { z } from 'zod'
import type { Variables } from '../../base/processes/processes.ts'
import type { AccountsNeeds } from './index.ts'
import type { AccountIdentity, UserDb } from './userDb.ts'

const require = createRequire(import.meta.url)
/** Thirty modules that a start can do without. */
const loadJwt = () => require('jsonwebtoken') as typeof import('jsonwebtoken')

const sessionClaims = z.object({
  userId: z.number(),
  username: z.string().nullish(),
  authMode: z.string().nullish(),
  orgId: z.string().nullish(),
  sub: z.string().nullish(),
  exp: z.number().optional(),
})

export type SessionClaims = z.infer<typeof sessionClaims>

export type SessionTokens = ReturnType<typeof createSessionTokens>

/** More sessions than any installation has open at once. */
const MOST_KNOWN = 10_000

/** Issues and reads the tokens that pages sign their requests with; the server keeps no list of them. */
export function createSessionTokens(
  variables: Variables,
  needs: Pick<AccountsNeeds, 'cloud'>,
  userDb: UserDb,
  secret: string,
) {
  // Made once: a text would first be tried as a public key, at every request.
  const key = createSecretKey(secret, 'utf8')
  /** What tokens say whose signature was right: a page signs each of its requests with the same one. */
  const known = new Map<string, SessionClaims>()

  /** A member's session never outlives what the cloud has granted them. */
  function generateToken(user: AccountIdentity): string {
    const claims = {
      userId: user.id,
      username: user.username,
      authMode: user.auth_mode,
      orgId: user.kavro_org_id,
      sub: user.kavro_sub,
    }
    const isMember = user.auth_mode === 'kavro-cloud'
    const lifetime = isMember ? variables.KAVRO_SESSION_TTL || '7d' : variables.LOCAL_SESSION_TTL || '30d'
    const expiresIn = lifetime as NonNullable<SignOptions['expiresIn']>
    const token = loadJwt().sign(claims, key, { algorithm: 'HS256', expiresIn })
    if (!isMember) return token

    const ttlExp = expiryOf(token)!
    const exp = needs.cloud.capKavroSessionExp({
      ttlExp,
      entitlementsExp: entitlementsExpiry(user.id),
      nowSec: Math.floor(Date.now() / 1000),
    })
    return exp === ttlExp ? token : loadJwt().sign({ ...claims, exp }, key, { algorithm: 'HS256' })
  }

  function entitlementsExpiry(userId: number): number | null {
    try {
      const stored = userDb.getUserRefreshTokenById(userId)?.kavro_refresh_token
      // The signature is the cloud's to check: here the token only tells how long it lasts.
      return stored ? expiryOf(needs.cloud.decryptKavroSecret(stored)) : null
    } catch {
      return null
    }
  }

  function readClaims(token: string): SessionClaims {
    const before = known.get(token)
    if (before) return before
    const payload = loadJwt().verify(token, key, { algorithms: ['HS256'], ignoreExpiration: true })
    const claims = Object.freeze(sessionClaims.parse(payload))
    if (known.size >= MOST_KNOWN) known.clear()
    known.set(token, claims)
    return claims
  }

  /** Fails for whatever was not signed here; an expired token is told apart, since it may be renewed. */
  function readToken(token: string): { claims: SessionClaims; isExpired: boolean } {
    const claims = readClaims(token)
    return { claims, isExpired: claims.exp !== undefined && claims.exp * 1000 <= Date.now() }
  }

  return { generateToken, readToken }
}

function expiryOf(token: string): number | null {
  const exp = (loadJwt().decode(token) as JwtPayload | null)?.exp
  return Number.isFinite(exp) ? exp! : null
}

/**
 * After a change of the data folder the same numeric id may belong to somebody else: the token has to name
 * the person too.
 */
export function tokenMatchesUser(claims: SessionClaims, user: AccountIdentity): boolean {
  if ((claims.authMode || 'local') !== user.auth_mode) return false
  return user.auth_mode === 'kavro-cloud'
    ? !claims.sub || claims.sub === user.kavro_sub
    : !claims.username || claims.username === user.username
}
