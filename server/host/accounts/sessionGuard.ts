import type { FastifyReply, FastifyRequest } from 'fastify'
import { messageOf } from '../../base/errors.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Log } from '../../base/log.ts'
import type { FindAccount } from './accountLookup.ts'
import type { AccountsNeeds } from './index.ts'
import { type SessionClaims, type SessionTokens, tokenMatchesUser } from './sessionTokens.ts'

/** The signed-in account of a socket, under the names of the account row and those that runs read. */
export interface SocketUser extends RequestUser {
  userId: number
  authMode: RequestUser['auth_mode']
  orgId: string | null
}

type Admission = { user: RequestUser } | { refusal: { error: string; reauth?: true } }

/** Lets a session in only while the account that it names is there and still the same person's. */
export function createSessionGuard(
  log: Log,
  needs: Pick<AccountsNeeds, 'cloud'>,
  findAccount: FindAccount,
  tokens: SessionTokens,
) {
  /** Once members sign in through the cloud, nobody else may claim the installation or stay in it. */
  const isLocalAuthAllowed = () => !needs.cloud.isKavroOAuthConfigured()

  async function authenticateToken(request: FastifyRequest, reply: FastifyReply): Promise<unknown> {
    const token = request.headers.authorization?.split(' ')[1]
    if (!token) {
      log.warn('❌ No token provided for:', request.url.split('?')[0])
      return reply.code(401).send({ error: 'Access denied. No token provided.' })
    }
    try {
      const { claims, isExpired } = tokens.readToken(token)
      if (!isExpired) {
        const admission = admit(claims)
        if ('refusal' in admission) return reply.code(401).send(admission.refusal)
        request.user = admission.user
        return
      }
      const renewed = await renew(claims)
      if (renewed) {
        reply.header('x-kavro-session-token', renewed.token)
        request.user = renewed.user
        return
      }
      reply.header('x-kavro-reauth', '1')
      log.warn('Token verification error:', 'the session has expired')
    } catch (error) {
      log.warn('Token verification error:', messageOf(error))
    }
    return reply.code(403).send({ error: 'Invalid token' })
  }

  /** Null for every failure: the handshake has no answer that could tell them apart. */
  function authenticateWebSocket(token: string | null | undefined): SocketUser | null {
    if (!token) return null
    try {
      const { claims, isExpired } = tokens.readToken(token)
      if (isExpired) throw new Error('the session has expired')
      const admission = admit(claims)
      if ('refusal' in admission) return null
      const { user } = admission
      return {
        ...user,
        userId: user.id,
        authMode: user.auth_mode,
        orgId: user.kavro_org_id || claims.orgId || null,
      }
    } catch (error) {
      log.warn('WebSocket token verification error:', messageOf(error))
      return null
    }
  }

  function admit(claims: SessionClaims): Admission {
    const user = findAccount(claims.userId)
    if (!user) return { refusal: { error: 'Invalid token. User not found.' } }
    if (!tokenMatchesUser(claims, user)) {
      return { refusal: { error: 'Session identity mismatch. Please sign in again.', reauth: true } }
    }
    if (user.auth_mode === 'local' && !isLocalAuthAllowed()) {
      const error = 'Local accounts are disabled on this instance. Please sign in with Kavro Cloud.'
      return { refusal: { error, reauth: true } }
    }
    return { user }
  }

  /** A member goes on without signing in again for as long as the cloud accepts them. */
  async function renew(claims: SessionClaims): Promise<{ user: RequestUser; token: string } | null> {
    if (claims.authMode !== 'kavro-cloud') return null
    try {
      const user = (await needs.cloud.refreshKavroSessionForUser(claims.userId))?.user
      if (!user || !tokenMatchesUser(claims, user)) return null
      return { user, token: tokens.generateToken(user) }
    } catch (error) {
      log.error('Kavro token refresh error:', messageOf(error))
      return null
    }
  }

  return { authenticateToken, authenticateWebSocket, isLocalAuthAllowed }
}
