import type { Mcp } from '../../../../outside/mcp/index.ts'
import type { McpServerConfig } from '../../../live/agentSdk.ts'
import type { RunPlace } from './runPlace.ts'

export interface MountedServersNeeds {
  mcp: Pick<Mcp, 'mcpServerHasCapability' | 'readEffectiveMcpServersSync'>
}

/** What there is to know of a run's tool servers. */
export interface MountedServers {
  names: string[]
  /** Those that read the text in a picture. */
  ocrCapable: string[]
  /** Those that the agent reaches through the host. */
  proxied: string[]
}

export function describeMountedServers(
  { mcp }: MountedServersNeeds,
  servers: Record<string, McpServerConfig>,
  { workingDir, userId }: RunPlace,
): MountedServers {
  const names = Object.keys(servers)
  const external = names.filter((name) => servers[name]?.type !== 'sdk')
  const configured = external.length > 0 ? readConfigured() : {}
  return {
    names,
    ocrCapable: external.filter((name) =>
      mcp.mcpServerHasCapability(configured[name] ?? servers[name]!, name, 'ocr'),
    ),
    proxied: external.filter((name) => {
      const server = servers[name]!
      return 'command' in server && server.env?.REMOTE_MCP_CONFIG_B64 !== undefined
    }),
  }

  /** A configuration that can't be read has been reported when the workspace was looked through. */
  function readConfigured(): Record<string, object> {
    try {
      return mcp.readEffectiveMcpServersSync(workingDir, userId)
    } catch {
      return {}
    }
  }
}
