/*
 * Collects the external tool servers of a run by name, in three passes: the configured ones, the
 * organisation's connectors, and the system's presets. A later pass replaces an entry of the same
 * name, so the order decides who wins. The first two passes ask whether the run may call the
 * server at all, while the presets go by the projection alone. A server that fails costs no other
 * one its place, and a preset that fails with nothing under its name is also switched off in the
 * projection.
 */
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import { SYSTEM_MCP_SERVER_NAMES } from '../../../../base/tools/toolNames.ts'
import type { Mcp } from '../../../../outside/mcp/index.ts'
import type { ConnectorActivation } from '../../../intents/index.ts'
import type { McpServerConfig } from '../../../live/agentSdk.ts'
import { isUntrustedExternalChannel } from '../../../permissions/actors/untrustedChannel.ts'
import type { ToolRule } from '../../../permissions/index.ts'
import type { RuntimeToolProjection } from '../../../tools/index.ts'
import { PRESET_MCP_SERVER_NAMES } from '../../../tools/servers/frame/systemServerNames.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import { disableProjectedMcpServer } from '../withheldTools.ts'
import { type ConfiguredMcpServer, toAgentEntry } from './configuredServer.ts'
import { withoutPackagesOfFolder } from './packagesOfFolder.ts'
import type { EnterpriseConnectorMount, RemoteProxies } from './remoteProxy.ts'

export interface ExternalServersNeeds {
  mcp: Pick<Mcp, 'commandExists' | 'createSystemManagedPresetMcpServer' | 'readEffectiveMcpServersSync'>
}

export interface ExternalServersRun {
  request: RunRequest
  place: { workingDir: string; userId: string }
  /**
   * Not just read: a preset that can't be made is switched off in this very object, so what reads
   * it afterwards must wait for the mounting.
   */
  projection: RuntimeToolProjection
  /** Which of the organisation's connectors the run gets. */
  connectorActivation: ConnectorActivation
  enterpriseConnectorMounts: readonly EnterpriseConnectorMount[]
}

type Servers = Record<string, McpServerConfig>

/** The tool servers of a run that are programs or services of their own. */
export async function mountExternalServers(
  env: Pick<Environment, 'log' | 'paths'>,
  needs: ExternalServersNeeds,
  proxies: RemoteProxies,
  run: ExternalServersRun,
): Promise<Servers> {
  const { projection, place, request, connectorActivation } = run
  const { workingDir } = place
  const servers: Servers = {}
  const mayCall = createMayCall(request)

  /** One server that can't be had costs the run only that server. */
  function mount(name: string, make: () => McpServerConfig): void {
    // Comes before make, so a server that the run can't call isn't even prepared and leaves no
    // warning.
    if (!mayCall(name)) return
    try {
      // Assigned after make has returned, so a failure leaves an earlier entry of the same name in
      // place.
      servers[name] = make()
    } catch (error) {
      env.log.warn('[McpServers] A tool server was left out of the run', { name, error: messageOf(error) })
    }
  }

  for (const [name, server] of Object.entries(readConfigured())) {
    // These names are reserved: a configured server can't take one of them, whatever its settings.
    if (SYSTEM_MCP_SERVER_NAMES.has(name)) continue
    // The projection speaks for the system's own presets, whoever has configured one of them.
    if (PRESET_MCP_SERVER_NAMES.has(name) && projection.mcpServers[name] === false) continue
    const { enforced, mountKeys } = connectorActivation
    // Under enforcement a missing mountKeys counts as an empty one. With the key "crm" alone, the
    // organisation's "crm" stays and its "wiki" is passed over, while a "wiki" that isn't
    // cloudManaged goes on to mount.
    if (server.cloudManaged === true && enforced && !mountKeys?.has(name)) continue
    mount(name, () => {
      // Runs inside the callback, so that an error here is caught by mount as well and doesn't end
      // the loop.
      const own = withoutPackagesOfFolder(server, env.paths.getAgentConfigsDir())
      return proxies.wrapRemoteMcpServer(name, own, workingDir)
    })
  }
  for (const connector of run.enterpriseConnectorMounts) {
    const { serverName } = connector
    mount(serverName, () => proxies.buildEnterpriseConnectorProxyServer(connector, workingDir))
  }
  for (const serverId of PRESET_MCP_SERVER_NAMES) {
    // Needs an explicit true, whereas the first pass drops a preset's name on an explicit false.
    // With no entry in the projection, a configured server of that name stays and no preset is
    // made.
    if (projection.mcpServers[serverId] !== true) continue
    try {
      servers[serverId] = await makePreset(serverId)
    } catch (error) {
      // If a configured server or a connector already holds the name, it serves instead and the
      // projection stays on. Otherwise the projection must say that the tools are missing, with
      // the error as the reason.
      if (!servers[serverId]) disableProjectedMcpServer(env.log, projection, serverId, messageOf(error))
    }
  }
  return servers

  function readConfigured(): Readonly<Record<string, ConfiguredMcpServer>> {
    try {
      return needs.mcp.readEffectiveMcpServersSync(workingDir, place.userId)
    } catch (error) {
      // A failed read counts as no configured servers; the connectors and presets are still
      // mounted.
      env.log.warn('[McpServers] The configured tool servers could not be read:', messageOf(error))
      return {}
    }
  }

  async function makePreset(serverId: string): Promise<McpServerConfig> {
    const folders = { workspacePath: workingDir, appHomeDir: env.paths.getAppHomeDir() }
    const server = needs.mcp.createSystemManagedPresetMcpServer(serverId, folders)
    const { command = '' } = server
    // The empty default turns a preset without a command away before the search for its program. A
    // preset must therefore be a local program; an address alone isn't enough.
    if (!command || !(await needs.mcp.commandExists(command))) throw new Error('Its program is not installed')
    return toAgentEntry(server)
  }
}

/**
 * A run that outsiders drive may only call the tools that it declared itself; a server without any of them would
 * be started for nothing.
 */
function createMayCall(request: RunRequest): (serverName: string) => boolean {
  if (!isUntrustedExternalChannel(request)) return () => true
  const patterns = request.toolPolicy.allowedTools.map(toolPatternOf)
  return (name) => {
    // The closing underscores keep apart names that begin alike: "mcp__crm__" doesn't fit a tool
    // of the server "crm2".
    const start = `mcp__${name}__`
    return patterns.some((pattern) => {
      const [fixed = '', ...rest] = pattern.split('*')
      // Either the fixed part before the first star names a tool of this server, or the star
      // begins early enough to cover the server's name. For "crm", "mcp__crm__read" passes the
      // first test, and "mcp__*" the second, as "mcp__crm__" starts with "mcp__". A bare "*" has
      // an empty fixed part and fits every server.
      return fixed.startsWith(start) || (rest.length > 0 && start.startsWith(fixed))
    })
  }
}

/**
 * Cuts the arguments off, so that "Bash(git *)" becomes "Bash" and its star isn't taken for a
 * wildcard in the tool's name. A rule object without a toolName counts as "*", which lets every
 * server through.
 */
const toolPatternOf = (rule: ToolRule) =>
  (typeof rule === 'string' ? rule.replace(/\(.*$/s, '') : (rule.toolName ?? '*')).trim()
