import { once } from 'node:events'
import type { Environment } from '../../base/environment.ts'
import { isRedisConfigured, redisAddress } from '../../base/redisAddress.ts'
import { withTimeout } from '../../base/withTimeout.ts'

const LIMIT_MS = 2000
const LONGEST_PAUSE_MS = 30_000
const EXPIRY_SECONDS = 7 * 24 * 60 * 60

/** Texts that several server processes share, and that a restarted one finds again. Every call may fail. */
export interface SharedStore {
  get(key: string): Promise<string | null>
  set(key: string, value: string): Promise<unknown>
  delete(key: string): Promise<unknown>
}

/** Null unless an address is configured: a desktop installation needs no other service. */
export function openSharedStore(env: Environment): SharedStore | null {
  if (!isRedisConfigured(env.variables)) return null
  const connection = connect(env)
  connection.catch(() => {})

  type Client = Awaited<typeof connection>
  const ask = <T>(command: (client: Client) => Promise<T>) =>
    withTimeout(connection.then(command), LIMIT_MS, { message: 'The store does not answer' })
  return {
    get: (key) => ask((client) => client.get(key)),
    set: (key, value) => ask((client) => client.set(key, value, { EX: EXPIRY_SECONDS })),
    delete: (key) => ask((client) => client.del(key)),
  }
}

async function connect(env: Environment) {
  const { createClient } = await import('redis')
  const client = createClient({
    url: redisAddress(env.variables),
    // While the store can't be reached, commands fail at once instead of piling up.
    disableOfflineQueue: true,
    socket: {
      connectTimeout: LIMIT_MS,
      reconnectStrategy: (retries) => Math.min(2 ** retries * 100, LONGEST_PAUSE_MS),
    },
  })
  // Each command tells its own failure.
  client.on('error', () => {})
  env.closing.add('the shared session state', () => client.destroy())
  const firstTry = once(client, 'ready')
  client.connect().catch(() => {})
  // Whether it succeeds or not, what follows is up to each command.
  await firstTry.catch(() => {})
  return client
}
