/*
 * Carries a work through its beginning and its end: accepting a request, binding the first run,
 * moving between phases, committing a result and canceling. Each operation reads the row, checks
 * it and writes within one transaction, so a refusal leaves nothing half done. The writing itself
 * goes through the shared WorkChanges, which keeps revisions, attempts and outcomes beside the
 * work's row. Cancelling is always recorded first; the work is ended at once if nothing can still
 * be running.
 */
import { randomUUID } from 'node:crypto'
import type { WorkContract } from '../../../../contracts/work/workContract.ts'
import { WorkError } from '../../../../contracts/work/workError.ts'
import { isTerminalWorkPhase, type WorkPhase } from '../../../../contracts/work/workPhases.ts'
import type { OriginKind } from '../../../../contracts/work/workVocabulary.ts'
import { insertRow } from '../../../base/data/preparedStatements.ts'
import {
  assertTransition,
  checkedScope,
  type Expected,
  type NewResult,
  required,
  type StoreParts,
  stateConflict,
  type WorkChanges,
} from './changes.ts'
import type {
  ConversationPlace,
  DeliveryRef,
  NewWorkInput,
  Outcome,
  RunRef,
  Work,
  WorkExecutor,
  WorkScope,
} from './records.ts'
import { toWork, type WorkRow } from './rows.ts'
import { UNFINISHED } from './schema.ts'
import { isStopUnconfirmed } from './waiting.ts'

export interface NewWork {
  scope: WorkScope
  /** The same request again answers the work that came of it. */
  origin: ConversationPlace & { requestRef: string }
  /**
   * Tells a repeated request from a different one that arrives under the same requestRef.
   */
  requestFingerprint: string
  title: string
  target: { workspaceId: string; projectName: string; executor: WorkExecutor }
  approvalPreset: string
  contract: WorkContract
  /**
   * Stored as it is given; nothing here compares it with the contract.
   */
  contractHash: string
  inputs: readonly NewWorkInput[]
  routingId?: string | null
  relatedWorkId?: string | null
  originKind?: OriginKind
  initialPhase?: 'queued' | 'handover_pending'
  /** The conversation whose job is taken over. */
  executionSession?: string | null
  /**
   * Null is stored when this is left out, while an empty list is stored as a list.
   */
  priorDeliveries?: readonly DeliveryRef[]
  /** How many the user may have: of two requests at once only one finds the last place. */
  mostUnderWay?: number
}

/** How a work begins, and how it ends. */
export interface Phases {
  acceptWork(request: NewWork): { replayed: boolean; work: Work }
  /**
   * Binding the same run again changes nothing and answers the work as it is; a different run is
   * refused.
   */
  bindQueuedRun(workId: string, run: RunRef, expectedSeq?: number | null): Work
  /** Between phases that don't end the work. */
  transitionPhase(workId: string, change: Expected & { to: WorkPhase }): Work
  commitResult(workId: string, result: Expected & NewResult): { work: Work; outcome: Outcome<'result'> }
  /** Kept before anything is stopped: a result that comes later can't win any more. */
  requestCancel(scope: WorkScope, workId: string, stop: Expected & { source: string }): CancelAnswer
}

export interface CancelAnswer {
  /** "cancel_requested" as long as something may still run. */
  status: 'already_finished' | 'cancel_requested' | 'canceled'
  work: Work
  /** Unless the work had ended or was being stopped already. */
  previousPhase?: WorkPhase
}

/** In these nothing runs. */
const AT_REST: ReadonlyMap<WorkPhase, string> = new Map([
  ['queued', 'canceled_before_start'],
  ['handover_pending', 'canceled_before_start'],
  ['waiting_input', 'canceled_while_waiting'],
  ['resume_queued', 'canceled_while_waiting'],
])

export function createPhases(
  { prepare, now, nudge, inTransaction }: StoreParts,
  changes: WorkChanges,
): Phases {
  const { read, change } = changes

  // Has to run inside the caller's transaction: the last check can throw after the work, its first
  // revision and its inputs are written, and the rollback takes them all back.
  function insertWork(request: NewWork): string {
    const { origin, target, executionSession } = request
    const { localEpoch, ownerUserId } = checkedScope(request.scope)
    const workId = `wk_${randomUUID()}`
    const at = now()
    insertRow<WorkRow>(prepare, 'cw_works', {
      work_id: workId,
      local_epoch: localEpoch,
      owner_user_id: ownerUserId,
      origin_workspace_id: required('origin.workspaceId', origin.workspaceId),
      origin_conversation_id: required('origin.conversationId', origin.conversationId),
      origin_request_ref: required('origin.requestRef', origin.requestRef),
      request_fingerprint: required('requestFingerprint', request.requestFingerprint),
      title: request.title,
      target_workspace_id: required('target.workspaceId', target.workspaceId),
      target_project_name: required('target.projectName', target.projectName),
      executor_kind: target.executor.kind,
      employee_id: target.executor.kind === 'employee' ? target.executor.employeeId : null,
      approval_preset: request.approvalPreset,
      contract_json: JSON.stringify(request.contract),
      contract_hash: required('contractHash', request.contractHash),
      related_work_id: request.relatedWorkId ?? null,
      routing_id: request.routingId ?? null,
      phase: request.initialPhase ?? 'queued',
      origin_kind: request.originKind ?? 'mivo',
      prior_deliveries_json: request.priorDeliveries ? JSON.stringify(request.priorDeliveries) : null,
      created_at: at,
      updated_at: at,
    })
    // Read back so that the steps below see the whole row, with the columns that the insert left
    // to their defaults.
    const work = read(workId)
    // Revision 1 repeats the contract text and hash of the work's row. Work and active revision
    // have to agree from the start.
    changes.insertRevision({
      work_id: workId,
      revision: 1,
      kind: 'initial',
      source: work.origin_kind === 'mivo' ? 'mivo_turn' : 'room_takeover',
      contract_json: work.contract_json,
      contract_hash: work.contract_hash,
    })
    changes.pinInputs(workId, request.inputs)
    changes.bindOrigin(work)
    // Comes last because it needs the work's row. If the conversation can't be activated for this
    // work, the whole acceptance fails.
    if (executionSession && !changes.activateExecution(work, executionSession)) {
      throw new WorkError('WORK_CLAIM_UNAVAILABLE', '这个会话正在处理另一件工作，现在不能跟进')
    }
    return workId
  }

  return {
    acceptWork: (request) =>
      inTransaction(() => {
        const { localEpoch, ownerUserId } = checkedScope(request.scope)
        const known = prepare<WorkRow>(`
          SELECT * FROM cw_works WHERE local_epoch = ? AND owner_user_id = ? AND origin_request_ref = ?
        `).get(localEpoch, ownerUserId, request.origin.requestRef)
        // Looked up before places are counted, so a repeated request gets its answer even when the
        // user has no place left. The same fingerprint answers the earlier work; another one is a
        // conflict.
        if (known) {
          if (known.request_fingerprint === request.requestFingerprint) {
            return { replayed: true, work: toWork(known) }
          }
          throw requestConflict(known.work_id)
        }
        const underWay = prepare(`
          SELECT count(*) FROM cw_works WHERE local_epoch = ? AND owner_user_id = ? AND ${UNFINISHED}
        `).pluck()
        const { mostUnderWay = Number.POSITIVE_INFINITY } = request
        // With a limit of 3, two unfinished works let a third in and three refuse the next.
        // Without a limit the comparison is with infinity and never refuses. Count and insert
        // share the transaction.
        if ((underWay.get(localEpoch, ownerUserId) as number) >= mostUnderWay) throw noPlaceLeft()
        const workId = insertWork(request)
        // Only a new work gets here; a replay has returned above.
        nudge(workId)
        return { replayed: false, work: toWork(read(workId)) }
      }),

    bindQueuedRun(workId, { workspaceId, runId }, expectedSeq) {
      required('run.workspaceId', workspaceId)
      required('run.runId', runId)
      return inTransaction(() => {
        const work = read(workId, { expectedSeq })
        // Has to come before the two refusals below, or a caller who repeats a binding that
        // succeeded would be told of a conflict.
        if (work.run_id === runId && work.run_workspace_id === workspaceId) return toWork(work)
        if (work.run_id !== null) {
          throw new WorkError('WORK_BINDING_FAILED', '这件工作已经绑定了另一次执行', { workId })
        }
        if (work.phase !== 'queued') {
          throw stateConflict(`工作已处于${work.phase}，不能再绑定执行`, { workId })
        }
        // Attempt row and current_attempt_no are written together, so the work doesn't name an
        // attempt that isn't there.
        changes.insertAttempt(work, { attemptNo: 1, trigger: 'initial', runId })
        return toWork(change(work, { run_workspace_id: workspaceId, run_id: runId, current_attempt_no: 1 }))
      })
    },

    transitionPhase(workId, { to, expectedSeq }) {
      // Those phases carry more than a name: an end needs its result, and a cancel its time and
      // source. Writing the bare phase would leave them out.
      if (isTerminalWorkPhase(to) || to === 'cancel_requested') {
        throw stateConflict(`${to} 只能经 commitResult / requestCancel 写入`, { workId })
      }
      return inTransaction(() => {
        const work = read(workId, { expectedSeq })
        assertTransition(work, to)
        return toWork(change(work, { phase: to }))
      })
    },

    commitResult: (workId, { expectedSeq, ...result }) =>
      inTransaction(() => {
        const { work, outcome } = changes.commitResult(read(workId, { expectedSeq }), result)
        return { work: toWork(work), outcome }
      }),

    // A queued work goes to canceled in one call with the reason canceled_before_start. A running
    // one stays at cancel_requested until a later commitResult ends it.
    requestCancel(scope, workId, { source, expectedSeq }) {
      required('cancel source', source)
      return inTransaction((): CancelAnswer => {
        const work = changes.readIn(scope, workId)
        const { phase: previousPhase } = work
        // Null and undefined both skip the check, while 0 is compared. It comes before the answer
        // for ended works, so an outdated number is a conflict even there.
        if (expectedSeq != null && expectedSeq !== work.state_seq) {
          const details = { workId, expectedSeq, actualSeq: work.state_seq }
          throw stateConflict('工作状态已变化，请刷新后再停止', details)
        }
        if (isTerminalWorkPhase(previousPhase)) return { status: 'already_finished', work: toWork(work) }
        // A second request leaves the time and source of the first as they are.
        if (previousPhase === 'cancel_requested') return { status: 'cancel_requested', work: toWork(work) }
        const requested = change(work, {
          phase: 'cancel_requested',
          cancel_requested_at: now(),
          cancel_source: source,
        })
        // Undefined for phases outside AT_REST, such as running, finalizing and attempt_stopping,
        // which means that something may still run.
        const reason = AT_REST.get(previousPhase)
        // An attempt that could not be proven to have ended may still be at work.
        if (!reason || isStopUnconfirmed(changes.findOpenBlocker(workId))) {
          return { status: 'cancel_requested', work: toWork(requested), previousPhase }
        }
        // Goes on from the row that change returned, since the first write has already moved
        // state_seq. Both writes are in one transaction, so others see the work as canceled and
        // not the step between.
        const ended = changes.commitResult(requested, { to: 'canceled', body: { reason, source } })
        return { status: 'canceled', work: toWork(ended.work), previousPhase }
      })
    },
  }
}

export const noPlaceLeft = () =>
  new WorkError('WORK_CAPACITY_EXCEEDED', '在做的工作已经满了，等有工作结束或停掉一件再交代')

/**
 * The id of the earlier work goes along, so that the caller can point to it.
 */
export const requestConflict = (workId: string) =>
  new WorkError('WORK_REQUEST_CONFLICT', '这条消息已经交代过一件内容不同的工作；要另外交代，请再发一条消息', {
    workId,
  })
