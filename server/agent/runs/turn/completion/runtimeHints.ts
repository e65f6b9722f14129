import type { SessionState } from '../../../../workspaces/sessions/index.ts'
import type { OpenRun } from '../openRun.ts'

export interface RuntimeHintsNeeds {
  sessions: Pick<SessionState, 'getSessionContext' | 'updateConversationContext'>
}

/**
 * What a new conversation has turned out to need is kept under the id that it began with. Its next turn asks under
 * that of the agent's session.
 */
export async function carryRuntimeHints({ sessions }: RuntimeHintsNeeds, run: OpenRun): Promise<void> {
  const { conversationId, latestProviderConversationRef: sessionId } = run
  if (!sessionId || sessionId === conversationId) return
  const known = await sessions.getSessionContext(conversationId)
  if (!known?.runtimeHints) return
  const { runtimeHints, projectName, projectPath } = known
  await sessions.updateConversationContext(sessionId, (context) => ({
    ...{ ...context, ...(projectName && { projectName }), ...(projectPath && { projectPath }) },
    runtimeHints: { ...context.runtimeHints, ...runtimeHints },
    lastActivity: Date.now(),
  }))
}
