import { randomUUID } from 'node:crypto'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import type { Provenance } from '../../../host/identity/index.ts'
import { type DatabasePolicy, normalizePolicy } from '../databases/databasePolicy.ts'
import type { DatabaseConfig } from '../databases/engines/engine.ts'
import {
  type EmailConfig,
  type EmailPolicy,
  normalizeEmailConfig,
  normalizeEmailPolicy,
} from './emailConfig.ts'

/** Who does something: it stands in the audit trail as it is. */
export interface ConnectorActor {
  userId?: string | number | null
  username?: string
  workspacePath?: string
  sessionId?: string | null
  [more: string]: unknown
}

interface StoredConnector {
  id: string
  definitionId: string
  name: string
  scope: 'global' | 'workspace'
  workspacePath?: string
  /** Where the password lies; absent when there is none. */
  secretRef?: string
  status: string
  lastError?: string
  lastErrorCode?: string
  lastTestedAt?: string
  cloudManaged: boolean
  userId?: string
  installationId?: string
  policyVersion: string
  metadata?: { source?: string; provenance?: Provenance; [key: string]: unknown }
  quarantined?: boolean
  quarantineReason?: string
  quarantinedAt?: string
  quarantineRestoreStatus?: string
  credentialsStripped?: boolean
  createdAt: string
  updatedAt: string
}

export interface DatabaseConnector extends StoredConnector {
  connectorType: 'database'
  connectorFamily: 'database'
  databaseEngine: string
  config: DatabaseConfig
  /** When somebody last made it lead to another database. */
  movedAt?: string
  policy: DatabasePolicy
}

export interface Mailbox extends StoredConnector {
  connectorType: 'email'
  connectorFamily: 'email'
  config: EmailConfig
  policy: EmailPolicy
  /** Absent for the file of the databases' passwords. */
  secretBackend?: 'file' | 'kavro'
}

/** A connection to a database or a mailbox, with everything but its password. */
export type ConnectorInstance = DatabaseConnector | Mailbox

type Public<Connector> = Connector extends unknown
  ? Omit<Connector, 'secretRef'> & { hasSecret: boolean }
  : never

/** The same for everybody who has no business with where its password lies. */
export type PublicConnector = Public<ConnectorInstance>

export function publicConnector<Connector extends ConnectorInstance>({
  secretRef,
  ...connector
}: Connector): Public<Connector> {
  return { ...connector, hasSecret: Boolean(secretRef) } as unknown as Public<Connector>
}

export const isMailbox = <Connector extends { connectorType: string }>(
  connector: Connector,
): connector is Extract<Connector, { connectorType: 'email' }> => connector.connectorType === 'email'

/** Of the mailboxes that serve a purpose the one to use: connected ones first, then the latest. */
export function preferredMailbox(
  connectors: readonly ConnectorInstance[],
  serves: (config: EmailConfig) => boolean,
): Mailbox | null {
  const changedAt = ({ updatedAt, createdAt }: ConnectorInstance) => updatedAt || createdAt || ''
  const mailboxes = connectors
    .filter(isMailbox)
    .filter((mailbox) => !isQuarantinedInstance(mailbox) && serves(mailbox.config))
    .sort((one, other) => changedAt(other).localeCompare(changedAt(one)))
  return mailboxes.find(({ status }) => status === 'connected') ?? mailboxes[0] ?? null
}

/** For whoever wants to use one that was set aside. */
export const SET_ASIDE = '这个连接已被停用，请先在设置里恢复。'

export const isQuarantinedInstance = ({ quarantined }: ConnectorInstance): boolean => quarantined === true

export const isCloudManaged = ({
  cloudManaged,
  policyVersion,
  metadata,
}: Pick<ConnectorInstance, 'cloudManaged' | 'policyVersion' | 'metadata'>): boolean =>
  cloudManaged === true || policyVersion === 'kavro-cloud-v1' || metadata?.source === 'kavro-cloud'

/** Fails for what the organisation has delivered, except for whoever delivers it. */
export function assertConnectorMutable(connector: ConnectorInstance, allowCloudManaged = false): void {
  if (allowCloudManaged || !isCloudManaged(connector)) return
  throw new AppError('CONNECTOR_LOCKED', '该连接由企业统一下发，不能在本实例手动修改。', { statusCode: 423 })
}

/** A path by which workspaces are compared. */
export const normalizeWorkspacePath = (path: unknown): string =>
  textOf(path).replace(/\/+$/, '').replace(/\\+$/, '')

export function isConnectorAvailableInWorkspace(
  { scope, workspacePath }: Pick<ConnectorInstance, 'scope' | 'workspacePath'>,
  asked: string | null | undefined,
): boolean {
  const own = normalizeWorkspacePath(workspacePath)
  return scope !== 'workspace' || (own !== '' && own === normalizeWorkspacePath(asked))
}

const ENGINE_NAMES: Readonly<Record<string, string>> = {
  postgres: 'postgresql',
  pg: 'postgresql',
  mysql2: 'mysql',
  sqlite3: 'sqlite',
}

export function normalizeDatabaseEngine(value: unknown): string {
  const name = textOf(value).toLowerCase() || 'postgresql'
  return ENGINE_NAMES[name] ?? name
}

/** A stored record in today's form. Null for what never was one. */
export function readConnector(stored: unknown): ConnectorInstance | null {
  if (!isJsonObject(stored) || !textOf(stored.id)) return null
  const { projectPath, email, ...record } = stored
  const { connectorType, connectorFamily, config } = record
  const definitionId = textOf(record.definitionId)
  if (textOf(connectorType ?? connectorFamily) === 'email' || definitionId.startsWith('email.')) {
    const { workspacePath: _, ...mailbox } = record
    return {
      ...mailbox,
      connectorType: 'email',
      connectorFamily: 'email',
      scope: 'global',
      definitionId: definitionId || 'email.imap-smtp',
      config: normalizeEmailConfig(config ?? email ?? record),
      policy: normalizeEmailPolicy(record.policy),
    } as Mailbox
  }
  const databaseEngine = normalizeDatabaseEngine(record.databaseEngine ?? connectorFamily)
  const workspacePath = record.workspacePath ?? projectPath
  return {
    ...record,
    connectorType: 'database',
    connectorFamily: 'database',
    databaseEngine,
    definitionId: definitionId || `database.${databaseEngine}`,
    scope: record.scope === 'workspace' ? 'workspace' : 'global',
    config: (isJsonObject(config) ? config : {}) as unknown as DatabaseConfig,
    // Earlier records lack some switches, and a missing one must not count as off.
    policy: normalizePolicy(record.policy),
    ...(workspacePath !== undefined && { workspacePath }),
  } as DatabaseConnector
}

export const newId = (prefix: string) => `${prefix}_${randomUUID()}`
