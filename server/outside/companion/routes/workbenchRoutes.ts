/*
 * The workbench pages ask here about a user's devices, the notes kept for them, and weekly
 * figures. All questions go through ask, which turns a workbench that is down or throws into null,
 * and each route decides what null looks like to the page. The user id is taken from the request's
 * user, not from its parameters or body.
 */
import type { FastifyPluginAsync, FastifyReply } from 'fastify'
import { recordOf, stringOf } from '../../../base/data/jsonValues.ts'
import type { Log } from '../../../base/log.ts'
import type { Workbench } from '../bodies/workbench.ts'

const DEFAULT_WEEKS = 8
const WEEKS_MAX = 52

interface OfItem {
  Params: { itemId: string }
}
interface OfBody {
  Params: { bodyId: string }
}

/** For the pages of the workbench, which go on without an answer as if there were no devices. */
export function createWorkbenchRoutes(log: Log, workbench: () => Workbench | null): FastifyPluginAsync {
  /** Null while the room is down, and where it fails. */
  function ask<Answer>(question: (workbench: Workbench) => Answer): Answer | null {
    const present = workbench()
    try {
      // The question has to answer synchronously: a promise that is rejected later would get past
      // this catch.
      return present && question(present)
    } catch (error) {
      log.warn('[Touchpoints] the workbench got no answer:', error)
      return null
    }
  }

  return async (app) => {
    await app.register(
      async (routes) => {
        routes.post('/seen', async ({ user, body }, reply) => {
          const { itemId, conversationId, activeAt, clientNow } = recordOf(body)
          const seen = {
            itemId: idOf(itemId),
            conversationId: idOf(conversationId),
            activeAt: numberOf(activeAt),
            clientNow: numberOf(clientNow),
          }
          // One of the two ids is enough. An id that is too long has become an empty string by now
          // and counts as missing.
          if (!seen.itemId && !seen.conversationId) return refuse(reply)
          return ask((it) => it.seen(String(user.id), seen)) ?? { ok: false, code: 'instance_busy' }
        })

        routes.get('/now', async ({ user }) => ({ now: ask((it) => it.now(String(user.id))) }))

        routes.get<OfItem>('/items/:itemId/locate', async ({ user, params }, reply) => {
          const itemId = idOf(params.itemId)
          if (!itemId) return refuse(reply)
          const place = ask((it) => it.locate(String(user.id), itemId))
          // An item without a place and a workbench without an answer look the same to the page.
          return place ? { ok: true, ...place } : { ok: false, code: 'not_found' }
        })

        routes.post('/invite-shown', async ({ user }) => {
          const shown = ask((it) => it.inviteShown(String(user.id)))
          // Compared with null, since a false or 0 from inviteShown is still an answer and must
          // not read as a failure.
          return shown === null ? { ok: false } : { ok: true, shown }
        })

        routes.get('/bodies', async ({ user }) => {
          const bodies = ask((it) => it.bodies(String(user.id)))
          return bodies ? { ok: true, bodies } : { ok: false }
        })

        routes.delete<OfBody>('/bodies/:bodyId', async ({ user, params }, reply) => {
          const bodyId = idOf(params.bodyId)
          if (!bodyId) return refuse(reply)
          const isRemoved = ask((it) => it.removeBody(String(user.id), bodyId))
          // Null means that nobody answered, and false that there was no such body to remove,
          // hence 503 for one and 404 for the other.
          if (isRemoved === null) return reply.code(503).send({ ok: false, code: 'instance_busy' })
          return isRemoved ? { ok: true } : reply.code(404).send({ ok: false, code: 'not_found' })
        })

        // A HEAD request would run this handler too, and mark notes as delivered that were not
        // sent.
        routes.get('/notes', { exposeHeadRoute: false }, async ({ user }, reply) => {
          const owner = String(user.id)
          reply.header('cache-control', 'no-store')
          const told = ask((it) => it.notes(owner))
          if (!told) return { ok: false }
          // Whoever went away meanwhile gets them the next time.
          reply.raw.once('finish', () => ask((it) => it.notesDelivered(owner, told.notes)))
          return { ok: true, ...told }
        })

        routes.get('/metrics', async ({ user, query }, reply) => {
          reply.header('cache-control', 'no-store')
          const asked = Number.parseInt(stringOf(recordOf(query).weeks), 10)
          // Anything that is no number gives 8 weeks, 0 gives 1, and 100 gives 52. The check for
          // NaN comes first because Math.min and Math.max would pass it through.
          const count = Math.min(Math.max(Number.isNaN(asked) ? DEFAULT_WEEKS : asked, 1), WEEKS_MAX)
          const weeks = ask((it) => it.metrics(String(user.id), count))
          return weeks ? { ok: true, weeks } : reply.code(503).send({ ok: false })
        })
      },
      { prefix: '/api/touchpoints' },
    )
  }
}

/** Empty for anything that can be no id. */
const idOf = (given: unknown): string => (stringOf(given).length <= 300 ? stringOf(given) : '')
/**
 * Number.isFinite converts nothing, so the string "5" becomes null just as NaN and Infinity do.
 */
const numberOf = (given: unknown) => (Number.isFinite(given) ? (given as number) : null)
const refuse = (reply: FastifyReply) => reply.code(400).send({ ok: false, code: 'invalid_request' })
