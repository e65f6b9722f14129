import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { listSystemTools } from '../registry/systemToolRegistry.ts'

const SERVER = 'database'
const TOOLS = listSystemTools({ server: SERVER })

/** The database tools that change nothing, and those that do. */
export const DATABASE_READ_TOOLS = TOOLS.filter((tool) => tool.readOnly).map((tool) => tool.name)
export const DATABASE_WRITE_TOOLS = TOOLS.filter((tool) => !tool.readOnly).map((tool) => tool.name)

const DEFAULT_ROWS = 500

/** Whose capabilities are asked for. */
export interface CapabilityScope {
  userId: string
  workspacePath: string | null
  sessionId: string | null
}

/** A connector as its store shows it: without secrets. */
export interface ConnectorInstance {
  id: string
  name: string
  connectorType?: string
  connectorFamily?: string
  databaseEngine?: string
  scope?: string
  workspacePath?: string | null
  status?: string
  hasSecret?: boolean
  config?: { database?: string; filePath?: string; host?: string; defaultSchema?: string }
  policy?: Partial<DatabasePolicy>
}

/** Says that a capability serves the user, the workspace or the session. */
export interface CapabilityBinding {
  id: string
  capabilityType: string
  instanceId: string
  source: string
  scope: string
  status: string
  permissions: { mode?: string }
  policy: object
}

interface DatabasePolicy {
  mode: 'readonly' | 'readwrite'
  allowSelect: boolean
  allowInsert: boolean
  allowUpdate: boolean
  allowDelete: boolean
  allowDdl: boolean
  requireConfirmationForWrite: boolean
  requireConfirmationForDelete: boolean
  requireWhereForUpdateDelete: boolean
  allowedSchemas: string[]
  allowedTables: string[]
  blockedTables: string[]
  sensitiveFields: string[]
  maxInlineRows: number
  autoLimit: number
}

export interface DatabaseConnectorCapability {
  id: string
  name: string
  displayName: string
  connectorType: 'database'
  connectorFamily: 'database'
  databaseEngine: string
  scope: string
  workspacePath: string | null
  status: string
  hasSecret: boolean
  database: string | null
  host: string | null
  defaultSchema: string | null
  policy: DatabasePolicy
  binding: Omit<CapabilityBinding, 'capabilityType' | 'instanceId'>
  tools: { server: string; read: string[]; write: string[]; all: string[] }
  artifactTypes: string[]
}

export interface DatabaseConnectorNeeds {
  connectors: {
    listPublicInstances(): Promise<readonly ConnectorInstance[]>
    listEffectiveBindings(
      context: CapabilityScope,
      options: { connectors: readonly ConnectorInstance[] },
    ): Promise<readonly CapabilityBinding[]>
    DATABASE_ARTIFACT_TYPES: readonly string[]
  }
}

export interface DatabaseConnectors {
  capabilities: DatabaseConnectorCapability[]
  /** How many connectors of any kind are bound. */
  bindings: number
}

/** The databases that somebody bound to the workspace. A store that can't be read costs only this group. */
export async function findDatabaseConnectors(
  env: Environment,
  needs: DatabaseConnectorNeeds,
  scope: CapabilityScope,
): Promise<DatabaseConnectors> {
  const { connectors } = needs
  const degraded = (what: string) => (error: unknown) => {
    env.log.warn(`[WorkspaceCapabilityContext] ${what} degraded:`, messageOf(error))
    return []
  }
  const instances = await connectors.listPublicInstances().catch(degraded('Database provider'))
  const inForce = await connectors
    .listEffectiveBindings(scope, { connectors: instances })
    .catch(degraded('Capability bindings'))
  const bindings = inForce.filter((binding) => binding.capabilityType === 'connector')
  const bound = new Map(bindings.map((binding) => [binding.instanceId, binding]))
  const capabilities = instances.flatMap((connector) => {
    const binding = bound.get(connector.id)
    const isDatabase = connector.connectorType === 'database' || connector.connectorFamily === 'database'
    return binding && isDatabase ? [describe(connector, binding, connectors.DATABASE_ARTIFACT_TYPES)] : []
  })
  return { capabilities, bindings: bindings.length }
}

function describe(
  connector: ConnectorInstance,
  binding: CapabilityBinding,
  artifactTypes: readonly string[],
): DatabaseConnectorCapability {
  const config = connector.config ?? {}
  const policy = describePolicy(connector.policy)
  // Neither may give what the other refuses.
  const writable = policy.mode === 'readwrite' && (binding.permissions.mode ?? policy.mode) === 'readwrite'
  const write = writable ? [...DATABASE_WRITE_TOOLS] : []
  return {
    id: connector.id,
    name: connector.name,
    displayName: connector.name,
    connectorType: 'database',
    connectorFamily: 'database',
    databaseEngine: connector.databaseEngine || connector.connectorFamily || 'database',
    scope: connector.scope || 'global',
    workspacePath: connector.scope === 'workspace' ? (connector.workspacePath ?? null) : null,
    status: connector.status || 'unknown',
    hasSecret: connector.hasSecret === true,
    database: config.database || config.filePath || null,
    host: config.host || null,
    defaultSchema: config.defaultSchema || null,
    policy,
    binding: {
      id: binding.id,
      source: binding.source,
      scope: binding.scope,
      status: binding.status,
      permissions: binding.permissions,
      policy: binding.policy,
    },
    tools: { server: SERVER, read: [...DATABASE_READ_TOOLS], write, all: [...DATABASE_READ_TOOLS, ...write] },
    artifactTypes: [...artifactTypes],
  }
}

function describePolicy(policy: Partial<DatabasePolicy> = {}): DatabasePolicy {
  const writable = policy.mode !== 'readonly'
  return {
    mode: writable ? 'readwrite' : 'readonly',
    allowSelect: policy.allowSelect !== false,
    allowInsert: writable && policy.allowInsert !== false,
    allowUpdate: writable && policy.allowUpdate !== false,
    allowDelete: writable && policy.allowDelete !== false,
    allowDdl: policy.allowDdl === true,
    requireConfirmationForWrite: policy.requireConfirmationForWrite !== false,
    requireConfirmationForDelete: policy.requireConfirmationForDelete !== false,
    requireWhereForUpdateDelete: policy.requireWhereForUpdateDelete !== false,
    allowedSchemas: [...(policy.allowedSchemas ?? [])],
    allowedTables: [...(policy.allowedTables ?? [])],
    blockedTables: [...(policy.blockedTables ?? [])],
    sensitiveFields: [...(policy.sensitiveFields ?? [])],
    maxInlineRows: policy.maxInlineRows ?? DEFAULT_ROWS,
    autoLimit: policy.autoLimit ?? DEFAULT_ROWS,
  }
}
