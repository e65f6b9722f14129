/*
 * Takes in a changed agreement and makes the work follow it. The phase of the work selects an
 * effect; appendRevision checks that the change may be made, stores the revision and lets carryOut
 * apply the effect, all in one transaction. A revision that arrives during finalizing is parked in
 * pending_revision, while the present one stays in force, until promotePendingRevision queues an
 * attempt with it or drops it. The work row and the revision rows both say which revision holds,
 * so each path that activates one writes both.
 */
import type { WorkContract } from '../../../../contracts/work/workContract.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { canReopenWorkPhase, type WorkPhase } from '../../../../contracts/work/workPhases.ts'
import {
  REVISION_KINDS,
  REVISION_SOURCES,
  type RevisionKind,
  type RevisionSource,
} from '../../../../contracts/work/workVocabulary.ts'
import { revisableSince } from '../limits.ts'
import { stoppingRunOf } from './attempts.ts'
import { type QueuedAttempt, required, type StoreParts, stateConflict, type WorkChanges } from './changes.ts'
import type { ContractDiff, NewWorkInput, Revision, Work, WorkScope } from './records.ts'
import { IS_IN_PLACE } from './removedWorkspaces.ts'
import { type RevisionRow, toRevision, toWork, type WorkRow } from './rows.ts'
import { MAY_NEED_NOTICE } from './schema.ts'

export interface NewRevision {
  workId: string
  scope: WorkScope
  /** The one that the change was made from: the pending one, when there is one. */
  baseRevision: number
  kind: RevisionKind
  source: RevisionSource
  contract: WorkContract
  contractHash: string
  /** What the contract names now and did not before. */
  inputs?: readonly NewWorkInput[]
  userQuote?: string | null
  quoteMessageRef?: string | null
  /**
   * Used by the effects that queue an attempt; the others ignore it.
   */
  diff?: ContractDiff
  /** Of the next attempt, should one be queued at once. */
  runId: string
}

/**
 * What a revision does to the work: the attempt that hasn't begun takes it up, one is queued, the running one has to
 * stop first, the finished work opens again, or the result is taken in first.
 */
export type RevisionEffect = 'next_start' | 'queued' | 'stopping' | 'reopened' | 'pending'

export interface Revised {
  revision: Revision
  effect: RevisionEffect
  work: Work
  /** With "stopping": the run that has to end. */
  stoppingRun?: QueuedAttempt | null
  /** With "queued" and "reopened". */
  queued?: QueuedAttempt
}

/** What was agreed, version by version. */
export interface Revisions {
  appendRevision(revision: NewRevision): Revised
  /** As soon as the result is in or the work waits. One that came too late is dropped, which answers null. */
  promotePendingRevision(
    workId: string,
    next: { runId: string },
  ): { work: Work; revision: Revision; queued: QueuedAttempt } | null
  listWorksWithPendingRevisionForHost(options?: { localEpoch?: string }): Work[]
  getRevision(workId: string, revision: number): Revision | null
  listRevisions(workId: string): Revision[]
  /** The oldest first. A work's first agreement needs none, unless it was claimed. */
  listRevisionsNeedingNoticeForHost(options?: { limit?: number }): Revision[]
  setRevisionNotice(workId: string, revision: number, messageId: string): void
}

/**
 * A phase that is missing here takes no revision: appendRevision refuses it.
 */
const EFFECTS: Partial<Record<WorkPhase, RevisionEffect>> = {
  queued: 'next_start',
  resume_queued: 'next_start',
  handover_pending: 'next_start',
  waiting_input: 'queued',
  running: 'stopping',
  attempt_stopping: 'stopping',
  finalizing: 'pending',
  succeeded: 'reopened',
  incomplete: 'reopened',
}

/** The earlier revision keeps its result and its report. */
const REOPENED: Partial<WorkRow> = {
  finished_at: null,
  result_outcome_id: null,
  report_state: 'none',
  report_message_id: null,
  report_published_at: null,
  report_attempts: 0,
}

export function createRevisions(
  { prepare, now, inTransaction }: StoreParts,
  changes: WorkChanges,
): Revisions {
  const { read, change, findRevision } = changes

  // Also false for a work that doesn't exist, as the query then finds no row.
  const isInPlace = (workId: string) =>
    prepare(`SELECT 1 FROM cw_works WHERE work_id = ? AND ${IS_IN_PLACE}`).get(workId) !== undefined

  /** The next attempt works by the revision, which holds from now on. */
  function queueWith(work: WorkRow, revision: RevisionRow, runId: string) {
    // Judged by the phase as it was before the next attempt is queued, because queueing hands back
    // a new work row.
    const isReopened = canReopenWorkPhase(work.phase)
    changes.closeBlocker(work.work_id, 'resolved')
    // Spreading false adds nothing, so a work that was merely waiting keeps its report columns.
    // The patch travels with the queueing, which brings the new contract and the new attempt into
    // the work together.
    const patch = { ...changes.activate(revision), ...(isReopened && REOPENED) }
    const next = changes.queueNextAttempt(work, { trigger: 'revision', runId, patch })
    if (isReopened) changes.reactivateBindings(next.work)
    return { ...next, work: toWork(next.work) }
  }

  function insert(request: NewRevision, state: Revision['state']): RevisionRow {
    const { workId, kind, source, contract } = request
    if (!REVISION_KINDS.includes(kind) || !REVISION_SOURCES.includes(source)) {
      throw stateConflict('修订类型或来源无效', { workId })
    }
    // Pinning comes before the insert, but both belong to the caller's transaction, so a failed
    // insert leaves no pins behind.
    changes.pinInputs(workId, request.inputs ?? [])
    return changes.insertRevision({
      work_id: workId,
      revision: changes.nextRevision(workId),
      base_revision: request.baseRevision,
      kind,
      source,
      contract_json: JSON.stringify(contract),
      contract_hash: required('contractHash', request.contractHash),
      user_quote: request.userQuote ?? null,
      quote_message_ref: request.quoteMessageRef ?? null,
      diff_json: JSON.stringify(request.diff ?? {}),
      state,
    })
  }

  /** The attempt that waits in the queue is one of the revision. */
  function takeUpAtStart(work: WorkRow, revision: RevisionRow): Work {
    // The attempt was queued under the earlier revision. Without this it would still point to that
    // one while the work row already names the new one.
    prepare('UPDATE cw_attempts SET contract_revision = ? WHERE work_id = ? AND attempt_no = ?').run(
      revision.revision,
      work.work_id,
      work.current_attempt_no,
    )
    return toWork(change(work, changes.activate(revision)))
  }

  // Expects the row to be stored already, as active for every effect but pending. The revision in
  // the answer is converted from that row before anything else changes.
  function carryOut(effect: RevisionEffect, work: WorkRow, row: RevisionRow, runId: string): Revised {
    const revision = toRevision(row)
    if (effect === 'queued' || effect === 'reopened')
      return { revision, effect, ...queueWith(work, row, runId) }
    if (effect === 'next_start') return { revision, effect, work: takeUpAtStart(work, row) }
    if (effect === 'stopping') {
      // The new revision holds at once, though the old run is still ending. A further revision
      // that arrives meanwhile finds attempt_stopping and takes this same path again.
      const patch = { ...changes.activate(row), phase: 'attempt_stopping', stop_reason: 'revision' } as const
      // The run is looked up from the work row as it was before the patch.
      return { revision, effect, work: toWork(change(work, patch)), stoppingRun: stoppingRunOf(work) }
    }
    // At most one revision waits. If 3 is pending and 4 arrives, 3 becomes superseded and
    // pending_revision moves to 4, while contract_revision stays at 2.
    prepare(`
      UPDATE cw_revisions SET state = 'superseded' WHERE work_id = ? AND state = 'pending' AND revision <> ?
    `).run(work.work_id, row.revision)
    return { revision, effect, work: toWork(change(work, { pending_revision: row.revision })) }
  }

  return {
    appendRevision: (request) =>
      inTransaction(() => {
        const { workId, baseRevision, runId } = request
        const work = changes.readIn(request.scope, workId)
        // Changes build on the newest agreement, even one that doesn't hold yet. With contract 2
        // and pending 3 the base must be 3; a base of 2 is refused with 3 as the current revision.
        const present = work.pending_revision ?? work.contract_revision
        if (baseRevision !== present) throw revisionConflict(workId, present)
        const effect = EFFECTS[work.phase]
        if (!effect) {
          throw stateConflict('这件工作已经停下或没能完成，不能再改约定；还要做的话需要重新交代一件', {
            workId,
          })
        }
        // Reopening needs the workspace in which the work was done, so this is checked for
        // finished works alone.
        if (effect === 'reopened' && !isInPlace(workId)) {
          throw stateConflict('处理这件工作的空间已经移除，不能再改约定；还要做的话需要重新交代一件', {
            workId,
          })
        }
        // What was brought to it is gone by then.
        const { finished_at: endedAt } = work
        // A work that ended exactly at the limit may still be revised, and one without an end time
        // passes.
        if (effect === 'reopened' && endedAt && endedAt < revisableSince(Date.parse(now()))) {
          throw stateConflict('这件工作结束很久了，不能再改约定；还要做的话需要重新交代一件', { workId })
        }
        // For a moment the new row may be active beside the old one; activate in carryOut
        // supersedes the old one before the transaction ends.
        const row = insert(request, effect === 'pending' ? 'pending' : 'active')
        return carryOut(effect, work, row, runId)
      }),

    promotePendingRevision: (workId, { runId }) =>
      inTransaction(() => {
        const work = read(workId)
        const { phase, pending_revision: pending } = work
        // The result comes first.
        if (pending === null || phase === 'finalizing') return null
        const revision = findRevision(workId, pending)
        // Past this condition the work is in a phase from which no attempt can be queued, or the
        // revision is no longer pending. Either way the pointer is cleared below.
        if (revision?.state === 'pending' && (canReopenWorkPhase(phase) || phase === 'waiting_input')) {
          const next = queueWith(work, revision, runId)
          // Read again, because the row found above still says pending while activation has made
          // it active.
          return { ...next, revision: toRevision(findRevision(workId, pending)!) }
        }
        // The state condition protects a revision that has already been activated or superseded by
        // other means.
        prepare(`
          UPDATE cw_revisions SET state = 'superseded' WHERE work_id = ? AND revision = ? AND state = 'pending'
        `).run(workId, pending)
        change(work, { pending_revision: null })
        return null
      }),

    // Without an epoch the works of every epoch are listed.
    listWorksWithPendingRevisionForHost: ({ localEpoch } = {}) =>
      prepare<WorkRow>('SELECT * FROM cw_works WHERE pending_revision IS NOT NULL ORDER BY created_at')
        .all()
        .filter((work) => localEpoch === undefined || work.local_epoch === localEpoch)
        .map(toWork),

    getRevision(workId, revision) {
      const row = findRevision(workId, revision)
      return row ? toRevision(row) : null
    },
    listRevisions: (workId) =>
      prepare<RevisionRow>('SELECT * FROM cw_revisions WHERE work_id = ? ORDER BY revision')
        .all(workId)
        .map(toRevision),

    // A first revision appears just for claimed works, later ones for any origin. The limit counts
    // revisions, so one work may take several places.
    listRevisionsNeedingNoticeForHost: ({ limit = 50 } = {}) =>
      prepare<RevisionRow>(`
        SELECT cw_revisions.* FROM cw_revisions JOIN cw_works USING (work_id)
        WHERE ${MAY_NEED_NOTICE} AND (revision > 1 OR origin_kind = 'claimed')
        ORDER BY cw_revisions.created_at, revision LIMIT ?
      `)
        .all(limit)
        .map(toRevision),

    setRevisionNotice(workId, revision, messageId) {
      prepare('UPDATE cw_revisions SET notice_message_id = ? WHERE work_id = ? AND revision = ?').run(
        required('messageId', messageId),
        workId,
        revision,
      )
    },
  }
}

/**
 * Details come last, so a key of the same name there replaces workId or currentRevision.
 */
export const revisionConflict = (
  workId: string,
  currentRevision: number,
  details: Record<string, unknown> = {},
) =>
  new WorkError('WORK_REVISION_CONFLICT', '约定刚被改过，请按现在的约定再说一次要改什么', {
    workId,
    currentRevision,
    ...details,
  })
