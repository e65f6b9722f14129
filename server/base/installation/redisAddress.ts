import type { Variables } from '../processes/processes.ts'

/** What several server processes share is kept there; a desktop installation has no such store. */
export function isRedisConfigured(variables: Variables): boolean {
  const { SESSION_STATE_REDIS_URL, REDIS_URL, REDIS_HOST, REDIS_PORT } = variables
  return Boolean(SESSION_STATE_REDIS_URL || REDIS_URL || REDIS_HOST || REDIS_PORT)
}

/** On this machine when nothing else is configured. */
export function redisAddress(variables: Variables): string {
  const { SESSION_STATE_REDIS_URL, REDIS_URL, REDIS_HOST, REDIS_PORT } = variables
  return SESSION_STATE_REDIS_URL || REDIS_URL || `redis://${REDIS_HOST || 'localhost'}:${REDIS_PORT || 6379}`
}
