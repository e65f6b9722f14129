import type { DecisionKind } from '../../../../../contracts/decisions/decisionTimeouts.ts'
import type { Environment } from '../../../../base/environment.ts'
import {
  decisionAnswerFingerprint,
  decisionAnswerSummary,
} from '../../../progress/decisions/decisionAnswers.ts'
import type {
  DecisionClock,
  DecisionOwner,
  DecisionRequest,
  DecisionResolution,
  WaitResult,
} from '../../../progress/index.ts'
import type { RunState } from '../../types.ts'
import { conversationAborted, decisionUnavailable, toolCallStopped } from '../errors.ts'
import type { Answer } from '../questions/answers.ts'
import { toPermissionAnswer } from '../toolUse/permissionAnswers.ts'
import type { ToolCall } from '../toolUse/toolCall.ts'
import type { EmitInteractiveStatus } from './interactiveStatus.ts'

export interface RequestFields {
  kind: DecisionKind
  /** The id under which the request waits. */
  toolUseId: string
  /** What the card is drawn from. */
  renderRequest: DecisionRequest
  /** What the turn waits for, in words. */
  line: string
  timeoutMs: number
  /** Stands in for the answer that never came. */
  timeoutResult: Answer
  /** Of the call that asks, where it has one. The end of the run always ends the wait. */
  signal?: AbortSignal | undefined
  permission?: WaitingPermission
}

/** What a permission is asked for. */
export interface WaitingPermission {
  call: ToolCall
  /** Calls with the same key share one card. */
  groupKey: string
}

/** A card that its user has not answered yet. */
export interface PendingInteractiveRequest extends Pick<RequestFields, 'kind' | 'toolUseId' | 'permission'> {
  readonly run: RunState
  readonly decisionId: string
  readonly owner: DecisionOwner
  readonly answered: Promise<Answer>
  /** Only the first answer, stop or end of time counts. */
  answer(answer: Answer, source?: 'user' | 'session-grant'): void
  abort(resolution: DecisionResolution): void
}

export interface RequestsNeeds {
  progress: Pick<DecisionClock, 'watchDecisionDeadline'>
}

/** The cards of this server process that wait for their answers. */
export interface InteractiveRequests {
  readonly pendingInteractiveRequests: ReadonlySet<PendingInteractiveRequest>
  /** Shows a card; fails with DECISION_UNAVAILABLE where the run's page can't show it. */
  openRequest(run: RunState, fields: RequestFields): PendingInteractiveRequest
  waitForInteractiveAnswer(run: RunState, fields: RequestFields): Promise<Answer>
  /** Takes back the cards of a conversation, by any of its ids. */
  clearPendingRequestsForConversation(
    conversationId: string | null | undefined,
    resolution?: DecisionResolution,
    isMeant?: (request: PendingInteractiveRequest) => boolean,
  ): void
}

export function createInteractiveRequests(
  env: Environment,
  needs: RequestsNeeds,
  emitInteractiveStatus: EmitInteractiveStatus,
): InteractiveRequests {
  const pendingInteractiveRequests = new Set<PendingInteractiveRequest>()

  /** Enters the wait in the turn's progress, from where the page draws the card. */
  function beginDecision({ progressRuntime }: RunState, fields: RequestFields) {
    const { kind, toolUseId, renderRequest: request, line, timeoutMs } = fields
    if (!progressRuntime) throw decisionUnavailable('runtime_unavailable')
    const begun = progressRuntime.waitBegin({ kind, toolUseId, request, line, timeoutMs })
    if (begun.ok) return { progressRuntime, decision: begun.record }
    if (begun.reason !== 'runtime_unavailable') {
      env.log.warn('[Decision] the card could not be shown', { kind, toolUseId, reason: begun.reason })
    }
    throw decisionUnavailable(begun.reason)
  }

  function openRequest(run: RunState, fields: RequestFields): PendingInteractiveRequest {
    const { kind, toolUseId, permission } = fields
    const { progressRuntime, decision } = beginDecision(run, fields)
    const { decisions, session } = progressRuntime
    const { id: decisionId, owner } = decision
    const { promise: answered, resolve, reject } = Promise.withResolvers<Answer>()
    // Whoever asked may have given up already.
    answered.catch(() => {})
    const undo = new DisposableStack()

    function end(result: WaitResult, settle: () => void): void {
      if (!pendingInteractiveRequests.delete(request)) return
      undo.dispose()
      decisions.waitEnd(decisionId, result)
      settle()
      run.afterDecision()
    }
    const refused = permission ? { decision: 'deny' } : {}
    const fail = (resolution: DecisionResolution, error: Error) =>
      end({ resolution, ...refused }, () => reject(error))

    const request: PendingInteractiveRequest = {
      run,
      kind,
      toolUseId,
      decisionId,
      owner,
      answered,
      ...(permission && { permission }),
      answer(answer, source = 'user') {
        const isAllowed = permission && toPermissionAnswer(answer) !== 'deny'
        const result: WaitResult = {
          resolution: 'answered',
          source,
          ...refused,
          ...(isAllowed && { decision: 'allow' }),
          answerFingerprint: decisionAnswerFingerprint(answer),
          answerSummary: decisionAnswerSummary(answer),
        }
        end(result, () => resolve(answer))
      },
      abort: (resolution) => fail(resolution, conversationAborted(resolution)),
    }
    pendingInteractiveRequests.add(request)

    let timer: NodeJS.Timeout | undefined
    /** The deadline moves while the user is away. */
    function followDeadline(): void {
      clearTimeout(timer)
      const left = (decisions.deadlineOf(decisionId) ?? 0) - Date.now()
      if (left > 0) timer = setTimeout(followDeadline, left)
      else end({ resolution: 'timeout', ...refused }, () => resolve(fields.timeoutResult))
    }
    const stopRun = () => request.abort('aborted')
    const stopCall = () => fail('aborted', toolCallStopped())
    undo.defer(() => clearTimeout(timer))
    undo.defer(
      needs.progress.watchDecisionDeadline(session.conversationId, decisionId, () => followDeadline()),
    )
    undo.defer(env.closing.add(`the card ${decisionId}`, stopRun))
    undo.defer(listen(run.handle.abortController.signal, stopRun))
    if (fields.signal) undo.defer(listen(fields.signal, stopCall))

    emitInteractiveStatus(run, fields.line)
    if (!run.handle.mayAct()) stopRun()
    else if (fields.signal?.aborted) stopCall()
    else followDeadline()
    return request
  }

  return {
    pendingInteractiveRequests,
    openRequest,
    waitForInteractiveAnswer: async (run, fields) => openRequest(run, fields).answered,

    clearPendingRequestsForConversation(conversationId, resolution = 'aborted', isMeant = () => true) {
      for (const request of [...pendingInteractiveRequests].filter(isMeant)) {
        const { run } = request
        const ids = [run.conversationId, run.sessionId]
        if (conversationId && ids.includes(conversationId)) request.abort(resolution)
      }
    },
  }
}

function listen(signal: AbortSignal, act: () => void): () => void {
  signal.addEventListener('abort', act, { once: true })
  return () => signal.removeEventListener('abort', act)
}
