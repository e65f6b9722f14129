import type { Environment } from '../../../../base/environment.ts'
import type { Variables } from '../../../../base/processes/processes.ts'
import type { Mcp } from '../../../../outside/mcp/index.ts'
import type { McpServerConfig } from '../../../live/agentSdk.ts'
import type { AgentRuntime, AgentVariables } from '../../../live/index.ts'
import { type ConfiguredMcpServer, toAgentEntry, transportOf } from './configuredServer.ts'

/** A remote server of the organisation that a run may use. */
export interface EnterpriseConnectorMount {
  serverName: string
  url: string
  /** Where the proxy asks for a short-lived token, and what entitles it to one. */
  brokerUrl: string
  capability: string
}

export interface RemoteProxyNeeds {
  live: Pick<AgentVariables, 'buildHostMcpServerEnv'> & AgentRuntime
  mcp: Pick<Mcp, 'getRemoteMcpProxyPath' | 'resolveMcpServerSecrets' | 'shouldUseRemoteMcpProxy'>
}

/** Turns external servers into what the agent program gets: directly, or behind a local program of ours. */
export interface RemoteProxies {
  wrapRemoteMcpServer(name: string, server: ConfiguredMcpServer, workspaceRoot?: string): McpServerConfig
  /** Always behind the proxy: the agent gets neither headers nor a token of the organisation. */
  buildEnterpriseConnectorProxyServer(
    mount: EnterpriseConnectorMount,
    workspaceRoot?: string,
  ): McpServerConfig
}

const DEFAULT_TIMEOUT_MS = '300000'

export function createRemoteProxies(
  { variables }: Pick<Environment, 'variables'>,
  needs: RemoteProxyNeeds,
): RemoteProxies {
  function proxyServer(config: object, workspaceRoot: string): McpServerConfig {
    // The proxy is a script of ours, so it runs on what runs the server.
    const command = needs.live.resolveAgentRuntimeCommand(process.execPath)
    const toolTimeout = variables.MCP_TOOL_TIMEOUT || DEFAULT_TIMEOUT_MS
    return {
      type: 'stdio',
      command,
      args: [needs.live.resolveExecutableScriptPath(needs.mcp.getRemoteMcpProxyPath(), command)],
      env: needs.live.buildHostMcpServerEnv({
        REMOTE_MCP_CONFIG_B64: Buffer.from(JSON.stringify(config)).toString('base64url'),
        REMOTE_MCP_TIMEOUT_MS: variables.REMOTE_MCP_TIMEOUT_MS || toolTimeout,
        MCP_TOOL_TIMEOUT: toolTimeout,
        REMOTE_MCP_INLINE_WORKSPACE_ROOT: workspaceRoot,
        ...needs.live.runtimeSwitchOf(command),
      }),
    }
  }

  return {
    wrapRemoteMcpServer(name, configured, workspaceRoot = '') {
      const server = needs.mcp.resolveMcpServerSecrets(name, configured)
      const type = transportOf(server)
      const isRemote = (type === 'http' || type === 'sse') && !!server.url
      const isProxied =
        isRemote &&
        needs.mcp.shouldUseRemoteMcpProxy(server, isRemoteMcpProxyGloballyEnabled(variables), name)
      return isProxied ? proxyServer({ ...server, name, type }, workspaceRoot) : toAgentEntry(server)
    },

    buildEnterpriseConnectorProxyServer(
      { serverName: name, url, brokerUrl, capability },
      workspaceRoot = '',
    ) {
      const auth = { mode: 'cloud-token', brokerUrl, capability }
      return proxyServer({ name, type: 'http', url, auth }, workspaceRoot)
    },
  }
}

const PROXY_SWITCHES = [
  'KAVRO_MCP_REMOTE_PROXY_ENABLED',
  'MCP_REMOTE_PROXY_ENABLED',
  'REMOTE_MCP_PROXY_ENABLED',
]
const OFF = ['0', 'false', 'no', 'n', 'off', 'disabled']

/** The first switch that is set at all decides, and only a clear no turns the proxy off. */
export function isRemoteMcpProxyGloballyEnabled(variables: Variables): boolean {
  const value = PROXY_SWITCHES.map((name) => variables[name]).find((set) => set !== undefined) ?? ''
  return !OFF.includes(value.trim().toLowerCase())
}
