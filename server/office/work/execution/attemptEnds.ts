import { WorkError } from '../../../../contracts/work/workError.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import type { Parked, WorkStore } from '../store/index.ts'
import type {
  AttemptEndState,
  BlockerContent,
  ResultBody,
  TerminalWorkPhase,
  Work,
} from '../store/records.ts'
import { buildInterruptedBlocker, buildPausedBlocker, waitExpiresAt } from './blockers.ts'
import type { NextAttempts } from './nextAttempts.ts'
import type { WorkRuns } from './workRuns.ts'

/**
 * What becomes of a work whose attempt is over. Whoever writes the first end has the last word: the others are told
 * that nothing was left to do.
 */
export interface AttemptEnds {
  /** Whether this was the end. */
  end(
    work: Work,
    to: TerminalWorkPhase,
    body: Omit<ResultBody, 'phase'>,
    options?: { expectedSeq?: number },
  ): boolean
  /** The user has stopped it, and nothing of it runs any more. */
  endStopped(work: Work, body?: Omit<ResultBody, 'phase'>): boolean
  /** It waits until somebody says how it is to go on. */
  wait(
    work: Work,
    wait: { attemptEndState: AttemptEndState; blocker: BlockerContent; expectedSeq?: number },
  ): Promise<boolean>
  /** For an attempt that never began: what the work had waited for, and for how long, stays as it was. */
  waitAgain(work: Work, wait: { blocker: BlockerContent; expiresAt?: string }): Promise<boolean>
  /** For a work that waits already, for another reason by now. */
  waitInstead(work: Work, wait: { blocker: BlockerContent; expiresAt: string }): Promise<boolean>
  waitInterrupted(work: Work, why: { reason: string; message?: string | null }): Promise<boolean>
  waitPaused(work: Work): Promise<boolean>
}

export function createAttemptEnds(
  { log }: Pick<Environment, 'log'>,
  { store, runs, nextAttempts }: { store: WorkStore; runs: WorkRuns; nextAttempts: NextAttempts },
): AttemptEnds {
  /** Null when somebody else has moved the work on; any other failure is one. */
  function change<Result>({ workId }: Work, write: () => Result): Result | null {
    try {
      return write()
    } catch (error) {
      if (!(error instanceof WorkError)) throw error
      log.warn('[ContinuousWork] the work has moved on:', workId, codeOf(error), messageOf(error))
      return null
    }
  }

  const ends: AttemptEnds = {
    end(work, to, body, { expectedSeq } = {}) {
      const runId = work.run?.runId ?? null
      return change(work, () => store.commitResult(work.workId, { to, runId, body, expectedSeq })) !== null
    },

    endStopped: (work, body) =>
      ends.end(work, 'canceled', { reason: 'stopped', stoppedBy: work.cancelSource, ...body }),

    async wait(work, wait) {
      const expiresAt = waitExpiresAt()
      const parked: Parked | null = change(work, () => store.parkWaiting(work.workId, { ...wait, expiresAt }))
      if (parked) await nextAttempts.goOn(parked)
      return parked !== null
    },

    async waitAgain(work, { blocker, ...wait }) {
      const { workId, phase } = work
      const expiresAt = wait.expiresAt ?? store.listBlockers(workId).at(-1)?.expiresAt ?? waitExpiresAt()
      const parked = change(work, () =>
        phase === 'resume_queued'
          ? store.returnToWaiting(workId, { blocker, expiresAt })
          : store.parkWaiting(workId, { attemptEndState: 'not_started', blocker, expiresAt }),
      )
      if (parked) await nextAttempts.goOn(parked)
      return parked !== null
    },

    async waitInstead(work, wait) {
      const parked = change(work, () => store.waitInstead(work.workId, wait))
      if (parked) await nextAttempts.goOn(parked)
      return parked !== null
    },

    waitInterrupted(work, why) {
      const deliveries = runs.listReferences(work)
      const blocker = buildInterruptedBlocker({ ...why, deliveries })
      return ends.wait(work, { attemptEndState: 'interrupted', blocker })
    },

    waitPaused(work) {
      const blocker = buildPausedBlocker({ deliveries: runs.listReferences(work) })
      return ends.wait(work, { attemptEndState: 'paused', blocker })
    },
  }
  return ends
}
