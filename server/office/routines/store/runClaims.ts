/*
 * Moves a run into its final status and, in the same transaction, records its outcome; failures
 * and timeouts also leave a record for the assistant. Each claim tests the current status inside
 * the transaction, so a late report finds the run ended, answers false and writes nothing.
 * Success, failure and timeout need a running run, while cancelling also takes one that is queued
 * or awaits approval.
 */
import type { RoutineEvents } from './routineEvents.ts'
import type { RunDelivery, RunOutcomes } from './runOutcomes.ts'
import type { RunRow, RunRows, StoreParts } from './runRows.ts'

/**
 * The ends of a run. The first that is claimed stands, whatever is reported afterwards, and is written
 * together with everything that follows from it. Each answers whether it was the first.
 */
export interface RunClaims {
  markSuccess(runId: string, summary?: string | null, more?: { delivery?: RunDelivery | null }): boolean
  markFailed(runId: string, message: string, more?: { errorCode?: string | null | undefined }): boolean
  markTimeout(runId: string, message?: string): boolean
  /** Also a run that waits. */
  markCanceled(runId: string, reason?: string | null): boolean
}

/**
 * The error code for a restart is found by matching this text in routineEvents.ts, so both have to
 * change together.
 */
export const INTERRUPTED = 'Run interrupted by server restart'

interface Parts
  extends StoreParts,
    Pick<RunRows, 'getRun'>,
    Pick<RunOutcomes, 'recordTerminalOutcome'>,
    Pick<RoutineEvents, 'recordFinalFailure'> {
  inTransaction<T>(work: () => T): T
}

export function createRunClaims(parts: Parts): RunClaims {
  const { prepare, now, getRun, inTransaction, recordTerminalOutcome, recordFinalFailure } = parts

  function claimFinalFailure(
    runId: string,
    status: 'failed' | 'timeout',
    message: string,
    errorCode: string | null = null,
  ): boolean {
    return inTransaction(() => {
      const run = getRun(runId)
      if (run?.status !== 'running') return false
      const at = now()
      // A run that fails before its first attempt still gets an outcome, but counts as not
      // executed and so isn't archived for the memory.
      const phase = (run.attempts ?? 0) > 0 ? 'attempted' : 'before_attempt'
      prepare(
        'UPDATE runs SET status = ?, finished_at = ?, error_message = ?, failure_phase = ? WHERE id = ?',
      ).run(...[status, at, message, phase, runId])
      // `run` was read before the update, so the new values are laid over it. The record of the
      // failure takes its status, phase, message and end time from here.
      const failed: RunRow = {
        ...run,
        status,
        finished_at: at,
        error_message: message,
        failure_phase: phase,
      }
      recordFinalFailure(failed, errorCode)
      recordTerminalOutcome(failed, status, { executed: phase === 'attempted', at })
      return true
    })
  }

  return {
    markSuccess: (runId, summary = null, { delivery = null } = {}) =>
      inTransaction(() => {
        const at = now()
        const { changes } = prepare(
          `UPDATE runs SET status = 'success', finished_at = ?, result_summary = ? WHERE id = ? AND status = 'running'`,
        ).run(at, summary, runId)
        // Read again after the update, so the outcome is recorded from the finished row.
        if (changes > 0) recordTerminalOutcome(getRun(runId)!, 'success', { delivery, executed: true, at })
        return changes > 0
      }),
    markFailed: (runId, message, { errorCode = null } = {}) =>
      claimFinalFailure(runId, 'failed', message, errorCode),
    markTimeout: (runId, message = 'Run timeout') => claimFinalFailure(runId, 'timeout', message),

    markCanceled: (runId, reason = null) =>
      inTransaction(() => {
        const run = getRun(runId)
        if (!run || !['queued', 'running', 'awaiting_approval'].includes(run.status)) return false
        const at = now()
        prepare(
          `UPDATE runs SET status = 'canceled', finished_at = ?, canceled_at = ?, cancel_reason = ? WHERE id = ?`,
        ).run(...[at, at, reason, runId])
        // `run` still holds the status from before the update. A run canceled while running counts
        // as executed; one canceled while waiting doesn't.
        recordTerminalOutcome(run, 'canceled', { executed: run.status === 'running', at })
        return true
      }),
  }
}
