import { parse } from 'node:querystring'
import type { FastifyInstance } from 'fastify'

/** Takes JSON, also where a page announces it and sends nothing, and the fields of a plain form. */
export function acceptBodies(app: FastifyInstance): void {
  const parseJson = app.getDefaultJsonParser('error', 'error')
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (request, body, done) => {
    if (body === '') done(null, undefined)
    else void parseJson(request, body as string, done)
  })
  app.addContentTypeParser('application/x-www-form-urlencoded', { parseAs: 'string' }, (_, body, done) => {
    done(null, { ...parse(body as string) })
  })
}
