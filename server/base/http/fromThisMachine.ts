import type { FastifyRequest } from 'fastify'

/** Whether somebody on this machine asks for themselves; a proxy here says for whom it speaks. */
export function isFromThisMachine({ raw }: FastifyRequest): boolean {
  const address = raw.socket.remoteAddress
  return (
    (address === '127.0.0.1' || address === '::1' || address === '::ffff:127.0.0.1') &&
    raw.headers['x-forwarded-for'] === undefined
  )
}
