import type { Environment } from '../../../base/environment.ts'
import { buildMcpProjectionPlan, hashMcpProjectionPlan } from './mcpProjectionPlan.ts'
import {
  createMivoPrewarmService,
  type MivoPrewarmNeeds,
  type MivoPrewarmService,
} from './mivoPrewarmService.ts'
import type { PreparedSpare } from './spares/parkedSpare.ts'
import {
  createSpareProcessPool,
  type SpareProcessPool,
  type SpareSettings,
} from './spares/spareProcessPool.ts'
import { createMcpStartupService, type McpStartupService } from './warmRuntimes/mcpStartupService.ts'
import { buildProviderFingerprint } from './warmRuntimes/providerFingerprint.ts'

export type PoolsNeeds = MivoPrewarmNeeds

/**
 * Agent processes that start before they are needed. `Prepared` is what whoever prepares one for a new
 * conversation leaves with it for the claim.
 */
export interface Pools<Prepared extends PreparedSpare = PreparedSpare>
  extends McpStartupService,
    MivoPrewarmService {
  spareProcessPool: SpareProcessPool<Prepared>
  shutdownSpareProcessPool(reason?: string): void
  buildMcpProjectionPlan: typeof buildMcpProjectionPlan
  hashMcpProjectionPlan: typeof hashMcpProjectionPlan
  buildProviderFingerprint: typeof buildProviderFingerprint
}

export function createPools<Prepared extends PreparedSpare = PreparedSpare>(
  env: Environment,
  needs: PoolsNeeds,
  spareSettings: SpareSettings = {},
): Pools<Prepared> {
  const spareProcessPool = createSpareProcessPool<Prepared>(env.log, spareSettings)
  const shutdownSpareProcessPool = (reason?: string) => spareProcessPool.closeAll(reason)
  env.closing.add('the spare agent processes', () => shutdownSpareProcessPool('server_shutdown'))
  const startupService = createMcpStartupService(env)
  env.closing.add('the warm agent processes', () => startupService.shutdownMcpWarmPool())

  return {
    ...startupService,
    ...createMivoPrewarmService(env.log, needs),
    spareProcessPool,
    shutdownSpareProcessPool,
    buildMcpProjectionPlan,
    hashMcpProjectionPlan,
    buildProviderFingerprint,
  }
}
