import { parse } from 'node:querystring'
import type { FastifyInstance } from 'fastify'
import { hasTooManyValues } from '../../base/data/hasTooManyValues.ts'
import { AppError } from '../../base/errors.ts'

/** Takes JSON, also where a page announces it and sends nothing, and the fields of a plain form. */
export function acceptBodies(app: FastifyInstance): void {
  const parseJson = app.getDefaultJsonParser('error', 'error')
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (request, body, done) => {
    if (body === '') done(null, undefined)
    else if (hasTooManyValues(body as string)) done(tooManyValues())
    else void parseJson(request, body as string, done)
  })
  app.addContentTypeParser('application/x-www-form-urlencoded', { parseAs: 'string' }, (_, body, done) => {
    done(null, { ...parse(body as string) })
  })
}

const tooManyValues = () =>
  new AppError('BODY_TOO_LARGE', 'The request holds too many values', { statusCode: 413 })
