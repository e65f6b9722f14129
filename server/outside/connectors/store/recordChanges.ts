import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import {
  type ConnectorActor,
  type ConnectorInstance,
  isMailbox,
  isQuarantinedInstance,
  type Mailbox,
  publicConnector,
} from './connectorInstance.ts'

/** What a page, or whoever delivers connectors, sends about one. */
export type ConnectorInput = Record<string, unknown>

/** For those who deliver what the organisation has configured. */
export interface Rights {
  allowCloudManaged?: boolean
  /** Brings back a connector that was set aside, under its old id. */
  revive?: boolean
}

/** What every new record has. */
export function newRecord(input: ConnectorInput, actor: ConnectorActor) {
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
export function updateRecord<Connector extends ConnectorInstance>(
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

export function withoutQuarantine<Connector extends ConnectorInstance>(connector: Connector): Connector {
  const { quarantined: _, quarantineReason: __, quarantinedAt: ___, ...record } = connector
  return record as Connector
}

export function withoutSecret(connector: ConnectorInstance): ConnectorInstance {
  const { secretRef: _, ...record } = connector
  if (isMailbox(record as ConnectorInstance)) delete (record as Partial<Mailbox>).secretBackend
  return record as ConnectorInstance
}

/** The password was entered for one server and one user; somebody else's server must not get it. */
export function forItsOldAddressOnly(
  changed: ConnectorInstance,
  before: ConnectorInstance,
): ConnectorInstance {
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

/** The password in a request, wherever its page has put it; empty for none. */
export function passwordOf(input: ConnectorInput): string {
  const places = [input, input.config, input.auth, input.secret].filter(isJsonObject)
  return places.map(({ password }) => textOf(password)).find(Boolean) ?? ''
}

export const publicOrNull = (connector: ConnectorInstance | null) => connector && publicConnector(connector)
