import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { SharedStore } from './sharedStore.ts'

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
export interface KeptValues<Value> {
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
