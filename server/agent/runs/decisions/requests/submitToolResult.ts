import type { Log } from '../../../../base/log.ts'
import { decisionAnswerFingerprint } from '../../../progress/decisions/decisionAnswers.ts'
import type {
  AssertDecisionOwnership,
  Decision,
  DecisionCaller,
  ProgressReading,
} from '../../../progress/index.ts'
import type { ToolResultPayload, ToolResultRequest } from '../../request/runRequest.ts'
import { createInteractiveRequestExpiredError, foreignRequest } from '../errors.ts'
import { toAnswer } from '../questions/answers.ts'
import type { InteractiveRequests, PendingInteractiveRequest } from './interactiveRequests.ts'

export interface SubmitNeeds {
  progress: Pick<ProgressReading, 'readProgressDecisionRecord'> & {
    assertDecisionOwnership: AssertDecisionOwnership
  }
}

interface Parts extends Pick<InteractiveRequests, 'pendingInteractiveRequests'> {
  normalizeToolResultRequest(payload: ToolResultPayload): ToolResultRequest
}

/** An id that the model's side gives to a tool call. */
const RAW_INTERACTION_TOOL_ID_PATTERN = /^(toolu|call)_[\w-]+$/

/** Hands a page's answer to the card that waits for it. */
export function createSubmitToolResult(log: Log, needs: SubmitNeeds, parts: Parts) {
  const pending = () => [...parts.pendingInteractiveRequests]

  return async (payload: ToolResultPayload): Promise<void> => {
    const caller = parts.normalizeToolResultRequest(payload)
    const answer = toAnswer(payload.content)
    const { conversationId } = caller
    const id = caller.decisionId || caller.toolCallId
    if (!id) throw createInteractiveRequestExpiredError(null)

    const { progress } = needs
    const named = pending().filter((request) => request.decisionId === id || request.toolUseId === id)
    const theirs = named.find((request) => isTheirs(request, caller))
    if (theirs) return theirs.answer(answer)
    if (named.length > 0) throw foreignRequest()

    // The id may be of a call that shares the card of another one.
    const decision = conversationId && progress.readProgressDecisionRecord(conversationId, id)
    if (!decision) {
      const question = findQuestion(id, caller)
      if (question) return question.answer(answer)
      throw createInteractiveRequestExpiredError(id)
    }
    progress.assertDecisionOwnership(decision, callerOf(caller))
    const request = pending().find((waiting) => isAbout(waiting, decision))
    if (request) return request.answer(answer)
    // A second click, or a page that was cut off before it heard that its answer had arrived.
    if (decision.answerFingerprint === decisionAnswerFingerprint(answer)) return
    throw createInteractiveRequestExpiredError(id)
  }

  /**
   * The page may know a question by the agent's own call of the question tool. A permission is never looked up
   * so: the late answer to one card would allow another call.
   */
  function findQuestion(id: string, caller: ToolResultRequest): PendingInteractiveRequest | null {
    if (!RAW_INTERACTION_TOOL_ID_PATTERN.test(id)) return null
    const [question, ...others] = pending().filter(
      (request) => request.kind === 'question' && isTheirs(request, caller),
    )
    if (!question || others.length > 0) return null
    question.run.progressRuntime?.waitAlias(question.decisionId, id)
    log.info('[AgentDiag] Mapped raw interaction tool id to pending synthetic request', {
      rawId: id,
      resolvedId: question.toolUseId,
      conversationId: question.run.conversationId,
    })
    return question
  }

  function isTheirs(request: PendingInteractiveRequest, caller: ToolResultRequest): boolean {
    try {
      needs.progress.assertDecisionOwnership(request, callerOf(caller))
      return true
    } catch {
      return false
    }
  }
}

const callerOf = (request: ToolResultRequest): DecisionCaller => ({
  userId: request.userId ?? null,
  projectName: request.projectName ?? null,
  workspaceId: request.workspaceId ?? null,
  conversationId: request.conversationId,
})

/** The same id may wait in two conversations at once. */
const isAbout = (request: PendingInteractiveRequest, { id, owner }: Decision) =>
  request.decisionId === id && request.owner.conversationId === owner.conversationId
