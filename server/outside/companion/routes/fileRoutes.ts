/*
 * Hands out the files of an item in two ways. A body with a token downloads a file, asks for a
 * ticket to it or reports where it was shared; a program without a token shows the file by the
 * ticket alone. Both ways of reading end in the same function, which decides on the type and the
 * headers. Ids and tickets are checked for their shape before the gateway sees them.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { recordOf } from '../../../base/data/jsonValues.ts'
import { contentDispositionFor } from '../../../base/http/contentDisposition.ts'
import type { OpenedFile } from '../bodies/files/fileGateway.ts'
import type { Gateway } from '../bodies/index.ts'
import { refusal } from '../refusal.ts'
import type { BodyAccess } from './bodyAccess.ts'
import { requireFileId, requireItemId, shareTargetOf } from './bodyInput.ts'

/** What a browser would run in this server's name. */
const ACTIVE_TYPES = /^text\/html|script|[/+]xml\b/i

interface OfFile {
  Params: { itemId: string; fileId: string }
}

/** The files of an item: a body names the two, and never a path. */
export function addFileRoutes(
  routes: FastifyInstance,
  gateway: () => Gateway,
  { requireBody }: BodyAccess,
): void {
  const path = '/items/:itemId/files/:fileId'
  const acting = requireBody()
  // Fastify can add a HEAD route to each GET, and that would run the handler, opening a file or
  // redeeming a ticket for an answer without content.
  const reading = { exposeHeadRoute: false }

  routes.get<OfFile>(path, { ...reading, ...acting }, async (request, reply) =>
    send(reply, await gateway().files.open(request.caller, ...fileOf(request)), 'attachment'),
  )

  routes.post<OfFile>(`${path}/ticket`, acting, async (request) =>
    gateway().files.issueTicket(request.caller, ...fileOf(request)),
  )

  // The report is made only once the target and both ids have passed their checks.
  routes.post<OfFile>(`${path}/shared`, acting, async (request, reply) => {
    const target = shareTargetOf(recordOf(request.body))
    gateway().files.reportShared(request.caller, ...fileOf(request), target)
    return reply.code(204).send()
  })

  /** For programs that show a file and can't send a token. */
  routes.get<{ Params: { ticket: string } }>('/files/preview/:ticket', reading, async (request, reply) => {
    const { ticket } = request.params
    if (!/^tkt_[\w-]{8,64}$/.test(ticket)) throw refusal('invalid_request')
    // Comes before redeeming, so a request refused for its query never reaches the ticket.
    refuseQuery(request)
    return send(reply, await gateway().files.redeem(ticket), 'inline')
  })
}

function fileOf(request: FastifyRequest<OfFile>): [itemId: string, fileId: string] {
  refuseQuery(request)
  const { itemId, fileId } = request.params
  // The check of item ids lets dots through, so two in a row are stopped here, even inside a key
  // such as 'work:a..b'.
  if (itemId.includes('..')) throw refusal('invalid_request')
  return [requireItemId(itemId), requireFileId(fileId)]
}

function refuseQuery({ query }: Pick<FastifyRequest, 'query'>): void {
  if (Object.keys(recordOf(query)).length > 0) throw refusal('invalid_request')
}

function send(
  reply: FastifyReply,
  { name, mime, bytes, stream }: OpenedFile,
  disposition: string,
): FastifyReply {
  // text/html, application/javascript and image/svg+xml go out as plain bytes, and so does a file
  // without a type. text/plain stays as it is.
  const type = mime && !ACTIVE_TYPES.test(mime) ? mime : 'application/octet-stream'
  // Without it a browser shows Chinese as Western letters.
  const charset = /^text\/[^;]+$/.test(type) ? '; charset=utf-8' : ''
  // nosniff keeps a browser from guessing a type that was just taken away. no-referrer keeps the
  // address, which holds the ticket in a preview, from going along to other pages.
  return reply
    .header('content-type', type + charset)
    .header('content-length', bytes)
    .header('content-disposition', contentDispositionFor(name || 'file', disposition))
    .header('x-content-type-options', 'nosniff')
    .header('referrer-policy', 'no-referrer')
    .send(stream)
}
