import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { numberSetting } from '../../../base/text/numberSetting.ts'
import type { AgentSdk, Options, SpawnedProcess, WarmQuery } from '../agentSdk.ts'
import { escalateChildTermination } from '../processes/escalateChildTermination.ts'
import { buildProviderFingerprint } from './providerFingerprint.ts'

/** Whether a process waits for its run now, and why it doesn't. */
export interface PrewarmResult {
  enabled: true
  warmed: boolean
  reason: string | null
  error?: string
}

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
  const idleTtlMs = numberSetting(variables.KAVRO_30_MCP_WARM_IDLE_TTL_MS, 120_000)
  const warmRuntimePool = createWarmRuntimePool(
    {
      maxEntries: numberSetting(variables.KAVRO_30_MCP_WARM_MAX_ENTRIES, 4),
      maxWarmPerWorkspace: numberSetting(variables.KAVRO_30_MCP_WARM_MAX_PER_WORKSPACE, 1),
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

export interface WarmPoolLimits {
  maxEntries: number
  maxWarmPerWorkspace: number
  /** How long a ready process waits for its run. */
  idleTtlMs: number
}

export interface WarmUp {
  startup: AgentSdk['startup']
  options: Options
  identity: WarmIdentity
}

/** Agent processes that start, with their tool servers, while their runs are still being prepared. */
export interface WarmRuntimePool {
  keyOf: typeof keyOf
  /** True when the process waits, false when there is no place for it; fails when it can't be started. */
  warm(warmUp: WarmUp): Promise<boolean>
  /** Hands over the process, which belongs to its run from then on. */
  acquire(identity: WarmIdentity): WarmQuery | null
  /** Ends the processes of a run, also those that are still starting, and answers how many. */
  invalidate(run: WarmRun & { runScopeId: string; reason: string }): number
  /** Ends every process; for good. */
  shutdown(): Promise<void>
}

interface WarmRuntime {
  identity: WarmIdentity
  startedAt: number
  ready: Promise<boolean>
  /** None while it starts. */
  handle?: WarmQuery
  process?: SpawnedProcess
  timer?: NodeJS.Timeout
}

export function createWarmRuntimePool(limits: WarmPoolLimits, log: Log): WarmRuntimePool {
  const runtimes = new Map<string, WarmRuntime>()
  let isShut = false

  /** False when it was no longer there. */
  function remove(runtime: WarmRuntime): boolean {
    const { key } = runtime.identity
    clearTimeout(runtime.timer)
    return runtimes.get(key) === runtime && runtimes.delete(key)
  }

  function end(runtime: WarmRuntime, reason: string): void {
    if (!remove(runtime)) return
    const { workspaceId } = runtime.identity
    log.info('[McpWarmPool] closed', { reason, workspaceId, ageMs: Date.now() - runtime.startedAt })
    if (runtime.handle) closeQuietly(runtime.handle)
    else escalateChildTermination(runtime.process)
  }

  /** A dead process neither takes a place nor a prompt. */
  function forgetDead(): void {
    for (const runtime of [...runtimes.values()]) {
      if (runtime.handle && hasEnded(runtime.process)) end(runtime, 'exited')
    }
  }

  async function start(runtime: WarmRuntime, { startup, options }: WarmUp): Promise<boolean> {
    const { spawnClaudeCodeProcess: spawn } = options
    try {
      const handle = await startup({
        options: {
          ...options,
          ...(spawn && {
            spawnClaudeCodeProcess(request) {
              runtime.process = spawn(request)
              return runtime.process
            },
          }),
        },
      })
      if (runtimes.get(runtime.identity.key) !== runtime) {
        closeQuietly(handle)
        throw new Error('The run no longer wants its process')
      }
      runtime.handle = handle
      runtime.timer = setTimeout(() => end(runtime, 'idle_ttl'), limits.idleTtlMs).unref()
      return true
    } catch (error) {
      remove(runtime)
      throw error
    }
  }

  return {
    keyOf,

    async warm(warmUp) {
      if (isShut) throw new Error('The server is ending')
      forgetDead()
      const { identity } = warmUp
      const held = runtimes.get(identity.key)
      if (held) return held.ready
      // Those that are still starting count as well.
      const neighbours = [...runtimes.values()].filter(
        (runtime) => runtime.identity.workspaceId === identity.workspaceId,
      )
      if (runtimes.size >= limits.maxEntries || neighbours.length >= limits.maxWarmPerWorkspace) return false
      const runtime: WarmRuntime = { identity, startedAt: Date.now(), ready: Promise.resolve(false) }
      runtimes.set(identity.key, runtime)
      runtime.ready = start(runtime, warmUp)
      return runtime.ready
    },

    acquire({ key }) {
      forgetDead()
      const runtime = runtimes.get(key)
      if (!runtime?.handle) return null
      remove(runtime)
      return runtime.handle
    },

    invalidate({ reason, ...run }) {
      const meant = [...runtimes.values()].filter(({ identity }) => isOfRun(identity, run))
      for (const runtime of meant) end(runtime, reason)
      return meant.length
    },

    async shutdown() {
      isShut = true
      for (const runtime of [...runtimes.values()]) end(runtime, 'shutdown')
    },
  }

  function closeQuietly(handle: WarmQuery): void {
    try {
      handle.close()
    } catch (error) {
      log.warn('[McpWarmPool] close failed', messageOf(error))
    }
  }
}

/** What isn't named makes no difference: the options of a run may have been built anew since. */
const isOfRun = (identity: WarmIdentity, run: WarmRun) =>
  identity.runScopeId === run.runScopeId &&
  identity.workspaceId === (run.workspaceId ?? identity.workspaceId) &&
  identity.projectionHash === (run.projectionHash ?? identity.projectionHash)

const hasEnded = (process: SpawnedProcess | undefined) =>
  process !== undefined && (process.exitCode !== null || (process.signalCode ?? null) !== null)

type Maybe<T> = T | null | undefined

/** A run and the surface of tools for which it warms a process. */
export interface WarmRun {
  workspaceId?: Maybe<string>
  projectionHash?: Maybe<string>
  /**
   * An id of this one run. A process has the run's prompt, callbacks and session to resume in it, of which the
   * hash of the tools knows nothing: no other run may ever get it.
   */
  runScopeId?: Maybe<string>
}

interface WarmIdentityFields {
  workspaceId: string | null
  projectionHash: string | null
  runScopeId: string | null
  userRuntimeHome: string | null
  providerFingerprint: string
  /** A digest: a key that was corrected since the start has to reach the agent. */
  environment: string
}

export interface WarmIdentity extends WarmIdentityFields {
  readonly key: string
}

export function buildWarmIdentity(run: WarmRun & { options: Options }): WarmIdentity {
  const { env = {} } = run.options
  const identity = {
    workspaceId: run.workspaceId ?? null,
    projectionHash: run.projectionHash ?? null,
    runScopeId: run.runScopeId ?? null,
    userRuntimeHome: env.HOME ?? null,
    providerFingerprint: buildProviderFingerprint(run.options),
    environment: contentHash(env),
  }
  return { ...identity, key: keyOf(identity) }
}

export const keyOf = (identity: WarmIdentityFields): string =>
  JSON.stringify([
    identity.workspaceId,
    identity.projectionHash,
    identity.runScopeId,
    identity.userRuntimeHome,
    identity.providerFingerprint,
    identity.environment,
  ])
