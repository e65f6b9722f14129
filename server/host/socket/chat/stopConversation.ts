import type { AgentEngineAdapter } from '../../../agent/runs/request/engine/engineAdapter.ts'
import type { Sockets } from '../index.ts'

export interface StopNeeds {
  runs: Pick<AgentEngineAdapter, 'abortConversation'>
  sockets: Pick<Sockets, 'broadcastToUser'>
  work: {
    /** Keeps that the user wants a delegated work in one of these sessions to stop. Never fails. */
    recordExecutionSessionStop(stop: { sessionIds: readonly string[]; userId: string | number }): unknown
  }
}

export interface StopRequest {
  userId: string | number
  /** The ids by which the conversation may be known. */
  sessionIds: readonly unknown[]
  /** "reply" leaves the work in the background alone. */
  scope?: 'all' | 'reply'
  clientRequestId?: null
}

/** Stops a user's conversation and tells their pages. Whether there was something to stop. */
export type StopConversation = (request: StopRequest) => Promise<boolean>

export function createStopConversation(needs: StopNeeds): StopConversation {
  return async ({ userId: given, sessionIds, scope: mode = 'all', ...told }) => {
    const ids = [...new Set(sessionIds.filter((id): id is string => typeof id === 'string' && id !== ''))]
    if (ids.length === 0) return false
    const userId = toUserId(given)
    // Before the run ends, or whoever carries out the work would take the end for a failure.
    await needs.work.recordExecutionSessionStop({ sessionIds: ids, userId })
    for (const sessionId of ids) {
      if (!(await needs.runs.abortConversation(sessionId, { mode, userId }))) continue
      const message = { type: 'claude-complete', sessionId, reason: 'aborted', ...told }
      needs.sockets.broadcastToUser(userId, message)
      return true
    }
    return false
  }
}

/** Accounts have numbers, which some callers carry as text. */
export const toUserId = (id: string | number): string | number =>
  typeof id === 'string' && /^\d+$/.test(id) ? Number(id) : id
