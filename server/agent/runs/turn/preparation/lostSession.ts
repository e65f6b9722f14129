import type { Environment } from '../../../../base/environment.ts'
import type { LiveSessions } from '../../../live/sessions/index.ts'
import { isResumed } from '../../request/runRequest.ts'
import { findAgentTranscript } from '../agentTranscript.ts'
import type { Turn } from '../openRun.ts'

export interface LostSessionNeeds {
  live: { sessionRuntimeRegistry: Pick<LiveSessions<Turn>['sessionRuntimeRegistry'], 'peekLive'> }
}

/**
 * Lets a turn begin anew when the agent has kept nothing of the session that it resumes, because it ended too early:
 * every attempt to go on there would fail. Only the end of the turn before tells.
 */
export type LeaveLostSession = (turn: Turn) => Promise<void>

export function createLeaveLostSession(
  env: Pick<Environment, 'log' | 'paths'>,
  needs: LostSessionNeeds,
): LeaveLostSession {
  return async (turn) => {
    const { request, userId, conversationId, built, latestProviderConversationRef: sessionId } = turn
    if (!sessionId || !isResumed(request) || needs.live.sessionRuntimeRegistry.peekLive(sessionId)) return
    if (await findAgentTranscript(env, userId, sessionId)) return
    env.log.warn('[AgentDiag] The session has no transcript and begins anew:', { conversationId, sessionId })
    delete built.options.resume
    Object.assign(request, { resumeMode: 'new', resume: false })
    turn.latestProviderConversationRef = null
  }
}
