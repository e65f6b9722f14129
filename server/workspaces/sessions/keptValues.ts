import { once } from 'node:events'
import { withTimeout } from '../../base/async/withTimeout.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { isRedisConfigured, redisAddress } from '../../base/installation/redisAddress.ts'

interface Kind<Value> {
  /** How the log calls a value. */
  name: string
  prefix: string
  encode(value: Value): string
  /** Null for a text that is no such value. */
  decode(text: string): Value | null
  /** Called after every write, to keep the memory small. The value that was used last stands at the end. */
  tidy(values: Map<string, Value>): void
}

/** Values in memory, with the shared store behind them: when that one answers, it is right. */
interface KeptValues<Value> {
  get(key: string): Promise<Value | null>
  set(key: string, value: Value): Promise<void>
  delete(key: string): Promise<void>
  remembered(): Iterable<Value>
}

export function createKeptValues<Value>(
  env: Environment,
  openStore: () => SharedStore | null,
  kind: Kind<Value>,
): KeptValues<Value> {
  const values = new Map<string, Value>()

  function remember(key: string, value: Value): void {
    values.delete(key)
    values.set(key, value)
    kind.tidy(values)
  }

  function recall(key: string): Value | null {
    const value = values.get(key)
    if (value === undefined) return null
    remember(key, value)
    return value
  }

  async function tryStore(words: string, work: (store: SharedStore) => Promise<unknown>): Promise<void> {
    const store = openStore()
    if (!store) return
    try {
      await work(store)
    } catch (error) {
      env.log.warn(`⚠️ Failed to ${words} Redis:`, messageOf(error))
    }
  }

  return {
    remembered: () => values.values(),

    async get(key) {
      let answer: { value: Value | null } | undefined
      await tryStore(`read ${kind.name} from`, async (store) => {
        const text = await store.get(kind.prefix + key)
        answer = { value: text === null ? null : kind.decode(text) }
      })
      if (!answer) return recall(key)
      if (answer.value === null) values.delete(key)
      else remember(key, answer.value)
      return answer.value
    },

    async set(key, value) {
      remember(key, value)
      await tryStore(`persist ${kind.name} to`, (store) => store.set(kind.prefix + key, kind.encode(value)))
    },

    async delete(key) {
      values.delete(key)
      await tryStore(`delete ${kind.name} from`, (store) => store.delete(kind.prefix + key))
    },
  }
}

/** Removes up to so many entries, those first that were not used for the longest time. */
export function removeOldest<Value>(
  values: Map<string, Value>,
  count: number,
  mayGo: (key: string, value: Value) => boolean = () => true,
): number {
  let removed = 0
  for (const [key, value] of values) {
    if (removed >= count) break
    if (!mayGo(key, value)) continue
    values.delete(key)
    removed++
  }
  return removed
}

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
  const { createClient } = await import('@redis/client')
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
