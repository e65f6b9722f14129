import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import type { AgentSdk, Options, WarmQuery } from '../../../runs/agentSdk.ts'
import type { PrewarmResult } from '../../../runs/request/engine/prewarmRuntime.ts'
import { buildWarmIdentity, type WarmRun } from './warmIdentity.ts'
import { createWarmRuntimePool, type WarmRuntimePool } from './warmRuntimePool.ts'

export interface McpStartupService {
  /**
   * Starts the process of a run while the run is still being prepared. Never fails: whatever doesn't end in
   * "warmed" sends the run to the normal start.
   */
  prewarmMcpRuntime(
    run: WarmRun & {
      startup: AgentSdk['startup'] | null | undefined
      options: Options
      /** Ends first what this very run has warmed before. */
      replaceExisting?: boolean
    },
  ): Promise<PrewarmResult>
  /** The process that this run has warmed; from then on the run ends it. */
  acquireWarmMcpRuntime(run: WarmRun & { options: Options }): WarmQuery | null
  /** Every run calls it at its end: what it leaves behind blocks its workspace's place. */
  releaseWarmMcpRuntime(run: WarmRun): number
  shutdownMcpWarmPool(): Promise<void>
  warmRuntimePool: WarmRuntimePool
}

/** A longer timer fires at once. */
const LONGEST_TTL_MS = 2 ** 31 - 1

export function createMcpStartupService({
  variables,
  log,
}: Pick<Environment, 'variables' | 'log'>): McpStartupService {
  const idleTtlMs = positive(variables.KAVRO_30_MCP_WARM_IDLE_TTL_MS, 120_000)
  const warmRuntimePool = createWarmRuntimePool(
    {
      maxEntries: positive(variables.KAVRO_30_MCP_WARM_MAX_ENTRIES, 4),
      maxWarmPerWorkspace: positive(variables.KAVRO_30_MCP_WARM_MAX_PER_WORKSPACE, 1),
      idleTtlMs: Math.min(idleTtlMs, LONGEST_TTL_MS),
    },
    log,
  )
  const miss = (reason: string) => ({ enabled: true as const, warmed: false, reason })

  return {
    warmRuntimePool,

    async prewarmMcpRuntime({ startup, options, replaceExisting = false, ...run }) {
      const { workspaceId, projectionHash, runScopeId } = run
      if (typeof startup !== 'function') return miss('sdk_startup_unavailable')
      if (!workspaceId || !projectionHash) return miss('missing_identity')
      if (!runScopeId) return miss('missing_run_scope')
      try {
        if (replaceExisting) {
          warmRuntimePool.invalidate({ ...run, runScopeId, reason: 'same_run_refresh' })
        }
        const identity = buildWarmIdentity({ ...run, options })
        const warmed = await warmRuntimePool.warm({ startup, options, identity })
        return warmed ? { enabled: true, warmed, reason: 'ready' } : miss('pool_limit')
      } catch (error) {
        return { ...miss('startup_failed'), error: messageOf(error) }
      }
    },

    acquireWarmMcpRuntime: (run) => warmRuntimePool.acquire(buildWarmIdentity(run)),

    releaseWarmMcpRuntime: ({ runScopeId, ...run }) =>
      runScopeId ? warmRuntimePool.invalidate({ ...run, runScopeId, reason: 'run_finished' }) : 0,

    shutdownMcpWarmPool: () => warmRuntimePool.shutdown(),
  }
}

function positive(value: string | undefined, fallback: number): number {
  const number = Number(value)
  return Number.isFinite(number) && number > 0 ? number : fallback
}
