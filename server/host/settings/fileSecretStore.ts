/*
 * Keeps secrets as members of one JSON object, each under its reference. Lookups go through
 * `readAll`, which answers a failed read with an empty record and a warning. Changes go through
 * `change`, which hands the stored record to a function inside `stateFiles.update`, so setting or
 * deleting one secret keeps the others.
 */
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { SecretStore } from './secretStore.ts'
import { type JsonRecord, recordOf } from './storedJson.ts'

/** Secrets in one JSON file that only its owner may read. */
export function createFileSecretStore(
  { stateFiles, log }: Pick<Environment, 'stateFiles' | 'log'>,
  path: string,
): SecretStore {
  /** A file that can't be read holds nothing for a reader; a writer is never told so. */
  async function readAll(): Promise<JsonRecord> {
    try {
      return recordOf(await stateFiles.read(path))
    } catch (error) {
      log.warn('[Secrets] The stored secrets could not be read:', messageOf(error))
      return {}
    }
  }

  async function change(apply: (secrets: JsonRecord) => JsonRecord | undefined): Promise<void> {
    // The folder must exist before the file is written. The mode applies only to folders created
    // here.
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    await stateFiles.update(path, (stored) => apply(recordOf(stored)), { damaged: 'setAside', mode: 0o600 })
  }

  async function getSecret(secretRef: string): Promise<string | null> {
    const value = (await readAll())[secretRef]
    // A value that isn't a string counts as missing.
    return typeof value === 'string' ? value : null
  }

  return {
    type: 'file',
    getSecret,
    async setSecret(secretRef, value) {
      await change((secrets) => ({ ...secrets, [secretRef]: value }))
      return secretRef
    },
    async deleteSecret(secretRef) {
      await change((secrets) => {
        // Only own members count, so a reference such as "toString" isn't taken for a stored
        // secret.
        if (!Object.hasOwn(secrets, secretRef)) return undefined
        const { [secretRef]: _, ...others } = secrets
        return others
      })
    },
    // An empty stored string counts as no secret here, although `getSecret` returns it.
    hasSecret: async (secretRef) => Boolean(await getSecret(secretRef)),
  }
}
