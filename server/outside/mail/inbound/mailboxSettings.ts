/*
 * Reads, saves and tests the settings of the inbound mailbox, which live in the connectors;
 * nothing is cached here. Apart from findInboundMailbox, the methods that look at a mailbox first
 * await migrateLegacy, so that older settings have become a connector before anything is read. A
 * save ends by reading everything back for the client. The resolved configuration loses its
 * credential fields on the way out.
 */
import { isJsonObject, recordOf, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { AppError } from '../../../base/errors.ts'
import type { Connectors, InboundMailbox, Mailbox } from '../../connectors/index.ts'
import {
  isMailbox,
  isQuarantinedInstance,
  preferredMailbox,
} from '../../connectors/store/connectorInstance.ts'
import { type EmailConfig, normalizeEmailConfig } from '../../connectors/store/emailConfig.ts'
import { createLegacyMailbox, type LegacyMailboxNeeds } from './legacyMailbox.ts'

export interface MailboxSettingsNeeds extends LegacyMailboxNeeds {
  connectors: Pick<
    Connectors,
    | 'createEmailInstance'
    | 'getInstance'
    | 'listInstances'
    | 'resolveEmailConnectorConfig'
    | 'testEmailConfig'
    | 'testEmailConnection'
    | 'updateEmailInstance'
  >
}

const SETTINGS_VERSION = 1
/**
 * The beginning of Unix time, shown as the time of change when there is no connector to take one
 * from.
 */
const NEVER = new Date(0).toISOString()
/**
 * Must be written in lower case, since names are lowered before they are compared: accessToken is
 * found as 'accesstoken'. Whole names count, so secretConfigured is kept.
 */
const CREDENTIALS = ['password', 'pass', 'auth', 'secret', 'secretref', 'token', 'accesstoken']
/**
 * Passed to the connectors as the acting user for each write and test made from here.
 */
const LOCAL = { userId: 'local', username: 'local' }

const noMailbox = () => new AppError('NO_MAILBOX', '请先在连接器中添加邮件连接', { statusCode: 400 })

/** A mailbox that isn't there. */
const defaultMailbox = () => ({
  ...normalizeEmailConfig({ providerType: 'qq-exmail' }),
  configured: false,
  secretConfigured: false,
})

export type MailboxSettings = ReturnType<typeof createMailboxSettings>

/**
 * The mailbox to which people write, as the settings page shows and changes it. It is a connector like others, and the one
 * that is shown is the one that is looked into.
 */
export function createMailboxSettings(
  env: Pick<Environment, 'log' | 'paths' | 'stateFiles'>,
  needs: MailboxSettingsNeeds,
) {
  const { connectors, identity } = needs
  const { migrateLegacyEmailSettingsToConnector: migrateLegacy, forgetLegacy } = createLegacyMailbox(
    env,
    needs,
  )

  async function getPrimaryEmailConnector(): Promise<Mailbox | null> {
    // While this migration is pending, callers see no mailbox at all, and the connectors aren't
    // even listed.
    if (identity.isMigrationPending()) return null
    return preferredMailbox(await connectors.listInstances(), ({ capabilities }) => capabilities.read)
  }

  /** Whole, or nothing: a part of it is of no use to anybody. */
  async function findInboundMailbox(): Promise<InboundMailbox | null> {
    const found = await connectors.resolveEmailConnectorConfig()
    return found?.configured ? found : null
  }

  async function resolveEffectiveEmailConfig(): Promise<InboundMailbox | null> {
    await migrateLegacy()
    return findInboundMailbox()
  }

  async function serializeEmailSettingsForClient() {
    // Has to come before the reads below, or a mailbox that was just taken over would be missing
    // from this answer.
    const migratedLegacySettings = await migrateLegacy()
    const connector = await getPrimaryEmailConnector()
    const effective = await connectors.resolveEmailConnectorConfig()
    const { configured = false, secretConfigured = false } = effective ?? {}
    // The two flags are set after the stripping, so they reach the client whatever the list of
    // names removes. Without a resolved mailbox this is null.
    const shown = effective && { ...stripCredentialFields(effective), configured, secretConfigured }
    const mailboxes = (await connectors.listInstances())
      .filter(isMailbox)
      .filter((it) => !isQuarantinedInstance(it))
    // The connector's own fields come after its configuration and win over equal names in it. A
    // stored secretRef is enough for secretConfigured, even if the mailbox couldn't be resolved.
    const email = connector
      ? {
          ...connector.config,
          connectorInstanceId: connector.id,
          connectorStatus: connector.status || 'requires_config',
          scope: connector.scope,
          workspacePath: connector.workspacePath ?? null,
          policy: connector.policy,
          configured,
          secretConfigured: secretConfigured || Boolean(connector.secretRef),
        }
      : defaultMailbox()
    const updatedAt = connector?.updatedAt || connector?.createdAt || NEVER
    return {
      config: {
        version: SETTINGS_VERSION,
        email: { ...email, secretSource: 'connector', source: 'connector' },
        updatedAt,
      },
      connectorConfig: shown,
      connectorCount: mailboxes.length,
      meta: {
        connectorOnly: true,
        migratedLegacySettings,
        configSource: configured ? 'connector' : 'none',
        envImportAvailable: false,
        effectiveRuntime: shown,
      },
    }
  }

  async function save(payload: unknown): Promise<void> {
    await migrateLegacy()
    const given = recordOf(payload)
    // The settings may come wrapped in `config` or bare; the name, the policy and the password are
    // read from the outer object in both cases.
    const config = isJsonObject(given.config) ? given.config : given
    const id = textOf(given.connectorInstanceId) || textOf(config.connectorInstanceId)
    const target = id ? await connectors.getInstance(id) : await getPrimaryEmailConnector()
    // An id that leads to no mailbox is refused. Falling back to the primary one would change a
    // mailbox the client didn't mean.
    if (id && !(target && isMailbox(target))) throw noMailbox()
    const mailbox = target && isMailbox(target) ? target : null
    // The first of the three places that holds a text wins, and empty ones are skipped.
    const password =
      [recordOf(given.secret).password, given.password, recordOf(given.auth).password]
        .map(textOf)
        .find(Boolean) ?? ''
    const next = normalizeEmailConfig(config, mailbox?.config)
    const name = textOf(given.name) || mailbox?.name || next.address || next.label || '邮件连接'
    // Later layers win: defaults, then what is saved, then what is given. A saved allowSend: false
    // therefore stays, unless the payload names allowSend itself.
    const policy = {
      mode: 'readwrite',
      allowRead: true,
      allowSend: true,
      ...mailbox?.policy,
      ...recordOf(given.policy),
    }
    // Without a new password the field is left out altogether, so that an update doesn't hand over
    // an empty one.
    const input = { name, config: next, policy, ...(password && { password }) }
    if (mailbox) {
      await connectors.updateEmailInstance(mailbox.id, input, LOCAL)
      return
    }
    // Only a new mailbox needs both; an existing one can be changed without repeating them.
    if (!next.address || !password) throw noMailbox()
    await connectors.createEmailInstance(input, LOCAL)
  }

  // An empty payload means the saved primary mailbox is to be tried.
  const isPlainTest = (payload: Record<string, unknown>) => Object.keys(payload).length === 0

  return {
    migrateLegacy,
    forgetLegacy,
    /** Takes nothing over: that changes a mailbox, and would wait for whoever follows each change. */
    findInboundMailbox,
    resolveEffectiveEmailConfig,
    serializeEmailSettingsForClient,

    async saveEmailSettingsFromClient(payload: unknown) {
      await save(payload)
      return serializeEmailSettingsForClient()
    },

    getEffectiveEmailRuntimeForClient: async () =>
      (await serializeEmailSettingsForClient()).connectorConfig as { source?: string } | null,

    /** Whether the test would look into a mailbox, and not only try to send. */
    async emailConnectionTestReadsMail(payload: unknown): Promise<boolean> {
      await migrateLegacy()
      const given = recordOf(payload)
      const id = textOf(given.connectorInstanceId)
      // Unsaved settings are judged by what they say themselves, without asking the connectors for
      // a mailbox.
      if (!id && !isPlainTest(given)) return testedConfig(given).capabilities.read
      const target = id ? await connectors.getInstance(id) : await getPrimaryEmailConnector()
      // Without a mailbox the answer is true, so that the unclear case counts as reading.
      return target && isMailbox(target) ? target.config.capabilities.read : true
    },

    async testEmailConnection(payload: unknown) {
      await migrateLegacy()
      const given = recordOf(payload)
      const id = textOf(given.connectorInstanceId)
      // Has three outcomes: an id to test, null when a plain test finds no mailbox, and false when
      // the payload brings settings of its own. That is why the next line compares with null and
      // doesn't just test for falsy.
      const saved = id || (isPlainTest(given) && ((await getPrimaryEmailConnector())?.id ?? null))
      if (saved === null) throw noMailbox()
      const result = saved
        ? await connectors.testEmailConnection(saved, LOCAL)
        : await connectors.testEmailConfig(given, LOCAL)
      return {
        success: true,
        imap: true,
        smtp: true,
        latencyMs: result.meta.executionTimeMs,
        message: 'IMAP 和 SMTP 连接正常',
      }
    },
  }
}

/**
 * Takes the first that isn't null or undefined, so the settings may be wrapped in `config` or
 * `email`, or come bare.
 */
const testedConfig = (given: Record<string, unknown>): EmailConfig =>
  normalizeEmailConfig(given.config ?? given.email ?? given)

/** At every depth. */
function stripCredentialFields(value: unknown): object {
  // Builds new arrays and objects on the way down, so the configuration passed in keeps its
  // credentials. Other values are returned as they are.
  const strip = (part: unknown): unknown => {
    if (Array.isArray(part)) return part.map(strip)
    if (!isJsonObject(part)) return part
    const kept = Object.entries(part).filter(([name]) => !CREDENTIALS.includes(name.toLowerCase()))
    return Object.fromEntries(kept.map(([name, each]) => [name, strip(each)]))
  }
  return strip(value) as object
}
