import { join } from 'node:path'
import { createTurns } from '../../../base/async/createTurns.ts'
import { type JsonRecord, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { Settings } from '../../../host/settings/index.ts'
import type { Connectors } from '../../connectors/index.ts'
import { isMailbox, isQuarantinedInstance } from '../../connectors/store/connectorInstance.ts'
import { normalizeEmailConfig } from '../../connectors/store/emailConfig.ts'

export interface LegacyMailboxNeeds {
  connectors: Pick<Connectors, 'createEmailInstance' | 'listInstances'>
  identity: Pick<Identity, 'isMigrationPending'>
  settings: Pick<Settings, 'createFileSecretStore' | 'createKeychainSecretStore'>
}

const DEFAULT_SECRET = 'secret://email/default/password'
const ACTOR = { userId: 'system', username: 'system', source: 'legacy-email-migration' }
const POLICY = { mode: 'readwrite', allowRead: true, allowSend: true }

/**
 * The mailbox of an older format, which stood in the settings of the whole machine. It becomes a connector as long as there
 * is no other one. Once that is done, or somebody else has the installation, the record says so, and its password goes.
 */
export function createLegacyMailbox(
  { log, paths, stateFiles }: Pick<Environment, 'log' | 'paths' | 'stateFiles'>,
  { connectors, identity, settings }: LegacyMailboxNeeds,
) {
  const file = () => join(paths.getSorvaneDir(), 'app-settings.json')
  const inTurn = createTurns()

  const secretStores = () => [
    settings.createFileSecretStore(join(paths.getSorvaneDir(), 'secrets', 'email.json')),
    ...(process.platform === 'darwin' ? [settings.createKeychainSecretStore()] : []),
  ]
  const secretRefOf = (legacy: JsonRecord) => textOf(recordOf(legacy.auth).secretRef) || DEFAULT_SECRET

  async function readLegacySecret(secretRef: string): Promise<string> {
    for (const store of secretStores()) {
      const password = textOf(await store.getSecret(secretRef).catch(() => null))
      if (password) return password
    }
    return ''
  }

  /** Null when there is none, or no longer. */
  async function findLegacy(): Promise<JsonRecord | null> {
    const legacy = recordOf(recordOf(await stateFiles.read(file())).email)
    return textOf(legacy.address) && !legacy.migratedAt ? legacy : null
  }

  async function close(legacy: JsonRecord): Promise<void> {
    const migratedAt = new Date().toISOString()
    await stateFiles.update(file(), (stored) => ({
      ...recordOf(stored),
      email: { ...recordOf(recordOf(stored).email), migratedAt },
    }))
    for (const store of secretStores()) {
      await store
        .deleteSecret(secretRefOf(legacy))
        .catch((error) => log.warn('[Mail] The password of a former mailbox stays:', messageOf(error)))
    }
  }

  async function migrate(): Promise<boolean> {
    const legacy = await findLegacy()
    if (!legacy || identity.isMigrationPending()) return false
    const mailboxes = (await connectors.listInstances())
      .filter(isMailbox)
      .filter((it) => !isQuarantinedInstance(it))
    const config = normalizeEmailConfig(legacy)
    if (mailboxes.length > 0) {
      // A kill came before the note: it must not come back when people remove it.
      if (mailboxes.some((mailbox) => mailbox.config.address === config.address)) await close(legacy)
      return false
    }
    const password = await readLegacySecret(secretRefOf(legacy))
    if (!config.imap?.host || !config.smtp.host || !password) return false
    const name = textOf(legacy.label) || config.address
    await connectors.createEmailInstance({ name, config, password, policy: POLICY }, ACTOR)
    await close(legacy)
    return true
  }

  return {
    /** Whether it has become a connector just now. Never fails. */
    migrateLegacyEmailSettingsToConnector: (): Promise<boolean> =>
      inTurn(migrate).catch((error) => {
        log.warn('[Mail] The mailbox of an earlier release was not taken over:', messageOf(error))
        return false
      }),

    /** It is of whoever leaves. */
    forgetLegacy: (): Promise<void> =>
      inTurn(async () => {
        const legacy = await findLegacy()
        if (legacy) await close(legacy)
      }),
  }
}
