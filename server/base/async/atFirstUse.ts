/** Loads something with the first call, and then has it. What has failed is tried again. */
export function atFirstUse<Loaded>(load: () => Promise<Loaded>): () => Promise<Loaded> {
  let loaded: Promise<Loaded> | null = null
  return () => {
    loaded ??= load().catch((error) => {
      loaded = null
      throw error
    })
    return loaded
  }
}

type Asynchronous = (...given: never[]) => Promise<unknown>

/** A function that is loaded with its first call. */
export function functionAtFirstUse<Function extends Asynchronous>(load: () => Promise<Function>): Function {
  const loadOnce = atFirstUse(load)
  return (async (...given) => (await loadOnce())(...given)) as Function
}

/**
 * The functions of something that is loaded with the first call of one of them. They can't be spread, since nobody knows
 * their names before.
 */
export function functionsAtFirstUse<Functions extends Record<keyof Functions, Asynchronous>>(
  load: () => Promise<Functions>,
): Functions {
  const loadOnce = atFirstUse(load)
  return new Proxy({} as Functions, {
    get(_, name) {
      // Whoever awaits the whole of it asks whether it is a promise.
      if (typeof name === 'symbol' || name === 'then') return undefined
      return async (...given: never[]) => (await loadOnce())[name as keyof Functions](...given)
    },
    ownKeys() {
      throw new TypeError('What is loaded at first use has no names yet')
    },
  })
}
