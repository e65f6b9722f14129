/*
 * Holds the steps from which the store's operations are built: reading a work, changing it,
 * appending outcomes, committing a result and queueing the next attempt. The caller opens the
 * transaction and passes the row it has read from step to step. Each change returns a fresh row,
 * and the former one can't be changed again because its `state_seq` no longer matches. Committing
 * a result and queueing an attempt combine the smaller steps, so that works, attempts, blockers
 * and revisions agree. Writes to attempts or blockers alone don't raise `state_seq`.
 */
import { randomUUID } from 'node:crypto'
import { canTransitionReportState } from '../../../../contracts/work/reportStates.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import {
  canReopenWorkPhase,
  canTransitionWorkPhase,
  isTerminalWorkPhase,
} from '../../../../contracts/work/workPhases.ts'
import type { AttemptTrigger, OutcomeKind } from '../../../../contracts/work/workVocabulary.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import { insertRow, type Prepare } from '../../../base/data/preparedStatements.ts'
import type { AttemptEndState, Outcome, ResultBody, TerminalWorkPhase, WorkScope } from './records.ts'
import { createRevisionRows, type RevisionRows } from './revisionRows.ts'
import { type AttemptRow, type BlockerRow, type OutcomeRow, toOutcome, type WorkRow } from './rows.ts'
import { createSessionBindings, type SessionBindings } from './sessionBindings.ts'

export interface StoreParts {
  prepare: Prepare
  /** The present moment, as rows write it. */
  now(): string
  /** Tells the user's devices that a work may have changed. */
  nudge(workId: string): void
  /** All of it is written, or nothing. */
  inTransaction<T>(work: () => T): T
}

/** The next attempt: its run is put in the queue by whoever queued it here. */
export interface QueuedAttempt {
  attemptNo: number
  workspaceId: string
  runId: string
}

export interface Expected {
  /** The `stateSeq` on which the caller's decision rests; without one it holds whatever the state is. */
  expectedSeq?: number | null | undefined
}

/**
 * `body` leaves out the phase because `commitResult` writes `to` there itself, so the stored
 * outcome can't contradict the work.
 */
export interface NewResult {
  to: TerminalWorkPhase
  runId?: string | null | undefined
  body?: Omit<ResultBody, 'phase'> | undefined
}

/**
 * Leaves out the columns that identify a work or that `change` sets on its own, so a caller can't
 * write `state_seq` by hand.
 */
type WorkPatch = Partial<Omit<WorkRow, 'work_id' | 'state_seq' | 'updated_at' | 'created_at'>>

/** What the operations of the store are made of. All of it runs inside the transaction of its caller. */
export interface WorkChanges extends RevisionRows, SessionBindings {
  read(workId: string, expected?: Expected): WorkRow
  readIn(scope: WorkScope, workId: string): WorkRow
  /** The only way in which a work changes; refused when somebody else has changed it since it was read. */
  change(work: WorkRow, patch: WorkPatch): WorkRow
  appendOutcome<Kind extends OutcomeKind>(outcome: {
    workId: string
    kind: Kind
    body: unknown
    runId?: string | null | undefined
    contractHash?: string | null
    attemptNo?: number | null
  }): Outcome<Kind>
  commitResult(work: WorkRow, result: NewResult): { work: WorkRow; outcome: Outcome<'result'> }

  findAttempt(workId: string, attemptNo: number): AttemptRow | undefined
  insertAttempt(work: WorkRow, attempt: { attemptNo: number; trigger: AttemptTrigger; runId: string }): void
  /** An attempt that has ended already keeps how it did. */
  endAttempt(work: WorkRow, endState: AttemptEndState): void
  /**
   * Writes the attempt and points the work to it. `phase` is `resume_queued` unless given, and
   * `patch` reaches the work in the same change.
   */
  queueNextAttempt(
    work: WorkRow,
    next: {
      trigger: AttemptTrigger
      runId: string
      phase?: 'queued' | 'resume_queued'
      patch?: WorkPatch
    },
  ): { work: WorkRow; queued: QueuedAttempt }

  findOpenBlocker(workId: string): BlockerRow | undefined
  closeBlocker(workId: string, state: 'resolved' | 'superseded'): void
  /** The last supplement that an attempt has taken up. */
  consumedUpTo(workId: string): number
  /** The last that an agent has heard of before the attempt: one that was stopped before it had an agent told nobody. */
  toldBefore(workId: string, attemptNo: number): number
  latestSupplement(workId: string): number
}

export function createWorkChanges(parts: StoreParts): WorkChanges {
  const { prepare, now } = parts
  const bindings = createSessionBindings(parts)

  // A blank id throws here as a binding error, before any query; only a real id that matches
  // nothing comes back undefined.
  const find = (workId: string) =>
    prepare<WorkRow>('SELECT * FROM cw_works WHERE work_id = ?').get(required('workId', workId))

  function read(workId: string, { expectedSeq }: Expected = {}): WorkRow {
    const work = find(workId)
    if (!work) throw workNotFound(workId)
    // The loose comparison lets null and undefined through unchecked, while an expected 0 is still
    // compared.
    if (expectedSeq != null && expectedSeq !== work.state_seq) {
      throw staleWork({ workId, expectedSeq, actualSeq: work.state_seq })
    }
    return work
  }

  function change(work: WorkRow, patch: WorkPatch): WorkRow {
    // Each column brings its own comma, so an empty patch gives valid SQL as well. A patch of
    // `phase` alone becomes `SET phase = ?, state_seq = state_seq + 1, updated_at = ?`. The values
    // are bound in the order of the same keys, which is why both come from the one object.
    const columns = Object.keys(patch).map((column) => `${column} = ?, `)
    const { changes } = prepare(`
      UPDATE cw_works SET ${columns.join('')}state_seq = state_seq + 1, updated_at = ?
      WHERE work_id = ? AND state_seq = ?
    `).run(...Object.values(patch), now(), work.work_id, work.state_seq)
    // Of two callers that both read number 7, the first makes it 8; the second's `WHERE state_seq
    // = 7` then matches no row and ends here. A caller that makes two changes must pass the row
    // returned by the first to the second.
    if (changes !== 1) throw staleWork({ workId: work.work_id, expectedSeq: work.state_seq })
    parts.nudge(work.work_id)
    return find(work.work_id)!
  }

  // A missing body is stored as JSON null, and the hash is taken of that same value, so text and
  // hash belong together.
  const appendOutcome: WorkChanges['appendOutcome'] = ({ workId, kind, body, ...about }) => {
    const outcomeId = `wout_${randomUUID()}`
    insertRow<OutcomeRow>(prepare, 'cw_outcomes', {
      outcome_id: outcomeId,
      work_id: workId,
      run_id: about.runId ?? null,
      contract_hash: about.contractHash ?? null,
      kind,
      body_json: JSON.stringify(body ?? null),
      content_hash: contentHash(body ?? null),
      attempt_no: about.attemptNo ?? null,
      created_at: now(),
    })
    // Read back because `seq` is the rowid, which exists only after the insert.
    return toOutcome(
      prepare<OutcomeRow>('SELECT rowid AS seq, * FROM cw_outcomes WHERE outcome_id = ?').get(outcomeId)!,
    )
  }

  function endAttempt(work: WorkRow, endState: AttemptEndState): void {
    prepare(`
      UPDATE cw_attempts SET ended_at = ?, end_state = ? WHERE work_id = ? AND attempt_no = ? AND ended_at IS NULL
    `).run(now(), endState, work.work_id, work.current_attempt_no)
  }

  const insertAttempt: WorkChanges['insertAttempt'] = (work, { attemptNo, trigger, runId }) => {
    insertRow<AttemptRow>(prepare, 'cw_attempts', {
      work_id: work.work_id,
      attempt_no: attemptNo,
      trigger_kind: trigger,
      run_workspace_id: work.target_workspace_id,
      run_id: required('runId', runId),
      contract_revision: work.contract_revision,
      created_at: now(),
    })
  }

  // Asks about every attempt of the work, not just the last: one recorded session is enough.
  const hadAgent = ({ work_id: workId }: WorkRow) =>
    prepare('SELECT 1 FROM cw_attempts WHERE work_id = ? AND provider_session_ref IS NOT NULL').get(
      workId,
    ) !== undefined

  // Having no open blocker is no error, since the update then simply touches no row. Callers can
  // close without looking first.
  function closeBlocker(workId: string, state: 'resolved' | 'superseded'): void {
    const at = now()
    prepare(`
      UPDATE cw_blockers SET state = ?, updated_at = ?, closed_at = ? WHERE work_id = ? AND state = 'open'
    `).run(state, at, at, workId)
  }

  return {
    ...bindings,
    ...createRevisionRows(parts),
    read,
    change,
    appendOutcome,
    endAttempt,
    insertAttempt,
    closeBlocker,

    readIn(scope, workId) {
      const { localEpoch, ownerUserId } = checkedScope(scope)
      const work = find(workId)
      // A work of another owner or epoch gets the same answer as one that doesn't exist, so the
      // error doesn't reveal that the id is known.
      if (work?.local_epoch !== localEpoch || work.owner_user_id !== ownerUserId) throw workNotFound(workId)
      return work
    },

    commitResult(work, { to, runId = null, body = {} }) {
      const { work_id: workId, phase: from } = work
      if (!isTerminalWorkPhase(to)) throw stateConflict(`${to} 不是结果终态`, { workId })
      // Checked before anything is written; a transition that the contract doesn't allow leaves no
      // outcome behind.
      assertTransition(work, to)
      // The outcome comes first because both the work and its revision store its id. If the work
      // turns out to be stale further down, the transaction takes the outcome back as well.
      const outcome = appendOutcome({
        workId,
        kind: 'result',
        body: { ...body, phase: to },
        runId,
        contractHash: work.contract_hash,
        attemptNo: work.current_attempt_no,
      })
      // One moment serves both the work and its revision, so their `finished_at` can't differ.
      const at = now()
      // A change of the agreement that waited for the result waits for nothing any more.
      const isOver = !canReopenWorkPhase(to)
      // An end from which the work can be reopened keeps its pending revision, because that may
      // still come into force.
      if (isOver) {
        prepare(`UPDATE cw_revisions SET state = 'superseded' WHERE work_id = ? AND state = 'pending'`).run(
          workId,
        )
      }
      // `report_state` becomes `pending` only where the contract allows the step; otherwise the
      // work keeps the state it had.
      const ended = change(work, {
        ...(isOver && { pending_revision: null }),
        phase: to,
        finished_at: at,
        waiting_since: null,
        result_outcome_id: outcome.outcomeId,
        ...(canTransitionReportState(work.report_state, 'pending') && { report_state: 'pending' }),
      })
      // `from` and `run_id` are those from before the change. A deferred hand-over has no run, and
      // its attempt has already ended as `deferred`, which `endAttempt` leaves alone.
      if (work.run_id !== null || from === 'handover_pending') endAttempt(work, to)
      closeBlocker(workId, 'superseded')
      // Takes the report state from `ended`, not from `work`, so the revision shows what the work
      // has just received.
      prepare(`
        UPDATE cw_revisions SET result_outcome_id = ?, report_state = ?, finished_at = ?
        WHERE work_id = ? AND revision = ?
      `).run(outcome.outcomeId, ended.report_state, at, workId, work.contract_revision)
      bindings.releaseBindings(workId)
      return { work: ended, outcome }
    },

    findAttempt: (workId, attemptNo) =>
      prepare<AttemptRow>('SELECT * FROM cw_attempts WHERE work_id = ? AND attempt_no = ?').get(
        workId,
        attemptNo,
      ),

    queueNextAttempt(work, { trigger: wanted, runId, phase = 'resume_queued', patch = {} }) {
      // Whatever has held a claimed job up before, it begins where it was claimed.
      const trigger = work.origin_kind === 'claimed' && !hadAgent(work) ? 'claim_handover' : wanted
      // Counts from the highest number in the table: after 3 comes 4, and a work without attempts
      // starts at 1.
      const last = prepare('SELECT max(attempt_no) FROM cw_attempts WHERE work_id = ?').pluck()
      const attemptNo = ((last.get(work.work_id) as number | null) ?? 0) + 1
      // The patch is merged in first, so an attempt queued together with a new `contract_revision`
      // records that one and not the former.
      insertAttempt({ ...work, ...patch }, { attemptNo, trigger, runId })
      const run = { workspaceId: work.target_workspace_id, runId }
      // `engine_run_id` has to be cleared: binding falls back on the work's id while the attempt
      // has none, and a leftover one would make it refuse the new engine run.
      // `provider_session_ref` stays unless the patch changes it, so the next attempt still finds
      // the earlier session.
      const queued = change(work, {
        ...patch,
        phase,
        current_attempt_no: attemptNo,
        run_workspace_id: run.workspaceId,
        run_id: runId,
        engine_run_id: null,
        waiting_since: null,
        stop_reason: null,
      })
      return { work: queued, queued: { attemptNo, ...run } }
    },

    findOpenBlocker: (workId) =>
      prepare<BlockerRow>(`SELECT * FROM cw_blockers WHERE work_id = ? AND state = 'open'`).get(workId),

    consumedUpTo: (workId) =>
      prepare('SELECT coalesce(max(supplement_cursor), 0) FROM cw_attempts WHERE work_id = ?')
        .pluck()
        .get(workId) as number,
    // Take attempt 1 with cursor 5 and a session, and attempt 2 with cursor 9 but no session. For
    // attempt 3 this gives 5, while `consumedUpTo` gives 9: supplements after 5 were taken up, yet
    // no agent has heard them.
    toldBefore: (workId, attemptNo) =>
      prepare(`
        SELECT coalesce(max(supplement_cursor), 0) FROM cw_attempts
        WHERE work_id = ? AND attempt_no < ? AND provider_session_ref IS NOT NULL
      `)
        .pluck()
        .get(workId, attemptNo) as number,

    // The rowid runs across the outcomes of all works, so the numbers of one work have gaps. They
    // serve for comparison with cursors and baselines, never for counting; 0 means that there is
    // none.
    latestSupplement: (workId) =>
      prepare(`SELECT coalesce(max(rowid), 0) FROM cw_outcomes WHERE work_id = ? AND kind = 'supplement'`)
        .pluck()
        .get(workId) as number,
  }
}

/** A text without which nothing can be tied to its work. */
export function required(field: string, value: unknown): string {
  // Whitespace alone counts as missing, but a good value is returned untrimmed, exactly as it
  // came.
  if (typeof value === 'string' && value.trim() !== '') return value
  throw new WorkError('WORK_BINDING_FAILED', `${field} 缺失`)
}

/**
 * User 7 becomes the text 7. A missing owner becomes an empty text and is refused, where `String`
 * alone would have let the word "undefined" through as an owner.
 */
export const checkedScope = ({ localEpoch, ownerUserId }: WorkScope): WorkScope => ({
  localEpoch: required('localEpoch', localEpoch),
  // Callers may know their users by number.
  ownerUserId: required('ownerUserId', String(ownerUserId ?? '')),
})

export function assertTransition({ work_id: workId, phase: from }: WorkRow, to: string): void {
  if (canTransitionWorkPhase(from, to)) return
  throw stateConflict(`工作不能从 ${from} 进入 ${to}`, { workId, from, to })
}

export const workNotFound = (workId: string) => new WorkError('WORK_NOT_FOUND', '找不到这件工作', { workId })

export const stateConflict = (message: string, details: Record<string, unknown>) =>
  new WorkError('WORK_STATE_CONFLICT', message, details)

/**
 * Shares its code with every other state conflict. A caller that wants to tell a stale read apart
 * has to look at `expectedSeq` in the details.
 */
export const staleWork = (details: Record<string, unknown>) =>
  stateConflict('工作状态已被其他操作更新，请重新读取后再试', details)
