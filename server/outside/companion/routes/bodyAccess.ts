import type { FastifyInstance, FastifyRequest } from 'fastify'
import { PROTOCOL_MIN } from '../../../../contracts/body/bodyProtocol.ts'
import { RateLimiter } from '../../../base/async/rateLimiter.ts'
import type { Gateway } from '../bodies/index.ts'
import type { BodyRecord } from '../bodies/registry.ts'
import { refusal } from '../refusal.ts'

declare module 'fastify' {
  interface FastifyRequest {
    /** The paired body that asks. */
    caller: BodyRecord
    /** When its token ends, in milliseconds. */
    callerUntil: number
  }
}

/** In a minute. What costs a model call or a place on the disk comes more seldom than a look. */
const LIMITS = { say: 30, upload: 60, stream: 60, other: 600 }
type Bucket = keyof typeof LIMITS

export type BodyAccess = ReturnType<typeof createBodyAccess>

/** Lets a paired body in by its own token, and not too often. */
export function createBodyAccess(app: FastifyInstance, gateway: () => Gateway) {
  const limiters = new Map<Bucket, RateLimiter>()
  for (const [bucket, maxRequests] of Object.entries(LIMITS)) {
    limiters.set(bucket as Bucket, new RateLimiter({ maxRequests }))
  }
  app.addHook('onClose', async () => limiters.forEach((limiter) => void limiter.destroy()))
  app.decorateRequest('caller')
  app.decorateRequest('callerUntil', 0)

  async function countIn(bucket: Bucket, { bodyId }: BodyRecord): Promise<void> {
    const limiter = limiters.get(bucket)!
    if (await limiter.checkLimit(bodyId)) return
    throw Object.assign(refusal('rate_limited'), { retryAfter: Math.ceil(limiter.getWaitMs(bodyId) / 1000) })
  }

  return {
    requireBody: (bucket: Bucket = 'other') => ({
      async onRequest(request: FastifyRequest) {
        const { tokens, registry } = gateway()
        const protocol = headerOf(request, 'oza-protocol')
        if (protocol && !(/^\d{1,9}$/.test(protocol) && Number(protocol) >= PROTOCOL_MIN)) {
          throw refusal('protocol_unsupported')
        }
        const { body, expiresAt } = tokens.verifyAccess(tokenOf(request))
        const named = headerOf(request, 'oza-body')
        if (named && named !== body.bodyId) throw refusal('invalid_request')
        await countIn(bucket, body)
        registry.touch(body.bodyId)
        request.caller = body
        request.callerUntil = expiresAt
      },
    }),

    /** For the part of an app that shows its notices. */
    requireWakeRead: {
      async onRequest(request: FastifyRequest) {
        request.caller = gateway().tokens.verifyWakeRead(tokenOf(request))
        await countIn('other', request.caller)
      },
    },
  }
}

const headerOf = ({ headers }: FastifyRequest, name: string) => [headers[name]].flat()[0] ?? ''
const tokenOf = (request: FastifyRequest) =>
  /^Bearer (.+)$/.exec(headerOf(request, 'authorization'))?.[1] ?? ''
