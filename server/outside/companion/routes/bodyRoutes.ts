/*
 * Gathers the routes for bodies under one prefix and gives all their failures one form. Each
 * request asks for the gateway through a function, which throws instance_busy while there is none,
 * so the routes can stand before it does. Whatever a hook or handler throws ends in the error
 * handler, which keeps only its code and builds the answer anew.
 */
import type { FastifyInstance, FastifyPluginAsync } from 'fastify'
import { API_PREFIX } from '../../../../contracts/body/bodyProtocol.ts'
import { isJsonObject, stringOf } from '../../../base/data/jsonValues.ts'
import { codeOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Gateway } from '../bodies/index.ts'
import { isRefusalCode, refusal } from '../refusal.ts'
import { addActionRoutes } from './actionRoutes.ts'
import { createBodyAccess } from './bodyAccess.ts'
import { addFileRoutes } from './fileRoutes.ts'
import { addPairingRoutes } from './pairingRoutes.ts'
import { addReadingRoutes } from './readingRoutes.ts'

/** For paired bodies, in the words of contracts/body. */
export function createBodyRoutes(log: Log, layer: () => Gateway | null): FastifyPluginAsync {
  const gateway = (): Gateway => {
    const present = layer()
    if (!present) throw refusal('instance_busy')
    return present
  }
  return async (app) => {
    await app.register(
      async (routes) => {
        // A registered plugin has its own scope in Fastify, so the hooks and the error handler
        // hold for these routes and not for the rest of the app.
        speakToBodies(routes, log)
        const access = createBodyAccess(routes, gateway)
        addPairingRoutes(routes, gateway, access, log)
        addReadingRoutes(routes, gateway, access)
        await addActionRoutes(routes, gateway, access)
        addFileRoutes(routes, gateway, access)
      },
      { prefix: API_PREFIX },
    )
  }
}

/** Nothing of it may be kept on the way, and every refusal has the one form that bodies know. */
function speakToBodies(routes: FastifyInstance, log: Log): void {
  // Set at the start of a request, so that an answer refused by a later hook, for its token for
  // instance, carries the header, too.
  routes.addHook('onRequest', async (_request, reply) => void reply.header('cache-control', 'no-store'))
  routes.setErrorHandler<Error & { statusCode?: number; retryAfter?: number }>(
    async (error, request, reply) => {
      const code = codeOf(error)
      // An error without a status counts as 500. A 400 from Fastify for broken JSON thus becomes
      // invalid_request, while an unknown error becomes instance_busy and is logged.
      const isTheirs = !isRefusalCode(code) && (error.statusCode ?? 500) < 500
      if (!isRefusalCode(code) && !isTheirs)
        log.warn(`[Touchpoints] ${request.method} ${request.url} failed:`, error)
      const told = refusal(isRefusalCode(code) ? code : isTheirs ? 'invalid_request' : 'instance_busy')
      // Read from the thrown error, because the refusal built anew above doesn't have it. The
      // limiter gives it in whole seconds.
      if (error.retryAfter) reply.header('retry-after', error.retryAfter)
      return reply.code(told.statusCode).send(answerOf(told))
    },
  )
  // What the house says for all of its routes, too many requests for instance.
  routes.addHook('preSerialization', async (_request, reply, payload) => {
    // Such an answer has a string under error. Those made by answerOf have an object there and
    // must pass unchanged.
    const isOfTheHouse = isJsonObject(payload) && stringOf(payload.error) !== ''
    return isOfTheHouse
      ? answerOf(refusal(reply.statusCode === 429 ? 'rate_limited' : 'instance_busy'))
      : payload
  })
}

/**
 * The details lie beside the code, as in
 * {"error":{"code":"rate_limited","message":"…","retryable":true}}.
 */
const answerOf = ({ code, message, details }: ReturnType<typeof refusal>) => ({
  error: { code, message, ...details },
})
