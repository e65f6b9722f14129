/*
 * Gathers the databases, tool servers, skills, artifacts and system tools of one scope into a
 * single snapshot. The database connectors are awaited first, because the artifacts and the system
 * tools are derived from them. The finished lists then feed the providers, the summary and the
 * runtime exposure, so these views agree within one snapshot. A failure while reading the tool
 * servers costs only their list; an exception from the other lookups rejects the whole build.
 */
import { basename, resolve } from 'node:path'
import { countBy } from '../../../base/data/countBy.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Mcp } from '../../../outside/mcp/index.ts'
import type { Intents, MAIL_SEND_AVAILABILITY_GATE } from '../../intents/index.ts'
import { listSystemTools } from '../registry/systemToolRegistry.ts'
import {
  type CapabilityScope,
  DATABASE_READ_TOOLS,
  DATABASE_WRITE_TOOLS,
  type DatabaseConnectorCapability,
  type DatabaseConnectorNeeds,
  type DatabaseConnectors,
  findDatabaseConnectors,
} from './databaseConnectors.ts'
import {
  findSkills,
  type OrgToolbox,
  type SkillCapability,
  type SkillHolders,
  type SkillNeeds,
} from './skills.ts'

/** Part of the fingerprint by which warm agent processes are told apart: other contents need another version. */
const SNAPSHOT_VERSION = 'workspace-capabilities.v1'

/** Whose capabilities to collect. Callers name the same things differently; the first that is there counts. */
export interface CapabilityOptions extends SkillHolders {
  workspacePath?: string | null
  projectPath?: string | null
  cwd?: string | null
  userId?: string | number | null
  sessionId?: string | null
  conversationId?: string | null
  workspaceName?: string | null
  projectName?: string | null
}

interface Provider<Capability> {
  id: string
  type: string
  /**
   * Follows from the length of `capabilities` alone: a provider whose entries are all disabled
   * still reads 'available'.
   */
  status: 'available' | 'empty'
  capabilities: Capability[]
  summary: Record<string, unknown>
}

export interface Capabilities {
  databaseConnectors: DatabaseConnectorCapability[]
  mcpServers: McpServerCapability[]
  skills: SkillCapability[]
  artifacts: ArtifactCapability[]
  systemTools: SystemToolCapability[]
}

/** What a workspace can use, for a run and for the pages that show it. It never holds a secret. */
export interface WorkspaceCapabilitySnapshot {
  version: string
  generatedAt: string
  workspace: { name: string; path: string | null }
  userId: string
  providers: Provider<unknown>[]
  orgToolbox: OrgToolbox | null
  capabilities: Capabilities
  /**
   * `byType` has a count for every group, zeros included, while `total` and `availableTypes` leave
   * the system tools out.
   */
  summary: { total: number; byType: Record<string, number>; availableTypes: string[] }
  /**
   * Names for the run's setup, derived from `capabilities`: whether database tools are needed,
   * which other servers there are, and the database tools by name.
   */
  runtimeExposure: {
    mcpServers: { database: boolean; additional: string[] }
    tools: { database: string[] }
  }
  /**
   * Fixed statements that travel with the snapshot; no code here branches on them.
   */
  policy: Record<string, string | boolean>
}

export type SnapshotNeeds = DatabaseConnectorNeeds & McpServerNeeds & SkillNeeds & SystemToolNeeds

export async function buildWorkspaceCapabilitySnapshot(
  env: Environment,
  needs: SnapshotNeeds,
  options: CapabilityOptions,
): Promise<WorkspaceCapabilitySnapshot> {
  const scope = capabilityScopeOf(options)
  // Must come before the lists below: its connectors decide the artifact family and whether the
  // database tools are available.
  const databases = await findDatabaseConnectors(env, needs, scope)
  const skills = findSkills(env, needs, scope, options)
  const capabilities: Capabilities = {
    databaseConnectors: databases.capabilities,
    mcpServers: findMcpServers(env, needs, scope),
    skills: skills.capabilities,
    artifacts: artifactsOf(databases.capabilities),
    systemTools: systemToolsOf(needs, databases.capabilities),
  }
  // The last resort before the literal 'workspace': '/srv/shop' gives 'shop'. A null path stays
  // null and a root path gives an empty name, so both fall through to the literal.
  const folder = scope.workspacePath && basename(scope.workspacePath)
  // `generatedAt` differs from build to build, so two snapshots of an unchanged workspace aren't
  // equal as a whole. The exposed database tools are found by the name 'database', which has to
  // stay the same as in systemToolsOf.
  return {
    version: SNAPSHOT_VERSION,
    generatedAt: new Date().toISOString(),
    workspace: {
      name: options.workspaceName || options.projectName || folder || 'workspace',
      path: scope.workspacePath,
    },
    userId: scope.userId,
    providers: providersOf(capabilities, databases),
    orgToolbox: skills.orgToolbox,
    capabilities,
    summary: summaryOf(capabilities),
    runtimeExposure: {
      mcpServers: {
        database: capabilities.databaseConnectors.length > 0,
        additional: capabilities.mcpServers.map((server) => server.name),
      },
      tools: { database: capabilities.systemTools.find((tool) => tool.name === 'database')?.tools ?? [] },
    },
    policy: {
      contextSource: 'system-generated',
      editableByUser: false,
      secretsIncluded: false,
      bindingModel:
        'explicit CapabilityBinding entries override legacy connector scope; legacy connector scope remains a fallback',
      refresh: 'built before each Agent run and whenever queried by API',
    },
  }
}

/**
 * Brings the callers' different names down to one scope. A missing user becomes 'default' and a
 * numeric id becomes text, so 7 gives '7'; 0 counts as missing. The session id falls back to the
 * conversation's, then to null.
 */
export function capabilityScopeOf(options: CapabilityOptions): CapabilityScope {
  // `||` rather than `??`, so that an empty string also passes the turn to the next name:
  // workspacePath '' with cwd ' /srv/a ' gives '/srv/a'. A relative path is resolved against the
  // directory of the server process.
  const path = (options.workspacePath || options.projectPath || options.cwd || '').trim()
  return {
    userId: String(options.userId || 'default'),
    workspacePath: path === '' ? null : resolve(path),
    sessionId: options.sessionId || options.conversationId || null,
  }
}

/**
 * Regroups the same lists by provider and adds figures for each. Engines are listed once, but
 * tools are not merged: two connectors with the same engine give one engine and the tools of both,
 * repeats included.
 */
function providersOf(capabilities: Capabilities, databases: DatabaseConnectors): Provider<unknown>[] {
  const { databaseConnectors, mcpServers, skills, artifacts, systemTools } = capabilities
  return [
    provider('database-connectors', 'database', databaseConnectors, {
      byStatus: countBy(databaseConnectors, (connector) => connector.status),
      engines: [...new Set(databaseConnectors.map((connector) => connector.databaseEngine))],
      tools: databaseConnectors.flatMap((connector) => connector.tools.all),
      bindings: databases.bindings,
    }),
    provider('mcp', 'mcp', mcpServers, {
      names: mcpServers.map((server) => server.name),
      byRuntime: countBy(mcpServers, (server) => server.runtime),
    }),
    provider('skills', 'skill', skills, {
      names: skills.map((skill) => skill.name),
      byScope: countBy(skills, (skill) => skill.scope),
      missing: skills.filter((skill) => skill.missing).map((skill) => skill.name),
    }),
    provider('artifacts', 'artifact', artifacts, {
      artifactTypes: artifacts.flatMap((family) => family.artifactTypes),
    }),
    provider('system-tools', 'system-tool', systemTools, {
      available: systemTools.filter((tool) => tool.status === 'available').length,
    }),
  ]
}

/**
 * The caller's summary is spread after `total`, so a `total` key in it would replace the count.
 */
function provider<Capability>(
  name: string,
  type: string,
  capabilities: Capability[],
  summary: Record<string, unknown>,
): Provider<Capability> {
  return {
    id: `provider:${name}`,
    type,
    status: capabilities.length > 0 ? 'available' : 'empty',
    capabilities,
    summary: { total: capabilities.length, ...summary },
  }
}

/** The system's own tools are always there: they don't make an empty workspace less empty. */
function summaryOf(capabilities: Capabilities): WorkspaceCapabilitySnapshot['summary'] {
  // The groups are read from the object's own keys, so a list added to Capabilities is counted
  // without a change here.
  const counts = Object.entries(capabilities).map(([group, list]): [string, number] => [group, list.length])
  // With two databases, three skills, one artifact family, no tool servers and two system tools,
  // `total` is 6 and `availableTypes` is databaseConnectors, skills, artifacts; `byType` still
  // shows mcpServers 0 and systemTools 2.
  const added = counts.filter(([group, count]) => group !== 'systemTools' && count > 0)
  return {
    total: added.reduce((sum, [, count]) => sum + count, 0),
    byType: Object.fromEntries(counts),
    availableTypes: added.map(([group]) => group),
  }
}

/**
 * The constant is imported as a type only: the compiler checks this text against its type, and the
 * intents module isn't loaded for it at run time.
 */
const MAIL_GATE: typeof MAIL_SEND_AVAILABILITY_GATE = 'mail.send'

/**
 * Read once when the module loads. Each snapshot gets its own copy, so changing one snapshot's
 * list can't alter the next.
 */
const MAIL_TOOLS = listSystemTools({ server: 'mail' }).map((tool) => tool.name)

interface ArtifactCapability {
  id: string
  type: 'artifact-family'
  name: string
  displayName: string
  artifactTypes: string[]
  source: string
  renderer: string
  description: string
}

interface SystemToolCapability {
  id: string
  name: string
  displayName: string
  runtime: 'sdk-mcp'
  status: 'available' | 'disabled'
  exposure?: 'intent'
  tools: string[]
  connectorCount?: number
}

interface SystemToolNeeds {
  intents: Pick<Intents, 'readIntentAvailabilityGate'>
}

/** The artifacts that come with databases. */
function artifactsOf([connector]: readonly DatabaseConnectorCapability[]): ArtifactCapability[] {
  // One family at most, however many connectors there are; its artifact types are copied from the
  // first connector.
  if (!connector) return []
  return [
    {
      id: 'artifact-family:database',
      type: 'artifact-family',
      name: 'database-artifacts',
      displayName: 'Database Artifacts',
      artifactTypes: [...connector.artifactTypes],
      source: 'connector:database',
      renderer: 'database',
      description:
        'Use standard database artifacts for schema maps, table results, query workbooks, and mutation reports.',
    },
  ]
}

/** The system's own tools whose use depends on what somebody has connected. */
function systemToolsOf(
  needs: SystemToolNeeds,
  connectors: readonly DatabaseConnectorCapability[],
): SystemToolCapability[] {
  const canSendMail = needs.intents.readIntentAvailabilityGate(MAIL_GATE)
  const bound = connectors.length > 0
  // One connector with write tools is enough to list them for the database tool as a whole. Two
  // connectors, one of them read-only, give the read and the write tools; no connector gives
  // 'disabled' and an empty list.
  const writable = connectors.some((connector) => connector.tools.write.length > 0)
  return [
    {
      id: 'system-tool:mail',
      name: 'mail',
      displayName: 'Mail',
      runtime: 'sdk-mcp',
      // Nobody has to have registered the gate: only its no counts.
      status: canSendMail === false ? 'disabled' : 'available',
      exposure: 'intent',
      tools: [...MAIL_TOOLS],
    },
    {
      id: 'system-tool:database',
      name: 'database',
      displayName: 'Database Tools',
      runtime: 'sdk-mcp',
      status: bound ? 'available' : 'disabled',
      tools: bound ? [...DATABASE_READ_TOOLS, ...(writable ? DATABASE_WRITE_TOOLS : [])] : [],
      connectorCount: connectors.length,
    },
  ]
}

/** A tool server that a person, an organisation or a plugin has configured. */
export interface McpServerEntry {
  type?: string
  transport?: string
  url?: string
  scope?: string
  useProxy?: boolean
  injectedBy?: { type?: string; name?: string } | null
  taskTools?: readonly string[]
}

export interface McpServerCapability {
  id: string
  name: string
  type: string
  scope: string
  runtime: 'stdio' | 'remote'
  connectionMode: 'compatibility-proxy' | 'direct'
  /**
   * A literal type: a server that is listed here is enabled, and there is no entry for one that
   * isn't.
   */
  enabled: true
  injectedBy: { type: string | null; name: string | null } | null
  taskTools: string[]
}

interface McpServerNeeds {
  mcp: Pick<Mcp, 'readEffectiveMcpServersSync'>
}

function findMcpServers(
  env: Environment,
  needs: McpServerNeeds,
  { workspacePath, userId }: CapabilityScope,
): McpServerCapability[] {
  // The conversion stands inside the `try` as well, so one entry that can't be read, such as null,
  // empties the whole list. The run then goes on without these servers, and the log has the
  // reason.
  try {
    return Object.entries(needs.mcp.readEffectiveMcpServersSync(workspacePath, userId)).map(describe)
  } catch (error) {
    env.log.warn('[WorkspaceCapabilityContext] MCP provider degraded:', messageOf(error))
    return []
  }
}

/** Neither address, command nor headers: they may hold secrets, and the model needs none of them. */
function describe([name, entry]: [string, McpServerEntry]): McpServerCapability {
  // The first that is there decides: `type`, then `transport`, then the mere presence of a url. An
  // entry with only a url becomes 'http' and thus remote, 'STDIO' is lowered to 'stdio', and an
  // entry with none of the three also counts as 'stdio'.
  const type = (entry.type || entry.transport || (entry.url ? 'http' : 'stdio')).toLowerCase()
  // Everything but 'stdio' counts as remote, and the proxy is used only for an exact `true`.
  // Fields are picked one by one, so a new field of the entry stays out of the snapshot until it
  // is added here.
  return {
    id: `mcp:${name}`,
    name,
    type,
    scope: entry.scope || 'effective',
    runtime: type === 'stdio' ? 'stdio' : 'remote',
    connectionMode: entry.useProxy === true ? 'compatibility-proxy' : 'direct',
    enabled: true,
    injectedBy: entry.injectedBy
      ? { type: entry.injectedBy.type ?? null, name: entry.injectedBy.name ?? null }
      : null,
    taskTools: (entry.taskTools ?? []).map(String),
  }
}
