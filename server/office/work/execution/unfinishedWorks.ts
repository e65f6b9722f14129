import type { RunRow } from '../../routines/index.ts'
import { WORKSPACE_ARCHIVED } from '../../routines/store/runRows.ts'
import type { WorkStore } from '../store/index.ts'
import type { Work } from '../store/records.ts'
import type { AttemptEnds } from './attemptEnds.ts'
import type { AwayWorkspaces } from './awayWorkspaces.ts'
import { buildInterruptedBlocker } from './blockers.ts'
import type { Finalizer } from './finalizer.ts'
import type { StopProof } from './stopProof.ts'

type EndedRun = Pick<RunRow, 'status' | 'cancel_reason'>

interface Parts {
  store: WorkStore
  ends: AttemptEnds
  away: AwayWorkspaces
  stopProof: StopProof
  finalizer: Finalizer
}

/** What was done about a work, for whoever counts it. */
export type Settled =
  | 'canceled'
  | 'failed'
  | 'finalize'
  | 'handover'
  | 'held'
  | 'interrupted'
  | 'paused'
  | 'requeued'
  | 'skip'
  | 'waiting'

/**
 * Works whose run is over while they still count on it: their server was killed, or somebody has ended the run on its
 * own page. An attempt that has begun is never repeated by itself.
 */
export interface UnfinishedWorks {
  settle(work: Work, row: EndedRun | null): Promise<Settled>
  /** Whether the present attempt has said how far it has come. */
  hasDeclared(work: Work): boolean
  /** Takes in what the attempt has declared; one that has said nothing waits for the user. */
  finishOrWait(work: Work, why: { reason: string; message?: string | null }): Promise<Settled>
}

const RESTARTED = { reason: 'server_restarted' }

export function createUnfinishedWorks({ store, ends, away, stopProof, finalizer }: Parts): UnfinishedWorks {
  /** Nothing was done yet, so that nothing can be done twice. */
  async function settleNeverStarted(work: Work, row: EndedRun | null): Promise<Settled> {
    const { workId } = work
    const isArchived = row?.cancel_reason === WORKSPACE_ARCHIVED
    if (row?.status === 'canceled' && !isArchived) {
      store.requestCancel(work, workId, { source: 'run_canceled' })
      return 'canceled'
    }
    if (store.getAttempt(workId, work.currentAttemptNo)?.trigger === 'claim_handover') {
      store.deferHandover(workId)
      return 'handover'
    }
    if (isArchived) return (await away.hold(work)) ?? 'skip'
    const blocker = buildInterruptedBlocker(RESTARTED)
    return (await ends.waitAgain(work, { blocker })) ? 'waiting' : 'skip'
  }

  const works: UnfinishedWorks = {
    hasDeclared: ({ workId, run }) => store.findSubmission(workId, run?.runId) !== null,

    async finishOrWait(work, why) {
      const { workId } = work
      if (works.hasDeclared(work)) {
        store.transitionPhase(workId, { to: 'finalizing' })
        // Its deliveries may be on their way for minutes.
        void finalizer.finalizeWork(workId)
        return 'finalize'
      }
      return (await ends.waitInterrupted(work, why)) ? 'waiting' : 'skip'
    },

    async settle(work, row) {
      switch (work.phase) {
        case 'queued':
        case 'resume_queued':
          return settleNeverStarted(work, row)
        case 'running':
          return works.finishOrWait(work, RESTARTED)
        case 'attempt_stopping':
          return stopProof.settleStoppedAttempt(work)
        case 'cancel_requested':
          return ends.endStopped(work) ? 'canceled' : 'skip'
        case 'finalizing':
          void finalizer.finalizeWork(work.workId)
          return 'finalize'
        default:
          return 'skip'
      }
    },
  }
  return works
}
