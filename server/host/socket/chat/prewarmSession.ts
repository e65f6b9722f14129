/*
 * Prepares a spare agent session before the user has sent anything. The page's options are
 * sanitized first, then the runtime is configured for the user, and only then is the spare
 * requested with the sanitized options. An error in any of these steps ends as a warning in the
 * log, so the caller isn't failed by it.
 */
import type { CommandSessionGuard } from '../../../agent/runs/guard/index.ts'
import type { AgentEngineAdapter } from '../../../agent/runs/request/engine/engineAdapter.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { ChatSocket } from '../chatSocket.ts'
import type { PageOptions } from './pageMessages.ts'
import type { StartTurnNeeds } from './startTurn.ts'

export interface PrewarmNeeds extends Pick<StartTurnNeeds, 'identity' | 'settings'> {
  runs: Pick<AgentEngineAdapter, 'prepareSpareSession'> &
    Pick<CommandSessionGuard, 'sanitizeCommandSessionOptions'>
}

/** Has an agent process ready for the workspace that the user looks at. The page never hears of it. */
export async function prewarmSession(
  log: Log,
  needs: PrewarmNeeds,
  { user, clientInstanceId }: ChatSocket,
  given: PageOptions,
): Promise<void> {
  try {
    const { userId } = user
    // `sessionId` and `resume` come after the spread and override what the page named: a spare
    // belongs to no conversation yet.
    const { options } = await needs.runs.sanitizeCommandSessionOptions(
      { ...given, sessionId: null, resume: false, clientInstanceId },
      { source: 'ws:prewarm-session', userId },
    )
    if (!options.projectPath) return
    const userContext = needs.identity.buildRuntimeUserContext(user)
    await needs.settings.ensureAgentRuntimeConfigured(userContext)
    // User, trigger and channel are spread after `options` and therefore win over equal keys in
    // it. Whatever else the call returns goes into the log line below.
    const { prepared, reason, ...memory } = await needs.runs.prepareSpareSession({
      ...{ ...options, userId, userContext, triggerType: 'interactive', channel: 'interactive' },
      ...{ conversationId: null, providerConversationRef: null },
    })
    log.info('🔥 Spare prewarm request:', {
      ...{ workspace: options.projectName, prepared, ...memory },
      ...(!prepared && { reason }),
    })
  } catch (error) {
    log.warn('[SparePool] prewarm request degraded:', messageOf(error))
  }
}
