import rateLimit, { type FastifyRateLimitStore } from '@fastify/rate-limit'
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { isFromThisMachine } from '../../base/http/fromThisMachine.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { productionConfig } from './productionConfig.ts'

/** The addresses that are limited for this machine too, or may turn out to be one of them. */
const LIMITED_FOR_ALL = /login|register|handoff|%/

/** Where a password or a code can be tried. */
const SIGN_IN = [
  '/api/auth/login',
  '/api/auth/register',
  '/api/auth/kavro/handoff',
  '/api/companion/v1/auth/handoff',
]

/** Limits how often one client may try to sign in, upload, and call the API at all. */
export async function limitRates(app: FastifyInstance, variables: Variables): Promise<void> {
  const { authRateLimit, rateLimit: apiRateLimit, uploadRateLimit } = productionConfig.security
  const maxUploads = Number.parseInt(variables.UPLOAD_RATE_LIMIT ?? '', 10)
  await app.register(rateLimit, { global: false, store: Counts })
  const limits: Limit[] = [
    {
      covers: (path) => SIGN_IN.some((start) => isBelow(path, start)),
      check: app.createRateLimit(authRateLimit),
      error: 'Too many sign-in attempts, please try again later.',
    },
    {
      covers: (path, request) => isBelow(path, '/api') && !isFromThisMachine(request),
      check: app.createRateLimit(apiRateLimit),
      error: 'Too many requests, please try again later.',
    },
    {
      covers: (path, request) =>
        isBelow(path, '/api') &&
        /\/upload/.test(path) &&
        request.method !== 'GET' &&
        !isFromThisMachine(request),
      check: app.createRateLimit({ ...uploadRateLimit, ...(maxUploads > 0 && { max: maxUploads }) }),
      error: 'Too many file uploads, please try again later.',
    },
  ]

  app.addHook('onRequest', (request, reply, done) => {
    // The page, the shell and scripts on this machine: nobody gains from cutting them off.
    if (isFromThisMachine(request) && !LIMITED_FOR_ALL.test(request.url)) return done()
    const path = routePath(request)
    const applying = limits.filter((limit) => limit.covers(path, request))
    if (applying.length === 0) done()
    else enforce(applying, request, reply).then((isRefused) => isRefused || done(), done)
  })
}

/** As many clients as are remembered of each limit; then the one that was away for longest is forgotten. */
const MOST_CLIENTS = 5000

/**
 * How often each client has come in its present window. By a clock that nobody can set: where the machine's is put back,
 * people would be kept out for as long.
 */
class Counts implements FastifyRateLimitStore {
  readonly #windows = new Map<string, { endsAt: number; current: number }>()

  incr(client: string, answer: Counted, timeWindow = 0): void {
    const now = performance.now()
    const known = this.#windows.get(client)
    const window = known && known.endsAt > now ? known : { endsAt: now + timeWindow, current: 0 }
    window.current++
    this.#windows.delete(client)
    this.#windows.set(client, window)
    if (this.#windows.size > MOST_CLIENTS) this.#windows.delete(this.#windows.keys().next().value!)
    answer(null, { current: window.current, ttl: window.endsAt - now })
  }

  child(): Counts {
    return new Counts()
  }
}

type Counted = Parameters<FastifyRateLimitStore['incr']>[1]

interface Limit {
  covers(path: string, request: FastifyRequest): boolean
  check: ReturnType<FastifyInstance['createRateLimit']>
  error: string
}

/** True once the request has been answered with a refusal. */
async function enforce(limits: Limit[], request: FastifyRequest, reply: FastifyReply): Promise<boolean> {
  for (const { check, error } of limits) {
    const answer = await check(request)
    if (answer.isAllowed) continue
    reply.headers({
      'ratelimit-limit': answer.max,
      'ratelimit-remaining': answer.remaining,
      'ratelimit-reset': answer.ttlInSeconds,
    })
    if (answer.isExceeded) {
      reply.code(429).header('retry-after', answer.ttlInSeconds).send({ error })
      return true
    }
  }
  return false
}

/** By the route's own path, since a client can spell one address in many ways; only files have none. */
function routePath({ routeOptions, url }: FastifyRequest): string {
  const path = routeOptions.url
  return path === undefined || path === '/*' ? url.split('?')[0]! : path
}

function isBelow(path: string, start: string): boolean {
  return path.startsWith(start) && (path.length === start.length || path[start.length] === '/')
}
