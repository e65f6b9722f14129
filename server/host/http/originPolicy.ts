import type { IncomingHttpHeaders } from 'node:http'
import { isIP } from 'node:net'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { isOverLoopback } from '../../base/http/fromThisMachine.ts'
import { commaSeparated } from '../../base/text/commaSeparated.ts'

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
  // A page on an allowed origin learns from these of a renewed or ended session, and the name of a download.
  'access-control-expose-headers': 'x-kavro-session-token, x-kavro-reauth, content-disposition',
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
  const allowedOrigins = commaSeparated(env.variables.ALLOWED_ORIGINS)
  if (allowedOrigins.length === 0) {
    env.log.warn('[WARN] 未配置 ALLOWED_ORIGINS,CORS 将只放行同源请求。前后端不同源时需显式配置。')
  }
  app.addHook('onRequest', (request, reply, done) => {
    reply.header('vary', 'Origin')
    const { origin } = request.headers
    if (origin === undefined) return done()
    if (!isRequestOriginAllowed(request, allowedOrigins)) {
      logRefusal(env, request)
      reply.code(403).send(ORIGIN_DENIED)
      return
    }
    reply.header('access-control-allow-origin', origin).headers(FOR_OTHER_ORIGINS)
    if (isPreflight(request)) reply.code(204).headers(FOR_PREFLIGHTS).send()
    else done()
  })
}

/** In development a page may come from any origin, such as a build tool's own server. */
export async function allowAnyOrigin(app: FastifyInstance): Promise<void> {
  app.addHook('onRequest', (request, reply, done) => {
    reply.header('access-control-allow-origin', '*')
    if (!isPreflight(request)) return done()
    const wanted = request.headers['access-control-request-headers']
    reply.code(204).headers(FOR_PREFLIGHTS).header('access-control-allow-headers', wanted).send()
  })
}

/**
 * Whoever signs in here has everything that is here, so no other website may do it in a person's name. One that
 * has had its own name pointed at this machine counts as the same origin: the name gives it away.
 */
export async function guardSignIn(app: FastifyInstance, env: Environment): Promise<void> {
  const allowedOrigins = commaSeparated(env.variables.ALLOWED_ORIGINS)
  const names = [...OWN_NAMES, ...allowedOrigins.map((origin) => URL.parse(origin)?.hostname)]
  const isInDevelopment = env.variables.NODE_ENV !== 'production'

  /** A build tool serves the page on a port of its own. */
  const isOfBuildTool = ({ headers }: FastifyRequest) =>
    isInDevelopment && OWN_NAMES.includes(URL.parse(headers.origin ?? '')?.hostname ?? '')

  app.addHook('onRequest', (request, reply, done) => {
    const isOwnOrigin = isRequestOriginAllowed(request, allowedOrigins) || isOfBuildTool(request)
    const name = URL.parse(`http://${request.headers.host}`)?.hostname ?? ''
    const isOwnName = names.includes(name) || !mayBeRenamed(request, name)
    if (isOwnOrigin && isOwnName) return done()
    logRefusal(env, request)
    reply.code(403).send(isOwnOrigin ? NAME_DENIED : ORIGIN_DENIED)
  })
}

/** Whether a browser on this machine may have been led here by a name that is somebody else's. */
function mayBeRenamed({ raw }: FastifyRequest, name: string): boolean {
  if (isOverLoopback(raw)) return true
  const { remoteAddress, localAddress } = raw.socket
  // This machine's address in its network: called by the address itself, no name is in play.
  return remoteAddress === localAddress && isIP(name.replace(/^\[|\]$/g, '')) === 0
}

/** By which a person on this machine calls it. */
const OWN_NAMES = ['localhost', '127.0.0.1', '[::1]']

const ORIGIN_DENIED = { success: false, code: 'CORS_ORIGIN_DENIED', error: 'Origin not allowed' }
const NAME_DENIED = {
  success: false,
  code: 'HOST_DENIED',
  error: 'Sign in under http://localhost, or list this address in ALLOWED_ORIGINS',
}

const isPreflight = ({ method, headers }: FastifyRequest) =>
  method === 'OPTIONS' && headers['access-control-request-method'] !== undefined

/** Never with a token or another header. */
function logRefusal({ log }: Environment, { url, headers }: FastifyRequest): void {
  log.warn('[CORS] 拒绝跨源请求', {
    origin: headers.origin,
    host: headers.host,
    path: url.split('?')[0],
    secFetchSite: headers['sec-fetch-site'],
    secFetchMode: headers['sec-fetch-mode'],
  })
}
