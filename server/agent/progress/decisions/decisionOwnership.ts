import { foreignDecision } from '../errors.ts'
import type { DecisionOwner } from '../state/progressEvent.ts'

/** From where an answer comes. */
export interface DecisionCaller {
  userId?: string | number | null
  projectName?: string | null
  workspaceId?: string | null
  conversationId?: string | null
  providerConversationRef?: string | null
  sessionId?: string | null
  /** The turn that the answer is for, when the caller names one. */
  decisionRunId?: string | null
}

export type AssertDecisionOwnership = (
  record: { owner?: DecisionOwner | null },
  caller: DecisionCaller,
) => void

/** Only whose turn it is may answer, from the workspace and the conversation in which it waits. */
export const createAssertDecisionOwnership =
  (resolve: (id: string) => string): AssertDecisionOwnership =>
  ({ owner }, caller) => {
    const id = caller.conversationId || caller.providerConversationRef || caller.sessionId
    const isTheirs =
      !!owner &&
      !!id &&
      owner.userId === String(caller.userId) &&
      owner.workspaceId === (caller.projectName || caller.workspaceId || null) &&
      owner.conversationId === resolve(id) &&
      (!caller.decisionRunId || owner.runId === caller.decisionRunId)
    if (!isTheirs) throw foreignDecision()
  }
