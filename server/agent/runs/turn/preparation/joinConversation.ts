import type { LiveSessions } from '../../../live/sessions/index.ts'
import type { OpenRun, Turn } from '../openRun.ts'

export interface JoinNeeds {
  live: { sessionRuntimeRegistry: Pick<LiveSessions<Turn>['sessionRuntimeRegistry'], 'trackInputCapture'> }
}

/**
 * Lets a run go on in the session of the one that begins the conversation. Whoever is quick says more before the agent
 * has named that session, and their page can't ask for it.
 */
export type JoinConversation = (run: OpenRun, beginner: OpenRun) => Promise<void>

export function createJoinConversation(needs: JoinNeeds): JoinConversation {
  return async (run, beginner) => {
    const { request, handle, protection, runtime30 } = run
    if (run.latestProviderConversationRef) return
    if (!beginner.latestProviderConversationRef) {
      await Promise.race([beginner.sessionNamed.promise, beginner.protection.runPostCaptureSettled])
    }
    const sessionId = beginner.latestProviderConversationRef
    if (!sessionId) return
    const session = {
      providerConversationRef: sessionId,
      sessionId,
      resume: true,
      resumeMode: 'resume_by_id',
    }
    Object.assign(request, session)
    run.latestProviderConversationRef = sessionId
    runtime30.telemetry.meta.providerConversationRef = sessionId
    handle.addAlias(sessionId)
    // The page's next message names the session, and nothing else.
    needs.live.sessionRuntimeRegistry.trackInputCapture(sessionId, protection.runPostCaptureSettled)
  }
}
