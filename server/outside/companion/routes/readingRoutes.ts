/*
 * A paired device reads its state here: the current view, changes since a point, single items, and
 * a live stream. The access hooks settle who the caller is before the gateway's views are asked
 * with it.
 */
import type { FastifyInstance } from 'fastify'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { codeOf } from '../../../base/errors.ts'
import type { Gateway } from '../bodies/index.ts'
import type { BodyAccess } from './bodyAccess.ts'
import { requireItemId, revisionOf, syncQueryOf } from './bodyInput.ts'
import { answerBusyStream, openBodyStream } from './bodyStream.ts'

interface OfItem {
  Params: { itemId: string }
}

/** What a body looks at. Nobody does so by HEAD, which would open a stream, too. */
export function addReadingRoutes(
  routes: FastifyInstance,
  gateway: () => Gateway,
  { requireBody, requireWakeRead }: BodyAccess,
): void {
  const reading = { exposeHeadRoute: false, ...requireBody() }
  routes.get('/now', reading, async ({ caller }) => gateway().views.now(caller))

  routes.get('/sync', reading, async ({ caller, query }) => {
    const { views, confirmResult } = gateway()
    const { since, epoch, confirmed } = syncQueryOf(recordOf(query))
    // Confirmed before the sync is read, and after the whole query was parsed, so a query that
    // fails to parse confirms nothing.
    for (const requestId of confirmed) confirmResult(caller.bodyId, requestId)
    return views.sync(caller, since, epoch)
  })

  routes.get<OfItem>('/items/:itemId', reading, async ({ caller, params }) =>
    gateway().views.item(caller, requireItemId(params.itemId)),
  )

  // The display has its own access rule, requireWakeRead, in place of requireBody.
  const displaying = { exposeHeadRoute: false, ...requireWakeRead }
  routes.get<OfItem>('/items/:itemId/display', displaying, async ({ caller, params, query }) =>
    gateway().views.display(caller, requireItemId(params.itemId), revisionOf(recordOf(query).r)),
  )

  // Taken out of the route options so that the handler can call it and catch its refusal: a busy
  // instance gets a stream answer, while other errors go on to Fastify.
  const { onRequest: letIn } = requireBody('stream')
  routes.get('/stream', { exposeHeadRoute: false }, async (request, reply) => {
    try {
      await letIn(request)
    } catch (error) {
      if (codeOf(error) !== 'instance_busy') throw error
      return answerBusyStream(reply)
    }
    openBodyStream(gateway(), request.caller, request.callerUntil, reply)
  })
}
