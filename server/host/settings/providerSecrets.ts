import { join } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { secretRefOf } from './providerEntry.ts'
import type { SecretStore } from './secretStores.ts'
import { createFileSecretStore, createKeychainSecretStore } from './secretStores.ts'

/** Reading the keychain starts a process each time. */
const SECRET_CACHE_TTL_MS = 5 * 60_000

/** The tokens of the provider entries. */
export type ProviderSecrets = ReturnType<typeof createProviderSecrets>

export function createProviderSecrets(env: Environment, { now = Date.now }: { now?: () => number } = {}) {
  const found = new Map<string, { token: string; readAt: number }>()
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
      provider: { secretRef: string },
      store = getSecretStore(),
    ): Promise<string | null> {
      const { secretRef } = provider
      if (!secretRef) return null
      const known = found.get(secretRef)
      if (known && now() - known.readAt < SECRET_CACHE_TTL_MS) return known.token
      const writesBefore = writes
      const token = await store.getSecret(secretRef)
      if (token && writes === writesBefore) found.set(secretRef, { token, readAt: now() })
      return token
    },

    /** Answers the reference; a blank token stores nothing and removes nothing. */
    async setProviderSecret(providerId: string, token: string, store = getSecretStore()): Promise<string> {
      const secretRef = secretRefOf(providerId)
      if (token.trim()) {
        await store.setSecret(secretRef, token.trim())
        forget(secretRef)
      }
      return secretRef
    },

    async clearProviderSecret(secretRef: string, store = getSecretStore()): Promise<void> {
      await store.deleteSecret(secretRef)
      forget(secretRef)
    },
  }
}
