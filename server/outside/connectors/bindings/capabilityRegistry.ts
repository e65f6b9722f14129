/*
 * Gathers skills, MCP servers, connectors, plugins and the fixed system tools into flat lists of
 * one common shape, with counts. Both public methods start from gather, which asks three sources
 * at once. listCapabilityDefinitions then describes what there is and adds the plugins;
 * getEffectiveCapabilities leaves the plugins out and brings in mounted skills, bindings in force
 * and health snapshots to show what is switched on and in which state. Nothing is kept between
 * calls, so each call asks the sources anew.
 */
import { countBy } from '../../../base/data/countBy.ts'
import { isJsonObject, textOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { redactUrlSecrets } from '../../../base/text/redaction.ts'
import type { Skills } from '../../../office/skills/index.ts'
import type { Mcp } from '../../mcp/index.ts'
import type { Plugins } from '../../plugins/index.ts'
import { isCloudManaged, isMailbox, type PublicConnector } from '../store/connectorInstance.ts'
import type { ConnectorStore } from '../store/connectorStore.ts'
import type { BindingStore } from './bindingStore.ts'
import { type CapabilityBinding, decisiveBinding, legacyConnectorBinding } from './capabilityBinding.ts'

/**
 * Only the methods used here are asked for, so a small object with just these is enough to create
 * a registry.
 */
export interface CapabilityRegistryNeeds {
  skills: Pick<Skills, 'listInstalledSkills' | 'readMountedSkillNamesSync'>
  mcp: Pick<Mcp, 'findHealthSnapshot' | 'listMcpHealthSnapshotsSync' | 'listRegisteredMcpServers'>
  plugins: Pick<Plugins, 'getAllPlugins' | 'initialize'>
}

/**
 * These types are taken from what the methods return, so a changed field there shows up here when
 * types are checked.
 */
type Plugin = ReturnType<Plugins['getAllPlugins']>[number]
type ListedMcpServer = Awaited<ReturnType<Mcp['listRegisteredMcpServers']>>[number]
type McpHealth = NonNullable<ReturnType<Mcp['findHealthSnapshot']>>

interface Place {
  userId?: string
  workspacePath?: string
}

/** What the system itself brings along. */
const SYSTEM = [
  {
    id: 'system:mail',
    name: 'mail',
    displayName: 'Mail',
    version: '2.0.0',
    description: '以本人邮箱发信(每封经员工批准)与写入待发箱;本人邮箱授权后按邮件意图挂载。',
    config: { runtime: 'sdk-mcp', alwaysAvailable: false },
    runtime: { connectionMode: 'sdk-runtime', transport: 'in-process' },
    tools: ['get_mail_status', 'draft_email', 'send_email'],
  },
  {
    id: 'system:database-tools',
    name: 'database',
    displayName: 'Database Tools',
    version: '1.0.0',
    description: '系统内置数据库工具入口，具体数据源由 Connector 管理。',
    config: { runtime: 'sdk-mcp', connectorBacked: true },
    runtime: { connectionMode: 'connector-runtime' },
    tools: ['list_database_connections', 'query_database', 'execute_database_mutation'],
  },
]

/** Lists what there is to work with, and what of it is in effect in a workspace. It only reads. */
export function createCapabilityRegistry(
  { log }: Pick<Environment, 'log'>,
  needs: CapabilityRegistryNeeds,
  store: ConnectorStore,
  bindings: BindingStore,
) {
  /** A source that fails costs the page only its own entries. */
  const orNothing =
    (what: string) =>
    (error: unknown): [] => {
      // Callers get an empty list and can't tell a failure from a source without entries; this
      // line in the log is the only trace of the difference.
      log.warn(`[CapabilityRegistry] ${what} could not be listed:`, messageOf(error))
      return []
    }

  async function gather({ userId = 'default', workspacePath = '' }: Place) {
    const path = workspacePath.trim()
    // Each source has its own catch because a single rejection would otherwise reject Promise.all
    // and take the other two lists with it.
    const [skills, servers, connectors] = await Promise.all([
      needs.skills.listInstalledSkills(path || null, { scope: 'all', userId }).catch(orNothing('Skills')),
      needs.mcp.listRegisteredMcpServers({ userId }).catch(orNothing('MCP servers')),
      store.listPublicInstances({ workspacePath: path, effective: true }).catch(orNothing('Connectors')),
    ])
    // Skills are reduced to one per name for both lists, but servers are left whole. The effective
    // list must first drop the servers of other projects; reducing them here could keep one of
    // those and lose the one that applies.
    return { path, skills: uniqueByName(skills), servers, connectors }
  }

  async function listPlugins(): Promise<readonly Plugin[]> {
    // The plugins are asked for only after initialize has settled. A failure there is logged and
    // doesn't end the listing: whatever getAllPlugins then returns is still shown.
    await needs.plugins
      .initialize()
      .catch((error) => log.warn('[CapabilityRegistry] Failed to initialize plugins:', messageOf(error)))
    return needs.plugins.getAllPlugins()
  }

  return {
    async listCapabilityDefinitions(place: Place) {
      const { skills, servers, connectors } = await gather(place)
      // The tools and runtime of the system entries are taken out here, as they belong to the
      // effective list. Servers are reduced to one per name at this point, without regard to the
      // workspace.
      const definitions = [
        ...SYSTEM.map(({ tools: _, runtime: __, config, version, ...tool }) => ({
          ...tool,
          type: 'system-tool',
          source: 'system',
          version,
          owner: 'Kavro',
          config,
        })),
        ...skills.map(
          ({ name, type, description, version, tags, scope, resolvedFrom, baseDir, frontmatter }) => ({
            id: `skill:${name}`,
            type: 'skill',
            name,
            displayName: textOf(frontmatter.title) || name,
            description,
            source: type === 'claude' ? 'runtime' : type,
            version,
            owner: textOf(frontmatter.author) || null,
            tags,
            raw: { scope, resolvedFrom, baseDir },
          }),
        ),
        ...uniqueByName(servers).map(describeServer),
        ...(await listPlugins()).map(describePlugin),
        ...connectors.map(describeConnector),
      ]
      // The counts come from the finished list, so a skill or server found twice under one name
      // counts once.
      const summary = {
        total: definitions.length,
        byType: countBy(definitions, ({ type }) => type),
        bySource: countBy(definitions, ({ source }) => source),
      }
      return { definitions, summary }
    },

    async getEffectiveCapabilities(place: Place) {
      const { path, skills, servers, connectors } = await gather(place)
      // Without a workspace no skill counts as mounted, and effectiveSkill then shows each of them
      // as disabled.
      const mounted = path ? needs.skills.readMountedSkillNamesSync(path).names : new Set<string>()
      const context = { userId: place.userId, workspacePath: path }
      // If the bindings can't be listed, this is empty, and every connector still appears but with
      // enabled set to false.
      const inForce = await bindings
        .listEffectiveBindings(context, { connectors })
        .catch(orNothing('Bindings'))
      // The snapshots are read once and searched for each server, so all entries of one answer
      // rest on the same state.
      const snapshots = needs.mcp.listMcpHealthSnapshotsSync()
      const healthOf = ({ name, scope, workspacePath }: ListedMcpServer) =>
        needs.mcp.findHealthSnapshot(snapshots, { name, scope, workspacePath: workspacePath ?? '' })
      // A project server is kept only if its workspacePath equals the trimmed path exactly;
      // servers of other scopes are kept everywhere. Names aren't made unique here: a global and a
      // project server of the same name both appear, and both carry the id mcp:name. The connector
      // count of the database tools leaves mailboxes out.
      const capabilities = [
        ...SYSTEM.map(({ id, name, displayName, description, tools, runtime }) => ({
          id,
          type: 'system-tool',
          name,
          displayName,
          description,
          source: 'system',
          scope: 'global',
          inherited: true,
          workspacePath: null,
          binding: { id: `binding:${id}:global`, source: 'system', enabled: true },
          runtime: {
            ...runtimeStatus('healthy', tools),
            ...runtime,
            ...(name === 'database' && {
              connectorCount: connectors.filter((each) => !isMailbox(each)).length,
            }),
          },
        })),
        ...skills.map((skill) => effectiveSkill(skill, path, mounted.has(skill.name))),
        ...servers
          .filter(({ scope, workspacePath }) => scope !== 'project' || workspacePath === path)
          .map((server) => effectiveServer(server, healthOf(server))),
        ...connectors.map((connector) =>
          effectiveConnector(connector, decisiveBinding(inForce, connector.id)),
        ),
      ]
      // The total includes entries that are switched off; byStatus shows how many of the skills
      // and servers are disabled.
      const summary = {
        total: capabilities.length,
        inherited: capabilities.filter(({ inherited }) => inherited).length,
        byType: countBy(capabilities, ({ type }) => type),
        byScope: countBy(capabilities, ({ scope }) => scope),
        byStatus: countBy(capabilities, ({ runtime }) => runtime.status),
      }
      return { workspacePath: path || null, capabilities, summary }
    },
  }
}

/**
 * Meant to be spread first, with more exact fields after it. effectiveServer overrides
 * lastCheckedAt and lastError this way; spread last, these nulls would wipe them out.
 */
const runtimeStatus = (status: string, tools: readonly string[] = []) => ({
  status,
  lastCheckedAt: null,
  lastError: null,
  tools,
})

/**
 * The first match wins, so a cloud server stays 'cloud' even if a plugin injected it. A server
 * named 'plugin-x' is 'plugin' when injectedBy says so and 'plugin-legacy' otherwise.
 */
function sourceOf({ name, cloudManaged, managedBy, injectedBy }: ListedMcpServer): string {
  if (cloudManaged || managedBy === 'kavro-cloud') return 'cloud'
  if (injectedBy?.type === 'plugin') return 'plugin'
  return name.startsWith('plugin-') ? 'plugin-legacy' : 'custom'
}

/**
 * The proxy setting matters only for servers that aren't stdio: a stdio server with useProxy set
 * still reports 'stdio'.
 */
const connectionModeOf = ({ type, useProxy }: ListedMcpServer) =>
  type === 'stdio' ? 'stdio' : useProxy ? 'compatibility-proxy' : 'direct'

/**
 * The url goes through redactUrlSecrets before it enters the list, as it does in effectiveServer;
 * a further field that carries the url needs the same treatment.
 */
function describeServer(server: ListedMcpServer) {
  const { name, type: transport, url, command, useProxy, injectedBy = null } = server
  return {
    id: `mcp:${name}`,
    type: 'mcp',
    name,
    displayName: name,
    description: `${transport.toUpperCase()} MCP Server`,
    source: sourceOf(server),
    version: null,
    owner: textOf(injectedBy?.name) || null,
    config: {
      transport,
      url: redactUrlSecrets(url),
      command,
      useProxy: useProxy === true,
      connectionMode: connectionModeOf(server),
      injectedBy,
    },
  }
}

/**
 * Joins a server with its health snapshot, if there is one. Only an explicit confirmed: false
 * switches it off, and then the status is 'disabled' even if the snapshot is healthy. A confirmed
 * server without a snapshot is 'untested'.
 */
function effectiveServer(server: ListedMcpServer, health: McpHealth | null) {
  const { id, name, type: transport, url, command, scope, workspacePath } = server
  const { taskTools = [], injectedBy = null } = server
  const isOfWorkspace = scope === 'project'
  // The agent gets nothing that only lies in a folder.
  const isConfirmed = server.confirmed !== false
  const source = sourceOf(server)
  const isCloud = source === 'cloud'
  // binding.source goes by the mere presence of injectedBy and can differ from source: a server
  // named 'plugin-x' without injectedBy has 'plugin-legacy' above and 'user' in the binding. For
  // lastError, a failed snapshot without details gets a fixed text, and a successful or absent one
  // gives null.
  return {
    id: `mcp:${name}`,
    type: 'mcp',
    name,
    displayName: name,
    source,
    description: `${transport.toUpperCase()} MCP Server`,
    scope: isOfWorkspace ? 'workspace' : 'global',
    inherited: !isOfWorkspace,
    workspacePath,
    binding: {
      id,
      source: isCloud ? 'cloud' : injectedBy ? 'plugin' : 'user',
      enabled: isConfirmed,
      readOnly: isCloud,
    },
    runtime: {
      ...runtimeStatus(isConfirmed ? (health?.status ?? 'untested') : 'disabled', taskTools),
      transport,
      connectionMode: connectionModeOf(server),
      url: redactUrlSecrets(url),
      command,
      injectedBy,
      lastCheckedAt: health?.checkedAt ?? null,
      lastError: health && !health.success ? (health.details[0] ?? '连接测试失败') : null,
      latencyMs: health?.latencyMs ?? null,
    },
  }
}

type ListedSkill = Awaited<ReturnType<Skills['listInstalledSkills']>>[number]

/** Only what is mounted reaches the agent. */
function effectiveSkill(skill: ListedSkill, path: string, mounted: boolean) {
  const { name, scope, type: source, description, resolvedFrom, baseDir, frontmatter } = skill
  const isOfWorkspace = scope === 'project'
  // Project scope is called workspace here, and whatever isn't of the workspace counts as
  // inherited. The path comes from the request, not from the skill: 'notes' in '/w' gets the
  // binding id 'binding:skill:notes:/w', a global one 'binding:skill:notes:global'.
  return {
    id: `skill:${name}`,
    type: 'skill',
    name,
    displayName: textOf(frontmatter.title) || name,
    description,
    source,
    scope: isOfWorkspace ? 'workspace' : 'global',
    inherited: !isOfWorkspace,
    mounted,
    workspacePath: isOfWorkspace ? path : null,
    binding: { id: `binding:skill:${name}:${isOfWorkspace ? path : 'global'}`, source, enabled: mounted },
    runtime: {
      ...runtimeStatus(mounted ? 'healthy' : 'disabled'),
      injectionMode: 'index',
      mounted,
      resolvedFrom,
      baseDir,
    },
  }
}

/**
 * Skills and agents are counted, but hooks, mcp and lsp are only 1 or 0: a 1 for mcp says that the
 * part is there, not how many servers it holds. The author may be an object with a name or a plain
 * text.
 */
function describePlugin({ name, description, version, author, enabled, manifest, components }: Plugin) {
  const { skills, agents, hooks, mcp, lsp } = components
  const present = (part: unknown) => (part ? 1 : 0)
  return {
    id: `plugin:${name}`,
    type: 'plugin',
    name,
    displayName: name,
    description,
    source: textOf(manifest.source) || 'local',
    version,
    owner: textOf(isJsonObject(author) ? author.name : author) || null,
    config: {
      enabled,
      components: {
        skills: skills.length,
        agents: agents.length,
        hooks: present(hooks),
        mcp: present(mcp),
        lsp: present(lsp),
      },
      requiresRestart: mcp !== null,
    },
  }
}

const originOf = (connector: PublicConnector) => (isCloudManaged(connector) ? 'cloud' : 'local')

function addressOf(connector: PublicConnector) {
  // A mailbox gets both fields as null, so entries keep the same fields whatever kind of connector
  // they describe.
  if (isMailbox(connector)) return { database: null, host: null }
  const { database = null, host = null } = connector.config
  return { database, host }
}

function describeConnector(connector: PublicConnector) {
  const {
    id,
    name,
    connectorType,
    connectorFamily,
    status,
    scope,
    policy,
    policyVersion,
    userId = null,
  } = connector
  // The status is passed on as the connector has it, while effectiveConnector translates it into a
  // state of health.
  return {
    id: `connector:${id}`,
    type: 'connector',
    name,
    displayName: name,
    description: `${connectorFamily} data source`,
    source: originOf(connector),
    version: policyVersion || 'local-v1',
    owner: userId,
    config: {
      connectorType,
      connectorFamily,
      status,
      scope,
      ...addressOf(connector),
      policyMode: policy.mode,
    },
  }
}

/** Without a binding in force nobody can use it here: it was switched off, or serves elsewhere. */
function effectiveConnector(connector: PublicConnector, found: CapabilityBinding | undefined) {
  const {
    id,
    name,
    connectorType,
    connectorFamily,
    status,
    policy,
    policyVersion,
    lastError = null,
  } = connector
  // The substitute only supplies scope, permissions and the like for display. enabled looks at
  // found, so the 'active' status of the substitute never makes a connector appear switched on.
  const binding = found ?? legacyConnectorBinding(connector)
  // Either side is enough: a connector of a workspace that is bound globally shows the scope
  // 'global' and still isn't inherited.
  const isOfWorkspace = binding.scope === 'workspace' || connector.scope === 'workspace'
  // Any status besides 'connected' and 'error' ends as 'warning', including one added later.
  const state = status === 'connected' ? 'healthy' : status === 'error' ? 'error' : 'warning'
  return {
    id: `connector:${id}`,
    type: 'connector',
    name,
    displayName: name,
    description: `${connectorFamily} 数据源`,
    source: originOf(connector),
    scope: binding.scope,
    inherited: !isOfWorkspace,
    workspacePath: binding.workspacePath ?? connector.workspacePath ?? null,
    binding: {
      id: binding.id,
      source: binding.source,
      enabled: found !== undefined,
      policyVersion,
      permissions: binding.permissions,
      policy: binding.policy,
    },
    runtime: {
      ...runtimeStatus(state, ['list_database_connections', 'query_database', 'preview_table']),
      connectorType,
      connectorFamily,
      policyMode: policy.mode,
      ...addressOf(connector),
      lastError,
    },
  }
}

/**
 * Keeps the first of each name and the order. For the names a, b, a the first positions are 0, 1,
 * 0, so the third item is dropped; the order in which a source lists its items thus decides which
 * one is shown.
 */
function uniqueByName<Item extends { name: string }>(items: readonly Item[]): Item[] {
  return items.filter(({ name }, at) => items.findIndex((each) => each.name === name) === at)
}
