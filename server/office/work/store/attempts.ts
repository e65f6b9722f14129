/*
 * Carries a work from one execution to the next: started, bound to an engine run and a session,
 * stopped, replaced, or put back to wait for its hand-over. Each writing operation reads the work
 * inside one transaction, checks its phase, and then updates the attempt row and the work row
 * together. The work row names its present attempt by number and repeats the run's identity, so
 * the two must move in step. An attempt is queued first, then started, then bound, possibly more
 * than once as ids become known. A wrong phase is mostly a thrown conflict, but resuming and
 * handing over answer null when there is nothing to queue.
 */
import { WorkError } from '../../../../contracts/work/workError.ts'
import { isTerminalWorkPhase, type WorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { AttemptSessionMode, AttemptTrigger } from '../../../../contracts/work/workVocabulary.ts'
import {
  type Expected,
  type QueuedAttempt,
  required,
  type StoreParts,
  stateConflict,
  type WorkChanges,
} from './changes.ts'
import type { Attempt, DeliveryRef, Work } from './records.ts'
import { type AttemptRow, jsonOr, toAttempt, toWork, type WorkRow } from './rows.ts'
import { holdsResumption } from './waiting.ts'

interface Queued {
  work: Work
  queued: QueuedAttempt
}

/** Each execution of a work, and the stops between them. */
export interface Attempts {
  /** Only for the run that is the work's present one; whatever else changed meanwhile doesn't matter. */
  startAttempt(workId: string, run: { runId: string }): { work: Work; attempt: Attempt }
  bindExecution(
    workId: string,
    execution: {
      engineRunId?: string | null
      providerSessionRef?: string | null
      sessionMode?: AttemptSessionMode
    },
    expectedSeq?: number | null,
  ): Work
  /** Null when nothing new has arrived, or only the user's word lets it go on; neither matters for one that is owed. */
  queueResume(
    workId: string,
    next: Expected & { runId: string; trigger?: AttemptTrigger; isOwed?: boolean },
  ): Queued | null
  /**
   * `stoppingRun` comes only with `changed: true`; it names the run that the caller still has to
   * stop.
   */
  markAttemptStopping(
    workId: string,
    stop: Expected & { reason: 'pause' },
  ): { work: Work; changed: boolean; stoppingRun?: QueuedAttempt | null }
  /** After the proven stop of an attempt that a revision replaces. */
  queueAfterStop(workId: string, next: Expected & { runId: string }): Queued
  /**
   * Null when the work isn't waiting for its hand-over any more, so a late or repeated call queues
   * nothing.
   */
  queueHandover(
    workId: string,
    next: Expected & { runId: string; boundaryDeliveries?: readonly DeliveryRef[] | null },
  ): Queued | null
  deferHandover(workId: string, expected?: Expected): Work
  getAttempt(workId: string, attemptNo: number): Attempt | null
  listAttempts(workId: string): Attempt[]
}

/** In these an attempt waits for its turn, or has just got it. */
const DEFERRABLE: readonly WorkPhase[] = ['queued', 'resume_queued', 'running']

/**
 * The workspace can be asserted because queueing writes `run_id` and `run_workspace_id` together
 * and a deferral clears them together.
 */
export const stoppingRunOf = (work: WorkRow): QueuedAttempt | null =>
  work.run_id === null
    ? null
    : { attemptNo: work.current_attempt_no, workspaceId: work.run_workspace_id!, runId: work.run_id }

export function createAttempts({ prepare, now, inTransaction }: StoreParts, changes: WorkChanges): Attempts {
  const { read, change } = changes
  const currentAttempt = (work: WorkRow) => changes.findAttempt(work.work_id, work.current_attempt_no)
  // The column name becomes part of the SQL text, so it is typed to the row's keys and callers
  // pass literals; only the value is bound. It writes to whichever attempt the given row calls
  // current, ended or not.
  const setAttempt = (work: WorkRow, column: keyof AttemptRow, value: string | null) =>
    prepare(`UPDATE cw_attempts SET ${column} = ? WHERE work_id = ? AND attempt_no = ?`).run(
      value,
      work.work_id,
      work.current_attempt_no,
    )

  /** Written once: what an attempt delivers is found by it. */
  function bindRun(work: WorkRow, engineRunId: string): Partial<WorkRow> {
    const attempt = currentAttempt(work)
    // The attempt's own id counts before the one on the work. Registering the same id again
    // passes; a different one is refused.
    const registered = attempt?.engine_run_id ?? work.engine_run_id
    if (registered && registered !== engineRunId) {
      throw new WorkError('WORK_BINDING_FAILED', '执行身份与已登记的不一致', { workId: work.work_id })
    }
    // Each of the two places is filled only while it is empty. If the work already has the id, the
    // empty patch keeps `bindExecution` from raising `state_seq` on its account.
    if (!attempt?.engine_run_id) setAttempt(work, 'engine_run_id', engineRunId)
    return work.engine_run_id ? {} : { engine_run_id: engineRunId }
  }

  /** A resumed session may come back under another id; the latest one counts. */
  function bindSession(work: WorkRow, sessionId: string, mode: AttemptSessionMode): Partial<WorkRow> {
    // The session is claimed before either row is touched. A refusal throws, and the surrounding
    // transaction then also undoes an engine run bound just before.
    if (!changes.activateExecution(work, sessionId)) {
      const message = '这个会话正被另一件工作使用，不能在这里接着做'
      throw new WorkError('WORK_BINDING_FAILED', message, { workId: work.work_id })
    }
    const attempt = currentAttempt(work)
    if (attempt?.provider_session_ref !== sessionId) setAttempt(work, 'provider_session_ref', sessionId)
    // Unlike the session id, which follows the latest value, the mode keeps the first one recorded
    // for the attempt.
    if (!attempt?.session_mode) setAttempt(work, 'session_mode', mode)
    return work.provider_session_ref === sessionId ? {} : { provider_session_ref: sessionId }
  }

  return {
    startAttempt: (workId, { runId }) =>
      inTransaction(() => {
        const work = read(workId)
        const { phase } = work
        // Comparing `run_id` keeps out a run that has been replaced: queueing again writes a new
        // id to the work, so the old run can't start in its place. The phase is checked first, so
        // a blank `runId` gets its own error only when the work is queued.
        if ((phase !== 'queued' && phase !== 'resume_queued') || work.run_id !== required('runId', runId)) {
          throw stateConflict(`工作已处于 ${phase}，不能开工`, { workId })
        }
        // The cursor marks every supplement up to now as taken up by this attempt. What arrives
        // later has a higher number and still counts as new. `coalesce` keeps a start time that is
        // already there.
        prepare(`
          UPDATE cw_attempts SET started_at = coalesce(started_at, ?), supplement_cursor = ?
          WHERE work_id = ? AND attempt_no = ?
        `).run(now(), changes.latestSupplement(workId), workId, work.current_attempt_no)
        const started = change(work, { phase: 'running' })
        return { work: toWork(started), attempt: toAttempt(currentAttempt(started)!) }
      }),

    bindExecution: (workId, { engineRunId, providerSessionRef, sessionMode = 'new' }, expectedSeq) =>
      inTransaction(() => {
        const work = read(workId, { expectedSeq })
        if (isTerminalWorkPhase(work.phase)) {
          throw stateConflict('工作已结束，不能再绑定执行', { workId })
        }
        // An absent id spreads to nothing. The run is bound before the session, and each helper
        // updates the attempt itself but returns only what has to change on the work.
        const patch = {
          ...(engineRunId && bindRun(work, engineRunId)),
          ...(providerSessionRef && bindSession(work, providerSessionRef, sessionMode)),
        }
        // Binding the same run and session a second time leaves the patch empty, so `state_seq`
        // stays and decisions that others base on it remain valid.
        return toWork(Object.keys(patch).length > 0 ? change(work, patch) : work)
      }),

    queueResume: (workId, { runId, trigger = 'supplement', isOwed = false, ...expected }) =>
      inTransaction(() => {
        const work = read(workId, expected)
        const blocker = changes.findOpenBlocker(workId)
        // Supplements are numbered by row. With a baseline of 40, a latest number of 42 is news
        // and 40 is not; without a blocker the baseline is 0, so any supplement counts.
        const hasNews = changes.latestSupplement(workId) > (blocker?.supplement_baseline ?? 0)
        if (work.phase !== 'waiting_input') return null
        // An owed resumption skips both tests, but not the phase check above: even that one needs
        // a work in `waiting_input`.
        if (!isOwed && (!hasNews || holdsResumption(blocker))) return null
        changes.closeBlocker(workId, 'resolved')
        const next = changes.queueNextAttempt(work, { trigger, runId })
        return { ...next, work: toWork(next.work) }
      }),

    markAttemptStopping(workId, { reason, ...expected }) {
      if (reason !== 'pause') throw stateConflict('停止原因无效', { workId })
      return inTransaction(() => {
        const work = read(workId, expected)
        // A repeated stop is no error. It answers `changed: false` without a run, and leaves the
        // `stop_reason` of the stop already under way as it is.
        if (work.phase === 'attempt_stopping') return { work: toWork(work), changed: false }
        if (work.phase !== 'running') {
          throw stateConflict(`工作处于 ${work.phase}，没有在跑的执行可停`, { workId })
        }
        // This records only the intention. The attempt row isn't ended here, and the run stays on
        // the work so that it can still be found and stopped.
        const stopping = change(work, { phase: 'attempt_stopping', stop_reason: reason })
        return { work: toWork(stopping), changed: true, stoppingRun: stoppingRunOf(work) }
      })
    },

    queueAfterStop: (workId, { runId, ...expected }) =>
      inTransaction(() => {
        const work = read(workId, expected)
        // A stop for a pause must not lead straight into a new attempt, so that reason is refused
        // here although the phase matches.
        if (work.phase !== 'attempt_stopping' || work.stop_reason === 'pause') {
          throw stateConflict(`工作处于 ${work.phase}，不在停下中`, { workId })
        }
        // This ends the attempt named by `work`, the row as read. The row that `queueNextAttempt`
        // returns already names the new attempt and mustn't be used for it.
        changes.endAttempt(work, 'superseded')
        const next = changes.queueNextAttempt(work, { trigger: 'revision', runId })
        return { ...next, work: toWork(next.work) }
      }),

    queueHandover: (workId, { runId, boundaryDeliveries, ...expected }) =>
      inTransaction(() => {
        const work = read(workId, expected)
        if (work.phase !== 'handover_pending') return null
        // Only a claimed work takes over deliveries from its conversation. The patch goes into the
        // same `change` as the new attempt, so `state_seq` rises once for both.
        const patch =
          work.origin_kind === 'claimed' && boundaryDeliveries?.length
            ? { prior_deliveries_json: mergeDeliveries(work.prior_deliveries_json, boundaryDeliveries) }
            : {}
        const next = changes.queueNextAttempt(work, {
          trigger: 'claim_handover',
          runId,
          phase: 'queued',
          patch,
        })
        return { ...next, work: toWork(next.work) }
      }),

    deferHandover: (workId, expected) =>
      inTransaction(() => {
        const work = read(workId, expected)
        // The phase can't tell a hand-over from any other queued attempt, so the trigger on the
        // attempt row decides.
        const isHandover = currentAttempt(work)?.trigger_kind === 'claim_handover'
        if (!isHandover || !DEFERRABLE.includes(work.phase)) {
          throw stateConflict('只有交接执行可以退回等待交接', { workId })
        }
        changes.endAttempt(work, 'deferred')
        // What it had taken up waits for the one that really begins.
        setAttempt(work, 'supplement_cursor', null)
        // Without its `run_id` the deferred run can't start later. `current_attempt_no` still
        // points to the deferred attempt until the next hand-over is queued with a new number.
        return toWork(
          change(work, {
            phase: 'handover_pending',
            run_workspace_id: null,
            run_id: null,
            engine_run_id: null,
          }),
        )
      }),

    getAttempt(workId, attemptNo) {
      const attempt = changes.findAttempt(workId, attemptNo)
      return attempt ? toAttempt(attempt) : null
    },
    listAttempts: (workId) =>
      prepare<AttemptRow>('SELECT * FROM cw_attempts WHERE work_id = ? ORDER BY attempt_no')
        .all(workId)
        .map(toAttempt),
  }
}

/** What the conversation has published between the claim and the hand-over belongs to the work as well. */
function mergeDeliveries(known: string | null, added: readonly DeliveryRef[]): string {
  // The list grows while the loop runs, so duplicates within `added` are dropped too. With d1 at
  // revision 1 known, adding d1 at revision 2 twice appends one entry. Entries without an id or a
  // revision are skipped, but revision 0 is kept.
  const merged = jsonOr<DeliveryRef[]>(known, [])
  for (const { deliveryId, revision, title } of added) {
    const isKnown = merged.some((one) => one.deliveryId === deliveryId && one.revision === revision)
    if (deliveryId && revision != null && !isKnown) {
      merged.push({ deliveryId, revision, title: title ?? null })
    }
  }
  return JSON.stringify(merged)
}
