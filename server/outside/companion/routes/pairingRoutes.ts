/*
 * Four auth routes take a device through its life with the server. The hand-off in the browser
 * ends in a redirect, the token route exchanges a grant and a verifier, refresh renews, and revoke
 * ends the access. Each handler reads its own input and leaves the work to the gateway, which is
 * fetched anew on each request.
 */
import type { FastifyInstance } from 'fastify'
import { isJsonObject, recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Log } from '../../../base/log.ts'
import type { Gateway } from '../bodies/index.ts'
import type { HandoffFailure } from '../bodies/pairing.ts'
import { refusal } from '../refusal.ts'
import type { BodyAccess } from './bodyAccess.ts'
import { requireText } from './bodyInput.ts'
import { answerHandoffFailure } from './handoffPage.ts'

/** How a body comes in, keeps its place, and leaves. */
export function addPairingRoutes(
  routes: FastifyInstance,
  gateway: () => Gateway,
  { requireBody }: BodyAccess,
  log: Log,
): void {
  // Without a HEAD twin, which Fastify could otherwise add and which would run completeHandoff as
  // well.
  routes.get('/auth/handoff', { exposeHeadRoute: false }, async (request, reply) => {
    const query = recordOf(request.query)
    const redirect = stringOf(query.redirect)
    const fail = (failure: HandoffFailure) => answerHandoffFailure(reply, redirect, failure)
    try {
      const answer = await gateway().pairing.completeHandoff({
        code: requireText(query.code, 2000),
        challenge: requireText(query.challenge, 100),
        redirect: requireText(redirect, 200),
        origin: `${request.protocol}://${request.host}`,
      })
      return 'failure' in answer ? fail(answer.failure) : reply.redirect(answer.location)
    } catch (error) {
      // The code on the error divides bad input from trouble on this side, and only the latter is
      // logged.
      const isTheirs = (error as { code?: unknown }).code === 'invalid_request'
      if (!isTheirs) log.warn('[Touchpoints] hand-off failed:', error)
      return fail(isTheirs ? 'invalid_request' : 'pairing_unavailable')
    }
  })

  routes.post('/auth/token', async ({ body }) => {
    const { grant, verifier, declaration, label } = recordOf(body)
    // The declaration is passed on as an object, so a missing one or a plain string is refused
    // here.
    if (!isJsonObject(declaration)) throw refusal('invalid_request')
    return gateway().pairing.issue({
      grant: requireText(grant, 300),
      verifier: requireText(verifier, 200),
      declaration,
      label: stringOf(label) || null,
    })
  })

  // No requireBody here: the refresh token in the request is all that this route goes by.
  routes.post('/auth/refresh', async ({ body }) =>
    gateway().refresh(requireText(recordOf(body).refreshToken, 200)),
  )

  routes.post('/auth/revoke', requireBody(), async ({ caller }, reply) => {
    // The id comes from the caller that requireBody let in, so the request cannot name another
    // body.
    gateway().tokens.revoke(caller.bodyId)
    return reply.code(204).send()
  })
}
