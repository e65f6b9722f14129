/*
 * Lists the tool servers in effect for a user and a workspace, reduced to fields that may be shown
 * to the model. The configuration is read synchronously, and describe() picks from each entry what
 * goes into the snapshot. A failure costs only this group: it is logged and the list comes back
 * empty.
 */
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { CapabilityScope } from './databaseConnectors.ts'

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
  enabled: true
  injectedBy: { type: string | null; name: string | null } | null
  taskTools: string[]
}

export interface McpServerNeeds {
  mcp: {
    readEffectiveMcpServersSync(
      workspacePath: string | null,
      userId: string,
    ): Readonly<Record<string, McpServerEntry>>
  }
}

export function findMcpServers(
  env: Environment,
  needs: McpServerNeeds,
  { workspacePath, userId }: CapabilityScope,
): McpServerCapability[] {
  try {
    // The mapping is inside the try as well, so a single entry that makes describe() throw empties
    // the whole group.
    return Object.entries(needs.mcp.readEffectiveMcpServersSync(workspacePath, userId)).map(describe)
  } catch (error) {
    env.log.warn('[WorkspaceCapabilityContext] MCP provider degraded:', messageOf(error))
    return []
  }
}

/** Neither address, command nor headers: they may hold secrets, and the model needs none of them. */
function describe([name, entry]: [string, McpServerEntry]): McpServerCapability {
  // An explicit type wins over the transport, and the address is only a hint: an entry with
  // nothing but a url becomes "http" and so "remote", one with none of the three "stdio". Lower
  // case comes first, so that "STDIO" also counts as local below.
  const type = (entry.type || entry.transport || (entry.url ? 'http' : 'stdio')).toLowerCase()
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
