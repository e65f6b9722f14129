/*
 * Merges a fixed set of definitions with those that contributors supply at run time, and answers
 * lookups by key. Reads go through one cached snapshot, `known`; it is built on demand and dropped
 * when a contributor joins or leaves, or rebuilt when one reports another version. Fixed
 * definitions come first and win over contributed ones with the same key.
 */
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import { validateIntentDefinition } from './defineIntent.ts'
import type { IntentDefinition } from './intentDefinition.ts'

/** Every intent that is known right now, in the order that all lists downstream inherit. */
export interface IntentRegistry {
  list(): readonly IntentDefinition[]
  get(key: string): IntentDefinition | null
  keys(): string[]
  /**
   * Adds definitions that are only known at run time, after those that stand. Without `version` they are asked
   * for once. Returns what takes them out again.
   */
  contribute(
    source: string,
    provide: () => readonly unknown[],
    options?: { version?: (() => number) | undefined },
  ): () => void
}

interface Contributor {
  source: string
  provide: () => readonly unknown[]
  version: (() => number) | undefined
}

export function createIntentRegistry(options: {
  definitions: readonly IntentDefinition[]
  log: Pick<Log, 'warn'>
}): IntentRegistry {
  const { definitions, log } = options
  const fixed = new Map(definitions.map((definition) => [definition.key, definition]))
  if (fixed.size < definitions.length) {
    // The map keeps the last definition of a key, so the first one that isn't the kept one names
    // the duplicate: for a1, b, a2 the map holds a2, and a1 yields `a`.
    const twice = definitions.find((definition) => fixed.get(definition.key) !== definition)
    throw new Error(`[IntentDefinition] ${twice?.key} 重复注册`)
  }

  const contributors = new Set<Contributor>()
  let known: { byKey: Map<string, IntentDefinition>; list: readonly IntentDefinition[] } | null = null
  let knownVersions: (number | undefined)[] = []

  function current() {
    const versions = [...contributors].map((contributor) => contributor.version?.())
    // Versions are compared by position, which works because joining or leaving clears `known` and
    // so forces a rebuild whatever the old positions were.
    if (!known || versions.some((version, index) => version !== knownVersions[index])) {
      const byKey = new Map(fixed)
      for (const contributor of contributors) {
        // `acceptedOf` is lazy and reads `byKey` while it fills, so a key is also refused when the
        // same contributor gave it a moment earlier.
        for (const definition of acceptedOf(contributor, byKey)) byKey.set(definition.key, definition)
      }
      known = { byKey, list: Object.freeze([...byKey.values()]) }
      knownVersions = versions
    }
    return known
  }

  /** Recognition stands in the way of every run: a bad contribution is left out, and the others stay. */
  function* acceptedOf({ source, provide }: Contributor, taken: ReadonlyMap<string, unknown>) {
    let records: readonly unknown[] = []
    try {
      records = provide()
    } catch (error) {
      log.warn('[IntentDefinition] Contributor failed', { source, error: messageOf(error) })
    }
    for (const record of records) {
      const { ok, errors } = validateIntentDefinition(record)
      const definition = record as IntentDefinition
      if (!ok) log.warn('[IntentDefinition] Contributed definition is invalid', { source, errors })
      else if (taken.has(definition.key)) {
        log.warn('[IntentDefinition] Contributed key is taken', { source, key: definition.key })
      } else yield definition
    }
  }

  return {
    list: () => current().list,
    get: (key) => current().byKey.get(key) ?? null,
    keys: () => [...current().byKey.keys()],
    contribute(source, provide, { version } = {}) {
      const contributor = { source, provide, version }
      contributors.add(contributor)
      known = null
      return () => {
        // A second call finds nothing to delete and leaves the snapshot alone.
        if (contributors.delete(contributor)) known = null
      }
    },
  }
}
