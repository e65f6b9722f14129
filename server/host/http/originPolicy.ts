import type { IncomingHttpHeaders } from 'node:http'
import cors from '@fastify/cors'
import type { FastifyInstance } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import type { Variables } from '../../base/processes.ts'

/** The origins from which pages may call across origins, besides the server's own. */
export function readAllowedOrigins(variables: Variables): string[] {
  return (variables.ALLOWED_ORIGINS ?? '')
    .split(',')
    .map((origin) => origin.trim())
    .filter((origin) => origin !== '')
}

export function isRequestOriginAllowed(
  { headers }: { headers: IncomingHttpHeaders },
  allowedOrigins: readonly string[],
): boolean {
  return isOriginAllowed({
    origin: headers.origin,
    host: headers.host,
    secFetchSite: headers['sec-fetch-site'],
    secFetchMode: headers['sec-fetch-mode'],
    allowedOrigins,
  })
}

export function isOriginAllowed({
  origin,
  host,
  secFetchSite,
  secFetchMode,
  allowedOrigins = [],
}: {
  origin?: string | undefined
  host?: string | undefined
  secFetchSite?: string | string[] | undefined
  secFetchMode?: string | string[] | undefined
  allowedOrigins?: readonly string[]
}): boolean {
  if (!origin || allowedOrigins.includes(origin)) return true
  // Browsers name the origin of a same-origin POST too.
  if (host && URL.parse(origin)?.host === host) return true
  // A form of our own page: its referrer policy blanks the origin. Scripts can't set the other two headers.
  return origin === 'null' && secFetchSite === 'same-origin' && secFetchMode === 'navigate'
}

const METHODS = ['GET', 'POST', 'PUT', 'DELETE', 'PATCH', 'OPTIONS']

const FOR_OTHER_ORIGINS = {
  'access-control-allow-credentials': 'true',
  // A page on an allowed origin learns from these that its session was renewed or has ended.
  'access-control-expose-headers': 'x-kavro-session-token, x-kavro-reauth',
}
const FOR_PREFLIGHTS = {
  'access-control-allow-methods': METHODS.join(', '),
  'access-control-allow-headers': 'Content-Type, Authorization, X-Requested-With, x-api-key',
}

/**
 * In production, pages of other origins are refused before any route runs, and the rest may read answers. By
 * hand, because nearly all requests name no origin and need nothing of this, which no plugin takes into account.
 */
export async function guardOrigins(app: FastifyInstance, env: Environment): Promise<void> {
  const allowedOrigins = readAllowedOrigins(env.variables)
  if (allowedOrigins.length === 0) {
    env.log.warn('[WARN] 未配置 ALLOWED_ORIGINS,CORS 将只放行同源请求。前后端不同源时需显式配置。')
  }
  app.addHook('onRequest', (request, reply, done) => {
    reply.header('vary', 'Origin')
    const { origin } = request.headers
    if (origin === undefined) return done()
    if (!isRequestOriginAllowed(request, allowedOrigins)) {
      env.log.warn('[CORS] 拒绝跨源请求', {
        origin,
        host: request.headers.host,
        path: request.url.split('?')[0],
        secFetchSite: request.headers['sec-fetch-site'],
        secFetchMode: request.headers['sec-fetch-mode'],
      })
      reply.code(403).send({ success: false, code: 'CORS_ORIGIN_DENIED', error: 'Origin not allowed' })
      return
    }
    reply.header('access-control-allow-origin', origin).headers(FOR_OTHER_ORIGINS)
    const isPreflight = request.method === 'OPTIONS' && request.headers['access-control-request-method']
    if (isPreflight) reply.code(204).headers(FOR_PREFLIGHTS).send()
    else done()
  })
}

/** In development a page may come from any origin, such as a build tool's own server. */
export async function allowAnyOrigin(app: FastifyInstance): Promise<void> {
  await app.register(cors, { methods: METHODS })
}
