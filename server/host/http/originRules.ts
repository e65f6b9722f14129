import cors from '@fastify/cors'
import type { FastifyInstance } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { isRequestOriginAllowed, readAllowedOrigins } from './originPolicy.ts'

const METHODS = ['GET', 'POST', 'PUT', 'DELETE', 'PATCH', 'OPTIONS']

/** In production, pages of other origins are refused before any route runs, and the rest may read answers. */
export async function guardOrigins(app: FastifyInstance, env: Environment): Promise<void> {
  const allowedOrigins = readAllowedOrigins(env.variables)
  if (allowedOrigins.length === 0) {
    env.log.warn('[WARN] 未配置 ALLOWED_ORIGINS,CORS 将只放行同源请求。前后端不同源时需显式配置。')
  }
  app.addHook('onRequest', (request, reply, done) => {
    if (isRequestOriginAllowed(request, allowedOrigins)) return done()
    env.log.warn('[CORS] 拒绝跨源请求', {
      origin: request.headers.origin,
      host: request.headers.host,
      path: request.url.split('?')[0],
      secFetchSite: request.headers['sec-fetch-site'],
      secFetchMode: request.headers['sec-fetch-mode'],
    })
    reply
      .header('Vary', 'Origin')
      .code(403)
      .send({ success: false, code: 'CORS_ORIGIN_DENIED', error: 'Origin not allowed' })
  })
  await app.register(cors, {
    origin: true,
    credentials: true,
    methods: METHODS,
    allowedHeaders: ['Content-Type', 'Authorization', 'X-Requested-With', 'x-api-key'],
    // A page on an allowed origin learns from these that its session was renewed or has ended.
    exposedHeaders: ['x-kavro-session-token', 'x-kavro-reauth'],
  })
}

/** In development a page may come from any origin, such as a build tool's own server. */
export async function allowAnyOrigin(app: FastifyInstance): Promise<void> {
  await app.register(cors, { methods: METHODS })
}
