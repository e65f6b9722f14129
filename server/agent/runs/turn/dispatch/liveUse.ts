import { randomUUID } from 'node:crypto'
import type { LiveSessionRuntime } from '../../../live/sessions/runtime/liveSessionRuntime.ts'
import type { Turn } from '../openRun.ts'

/** How a run did with the processes that had been there before it, for its record. */
export interface LiveUse {
  /** The live session that has the turn; none where the run talks to a process of its own. */
  runtime: LiveSessionRuntime<Turn> | null
  /** Names the process of the turn, for what it leaves behind. */
  processEpoch: string | null
  /** An id under which this very run, and no other, has a process started ahead. */
  readonly warmScopeId: string
  /** The session had served the conversation before. */
  hit: boolean
  /** Why an earlier session was not used. */
  restartReason: string | null
  /** How long the turn waited for the session. */
  queueWaitMs: number | null
  retained: boolean
  /** What it took to fit the session's tools to the turn; empty when nothing had to be done. */
  reconcile: {
    liveReconcileMcpMs?: number
    liveReconcileAdded?: string[]
    liveReconcileRemoved?: string[]
    liveReconcileErrors?: Record<string, string>
  }
  /** How long the run listened on after its reply; empty when it didn't have to. */
  backgroundWait: {
    backgroundWaitMs?: number
    backgroundDrained?: boolean
    backgroundWaitReason?: string
    backgroundStoppedOnTimeout?: { count: number; closed: boolean }
  }
  /** Whether the run could have used a waiting process, and what came of it. */
  spare: { eligible: boolean; reason: string | null; outcome: string | null } | null
}

export const createLiveUse = (): LiveUse => ({
  ...{
    runtime: null,
    processEpoch: null,
    warmScopeId: randomUUID(),
    hit: false,
    restartReason: null,
    queueWaitMs: null,
    retained: false,
  },
  ...{ reconcile: {}, backgroundWait: {}, spare: null },
})

/** Keeps it with the run's record, once it is decided whether the process lives on. */
export function captureLiveSessionRunData({ live, runtime30, handle }: Turn): void {
  const { runtime, hit, retained } = live
  runtime30.liveSession = {
    liveSessionHit: hit,
    liveTurnIndex: runtime ? runtime.turnCount : hit ? null : 1,
    liveRuntimeAgeMs: runtime?.ageMs ?? null,
    liveRestartReason: live.restartReason,
    liveRuntimeRetained: retained,
    liveRetainedOnAbort: handle.isAborted() ? retained : null,
    liveAbortInterruptReason: runtime?.lastAbortInterrupt?.reason ?? null,
    liveQueueWaitMs: live.queueWaitMs,
    ...live.reconcile,
    ...live.backgroundWait,
    ...(live.spare && { spare: live.spare }),
  }
}
