import type { Log } from '../../../base/log.ts'
import type { RuntimeToolProjection } from '../../tools/index.ts'
import { parseMcpToolName } from '../../tools/registry/mcpToolName.ts'
import { getSystemToolMetadataForMcpToolName } from '../../tools/registry/systemToolRegistry.ts'

/** Where a projection says something else than the name of the server that the agent gets. */
const OTHER_NAMES: Readonly<Record<string, { server?: string; toolPack?: string }>> = {
  email: { server: 'mail' },
  excel: { toolPack: 'spreadsheet' },
}

/** The agent's name of a server that a projection lists. */
export const mountedNameOf = (serverId: string) => OTHER_NAMES[serverId]?.server ?? serverId

type Projection = Pick<
  RuntimeToolProjection,
  'mcpServers' | 'runtimeExposure' | 'enabledToolPacks' | 'hiddenToolPacks'
>

/** Takes a server that this run can't have out of its projection, so that nothing promises its tools. */
export function withdrawProjectedMcpServer(projection: Projection, serverId: string): void {
  const { server = serverId, toolPack = serverId } = OTHER_NAMES[serverId] ?? {}
  const { mcpServers, tools } = projection.runtimeExposure
  projection.mcpServers[serverId] = false
  if (serverId in mcpServers) mcpServers[serverId] = false
  for (const name of [serverId, server, toolPack]) if (tools[name]) tools[name] = []
  projection.enabledToolPacks = projection.enabledToolPacks.filter((name) => name !== toolPack)
  projection.hiddenToolPacks = [...new Set([...projection.hiddenToolPacks, toolPack])]
}

export function disableProjectedMcpServer(
  log: Log,
  projection: Projection | null | undefined,
  serverId: string,
  reason: string,
): void {
  if (!projection || !serverId) return
  withdrawProjectedMcpServer(projection, serverId)
  log.warn('[SystemMcpPreset] Disabled projected MCP server for this run', { serverId, reason })
}

/** Without the rules for servers that the run doesn't have. */
export function pruneAllowedToolsForUnavailableProjection(
  allowedTools: string[],
  projection: Pick<Projection, 'mcpServers'> | null | undefined,
): string[] {
  const ids = Object.entries(projection?.mcpServers ?? {}).filter(([, isMounted]) => isMounted === false)
  const missing = new Set(ids.map(([serverId]) => mountedNameOf(serverId)))
  const kept = allowedTools.filter((rule) => !missing.has(parseMcpToolName(rule)?.server ?? ''))
  return kept.length < allowedTools.length ? kept : allowedTools
}

/**
 * Without the tools that need a confirmation token. What the engine may let through by itself never reaches the
 * host, so that such a tool would only ever answer its preview.
 */
export function pruneConfirmationTokenGatedMcpTools(allowedTools: string[]): string[] {
  const isGated = (rule: string) =>
    getSystemToolMetadataForMcpToolName(rule.replace(/\(.*$/s, ''))?.audit.requiresConfirmationId === true
  const kept = allowedTools.filter((rule) => !isGated(rule))
  return kept.length < allowedTools.length ? kept : allowedTools
}
