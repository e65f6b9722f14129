import { withTimeout } from '../../../base/async/withTimeout.ts'
import type { Query } from '../agentSdk.ts'
import type { DrainWaits } from './drainWaits.ts'
import type { HostTurn } from './hostTurns.ts'
import type { LiveTurnRouter } from './liveTurnRouter.ts'

/** How long a stop of everything waits at least for the agent to confirm it. */
const STOP_ALL_CONFIRM_MS = 5000
/** An agent may still begin turns of its own for the tasks that were stopped. */
const OWN_TURNS_AFTER_STOP_MS = 3000

export interface InterruptOutcome {
  ok: boolean
  reason:
    | 'closed'
    | 'no_active_turn'
    | 'interrupt_unsupported'
    | 'interrupt_timeout'
    | 'interrupt_failed'
    | 'settle_timeout'
    | null
  error?: unknown
}

/** The latest attempt to stop a turn; after a successful one its process is as good as before. */
export interface AbortInterrupt extends InterruptOutcome {
  at: number
  via?: 'stop_all'
}

export interface TaskStop {
  dispatched: boolean
  reason: 'closed' | 'stop_unsupported' | 'stop_failed' | null
  error?: unknown
}

export interface StopAllOutcome {
  /** Always: what can't be stopped is ended with its process. */
  ok: true
  closed: boolean
  stopped: (TaskStop & { taskId: string; runId: string | null })[]
  interrupted: InterruptOutcome | null
  /** Why the stop could not be confirmed. */
  reason: string | null
}

interface StoppableSession {
  sdkQuery: Partial<Pick<Query, 'interrupt' | 'stopTask'>>
  router: Pick<LiveTurnRouter, 'activeBackground' | 'autonomousActive'>
  drainWaits: DrainWaits
  now: () => number
  forceKillDelayMs: number
  isClosed(): boolean
  currentTurn(): HostTurn | null
  touch(): void
  close(reason: string): unknown
}

/**
 * Stops what an agent does and leaves its process alive. Every step has a time limit, because a process that
 * hangs answers to nothing.
 */
export class WorkStops {
  lastAbortInterrupt: AbortInterrupt | null = null
  private readonly session: StoppableSession
  private suppressOwnTurnsUntil = Number.NEGATIVE_INFINITY

  constructor(session: StoppableSession) {
    this.session = session
  }

  async interruptCurrentTurn({ timeoutMs = 0 }: { timeoutMs?: number } = {}): Promise<AbortInterrupt> {
    const outcome = await this.interruptTurn(timeoutMs || this.session.forceKillDelayMs)
    this.lastAbortInterrupt = { at: this.session.now(), ...outcome }
    return this.lastAbortInterrupt
  }

  async stopTask(taskId: string, timeoutMs = this.session.forceKillDelayMs): Promise<TaskStop> {
    const { session } = this
    if (session.isClosed()) return { dispatched: false, reason: 'closed' }
    if (!session.sdkQuery.stopTask) return { dispatched: false, reason: 'stop_unsupported' }
    try {
      await withTimeout(session.sdkQuery.stopTask(String(taskId)), timeoutMs)
      session.touch()
      return { dispatched: true, reason: null }
    } catch (error) {
      return { dispatched: false, reason: 'stop_failed', error }
    }
  }

  async stopAllWork(
    options: { timeoutMs?: number; confirmTimeoutMs?: number } = {},
  ): Promise<StopAllOutcome> {
    const { session } = this
    const { router, drainWaits } = session
    const timeoutMs = options.timeoutMs || session.forceKillDelayMs
    const confirmTimeoutMs = options.confirmTimeoutMs || Math.max(timeoutMs, STOP_ALL_CONFIRM_MS)
    if (session.isClosed()) {
      return { ok: true, closed: true, stopped: [], interrupted: null, reason: 'closed' }
    }
    this.suppressOwnTurnsUntil = session.now() + confirmTimeoutMs + OWN_TURNS_AFTER_STOP_MS

    const hostTurn = session.currentTurn()
    const interrupted = hostTurn
      ? await this.interruptCurrentTurn({ timeoutMs })
      : router.autonomousActive
        ? await this.interruptOwnTurn(timeoutMs)
        : null
    // A program that answers no interrupt won't answer the rest either.
    const patienceMs = interrupted?.reason === 'interrupt_timeout' ? 1 : Number.POSITIVE_INFINITY
    const stopped = await Promise.all(
      router.activeBackground().map(async ({ taskId, runId }) => ({
        taskId,
        runId,
        ...(await this.stopTask(taskId, Math.min(timeoutMs, patienceMs))),
      })),
    )
    const isQuiet = () =>
      !router.autonomousActive &&
      !router.activeBackground().some(({ taskId }) => stopped.some((stop) => stop.taskId === taskId))
    const confirmation = session.isClosed()
      ? { drained: false, reason: 'closed' }
      : await drainWaits.wait({ timeoutMs: Math.min(confirmTimeoutMs, patienceMs), until: isQuiet })

    if (!confirmation.drained) session.close('stop_all_unconfirmed')
    else if (!session.isClosed()) {
      if (router.activeBackground().length === 0) drainWaits.finishAll({ drained: true, reason: 'stopped' })
      // The host keeps the process of a turn only after a clean stop.
      if (!hostTurn && interrupted?.ok !== false) {
        this.lastAbortInterrupt = { at: session.now(), ok: true, reason: null, via: 'stop_all' }
      }
    }
    const reason = confirmation.drained ? null : (confirmation.reason ?? 'unconfirmed')
    return { ok: true, closed: session.isClosed(), stopped, interrupted, reason }
  }

  /** What the agent does from now on, it does for this turn and not for what was stopped before. */
  hostTurnBegan(): void {
    this.suppressOwnTurnsUntil = Number.NEGATIVE_INFINITY
  }

  /** Ends the turns that the agent begins for tasks that have just been stopped. */
  ownTurnStarted(): void {
    const { session } = this
    // With a turn of the host under way, its words would be lost with the agent's own turn.
    if (session.now() >= this.suppressOwnTurnsUntil || session.currentTurn()) return
    session.sdkQuery.interrupt?.().catch(() => {})
  }

  private async interruptTurn(timeoutMs: number): Promise<InterruptOutcome> {
    const { session } = this
    const turn = session.currentTurn()
    if (session.isClosed()) return { ok: false, reason: 'closed' }
    if (!turn) return { ok: false, reason: 'no_active_turn' }
    const deadline = session.now() + timeoutMs
    const outcome = await this.interrupt(timeoutMs)
    if (!outcome.ok) return outcome
    const settled = turn.done.then(
      () => true,
      () => true,
    )
    const hasSettled = await withTimeout(settled, Math.max(1, deadline - session.now())).catch(() => false)
    return hasSettled ? { ok: true, reason: null } : { ok: false, reason: 'settle_timeout' }
  }

  private async interruptOwnTurn(timeoutMs: number): Promise<InterruptOutcome | null> {
    return this.session.sdkQuery.interrupt ? this.interrupt(timeoutMs) : null
  }

  private async interrupt(timeoutMs: number): Promise<InterruptOutcome> {
    const { sdkQuery } = this.session
    if (!sdkQuery.interrupt) return { ok: false, reason: 'interrupt_unsupported' }
    const answer = sdkQuery.interrupt().then(
      () => ({ ok: true, reason: null }),
      (error: unknown) => ({ ok: false, reason: 'interrupt_failed' as const, error }),
    )
    return withTimeout(answer, timeoutMs).catch(() => ({ ok: false, reason: 'interrupt_timeout' }))
  }
}
