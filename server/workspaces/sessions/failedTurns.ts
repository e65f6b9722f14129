import { userWordsOf } from '../../../contracts/conversation/injectedPromptContext.ts'
import type { UserId } from '../../base/installation/userId.ts'
import { sortByTime } from '../../base/transcript/sortByTime.ts'
import type { SessionMetadataStore } from './sessionMetadata.ts'
import { type TranscriptEntry, wordsOfUser } from './transcriptEntry.ts'

/** The user's words may reach the transcript a moment before the turn is counted as begun. */
const TOLERANCE_MS = 1000

/** A turn that may have failed before the agent program had stored anything of it. */
export interface FailedTurn {
  runId: string
  userMessage?: string
  error?: string
  startedAt?: string
  completedAt?: string
}

export interface FailedTurns {
  upsertSessionFailedTurn(
    projectName: string,
    sessionId: string,
    turn: FailedTurn,
    userId?: UserId,
  ): Promise<boolean>
}

export function createFailedTurns({
  changeSessionMetadata,
}: Pick<SessionMetadataStore, 'changeSessionMetadata'>): FailedTurns {
  return {
    async upsertSessionFailedTurn(projectName, sessionId, turn, userId) {
      if (!projectName || !sessionId || !turn.runId) return false
      return changeSessionMetadata(projectName, sessionId, userId, (entry) => {
        const others = (entry?.failedTurns ?? []).filter((known) => known.runId !== turn.runId)
        return { ...entry, failedTurns: [...others, turn] }
      })
    },
  }
}

/**
 * Puts what is missing of failed turns back in its place in time: the user's words, unless the transcript
 * has them, and the failure. Doing it twice adds nothing.
 */
export function restoreFailedTurns(
  messages: readonly TranscriptEntry[],
  failedTurns: readonly FailedTurn[] = [],
): TranscriptEntry[] {
  const restored = [...messages]
  for (const { runId, userMessage, error, startedAt, completedAt } of failedTurns) {
    // A work's or a duty's are the host's, and the transcript has them if anything had begun.
    const words = userWordsOf(userMessage)
    const isStored = (entry: TranscriptEntry) =>
      timeOf(entry.timestamp) >= timeOf(startedAt) - TOLERANCE_MS &&
      timeOf(entry.timestamp) <= timeOf(completedAt) &&
      userWordsOf(wordsOfUser(entry)) === words
    if (words && !restored.some(isStored)) {
      const message = { role: 'user', content: words }
      restored.push({ uuid: `${runId}:user`, timestamp: startedAt, message })
    }
    const uuid = `${runId}:failure`
    if (restored.some((entry) => entry.uuid === uuid)) continue
    restored.push({ uuid, timestamp: completedAt, isRunFailure: true, content: error, runId })
  }
  return sortByTime(restored)
}

const timeOf = (timestamp: unknown) => (typeof timestamp === 'string' ? Date.parse(timestamp) : Number.NaN)
