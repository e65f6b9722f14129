/*
 * Serves the outbox over HTTP: listing, reading, sending and discarding mails, and pausing. Each
 * request first passes the owner check of the hook. Routes for a single mail then look up its row
 * with `find` before they act on it, and answer with the view of the row that results.
 */
import type { FastifyPluginAsync, FastifyRequest } from 'fastify'
import { z } from 'zod'
import type { Environment } from '../../../base/environment.ts'
import { answerErrors } from '../../../base/http/errorAnswers.ts'
import { parseInput } from '../../../base/http/parseInput.ts'
import type { Identity } from '../../../host/identity/index.ts'
import { refusal } from '../errors.ts'
import type { SendHeldMail } from '../sending/sendHeldMail.ts'
import type { MailRow } from './mailRow.ts'
import { describeMail } from './mailView.ts'
import type { createOutbox } from './outbox.ts'
import { mailOf, type OutboxStore } from './outboxStore.ts'

export interface OutboxRoutesNeeds {
  identity: Pick<Identity, 'isOwner'>
}

interface Parts {
  store: OutboxStore
  sendHeldMail: SendHeldMail
  discard: ReturnType<typeof createOutbox>['discard']
}

interface OfMail {
  Params: { id: string }
}

const PATH = '/api/mail'
/**
 * A limit that is missing or out of range becomes 100 instead of failing: 501 gives 100, not 500.
 */
const listing = z.object({
  state: z.string().optional(),
  limit: z.coerce.number().int().min(1).max(500).catch(100),
})
const pause = z.object({ paused: z.boolean() })

/** The owner's outbox, for its owner alone. */
export function createOutboxRoutes(
  { log }: Environment,
  needs: OutboxRoutesNeeds,
  { store, sendHeldMail, discard }: Parts,
): FastifyPluginAsync {
  // An unknown id, somebody else's mail and an erased one all get the same refusal, so the answer
  // doesn't tell them apart.
  const find = ({ params, user }: FastifyRequest<OfMail>): MailRow => {
    const row = store.get(params.id)
    if (row?.mail && row.owner_id === user.id) return row
    throw refusal('mail_not_found')
  }
  // Only answers about a single mail carry the body; the list leaves it out.
  const describe = (row: MailRow) => ({ ...describeMail(row), body: mailOf(row)?.body ?? '' })

  return async (app) => {
    // The scope of its own keeps the owner check from applying to other routes of the app.
    await app.register(async (routes) => {
      answerErrors(routes, 'settings', log)
      routes.addHook('preHandler', async ({ user }) => {
        if (!needs.identity.isOwner(user)) throw refusal('not_the_owner')
      })

      routes.get(`${PATH}/outbox`, async ({ query, user }) => {
        const { state = null, limit } = parseInput(listing, query)
        return { success: true, data: store.list(user.id, { state, limit }).map(describeMail) }
      })
      routes.get<OfMail>(`${PATH}/outbox/:id`, async (request) => ({
        success: true,
        data: describe(find(request)),
      }))

      routes.post<OfMail>(`${PATH}/outbox/:id/send`, async (request, reply) => {
        // `find` has to come first: it is what ties the id to the user who asks.
        const data = describe(await sendHeldMail(find(request).id, 'user'))
        if (data.state === 'sent') return { success: true, data }
        // The request was valid but the mail isn't sent, so the answer is a 502 that still carries
        // the mail with its present state.
        return reply.code(502).send({ success: false, errorCode: data.errorCode, error: data.error, data })
      })
      routes.post<OfMail>(`${PATH}/outbox/:id/discard`, async (request) => ({
        success: true,
        data: describe(discard(find(request).id)),
      }))

      routes.get(`${PATH}/paused`, async ({ user }) => ({
        success: true,
        data: { paused: store.isPaused(user.id) },
      }))
      routes.put(`${PATH}/paused`, async ({ body, user }) => {
        // Only a real boolean passes; the string "false" is refused rather than taken as true.
        const { paused } = parseInput(pause, body)
        store.setPaused(user.id, paused)
        return { success: true, data: { paused } }
      })
    })
  }
}
