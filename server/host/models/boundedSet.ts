export interface BoundedSet {
  has(key: string): boolean
  add(key: string): void
}

/** A set that never outgrows its capacity: the key inserted first makes room for a new one. */
export function createBoundedSet(capacity: number): BoundedSet {
  const keys = new Set<string>()
  return {
    has: (key) => keys.has(key),
    add(key) {
      if (keys.has(key)) return
      for (const oldest of keys) {
        if (keys.size < capacity) break
        keys.delete(oldest)
      }
      keys.add(key)
    },
  }
}
