import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Sessions } from '../../../../workspaces/sessions/index.ts'
import type { SDKMessage } from '../../../live/agentSdk.ts'
import { normalizeAssistantApiError } from '../../agentErrors.ts'
import { extractPlainTextFromContent } from '../messages/messageContent.ts'
import type { Turn } from '../openRun.ts'

export interface UntoldFailureNeeds {
  sessions: Pick<Sessions, 'getRecentSessionMessages'>
}

/**
 * The agent program has been seen to write into its transcript that a call of the AI service had failed, and to tell
 * nobody. Finds such words when they are the last ones, and later than the last sign of the program.
 */
export type FindUntoldFailure = (
  turn: Turn,
  heardAt: number,
) => Promise<ReturnType<typeof normalizeAssistantApiError>>

export function createFindUntoldFailure(log: Log, { sessions }: UntoldFailureNeeds): FindUntoldFailure {
  return async ({ projectName, sessionId, userId, built }, heardAt) => {
    if (!projectName || !sessionId) return null
    try {
      const { entries } = await sessions.getRecentSessionMessages(projectName, sessionId, userId)
      const last = entries.at(-1)
      if (last?.isApiErrorMessage !== true || !(Date.parse(String(last.timestamp)) > heardAt)) return null
      const { message, error = 'unknown', apiErrorStatus: api_error_status } = last
      const report = { type: 'assistant', message, error, api_error_status } as unknown as SDKMessage
      const text = extractPlainTextFromContent((message as { content?: unknown }).content)
      return normalizeAssistantApiError(report, text, built.resolvedAgentConfig.source === 'kavro')
    } catch (error) {
      log.warn('[AgentDiag] The transcript of a silent agent is not readable:', messageOf(error))
      return null
    }
  }
}
