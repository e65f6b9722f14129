import { createHash, timingSafeEqual } from 'node:crypto'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Variables } from '../../base/processes/processes.ts'

/** An `onRequest` hook: calls `done` for who may pass, and answers everybody else. */
export type Guard = (request: FastifyRequest, reply: FastifyReply, done: () => void) => void

export interface KeyGuards {
  /** Any text is right while no key is set. */
  isApiKey(given: unknown): boolean
  validateApiKey: Guard
  adminTokenAuth: Guard
}

/** Two gates for programs: keys that the operator sets in the environment. */
export function createKeyGuards(variables: Variables): KeyGuards {
  function isApiKey(given: unknown): boolean {
    const key = variables.API_KEY
    return !key || (typeof given === 'string' && isSameSecret(given, key))
  }

  return {
    isApiKey,

    validateApiKey(request, reply, done) {
      if (isApiKey(firstHeader(request, 'x-api-key'))) done()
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
