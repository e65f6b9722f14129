import { rm } from 'node:fs/promises'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Settings } from '../../../host/settings/index.ts'
import type { Cloud } from '../../cloud/index.ts'
import { type ConnectorInstance, isMailbox, type Mailbox, newId } from './connectorInstance.ts'

export interface ConnectorSecretsNeeds {
  settings: Pick<Settings, 'createFileSecretStore'>
  cloud: Pick<
    Cloud,
    | 'buildKavroSecretRef'
    | 'canUseEncryptedSecretStore'
    | 'deleteKavroSecret'
    | 'getKavroSecret'
    | 'setKavroSecret'
  >
}

/** Where a password lies, as a record keeps it. */
export type SecretPlace = Pick<Mailbox, 'secretRef' | 'secretBackend'>

/** Passwords lie apart from the records: those of mailboxes enciphered, wherever there is a key for it. */
export function createConnectorSecrets(
  { stateFiles, log }: Pick<Environment, 'stateFiles' | 'log'>,
  needs: ConnectorSecretsNeeds,
  path: () => string,
) {
  const file = () => needs.settings.createFileSecretStore(path())
  const placeOf = (connector: ConnectorInstance): SecretPlace => ({
    ...(connector.secretRef && { secretRef: connector.secretRef }),
    ...(isMailbox(connector) && connector.secretBackend && { secretBackend: connector.secretBackend }),
  })

  async function read({ secretRef, secretBackend }: SecretPlace): Promise<string | null> {
    if (!secretRef) return null
    return secretBackend === 'kavro' ? needs.cloud.getKavroSecret(secretRef) : file().getSecret(secretRef)
  }

  /** A left-over password harms no record; the next start looks for it again. */
  async function remove({ secretRef, secretBackend }: SecretPlace): Promise<void> {
    if (!secretRef) return
    try {
      if (secretBackend === 'kavro') await needs.cloud.deleteKavroSecret(secretRef)
      else await file().deleteSecret(secretRef)
    } catch (error) {
      log.warn('[Connectors] A password that nobody needs any more could not be removed:', messageOf(error))
    }
  }

  return {
    placeOf,
    getSecret: (connector: ConnectorInstance) => read(placeOf(connector)),
    remove,

    /** Always at a new place: until the record names it, the old password goes on with the old address. */
    writeDatabaseSecret: async (engine: string, password: string): Promise<SecretPlace> => ({
      secretRef: await file().setSecret(newId(`secret_${engine}`), password),
    }),

    async writeEmailSecret({ id }: Pick<Mailbox, 'id'>, password: string): Promise<SecretPlace> {
      if (!needs.cloud.canUseEncryptedSecretStore()) {
        return { secretRef: await file().setSecret(newId('secret_email'), password), secretBackend: 'file' }
      }
      const secretRef = needs.cloud.buildKavroSecretRef({
        orgId: 'local',
        kind: 'mailbox',
        id,
        field: 'password',
      })
      await needs.cloud.setKavroSecret(secretRef, password)
      return { secretRef, secretBackend: 'kavro' }
    },

    /** What a kill has left between two files: passwords to which no record leads. */
    async removeOrphans(connectors: readonly ConnectorInstance[]): Promise<void> {
      const known = new Set(connectors.map(({ secretRef }) => secretRef))
      await stateFiles.update(
        path(),
        (stored) => {
          if (!isJsonObject(stored)) return undefined
          const kept = Object.entries(stored).filter(([reference]) => known.has(reference))
          return kept.length === Object.keys(stored).length ? undefined : Object.fromEntries(kept)
        },
        { mode: 0o600 },
      )
    },

    /** All of the file, also of a damaged one. */
    removeAll: (): Promise<void> => stateFiles.inTurn(path(), () => rm(path(), { force: true })),
  }
}
