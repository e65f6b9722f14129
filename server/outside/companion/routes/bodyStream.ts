import type { FastifyReply } from 'fastify'
import { PROTOCOL_MAX, PROTOCOL_MIN } from '../../../../contracts/body/bodyProtocol.ts'
import type { Gateway } from '../bodies/index.ts'
import type { BodyRecord } from '../bodies/registry.ts'

/** Takes the answer over; the function writes one event, and fails once nobody listens any more. */
function openEvents(reply: FastifyReply) {
  reply.hijack()
  const { raw } = reply
  const set = Object.entries({
    ...reply.getHeaders(),
    'content-type': 'text/event-stream; charset=utf-8',
    'cache-control': 'no-store',
    connection: 'keep-alive',
    'x-accel-buffering': 'no',
  })
  raw.writeHead(200, Object.fromEntries(set.filter(([, value]) => value !== undefined)))
  raw.flushHeaders()
  return (event: string, data: object): void => {
    if (raw.destroyed || raw.writableEnded) throw new Error('The connection is gone')
    raw.write(`event: ${event}\ndata: ${JSON.stringify(data)}\n\n`)
  }
}

/** A body backs off as it does for any other request. */
export function answerBusyStream(reply: FastifyReply): void {
  openEvents(reply)('error', { code: 'instance_busy' })
  reply.raw.end()
}

/** What a body hears for as long as it is connected and its token is good. */
export function openBodyStream(gateway: Gateway, body: BodyRecord, until: number, reply: FastifyReply): void {
  const { streams, pusher } = gateway
  const send = openEvents(reply)
  const { bodyId, ownerUserId, effective } = body
  const { stream, detach } = streams.attach({
    bodyId,
    ownerUserId,
    effective,
    send,
    end: () => void reply.raw.end(),
  })
  const expiry = setTimeout(() => {
    detach()
    reply.raw.end()
  }, until - Date.now()).unref()
  reply.raw.once('close', () => {
    clearTimeout(expiry)
    detach()
  })
  pusher.greet(stream, Math.min(Math.max(body.protocol, PROTOCOL_MIN), PROTOCOL_MAX))
}
