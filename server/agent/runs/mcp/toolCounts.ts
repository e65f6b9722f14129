import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { HealthSnapshot, Mcp } from '../../../outside/mcp/index.ts'

export interface ToolCountsNeeds {
  mcp: Pick<Mcp, 'findHealthSnapshot' | 'listMcpHealthSnapshotsSync'>
}

/** How many tools a server has, as far as that is known: no connection is ever opened to count them. */
export function createCachedMcpToolCountLookup(
  { log }: Pick<Environment, 'log'>,
  { mcp }: ToolCountsNeeds,
  workspacePath: string,
): (serverName: string) => number | null {
  let snapshots: readonly HealthSnapshot[] | undefined

  function read(): readonly HealthSnapshot[] {
    try {
      return mcp.listMcpHealthSnapshotsSync()
    } catch (error) {
      log.warn('[McpToolDefer] The results of connection tests could not be read:', messageOf(error))
      return []
    }
  }

  return (name) => {
    snapshots ??= read()
    const count = mcp.findHealthSnapshot(snapshots, { name, scope: 'user', workspacePath })?.toolCount
    return Number.isFinite(count) ? (count as number) : null
  }
}
