/*
 * Finds the databases bound to a workspace and describes them in a form that snapshots and prompts
 * can carry. findDatabaseConnectors asks the connector store, and describe() turns each answer
 * into a capability that names the tools it allows. Those names come from the tool registry, read
 * once when the module loads; the system tool entries in derivedCapabilities.ts are built from the
 * same two lists. If the store fails, a warning is logged and the caller gets an empty result.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { BoundDatabase, CapabilityBinding, Connectors } from '../../../outside/connectors/index.ts'
import { listSystemTools } from '../registry/systemToolRegistry.ts'

const SERVER = 'database'
const TOOLS = listSystemTools({ server: SERVER })

/** The database tools that change nothing, and those that do. */
export const DATABASE_READ_TOOLS = TOOLS.filter((tool) => tool.readOnly).map((tool) => tool.name)
export const DATABASE_WRITE_TOOLS = TOOLS.filter((tool) => !tool.readOnly).map((tool) => tool.name)

/** Whose capabilities are asked for. */
export interface CapabilityScope {
  userId: string
  workspacePath: string | null
  sessionId: string | null
}

/**
 * The two timeouts stay out of what is shown. Another required field in the policy stops
 * describePolicy from compiling until it is copied there or left out here.
 */
type ShownPolicy = Omit<BoundDatabase['policy'], 'mutationTimeoutMs' | 'queryTimeoutMs'>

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
  /**
   * Tells only that a secret exists; no field of this type carries the secret itself.
   */
  hasSecret: boolean
  database: string | null
  host: string | null
  defaultSchema: string | null
  policy: ShownPolicy
  binding: Pick<CapabilityBinding, 'id' | 'permissions' | 'policy' | 'scope' | 'source' | 'status'>
  tools: { server: string; read: string[]; write: string[]; all: string[] }
  artifactTypes: string[]
}

export interface DatabaseConnectorNeeds {
  connectors: Pick<Connectors, 'DATABASE_ARTIFACT_TYPES' | 'listBoundDatabases'>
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
  // A rejected read ends here and gives the same result as a workspace without bindings, so only
  // the log line tells the two apart.
  const { databases, bindings } = await connectors.listBoundDatabases(scope).catch((error) => {
    env.log.warn('[WorkspaceCapabilityContext] Database provider degraded:', messageOf(error))
    return { databases: [], bindings: 0 }
  })
  const artifactTypes = connectors.DATABASE_ARTIFACT_TYPES
  return { capabilities: databases.map((database) => describe(database, artifactTypes)), bindings }
}

function describe(
  { connector, policy, binding, isWritable }: BoundDatabase,
  artifactTypes: readonly string[],
): DatabaseConnectorCapability {
  const { config } = connector
  // A database that isn't writable gets an empty list, and systemToolsOf relies on that emptiness
  // to decide whether write tools are listed at all. The lists are copied so that changing one
  // capability can't alter the shared constants.
  const write = isWritable ? [...DATABASE_WRITE_TOOLS] : []
  // The fallbacks use || so that an empty string counts as missing: a connector with an empty
  // database but a file path shows the path, and one with neither shows null. The workspace path
  // is kept for workspace scope only.
  return {
    id: connector.id,
    name: connector.name,
    displayName: connector.name,
    connectorType: 'database',
    connectorFamily: 'database',
    databaseEngine: connector.databaseEngine,
    scope: connector.scope,
    workspacePath: connector.scope === 'workspace' ? (connector.workspacePath ?? null) : null,
    status: connector.status || 'unknown',
    hasSecret: connector.hasSecret,
    database: config.database || config.filePath || null,
    host: config.host || null,
    defaultSchema: config.defaultSchema || null,
    policy: describePolicy(policy),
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

/** What an agent has to know of it. */
function describePolicy(policy: BoundDatabase['policy']): ShownPolicy {
  const { mode, allowSelect, allowInsert, allowUpdate, allowDelete, allowDdl, maxInlineRows, autoLimit } =
    policy
  const { requireConfirmationForWrite, requireConfirmationForDelete, requireWhereForUpdateDelete } = policy
  const { allowedSchemas, allowedTables, blockedTables, sensitiveFields } = policy
  // Each field is named instead of spreading the policy, because a spread would carry the timeouts
  // along at run time although the type hides them.
  return {
    mode,
    allowSelect,
    allowInsert,
    allowUpdate,
    allowDelete,
    allowDdl,
    maxInlineRows,
    autoLimit,
    requireConfirmationForWrite,
    requireConfirmationForDelete,
    requireWhereForUpdateDelete,
    allowedSchemas,
    allowedTables,
    blockedTables,
    sensitiveFields,
  }
}
