import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { AgentSdk, Options, SpawnedProcess, WarmQuery } from '../../../runs/agentSdk.ts'
import { escalateChildTermination } from '../../../runs/request/engine/escalateChildTermination.ts'
import { keyOf, type WarmIdentity, type WarmRun } from './warmIdentity.ts'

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
