import type { IncomingMessage } from 'node:http'
import type { FastifyRequest } from 'fastify'

/** Whether the connection comes from this machine: from whoever works here, or from a proxy that stands here. */
export function isOverLoopback({ socket }: Pick<IncomingMessage, 'socket'>): boolean {
  const address = socket.remoteAddress
  return address === '127.0.0.1' || address === '::1' || address === '::ffff:127.0.0.1'
}

/** Whether somebody on this machine asks for themselves; a proxy here says for whom it speaks. */
export function isFromThisMachine({ raw }: FastifyRequest): boolean {
  return isOverLoopback(raw) && raw.headers['x-forwarded-for'] === undefined
}
