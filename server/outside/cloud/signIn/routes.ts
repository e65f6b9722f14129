import type { FastifyPluginAsync, FastifyReply, FastifyRequest } from 'fastify'
import { RateLimiter } from '../../../base/async/rateLimiter.ts'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { answerErrors } from '../../../base/http/errorAnswers.ts'
import { isFromThisMachine } from '../../../base/http/fromThisMachine.ts'
import { isRequestOriginAllowed } from '../../../host/http/originPolicy.ts'
import type { CloudClient } from '../cloudClient.ts'
import type { Installation, InstanceCredentials } from '../installation.ts'
import {
  beginReconnection,
  beginSignIn,
  endSignIn,
  findSignInSecret,
  isReconnection,
  LIFE_SEC,
} from './browserState.ts'
import { answerFailure, type SignInFailure } from './failurePage.ts'
import type { ReturnedSignIn } from './memberSignIn.ts'
import type { createRebinding } from './rebinding.ts'

interface Parts {
  client: CloudClient
  rebinding: ReturnType<typeof createRebinding>
  installation: Installation
  signIn(returned: ReturnedSignIn): Promise<string>
}

/** With these, another account may take the installation over. */
const RELEASABLE = ['taken', 'outdated', 'unreadable'] as const
type ReleasableFailure = (typeof RELEASABLE)[number]
const isReleasable = (failure: SignInFailure): failure is ReleasableFailure =>
  RELEASABLE.some((each) => each === failure)

const FAILURES: Record<string, SignInFailure> = {
  KAVRO_CLOUD_REFUSED: 'refused',
  KAVRO_IDENTITY_MISMATCH: 'refused',
  KAVRO_CLOUD_UNAVAILABLE: 'unreachable',
  KAVRO_BINDING_CHANGED: 'expired',
  KAVRO_INSTANCE_TAKEN: 'taken',
  KAVRO_INSTANCE_LEFT: 'left',
  KAVRO_INSTANCE_OUTDATED: 'outdated',
}

/** The way of a browser to the organisation's cloud and back. */
export function createSignInRoutes({ log }: Environment, parts: Parts): FastifyPluginAsync {
  /**
   * Whoever releases an installation may have all that is on it. Over a network that would be open to every
   * account of every organisation, so it takes somebody at the computer itself.
   */
  const offerRelease = (request: FastifyRequest, reply: FastifyReply, failure: ReleasableFailure) =>
    answerFailure(request, reply, failure, isAtThisMachine(request) ? parts.rebinding.issueTicket() : null)

  return async (app) => {
    answerErrors(app, 'plain', log)
    // Each invented code would cost a question to the cloud, for which everybody else has to wait.
    const returns = new RateLimiter({ maxRequests: 1, windowMs: LIFE_SEC * 1000 })
    app.addHook('onClose', async () => returns.destroy())

    async function sendToCloud(request: FastifyRequest, reply: FastifyReply, isReconnecting: boolean) {
      let credentials: InstanceCredentials | null
      try {
        credentials = parts.installation.resolveInstanceCredentials()
      } catch (error) {
        log.error("[KavroCloud] This installation's credentials can't be read:", messageOf(error))
        return offerRelease(request, reply, 'unreadable')
      }
      if (parts.installation.isLeftBehind() && !isAtThisMachine(request)) {
        return answerFailure(request, reply, 'left')
      }
      try {
        const begin = isReconnecting ? beginReconnection : beginSignIn
        const { state, setCookie } = begin(request.protocol === 'https')
        const address = parts.client.signInAddress({
          return_to: returnAddress(request),
          state,
          instance_id: isReconnecting ? undefined : credentials?.instanceId,
          prompt: queryOf(request).prompt === 'login' ? 'login' : undefined,
        })
        reply.header('set-cookie', setCookie).header('cache-control', 'no-store')
        return reply.redirect(address, request.method === 'POST' ? 303 : 302)
      } catch (error) {
        log.error('[KavroCloud] The sign-in could not begin:', error)
        return reply.code(500).send({ error: 'Kavro Cloud 登录初始化失败' })
      }
    }

    app.get('/api/auth/kavro/login', (request, reply) => sendToCloud(request, reply, false))
    // Also from afar: who it is, they prove by signing in.
    app.post('/api/auth/kavro/reconnect', (request, reply) => sendToCloud(request, reply, true))

    app.get('/api/auth/kavro/handoff', async (request, reply) => {
      const query = queryOf(request)
      const [state, code] = [textOf(query.state), textOf(query.code)]
      const verifier = findSignInSecret(state, request.headers.cookie)
      if (!verifier || !(await returns.checkLimit(state))) return answerFailure(request, reply, 'expired')
      reply.header('set-cookie', endSignIn(state))
      if (!code) return answerFailure(request, reply, 'cancelled')
      try {
        const token = await parts.signIn({
          code,
          return_to: returnAddress(request),
          verifier,
          isAtThisMachine: isAtThisMachine(request),
          isReconnecting: isReconnection(verifier),
        })
        return reply.header('cache-control', 'no-store').redirect(`/app?token=${encodeURIComponent(token)}`)
      } catch (error) {
        const failure = FAILURES[codeOf(error) ?? ''] ?? 'failed'
        log.warn(
          `[KavroCloud] A sign-in failed (${failure}):`,
          failure === 'failed' ? error : messageOf(error),
        )
        return isReleasable(failure)
          ? offerRelease(request, reply, failure)
          : answerFailure(request, reply, failure)
      }
    })

    app.post('/api/auth/kavro/rebind', async (request, reply) => {
      const ticket = isJsonObject(request.body) ? request.body.ticket : undefined
      const isOwnPage = isAtThisMachine(request) && isRequestOriginAllowed(request, [])
      try {
        const isReleased = isOwnPage && (await parts.rebinding.rebind(ticket))
        if (!isReleased) return answerFailure(request, reply, 'expired')
      } catch (error) {
        log.error('[KavroCloud] This installation could not be released:', error)
        return answerFailure(request, reply, 'failed')
      }
      return reply.redirect('/api/auth/kavro/login', 303)
    })
  }
}

const queryOf = (request: FastifyRequest) => request.query as Record<string, unknown>

/** On the origin under which the browser knows this server. */
const returnAddress = ({ protocol, host }: FastifyRequest) =>
  new URL('/api/auth/kavro/handoff', `${protocol}://${host}`).href

/**
 * Not every proxy says for whom it speaks, but people call the server by another name then. A name that was
 * forwarded proves nothing: some proxies pass on what the browser has written there.
 */
const isAtThisMachine = (request: FastifyRequest) =>
  isFromThisMachine(request) &&
  request.headers['x-forwarded-host'] === undefined &&
  ['localhost', '127.0.0.1', '[::1]'].includes(request.hostname)
