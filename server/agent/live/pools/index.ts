import type { Environment } from '../../../base/environment.ts'
import {
  createSpareProcessPool,
  type PreparedSpare,
  type SpareProcessPool,
  type SpareSettings,
} from './spareProcessPool.ts'
import { createMcpStartupService, type McpStartupService } from './warmRuntimes.ts'

/**
 * Agent processes that start before they are needed. `Prepared` is what whoever prepares one for a new
 * conversation leaves with it for the claim.
 */
export interface Pools<Prepared extends PreparedSpare = PreparedSpare> extends McpStartupService {
  spareProcessPool: SpareProcessPool<Prepared>
  shutdownSpareProcessPool(reason?: string): void
}

export function createPools<Prepared extends PreparedSpare = PreparedSpare>(
  env: Environment,
  spareSettings: SpareSettings = {},
): Pools<Prepared> {
  const spareProcessPool = createSpareProcessPool<Prepared>(env.log, spareSettings)
  const shutdownSpareProcessPool = (reason?: string) => spareProcessPool.closeAll(reason)
  env.closing.add('the spare agent processes', () => shutdownSpareProcessPool('server_shutdown'))
  const startupService = createMcpStartupService(env)
  env.closing.add('the warm agent processes', () => startupService.shutdownMcpWarmPool())
  return { ...startupService, spareProcessPool, shutdownSpareProcessPool }
}
