import { Socket } from 'node:net'
import type { FastifyInstance } from 'fastify'
import helmet from 'helmet'
import { productionConfig } from './productionConfig.ts'

/**
 * The headers are the same for every answer, so they are worked out once: doing it for each request costs
 * half of what the server can answer. A route's own header of the same name takes their place.
 */
export function addSecurityHeaders(app: FastifyInstance): void {
  // To import it would also load the web client that stands in it, a thirtieth of the whole start.
  const { IncomingMessage, ServerResponse } = process.getBuiltinModule('node:http')
  const sample = new ServerResponse(new IncomingMessage(new Socket()))
  helmet(productionConfig.security.helmet)(sample.req, sample, () => {})
  const headers = { ...sample.getHeaders() }
  app.addHook('onRequest', (_request, reply, done) => {
    reply.headers(headers)
    done()
  })
}
