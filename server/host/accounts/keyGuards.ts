import { createHash, timingSafeEqual } from 'node:crypto'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Variables } from '../../base/processes.ts'

/** An `onRequest` hook: calls `done` for who may pass, and answers everybody else. */
export type Guard = (request: FastifyRequest, reply: FastifyReply, done: () => void) => void

/** Two gates for programs: keys that the operator sets in the environment. */
export function createKeyGuards(variables: Variables): { validateApiKey: Guard; adminTokenAuth: Guard } {
  return {
    /** Open to everybody while no key is set. */
    validateApiKey(request, reply, done) {
      const key = variables.API_KEY
      if (!key || isSameSecret(firstHeader(request, 'x-api-key'), key)) done()
      else reply.code(401).send({ error: 'Invalid API key' })
    },

    /** Closed to everybody while no token is set. */
    adminTokenAuth(request, reply, done) {
      const token = variables.ADMIN_TOKEN
      if (!token) reply.code(503).send({ error: 'ADMIN_TOKEN is not configured' })
      else if (isSameSecret(firstHeader(request, 'x-admin-token'), token)) done()
      else reply.code(401).send({ error: 'Invalid admin token' })
    },
  }
}

/** Node.js joins a repeated header into one text. */
function firstHeader({ raw }: FastifyRequest, name: string): string {
  const at = raw.rawHeaders.findIndex((text, index) => index % 2 === 0 && text.toLowerCase() === name)
  return at === -1 ? '' : raw.rawHeaders[at + 1]!
}

/** Takes the same time wherever the two differ. */
function isSameSecret(given: string, expected: string): boolean {
  const digest = (text: string) => createHash('sha256').update(text).digest()
  return timingSafeEqual(digest(given), digest(expected))
}
