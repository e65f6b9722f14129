import type { Log } from '../../../../base/log.ts'
import type { AppliedReconcile } from '../../../live/sessions/identity/applyReconcile.ts'
import type { LiveSessions } from '../../../live/sessions/index.ts'
import { createLiveSessionBusyError } from '../../request/errors.ts'
import { throwIfRunAborted } from '../errors.ts'
import type { Turn } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'
import type { Runtime } from './liveTurns.ts'

export interface HeldSessionNeeds {
  live: Pick<
    LiveSessions<Turn>,
    'buildLiveSessionControlState' | 'buildLiveSessionIdentity' | 'sessionRuntimeRegistry'
  >
}

/**
 * The session that still has the conversation from its last turn, fitted to this one; null when a new process has
 * to be started. One that doesn't fit is ended first: two processes would write one transcript.
 */
export type TakeHeldSession = (turn: Turn) => Promise<Runtime | null>

export function createTakeHeldSession(
  log: Log,
  needs: HeldSessionNeeds,
  reports: RunReports,
): TakeHeldSession {
  async function waitForSession(turn: Turn, sessionId: string): Promise<Runtime | null> {
    const { sessionRuntimeRegistry: registry } = needs.live
    const idle = registry.acquire(sessionId)
    if (idle) return idle
    const busy = registry.peekLive(sessionId)
    if (!busy) return null
    // The agent is in a turn of its own.
    const wait = await busy.waitForTurnSlot({ timeoutMs: turn.built.livenessTimeoutMs })
    if (wait.reason === 'busy' || wait.reason === 'timeout') throw createLiveSessionBusyError(wait.reason)
    if (!wait.ok) return null
    turn.live.queueWaitMs = wait.waitedMs
    return busy
  }

  async function misfitOf(turn: Turn, runtime: Runtime): Promise<string | null> {
    const { built } = turn
    const dimension = runtime.diffIdentity(needs.live.buildLiveSessionIdentity(built))
    if (dimension) return dimension
    const plan = runtime.planReconcile(needs.live.buildLiveSessionControlState(built.options))
    if (!plan.ok) return plan.reason
    const reconciled = await runtime.applyReconcile(plan)
    recordLiveReconcileObservation(log, reports, turn, reconciled)
    if (!reconciled.ok) return reconciled.reason ?? 'reconcile_failed'
    // They were made in this run, and read its turn.
    if (reconciled.addedInProcess.length > 0) runtime.registerTurnRef(built.turnRef)
    return null
  }

  return async (turn) => {
    const { live, latestProviderConversationRef: sessionId } = turn
    const runtime = sessionId ? await waitForSession(turn, sessionId) : null
    if (!runtime) return null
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
