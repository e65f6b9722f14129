import type { Clock } from '../../routines/index.ts'
import type { WorkStore } from '../store/index.ts'
import type { Work } from '../store/records.ts'
import type { AttemptEnds } from './attemptEnds.ts'
import type { NextAttempts } from './nextAttempts.ts'
import type { WorkRuns } from './workRuns.ts'

/** How long an agent may take to stop before the user has to say how it is to go on. */
const DELEGATED_WORK_STOP_PROOF_MS = 120_000

const UNCONFIRMED: Readonly<Record<string, string>> = {
  pause: '已经让它停下，但还没确认上一次处理真的停了。为了不重复做，先等着；你说“继续”，员工再接着做。',
  revision:
    '约定已经改好，但还没确认上一次处理真的停了。为了不重复做，先等着；你说“继续”，员工就按新约定接着做。',
}

/**
 * Sees to attempts that are stopped without an end of their work: for a pause, or for a changed contract. Nothing new
 * begins before nothing old goes on.
 */
export interface StopProof {
  /** Settles when the attempt has stopped, or has had time enough to; also if its run never returns. */
  watchStopProof(
    workId: string,
    run: { runId: string },
  ): Promise<'paused' | 'requeued' | 'interrupted' | 'skip'>
  /** For an attempt of which nothing goes on for certain. */
  settleStoppedAttempt(work: Work): Promise<'paused' | 'requeued' | 'skip'>
  /** Settles when no agent works at the run any more; false when it had time enough to stop. */
  agentHasStopped(runId: string): Promise<boolean>
}

export function createStopProof(parts: {
  store: WorkStore
  runs: WorkRuns
  ends: AttemptEnds
  nextAttempts: NextAttempts
  clock: Clock
}): StopProof {
  const { store, runs, ends, nextAttempts, clock } = parts

  function isStopping(workId: string, runId: string): Work | null {
    const work = store.getWorkForHost(workId)
    return work?.phase === 'attempt_stopping' && work.run?.runId === runId ? work : null
  }

  const proof: StopProof = {
    agentHasStopped: (runId) =>
      new Promise((resolve) => {
        const forget = clock.after(DELEGATED_WORK_STOP_PROOF_MS, () => resolve(false))
        void runs.endOfAgent(runId).then(() => {
          forget()
          resolve(true)
        })
      }),

    async settleStoppedAttempt(work) {
      if (work.stopReason !== 'pause') return nextAttempts.replaceStopped(work.workId)
      return (await ends.waitPaused(work)) ? 'paused' : 'skip'
    },

    async watchStopProof(workId, { runId }) {
      if (!isStopping(workId, runId)) return 'skip'
      const hasStopped = await proof.agentHasStopped(runId)
      // Whoever was faster has settled it, or the user has ended the work.
      const work = isStopping(workId, runId)
      if (!work) return 'skip'
      if (hasStopped) return proof.settleStoppedAttempt(work)
      const message = UNCONFIRMED[work.stopReason ?? ''] ?? UNCONFIRMED.revision!
      const isParked = await ends.waitInterrupted(work, { reason: 'stop_unconfirmed', message })
      return isParked ? 'interrupted' : 'skip'
    },
  }
  return proof
}
