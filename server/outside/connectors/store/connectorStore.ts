import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Ownership, Provenance } from '../../../host/identity/index.ts'
import { createAuditTrail } from '../auditTrail.ts'
import type { Reader } from '../bindings/reader.ts'
import { normalizePolicy } from '../databases/databasePolicy.ts'
import type { DatabaseEngine } from '../databases/engines/engine.ts'
import { refusal } from '../refusal.ts'
import { createStoredList } from '../storedList.ts'
import {
  assertConnectorMutable,
  type ConnectorActor,
  type ConnectorInstance,
  type DatabaseConnector,
  isCloudManaged,
  isConnectorAvailableInWorkspace,
  isMailbox,
  isQuarantinedInstance,
  type Mailbox,
  newId,
  normalizeDatabaseEngine,
  normalizeWorkspacePath,
  type PublicConnector,
  publicConnector,
  readConnector,
} from './connectorInstance.ts'
import { type ConnectorSecretsNeeds, createConnectorSecrets, type SecretPlace } from './connectorSecrets.ts'
import { normalizeEmailConfig, normalizeEmailPolicy } from './emailConfig.ts'
import { createQueryResults } from './queryResults.ts'

export type ConnectorStoreNeeds = ConnectorSecretsNeeds & {
  mail: {
    /** After every change of a connector, whichever way it came about. Never fails. */
    followOwnMailbox(): Promise<unknown>
    /** The same for the mailbox to which people write. */
    applyEmailRuntimeConfig(): Promise<unknown>
  }
  identity: Pick<Ownership, 'blocksForeignCloudAsset' | 'isMigrationPending' | 'resolveBoundIdentity'>
}

/** What a page, or whoever delivers connectors, sends about one. */
export type ConnectorInput = Record<string, unknown>

/** For those who deliver what the organisation has configured. */
interface Rights {
  allowCloudManaged?: boolean
  /** Brings back a connector that was set aside, under its old id. */
  revive?: boolean
}

export type ConnectorStore = ReturnType<typeof createConnectorStore>

/**
 * The databases and mailboxes that are connected. A password is written before the record that names it, and an old
 * one goes last: whenever the server ends in between, every record still has its password.
 */
export function createConnectorStore(
  env: Environment,
  needs: ConnectorStoreNeeds,
  getDatabaseEngine: (engine: string) => DatabaseEngine,
) {
  const pathOf = (name: string) => join(env.paths.getSystemDir(), 'connectors', name)
  const list = createStoredList(env, () => pathOf('instances.json'), readConnector)
  const stored: typeof list = {
    ...list,
    async change(work) {
      await list.change(work)
      await needs.mail.followOwnMailbox()
      await needs.mail.applyEmailRuntimeConfig()
    },
  }
  const secrets = createConnectorSecrets(env, needs, () => pathOf('secrets.json'))
  const trail = createAuditTrail(env, () => pathOf('audit.jsonl'))
  const queryResults = createQueryResults(env, () => pathOf('query-results.json'))

  async function appendAuditEvent(event: Record<string, unknown>) {
    const line = {
      id: newId('audit'),
      timestamp: new Date().toISOString(),
      connectorType: 'database',
      connectorFamily: 'database',
      databaseEngine: 'postgresql',
      ...event,
    }
    await trail.append(line)
    return line
  }

  const audit = (action: string, connector: ConnectorInstance, more: Record<string, unknown> = {}) => {
    const { id: connectorInstanceId, connectorType, connectorFamily } = connector
    const databaseEngine = isMailbox(connector) ? undefined : connector.databaseEngine
    const about = { connectorInstanceId, connectorType, connectorFamily, databaseEngine }
    return appendAuditEvent({ action, ...about, ok: true, ...more })
  }

  const getInstance = async (id: string): Promise<ConnectorInstance | null> =>
    (await stored.list()).find((connector) => connector.id === id) ?? null

  /**
   * Changes one record; null when there is none. The work answers the new record, or null to leave everything as it
   * is, and may say where a password has gone.
   */
  async function changeInstance(
    id: string,
    work: (
      connector: ConnectorInstance,
      all: readonly ConnectorInstance[],
    ) => Promise<ConnectorInstance | null> | ConnectorInstance | null,
  ): Promise<ConnectorInstance | null> {
    let found: ConnectorInstance | undefined
    let left: SecretPlace = {}
    await stored.change(async (connectors) => {
      found = connectors.find((connector) => connector.id === id)
      if (!found) return undefined
      const changed = await work(structuredClone(found), connectors)
      if (!changed) return undefined
      const [before, after] = [found, changed].map(secrets.placeOf) as [SecretPlace, SecretPlace]
      if (before.secretRef !== after.secretRef) left = before
      found = { ...changed, updatedAt: new Date().toISOString() }
      return connectors.map((connector) => (connector.id === id ? found! : connector))
    })
    await secrets.remove(left)
    return found ?? null
  }

  const publicOrNull = (connector: ConnectorInstance | null) => connector && publicConnector(connector)

  /** What every new record has. */
  function newRecord(input: ConnectorInput, actor: ConnectorActor) {
    const now = new Date().toISOString()
    const userId = input.userId ?? actor.userId ?? actor.id
    const tags = ['corpId', 'deviceId', 'principalId', 'installationId'].filter(
      (name) => input[name] !== undefined,
    )
    return {
      cloudManaged: false,
      ...Object.fromEntries(tags.map((name) => [name, input[name]])),
      ...(userId !== undefined && userId !== null && { userId: String(userId) }),
      policyVersion: textOf(input.policyVersion) || 'local-v1',
      createdAt: now,
      updatedAt: now,
    }
  }

  /** What an update changes of a record of either kind. */
  function updateRecord<Connector extends ConnectorInstance>(
    connector: Connector,
    { name, definitionId, metadata }: ConnectorInput,
    { revive }: Rights,
  ): Connector {
    const updated = {
      ...connector,
      name: textOf(name) || connector.name,
      definitionId: textOf(definitionId) || connector.definitionId,
      ...(isJsonObject(metadata) && { metadata: { ...connector.metadata, ...metadata } }),
    }
    if (!revive || !isQuarantinedInstance(connector)) return updated
    const { quarantineRestoreStatus: _, credentialsStripped: __, ...revived } = withoutQuarantine(updated)
    return { ...revived, status: 'disconnected' } as Connector
  }

  /** Where a database serves. Without a scope everything stays as it was. */
  function placeOf(input: ConnectorInput, before: Partial<DatabaseConnector> = {}) {
    const scope = (input.scope ?? before.scope) === 'workspace' ? ('workspace' as const) : ('global' as const)
    const workspacePath =
      normalizeWorkspacePath(input.workspacePath ?? input.projectPath) ||
      normalizeWorkspacePath(before.workspacePath)
    if (scope === 'workspace' && !workspacePath) {
      throw refusal('Workspace path is required for workspace-scoped connectors')
    }
    return { scope, ...(scope === 'workspace' && { workspacePath }) }
  }

  async function setStatus(id: string, status: string, lastError: string | null = null) {
    const now = new Date().toISOString()
    return publicOrNull(
      await changeInstance(id, ({ lastError: _, lastErrorCode: __, ...connector }) => {
        return {
          ...connector,
          status,
          ...(lastError && { lastError }),
          lastTestedAt: now,
        } as ConnectorInstance
      }),
    )
  }

  /** Changes a mailbox that a person has given a password, or taken it from. */
  const changeMailbox = (id: string, work: (mailbox: Mailbox) => Promise<Mailbox> | Mailbox) =>
    changeInstance(id, (connector) => {
      if (!isMailbox(connector)) throw refusal('只有邮箱连接器可以提交邮箱凭据')
      const { lastError: _, lastErrorCode: __, ...mailbox } = connector
      return work(mailbox)
    })

  return {
    isUsable,
    listInstances: stored.list,
    /** Null also when nobody knows without waiting. */
    peekInstance: (id: string) => stored.peek()?.find((connector) => connector.id === id) ?? null,
    getInstance,
    getSecret: secrets.getSecret,
    appendAuditEvent,
    listAuditEvents: (
      { limit = 100, connectorInstanceId }: { limit?: unknown; connectorInstanceId?: string } = {},
      mayRead: Reader['mayRead'] = () => true,
    ) =>
      trail.list(
        { limit, usual: 100 },
        (line) => (!connectorInstanceId || line.connectorInstanceId === connectorInstanceId) && mayRead(line),
      ),
    ...queryResults,

    /** Without those that are set aside, and without what a former organisation has left, unless asked for. */
    async listPublicInstances({
      workspacePath = '',
      effective = false,
      includeQuarantined = false,
    }: {
      workspacePath?: string
      effective?: boolean
      includeQuarantined?: boolean
    } = {}): Promise<PublicConnector[]> {
      const connectors = await stored.list()
      const usable = includeQuarantined ? connectors : connectors.filter(isUsable)
      const blocked = connectors.filter(
        (connector) => !isQuarantinedInstance(connector) && !isUsable(connector),
      )
      if (blocked.length > 0 && !includeQuarantined) {
        const names = blocked.map(({ name, id }) => name || id).join(', ')
        env.log.warn('[LocalConnectorStore] 组织边界迁移未完成，暂不挂载云管连接器:', names)
      }
      return usable
        .filter((connector) => !effective || isConnectorAvailableInWorkspace(connector, workspacePath))
        .map(publicConnector)
    },

    async isInstanceAvailableInWorkspace(id: string, workspacePath: string | null): Promise<boolean> {
      const connector = await getInstance(id)
      return (
        connector !== null && isUsable(connector) && isConnectorAvailableInWorkspace(connector, workspacePath)
      )
    },

    async createDatabaseInstance(input: ConnectorInput, actor: ConnectorActor = {}) {
      const databaseEngine = normalizeDatabaseEngine(engineNameOf(input))
      const engine = getDatabaseEngine(databaseEngine)
      const password = passwordOf(input)
      if (engine.requiresPassword && !password) throw refusal(`${engine.label} password is required`)
      const place = placeOf(input)
      const config = engine.normalizeConfig(configOf(input))
      const record: DatabaseConnector = {
        id: newId(`conn_${databaseEngine}`),
        connectorType: 'database',
        connectorFamily: 'database',
        databaseEngine,
        definitionId: textOf(input.definitionId) || `database.${databaseEngine}`,
        name: textOf(input.name) || config.database || config.filePath || engine.label,
        ...place,
        config,
        policy: normalizePolicy(input.policy),
        status: 'requires_config',
        ...newRecord(input, actor),
      }
      await stored.change(async (connectors) => {
        if (password) Object.assign(record, await secrets.writeDatabaseSecret(databaseEngine, password))
        return [...connectors, record]
      })
      const { scope } = place
      const metadata = { connectorFamily: 'database', databaseEngine, scope }
      await audit('connector.created', record, { actor, metadata })
      return publicConnector(record)
    },

    async updateDatabaseInstance(
      id: string,
      input: ConnectorInput,
      actor: ConnectorActor = {},
      rights: Rights = {},
      /** With all that the connector is about to be; when it fails, nothing is changed. */
      beforeSaving: (connector: PublicConnector) => Promise<void> = async () => {},
    ) {
      const updated = await changeInstance(id, async (connector) => {
        assertConnectorMutable(connector, rights.allowCloudManaged)
        if (isMailbox(connector)) throw refusal('Only database connectors can be changed here')
        const databaseEngine = normalizeDatabaseEngine(engineNameOf(input) ?? connector.databaseEngine)
        const engine = getDatabaseEngine(databaseEngine)
        const { workspacePath: _, ...record } = updateRecord(connector, input, rights)
        const place = placeOf(input, connector)
        const password = passwordOf(input)
        const config = isJsonObject(input.config)
          ? engine.normalizeConfig({ ...connector.config, ...input.config })
          : connector.config
        const changed = {
          ...record,
          ...(input.scope === undefined ? pick(connector, 'scope', 'workspacePath') : place),
          databaseEngine,
          config,
          ...(!isDeepStrictEqual(config, connector.config) && { movedAt: new Date().toISOString() }),
          ...(isJsonObject(input.policy) && {
            policy: normalizePolicy({ ...connector.policy, ...input.policy }),
          }),
        } as DatabaseConnector
        await beforeSaving(publicConnector(changed))
        if (!password) return forItsOldAddressOnly(changed, connector)
        return { ...changed, ...(await secrets.writeDatabaseSecret(databaseEngine, password)) }
      })
      if (updated) await audit('connector.updated', updated, { actor })
      return publicOrNull(updated)
    },

    async createEmailInstance(input: ConnectorInput, actor: ConnectorActor = {}) {
      const config = normalizeEmailConfig(input.config ?? input.email ?? input)
      const password = passwordOf(input)
      const isPersonal = config.kind === 'personal'
      if (!config.address && !isPersonal) throw refusal('Email address is required')
      if (config.capabilities.read && !config.imap?.host) throw refusal('IMAP host is required')
      if (!config.smtp.host) throw refusal('SMTP host is required')
      if (!password && !isPersonal) throw refusal('Email password is required')
      const record: Mailbox = {
        id: newId('conn_email'),
        connectorType: 'email',
        connectorFamily: 'email',
        definitionId: textOf(input.definitionId) || 'email.imap-smtp',
        name: textOf(input.name) || config.address || config.label || '邮件连接',
        scope: 'global',
        config,
        policy: normalizeEmailPolicy(input.policy),
        status: isPersonal ? 'pending_auth' : 'requires_config',
        ...newRecord(input, actor),
      }
      await stored.change(async (connectors) => {
        assertOnlyOfKind(record, connectors)
        if (password) Object.assign(record, await secrets.writeEmailSecret(record, password))
        return [...connectors, record]
      })
      const { providerType } = config
      const metadata = { connectorFamily: 'email', providerType, scope: 'global', serviceAccount: true }
      await audit('connector.created', record, { actor, metadata })
      return publicConnector(record)
    },

    async updateEmailInstance(
      id: string,
      input: ConnectorInput,
      actor: ConnectorActor = {},
      rights: Rights = {},
    ) {
      const updated = await changeInstance(id, async (connector, all) => {
        assertConnectorMutable(connector, rights.allowCloudManaged)
        if (!isMailbox(connector)) throw refusal('Only mailboxes can be changed here')
        if (rights.revive && isQuarantinedInstance(connector)) assertOnlyOfKind(connector, all)
        const password = passwordOf(input)
        const delivered = ['installationId', 'policyVersion'].filter((name) => input[name] !== undefined)
        const changed = {
          ...updateRecord(connector, input, rights),
          ...(rights.allowCloudManaged && Object.fromEntries(delivered.map((name) => [name, input[name]]))),
          ...(isJsonObject(input.config) && { config: normalizeEmailConfig(input.config, connector.config) }),
          ...(isJsonObject(input.policy) && {
            policy: normalizeEmailPolicy({ ...connector.policy, ...input.policy }),
          }),
        }
        if (!password) return forItsOldAddressOnly(changed, connector)
        return { ...changed, ...(await secrets.writeEmailSecret(connector, password)) }
      })
      if (updated) await audit('connector.updated', updated, { actor })
      return publicOrNull(updated)
    },

    async deleteInstance(
      id: string,
      actor: ConnectorActor = {},
      { allowCloudManaged }: Rights = {},
    ): Promise<boolean> {
      let found: ConnectorInstance | undefined
      await stored.change(async (connectors) => {
        found = connectors.find((connector) => connector.id === id)
        if (!found) return undefined
        assertConnectorMutable(found, allowCloudManaged)
        return connectors.filter((connector) => connector !== found)
      })
      if (!found) return false
      await secrets.remove(secrets.placeOf(found))
      await queryResults.forgetQueryResults('connectorInstanceId', [id])
      await audit('connector.deleted', found, { actor })
      return true
    },

    setStatus,

    /** The password has been tried already. The organisation's part of the record stays as it is. */
    async setEmailCredential(
      id: string,
      { password, address, displayName }: { password?: unknown; address?: unknown; displayName?: unknown },
      actor: ConnectorActor = {},
    ) {
      const given = textOf(password)
      const updated = await changeMailbox(id, async (mailbox) => {
        if (!given) throw refusal('请粘贴应用专用密码')
        const changes = { ...(address ? { address } : {}), ...(displayName !== undefined && { displayName }) }
        return {
          ...mailbox,
          config: normalizeEmailConfig(changes, mailbox.config),
          status: 'connected',
          lastTestedAt: new Date().toISOString(),
          ...(await secrets.writeEmailSecret(mailbox, given)),
        }
      })
      if (updated && isMailbox(updated)) {
        const { secretBackend, config } = updated
        await audit('email.credential.connected', updated, {
          actor,
          metadata: { address: config.address, secretBackend },
        })
      }
      return publicOrNull(updated)
    },

    async clearEmailCredential(
      id: string,
      { status = 'revoked', errorCode = null, reason = null }: Withdrawal = {},
      actor: ConnectorActor = {},
    ) {
      const updated = await changeMailbox(id, ({ secretRef: _, secretBackend: __, ...mailbox }) => ({
        ...mailbox,
        status,
        ...(errorCode && { lastErrorCode: errorCode }),
        ...(reason && { lastError: reason }),
      }))
      if (updated) {
        await audit(`email.credential.${status}`, updated, { actor, metadata: { errorCode, reason } })
      }
      return publicOrNull(updated)
    },

    /** The password stays: the next one replaces it. */
    async markEmailCredentialError(id: string, errorCode: string, message: string | null = null) {
      return publicOrNull(
        await changeMailbox(id, (mailbox) => ({
          ...mailbox,
          status: 'error',
          lastErrorCode: errorCode,
          ...(message && { lastError: message }),
          lastTestedAt: new Date().toISOString(),
        })),
      )
    },

    /** Sets a connector aside, so that it can come back without its password. */
    async quarantineInstance(
      id: string,
      { reason = 'org-migration', provenance = null, stripSecret = true }: Quarantine = {},
    ) {
      let credentialsStripped = false
      const updated = await changeInstance(id, (connector) => {
        credentialsStripped = stripSecret && connector.secretRef !== undefined
        const isFirst = !isQuarantinedInstance(connector)
        const record = {
          ...connector,
          quarantined: true,
          quarantineReason: reason,
          ...(isFirst && {
            quarantinedAt: new Date().toISOString(),
            quarantineRestoreStatus: connector.status || 'disconnected',
          }),
          status: 'quarantined',
          ...(stripSecret && { credentialsStripped: true }),
          ...(provenance && { metadata: { ...connector.metadata, provenance } }),
        }
        return stripSecret ? withoutSecret(record) : record
      })
      if (updated)
        await audit('connector.quarantined', updated, { metadata: { reason, credentialsStripped } })
      return publicOrNull(updated)
    },

    async restoreInstance(id: string, { reason = 'user-restore' } = {}) {
      let isRestored = false
      const updated = await changeInstance(id, (connector, all) => {
        if (!isQuarantinedInstance(connector)) return null
        assertOnlyOfKind(connector, all)
        isRestored = true
        const { quarantineRestoreStatus = 'disconnected', ...record } = withoutQuarantine(connector)
        return {
          ...record,
          status: record.secretRef ? quarantineRestoreStatus : 'disconnected',
        } as ConnectorInstance
      })
      if (updated && isRestored) {
        const { credentialsStripped = false } = updated
        await audit('connector.restored', updated, { metadata: { reason, credentialsStripped } })
      }
      return publicOrNull(updated)
    },

    /** Never over an earlier stamp. */
    async stampInstanceProvenance(id: string, provenance: Provenance | null) {
      if (!provenance) return null
      return publicOrNull(
        await changeInstance(id, (connector) =>
          connector.metadata?.provenance?.orgId
            ? null
            : { ...connector, metadata: { ...connector.metadata, provenance } },
        ),
      )
    },

    /**
     * Enciphers the passwords of mailboxes that were stored before there was a key, and removes those that a kill
     * has left without a record.
     */
    async migrateEmailSecretsToEncryptedStore(): Promise<{
      migrated: number
      skipped?: 'no_encryption_key'
    }> {
      const canEncipher = needs.cloud.canUseEncryptedSecretStore()
      let migrated = 0
      await stored.change(async (connectors) => {
        if (!canEncipher) return undefined
        for (const connector of connectors) {
          if (!isMailbox(connector) || !connector.secretRef || connector.secretBackend === 'kavro') continue
          const password = await secrets.getSecret(connector)
          if (!password) continue
          const place = await secrets.writeEmailSecret(connector, password)
          Object.assign(connector, place, { updatedAt: new Date().toISOString() })
          migrated++
        }
        return migrated > 0 ? connectors : undefined
      })
      // In its turn, so that no record is just being written whose password is there already.
      await stored.change(async (connectors) => {
        await secrets.removeOrphans(connectors)
        return undefined
      })
      return canEncipher ? { migrated } : { migrated, skipped: 'no_encryption_key' }
    },

    /** Of all connectors: whoever works here next must not sign in as whoever did before. */
    async forgetConnectorPasswords(): Promise<void> {
      try {
        await stored.change(async (connectors) =>
          connectors.map((connector) =>
            connector.secretRef ? { ...withoutSecret(connector), status: 'disconnected' } : connector,
          ),
        )
      } catch (error) {
        env.log.warn('[Connectors] The records still name passwords that are gone:', messageOf(error))
      }
      await secrets.removeAll()
    },
  }

  /** Whether a run may see it: not what was set aside, and nothing of a former organisation. */
  function isUsable(connector: ConnectorInstance): boolean {
    return !isQuarantinedInstance(connector) && !isBlockedByMigration(connector)
  }

  function isBlockedByMigration(connector: ConnectorInstance): boolean {
    const { identity } = needs
    if (!identity.isMigrationPending()) return false
    return identity.blocksForeignCloudAsset({
      cloudManaged: isCloudManaged(connector),
      provenanceOrgId: connector.metadata?.provenance?.orgId,
      boundOrgId: boundOrgId(),
    })
  }

  function boundOrgId(): string | null {
    try {
      return needs.identity.resolveBoundIdentity()?.orgId ?? null
    } catch {
      return null
    }
  }
}

/** Fails for a mailbox in whose place there is another one. */
function assertOnlyOfKind(connector: ConnectorInstance, all: readonly ConnectorInstance[]): void {
  if (!isMailbox(connector)) return
  const { kind } = connector.config
  if (!all.some((each) => isMailbox(each) && each.config.kind === kind && !isQuarantinedInstance(each)))
    return
  throw refusal(
    kind === 'personal'
      ? '本人邮箱只能绑定一个，请在现有连接上重新授权。'
      : '只能配置一个全局服务邮箱账号，请编辑现有 Email Connector。',
  )
}

interface Withdrawal {
  status?: string
  errorCode?: string | null
  reason?: string | null
}

interface Quarantine {
  reason?: string
  provenance?: Provenance | null
  stripSecret?: boolean
}

function withoutQuarantine<Connector extends ConnectorInstance>(connector: Connector): Connector {
  const { quarantined: _, quarantineReason: __, quarantinedAt: ___, ...record } = connector
  return record as Connector
}

function withoutSecret(connector: ConnectorInstance): ConnectorInstance {
  const { secretRef: _, ...record } = connector
  if (isMailbox(record as ConnectorInstance)) delete (record as Partial<Mailbox>).secretBackend
  return record as ConnectorInstance
}

/** The password was entered for one server and one user; somebody else's server must not get it. */
function forItsOldAddressOnly(changed: ConnectorInstance, before: ConnectorInstance): ConnectorInstance {
  if (!before.secretRef || passwordGoesTo(changed) === passwordGoesTo(before)) return changed
  const isPersonal = isMailbox(changed) && changed.config.kind === 'personal'
  return { ...withoutSecret(changed), status: isPersonal ? 'pending_auth' : 'requires_config' }
}

/** Where a connector's password is sent, and for whom. Equal texts mean the same place. */
export function passwordGoesTo(connector: Pick<ConnectorInstance, 'connectorType' | 'config'>): string {
  const { config } = connector as ConnectorInstance
  if (!('smtp' in config)) return JSON.stringify([config.host, config.port, config.username])
  const servers = [config.imap, config.smtp].map((server) => server && [server.host, server.port])
  return JSON.stringify([config.address, ...servers])
}

const pick = <From extends object, Name extends keyof From>(from: From, ...names: Name[]) =>
  Object.fromEntries(names.filter((name) => from[name] !== undefined).map((name) => [name, from[name]]))

const configOf = ({ config, ...input }: ConnectorInput) => (isJsonObject(config) ? config : input)

/** Undefined when nobody says. */
export function engineNameOf({ databaseEngine, engine, connectorFamily, config }: ConnectorInput): unknown {
  const family = connectorFamily === 'database' ? undefined : connectorFamily
  return databaseEngine ?? engine ?? family ?? (isJsonObject(config) ? config.databaseEngine : undefined)
}

/** The password in a request, wherever its page has put it; empty for none. */
export function passwordOf(input: ConnectorInput): string {
  const places = [input, input.config, input.auth, input.secret].filter(isJsonObject)
  return places.map(({ password }) => textOf(password)).find(Boolean) ?? ''
}
