import type { Log } from '../../../../base/log.ts'
import type { AppliedReconcile, LiveSessions } from '../../../live/index.ts'
import { createLiveSessionBusyError, runAborted, throwIfRunAborted } from '../errors.ts'
import type { Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'
import { tellBackgroundWait } from '../turnQueue.ts'
import { buildLiveSessionIdentity } from './fingerprints.ts'
import type { LiveTurns, Runtime } from './liveTurns.ts'

export interface HeldSessionNeeds {
  live: Pick<LiveSessions<Turn>, 'buildLiveSessionControlState' | 'sessionRuntimeRegistry'>
}

/** The process that still has a conversation from its last turn. */
export interface HeldSessions {
  /** Reserves it for the turn, and waits until the agent does nothing in it any more. Null without one. */
  reserveHeldSession(turn: Turn): Promise<Runtime | null>
  /**
   * Fits it to the turn. Null when a new process has to be started; then it has been ended, because two processes
   * would write one transcript.
   */
  fitHeldSession(turn: Turn, runtime: Runtime): Promise<Runtime | null>
}

export function createHeldSessions(
  log: Log,
  needs: HeldSessionNeeds,
  { reports, registerTurnRef }: Pick<LiveTurns, 'registerTurnRef'> & { reports: RunReports },
): HeldSessions {
  async function misfitOf(turn: Turn, runtime: Runtime): Promise<string | null> {
    const { built } = turn
    const dimension = runtime.diffIdentity(buildLiveSessionIdentity(built))
    if (dimension) return dimension
    const plan = runtime.planReconcile(needs.live.buildLiveSessionControlState(built.options))
    if (!plan.ok) return plan.reason
    const reconciled = await runtime.applyReconcile(plan)
    recordLiveReconcileObservation(log, reports, turn, reconciled)
    if (!reconciled.ok) return reconciled.reason ?? 'reconcile_failed'
    // They were made in this run, and read its turn.
    if (reconciled.addedInProcess.length > 0) registerTurnRef(runtime, built.turnRef)
    return null
  }

  return {
    async reserveHeldSession(turn) {
      const { live, built, handle, sessionId } = turn
      const { sessionRuntimeRegistry: registry } = needs.live
      const idle = registry.acquire(sessionId)
      if (idle) return idle
      const busy = registry.peekLive(sessionId)
      if (!busy) return null
      // The agent is in a turn of its own.
      tellBackgroundWait(reports, turn)
      const wait = await busy.waitForTurnSlot({
        timeoutMs: built.livenessTimeoutMs,
        signal: handle.abortController.signal,
      })
      if (wait.reason === 'aborted') throw runAborted()
      if (wait.reason === 'busy' || wait.reason === 'timeout') throw createLiveSessionBusyError(wait.reason)
      if (!wait.ok) return null
      live.queueWaitMs = wait.waitedMs
      return busy
    },

    async fitHeldSession(turn, runtime) {
      const { live } = turn
      try {
        throwIfRunAborted(turn)
        live.restartReason = await misfitOf(turn, runtime)
        throwIfRunAborted(turn)
      } catch (error) {
        runtime.releaseReservation()
        throw error
      }
      if (live.restartReason) {
        runtime.close(live.restartReason)
        return null
      }
      live.hit = true
      turn.runtime30.warmupSkippedForLiveHit = true
      return runtime
    },
  }
}

/** Tool servers that can't be reached cost the turn nothing but their tools. */
export function recordLiveReconcileObservation(
  log: Log,
  { emitRuntimeStage }: RunReports,
  turn: Turn,
  { durations, mcp }: AppliedReconcile,
): void {
  const { setMcpServers: durationMs } = durations
  if (durationMs === undefined) return
  const { added, removed, errors } = mcp
  const errorCount = Object.keys(errors).length
  turn.live.reconcile = {
    liveReconcileMcpMs: durationMs,
    ...(added.length > 0 && { liveReconcileAdded: added }),
    ...(removed.length > 0 && { liveReconcileRemoved: removed }),
    ...(errorCount > 0 && { liveReconcileErrors: errors }),
  }
  emitRuntimeStage(turn, 'live_reconcile_mcp', { durationMs, added, removed, errorCount })
  const facts = { conversationId: turn.conversationId, durationMs, added, removed }
  if (errorCount > 0) log.warn('[LiveSession] MCP 对账带连接错误', { ...facts, errors })
  else log.info('[LiveSession] MCP 对账完成', facts)
}
