/*
 * Registers what a paired body may do: say something, upload a file, mark, answer or brake an
 * item, and tell its presence and wake address. Every route first passes a requireBody hook, which
 * sets the caller that the gateway is then given. The gateway is fetched anew in each handler, so
 * routes can be registered before there is one.
 */
import multipart from '@fastify/multipart'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import { SAY_LIMITS } from '../../../../contracts/body/bodyProtocol.ts'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { codeOf } from '../../../base/errors.ts'
import { decodeUploadName } from '../../../base/files/uploadPaths.ts'
import type { Gateway } from '../bodies/index.ts'
import { refusal } from '../refusal.ts'
import type { BodyAccess } from './bodyAccess.ts'
import { ackOf, brakeOf, presenceOf, requireItemId, revisionOf, wakeAddressOf } from './bodyInput.ts'

interface OfItem {
  Params: { itemId: string }
}

/** What a body does and says. */
export async function addActionRoutes(
  routes: FastifyInstance,
  gateway: () => Gateway,
  { requireBody }: BodyAccess,
): Promise<void> {
  // Without a name the bucket is 'other', so the routes that share this draw on one count per
  // body. Saying and uploading have tighter counts of their own.
  const acting = requireBody()

  // The body goes on as it came, without a shape being checked here. 202 tells that it was taken
  // on, not that it is done.
  routes.post('/say', requireBody('say'), async ({ caller, body }, reply) =>
    reply.code(202).send(gateway().actions.say(caller, body)),
  )

  // Has to be loaded for uploads: it brings the parser for forms as well as isMultipart and file
  // on the request.
  await routes.register(multipart)
  routes.post('/uploads', requireBody('upload'), (request) => receiveUpload(request, gateway()))

  routes.post<OfItem>('/items/:itemId/seen', acting, async ({ caller, params, body }, reply) => {
    gateway().actions.seen(caller, requireItemId(params.itemId), revisionOf(recordOf(body).revision))
    return reply.code(204).send()
  })

  routes.post<OfItem>('/items/:itemId/ack', acting, async ({ caller, params, body }, reply) => {
    // Arguments are checked before the action is called, so a refused answer changes nothing.
    const { answer, until } = ackOf(recordOf(body))
    gateway().actions.ack(caller, requireItemId(params.itemId), answer, until)
    return reply.code(204).send()
  })

  routes.post<OfItem>('/items/:itemId/brake', acting, async ({ caller, params, body }) =>
    gateway().actions.brake(caller, requireItemId(params.itemId), brakeOf(recordOf(body))),
  )

  routes.post('/presence', acting, async ({ caller, body }) => {
    gateway().actions.presence(caller, presenceOf(recordOf(body)))
    return { ok: true }
  })

  // The path says self because the body is known by its token; none can name another one's
  // address.
  routes.put('/bodies/self/wake', acting, async ({ caller, body }, reply) => {
    await gateway().wakeAddresses.register(caller, wakeAddressOf(recordOf(body)))
    return reply.code(204).send()
  })

  routes.delete('/bodies/self/wake', acting, async ({ caller }, reply) => {
    gateway().wakeAddresses.withdraw(caller)
    return reply.code(204).send()
  })
}

async function receiveUpload(request: FastifyRequest, { actions }: Gateway) {
  if (!request.isMultipart()) throw refusal('invalid_request')
  try {
    // One byte more, by which a file that is too large shows itself.
    const file = await request.file({ limits: { files: 1, fileSize: SAY_LIMITS.bytesMax + 1 } })
    if (!file) throw refusal('invalid_request')
    // The await matters: without it a failing upload would pass by the catch below, and the rest
    // of the request would not be drained.
    return await actions.upload(request.caller, {
      name: decodeUploadName(file.filename) || 'file',
      mime: file.mimetype || 'application/octet-stream',
      content: file.file,
    })
  } catch (error) {
    // What still arrives goes nowhere.
    request.raw.unpipe()
    // Once unpiped the request would stand still; resuming reads the rest away, so that the sender
    // can finish and hear the answer.
    request.raw.resume()
    // What goes wrong while a form is taken apart lies in the form, and has no code of a disk or a database.
    const isTheirs = /^FST_|^$/.test(codeOf(error) ?? '')
    throw isTheirs ? refusal('invalid_request') : error
  }
}
