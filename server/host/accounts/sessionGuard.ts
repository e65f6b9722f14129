import type { FastifyReply, FastifyRequest } from 'fastify'
import { messageOf } from '../../base/errors.ts'
import type { RequestUser } from '../../base/http/requestUser.ts'
import type { Log } from '../../base/log.ts'
import type { FindAccount } from './accountLookup.ts'
import type { AccountsNeeds } from './index.ts'
import type { Guard } from './keyGuards.ts'
import { type SessionClaims, type SessionTokens, tokenMatchesUser } from './sessionTokens.ts'

/** The signed-in account of a socket, under the names of the account row and those that runs read. */
export interface SocketUser extends RequestUser {
  userId: number
  authMode: RequestUser['auth_mode']
  orgId: string | null
}

const DISABLED = {
  local: 'Local accounts are disabled on this instance. Please sign in with Kavro Cloud.',
  'kavro-cloud':
    'This instance is no longer connected to Kavro Cloud. Please sign in with its local account.',
}

type Admission = { user: RequestUser } | { refusal: { error: string; reauth?: true } }

export type SessionGuard = ReturnType<typeof createSessionGuard>

/** Lets a session in only while the account that it names is there and still the same person's. */
export function createSessionGuard(
  log: Log,
  needs: Pick<AccountsNeeds, 'cloud'>,
  findAccount: FindAccount,
  tokens: SessionTokens,
) {
  /** Once members sign in through the cloud, nobody else may claim the installation or stay in it. */
  const isLocalAuthAllowed = () => !needs.cloud.isKavroOAuthConfigured()

  /**
   * Whether accounts of this kind may work here now. The other way round, too: without its cloud nobody could tell
   * whether a member has left.
   */
  const isOfThisTime = ({ auth_mode: mode }: Pick<RequestUser, 'auth_mode'>) =>
    (mode === 'local') === isLocalAuthAllowed()

  /** A valid session passes at once: a promise would cost every request more than the check itself. */
  const authenticateToken: Guard = (request, reply, done) => {
    const token = request.headers.authorization?.split(' ')[1]
    if (!token) {
      log.warn('❌ No token provided for:', request.url.split('?')[0])
      reply.code(401).send({ error: 'Access denied. No token provided.' })
      return
    }
    try {
      const { claims, isExpired } = tokens.readToken(token)
      if (isExpired) return renewOrRefuse(claims, request, reply, done)
      const admission = admit(claims)
      if ('refusal' in admission) {
        reply.code(401).send(admission.refusal)
        return
      }
      request.user = admission.user
    } catch (error) {
      refuseToken(reply, messageOf(error))
      return
    }
    done()
  }

  function renewOrRefuse(
    claims: SessionClaims,
    request: FastifyRequest,
    reply: FastifyReply,
    done: () => void,
  ): void {
    void renew(claims).then((renewed) => {
      if (!renewed) return refuseToken(reply.header('x-kavro-reauth', '1'), 'the session has expired')
      reply.header('x-kavro-session-token', renewed.token)
      request.user = renewed.user
      done()
    })
  }

  function refuseToken(reply: FastifyReply, reason: string): void {
    log.warn('Token verification error:', reason)
    reply.code(403).send({ error: 'Invalid token' })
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

  /**
   * Who speaks through a socket that `authenticateWebSocket` has let in, to be asked before every message: while
   * it is open sessions expire, members leave and the installation changes hands.
   */
  function followWebSocket(token: string): () => Promise<SocketUser | null> {
    let present = token
    return async () => {
      const { claims, isExpired } = tokens.readToken(present)
      const renewed = isExpired ? await renew(claims) : null
      if (renewed) present = renewed.token
      return authenticateWebSocket(present)
    }
  }

  function admit(claims: SessionClaims): Admission {
    const user = findAccount(claims.userId)
    if (!user) return { refusal: { error: 'Invalid token. User not found.' } }
    if (!tokenMatchesUser(claims, user)) {
      return { refusal: { error: 'Session identity mismatch. Please sign in again.', reauth: true } }
    }
    return isOfThisTime(user) ? { user } : { refusal: { error: DISABLED[user.auth_mode], reauth: true } }
  }

  /** A member goes on without signing in again for as long as the cloud accepts them. */
  async function renew(claims: SessionClaims): Promise<{ user: RequestUser; token: string } | null> {
    if (claims.authMode !== 'kavro-cloud') return null
    try {
      const { user, isRefused } = await needs.cloud.refreshKavroSessionForUser(claims.userId)
      if (isRefused) log.warn('Kavro Cloud refuses to go on with the session of account', claims.userId)
      if (!user || !tokenMatchesUser(claims, user)) return null
      return { user, token: tokens.generateToken(user) }
    } catch (error) {
      log.error('Kavro token refresh error:', messageOf(error))
      return null
    }
  }

  return { authenticateToken, authenticateWebSocket, followWebSocket, isLocalAuthAllowed, isOfThisTime }
}
