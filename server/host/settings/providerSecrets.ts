import { join } from 'node:path'
import { createTurns } from '../../base/createTurns.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { type ProviderEntry, secretRefOf } from './providerEntry.ts'
import { isSameAddress } from './providerRequest.ts'
import type { SecretStore } from './secretStores.ts'
import { createFileSecretStore, createKeychainSecretStore } from './secretStores.ts'

/** Reading the keychain starts a process each time. */
const SECRET_CACHE_TTL_MS = 5 * 60_000

export interface KeyChanges {
  /** Keeps a key for the entry's present address, and answers the reference. */
  put(provider: Pick<ProviderEntry, 'id' | 'baseUrl'>, token: string): Promise<string>
  /** Removes a key as soon as the document doesn't need it. */
  remove(secretRef: string): void
}

/** The tokens of the provider entries. */
export type ProviderSecrets = ReturnType<typeof createProviderSecrets>

export function createProviderSecrets(env: Environment, { now = Date.now }: { now?: () => number } = {}) {
  const found = new Map<string, { token: string; readAt: number }>()
  const inTurn = createTurns()
  /** Counts the writes, so that a read that began before one doesn't bring the old token back. */
  let writes = 0

  /** The store that the installation is set to, else the keychain where there is one. */
  function getSecretStore(): SecretStore {
    const wanted = env.variables.KAVRO_SECRET_STORE?.trim().toLowerCase()
    const keychain = wanted === 'keychain' || (wanted !== 'file' && process.platform === 'darwin')
    return keychain
      ? createKeychainSecretStore(env)
      : createFileSecretStore(env, join(env.paths.getSorvaneDir(), 'secrets', 'ai-providers.json'))
  }

  function forget(secretRef: string): void {
    writes += 1
    found.delete(secretRef)
  }

  return {
    getSecretStore,

    async getProviderSecret(
      { secretRef, baseUrl }: Pick<ProviderEntry, 'secretRef' | 'baseUrl'>,
      store = getSecretStore(),
    ): Promise<string | null> {
      const address = /#(.*)$/.exec(secretRef)?.[1]
      if (!secretRef || (address !== undefined && !isSameAddress(address, baseUrl))) return null
      const known = found.get(secretRef)
      if (known && now() - known.readAt < SECRET_CACHE_TTL_MS) return known.token
      const writesBefore = writes
      const token = await store.getSecret(secretRef)
      if (token && writes === writesBefore) found.set(secretRef, { token, readAt: now() })
      return token
    },

    /**
     * Changes keys together with the document that names them. Until it stands the old ones stay, and when it
     * fails they are in force again. The next change begins when this one is through with all of that.
     */
    changeKeys: <T>(work: (keys: KeyChanges) => Promise<T>): Promise<T> => inTurn(() => changeKeys(work)),
  }

  async function changeKeys<T>(work: (keys: KeyChanges) => Promise<T>): Promise<T> {
    const store = getSecretStore()
    const before = new Map<string, string | null>()
    const outdated = new Set<string>()
    const write = async (secretRef: string, token: string | null) => {
      await (token ? store.setSecret(secretRef, token) : store.deleteSecret(secretRef))
      forget(secretRef)
    }
    let result: T
    try {
      result = await work({
        async put(provider, token) {
          const secretRef = secretRefOf(provider)
          before.set(secretRef, await store.getSecret(secretRef))
          await write(secretRef, token)
          return secretRef
        },
        remove: (secretRef) => void outdated.add(secretRef),
      })
    } catch (error) {
      for (const [secretRef, token] of before) {
        await write(secretRef, token).catch((cause) =>
          env.log.warn('[Secrets] A key could not be put back:', messageOf(cause)),
        )
      }
      throw error
    }
    for (const secretRef of outdated) await write(secretRef, null)
    return result
  }
}
