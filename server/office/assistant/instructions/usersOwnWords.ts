/*
 * Checks a quote against the user's message of the current turn and the user-role messages shown
 * lately in the same session. Both are gathered anew on each call and the comparison is left to
 * quoteAnchored. The session only adds to the turn, so a turn without one, or whose session can't
 * be read, is still judged by its own message.
 */
import { userWordsOf } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { visibleText } from '../../../agent/rooms/context/recentRoomContext.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Sessions } from '../../../workspaces/sessions/index.ts'
import type { WorkContext } from '../../work/index.ts'
import { quoteAnchored } from '../../work/words/userIntent.ts'

export interface OwnWordsNeeds {
  sessions: Pick<Sessions, 'getRecentSessionMessages' | 'getSessionIdentity'>
}

/**
 * Whether the user has said it in this conversation: not the host, no file, no tool, and no program that talks in the
 * user's name.
 */
export type IsInUsersWords = (quote: string, turn: WorkContext) => Promise<boolean>

export function createIsInUsersWords(log: Log, needs: OwnWordsNeeds): IsInUsersWords {
  async function listSaid({ projectName, sessionId, userId }: WorkContext): Promise<string[]> {
    if (!projectName || !sessionId || userId === null) return []
    try {
      const identity = await needs.sessions.getSessionIdentity(projectName, sessionId, userId)
      // Here a user role doesn't prove that a person typed the text, so stored messages don't
      // count; the current turn's message still does.
      if (identity?.origin?.kind === 'client') return []
      const { entries } = await needs.sessions.getRecentSessionMessages(projectName, sessionId, userId)
      return entries.flatMap((entry) => {
        const shown = visibleText(entry)
        return shown?.role === 'user' ? [shown.content] : []
      })
    } catch (error) {
      log.warn('[StandingInstructions] Only the words of this turn count:', messageOf(error))
      return []
    }
  }

  return async (quote, turn) => {
    const said = [userWordsOf(turn.userMessage), ...(await listSaid(turn))]
    return quoteAnchored(quote, said.filter(Boolean))
  }
}
