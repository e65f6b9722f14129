import { join } from 'node:path'
import { createTurns } from '../../base/async/createTurns.ts'
import type { Environment } from '../../base/environment.ts'
import { codeOf, messageOf } from '../../base/errors.ts'
import type { ProviderEntry } from './providerEntry.ts'
import { isSameAddress } from './providerRequest.ts'
import type { SecretStore } from './secretStores.ts'
import { createFileSecretStore, createKeychainSecretStore } from './secretStores.ts'

/** Reading the keychain starts a process each time. */
const SECRET_CACHE_TTL_MS = 5 * 60_000

export interface KeyChanges {
  /**
   * For an entry that is new or gets another address: the key for it, if there is one. Of this and the one before,
   * that one stays which the document names in the end.
   */
  move(from: string | null, to: string, token: string | null): Promise<void>
  /** For an entry that leaves the list: its key goes as soon as the document no longer names it. */
  drop(secretRef: string): Promise<void>
  /** For an address that stays, as soon as the document stands; null removes the key. */
  set(secretRef: string, token: string | null): void
}

/** What `move` has begun. */
interface Move {
  from: string | null
  /** Null for a key that only goes. */
  to: string | null
  /** What was kept there before. */
  old: string | null
}

const OF_PROVIDERS = 'secret://agent/'
/** Where the moves stand until they are through, so that a kill or a full disk leaves no key behind. */
const MOVES_REF = `${OF_PROVIDERS}moves`

/** Whatever names a key in the settings document. */
type ReadDocument = () => Promise<unknown>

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
     * Changes keys together with the document that names them: when either fails, the old ones are in force. The
     * next change begins when this one is through with all of that.
     */
    changeKeys: <T>(readDocument: ReadDocument, work: (keys: KeyChanges) => Promise<T>): Promise<T> =>
      inTurn(() => changeKeys(readDocument, work)),

    /** Also those that no document names any more, as far as the store can tell which it has. */
    forgetAll: (): Promise<void> =>
      inTurn(async () => {
        const store = getSecretStore()
        for (const secretRef of await store.listSecretRefs()) {
          if (secretRef.startsWith(OF_PROVIDERS)) await write(store, secretRef, null)
        }
      }),
  }

  async function write(store: SecretStore, secretRef: string, token: string | null): Promise<void> {
    await (token ? store.setSecret(secretRef, token) : store.deleteSecret(secretRef))
    forget(secretRef)
  }

  async function changeKeys<T>(
    readDocument: ReadDocument,
    work: (keys: KeyChanges) => Promise<T>,
  ): Promise<T> {
    const store = getSecretStore()
    await finishMoves(store, readDocument)
    const moves: Move[] = []
    async function note(move: Move): Promise<void> {
      moves.push(move)
      // The keychain's tool takes one line of plain characters.
      await write(store, MOVES_REF, encodeURIComponent(JSON.stringify(moves)))
    }
    const inPlace = new Map<string, string | null>()
    try {
      const result = await work({
        async move(from, to, token) {
          if (!token && !(from && (await store.getSecret(from)))) return
          await note({ from, to, old: await store.getSecret(to) })
          if (token) await write(store, to, token)
        },
        async drop(secretRef) {
          if (await store.hasSecret(secretRef)) await note({ from: secretRef, to: null, old: null })
        },
        set: (secretRef, token) => void inPlace.set(secretRef, token),
      })
      for (const [secretRef, token] of inPlace) await write(store, secretRef, token)
      return result
    } finally {
      await finishMoves(store, readDocument).catch((error) =>
        env.log.warn('[Secrets] A key that nobody needs any more goes later:', messageOf(error)),
      )
    }
  }

  async function finishMoves(store: SecretStore, readDocument: ReadDocument): Promise<void> {
    const noted = await store.getSecret(MOVES_REF)
    if (!noted) return
    const document = await readDocument().catch((error) => {
      // Whoever mends it may need any of the keys.
      if (codeOf(error) === 'STATE_FILE_DAMAGED') return null
      throw error
    })
    const text = JSON.stringify(document)
    const isNamed = (secretRef: string) => text.includes(JSON.stringify(secretRef))
    for (const { from, to, old } of document ? (JSON.parse(decodeURIComponent(noted)) as Move[]) : []) {
      if (to === null || isNamed(to)) {
        if (from && !isNamed(from)) await write(store, from, null)
      } else if (!from || isNamed(from)) await write(store, to, old)
    }
    await write(store, MOVES_REF, null)
  }
}
