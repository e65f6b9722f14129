import { userWordsOf } from '../../../contracts/conversation/injectedPromptContext.ts'
import type { UserId } from '../../base/installation/userId.ts'
import { sortByTime } from '../../base/transcript/sortByTime.ts'
import type { SessionHistory } from './sessionHistory.ts'
import type { SessionMetadataStore } from './sessionMetadata.ts'
import { type TranscriptEntry, wordsOfUser } from './transcriptEntry.ts'

/** The user's words may reach the transcript a moment before the turn is counted as begun. */
const TOLERANCE_MS = 1000

/** A turn that may have ended before the agent program had stored anything of it. */
export interface FailedTurn {
  runId: string
  userMessage?: string
  error?: string
  /** Its user has ended it, so that there is no failure to tell. */
  isStopped?: boolean
  /** The agent has not got the user's words yet. */
  isUnheard?: boolean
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
  /** Whether the agent program has kept what the user said in the turn. */
  isTurnStored(projectName: string, sessionId: string, turn: FailedTurn, userId?: UserId): Promise<boolean>
  /** Those whose words the agent doesn't know, in the order in which they ended. */
  findUnheardTurns(projectName: string, sessionId: string, userId?: UserId): Promise<FailedTurn[]>
  /** A later prompt has brought their words. */
  noteHeardTurns(
    projectName: string,
    sessionId: string,
    runIds: readonly string[],
    userId?: UserId,
  ): Promise<boolean>
  /** For a conversation that goes on under another id. */
  moveFailedTurns(projectName: string, from: string, to: string, userId?: UserId): Promise<void>
}

export function createFailedTurns({
  getSessionMetadata,
  changeSessionMetadata,
  getRecentSessionMessages,
}: Pick<SessionMetadataStore, 'getSessionMetadata' | 'changeSessionMetadata'> &
  Pick<SessionHistory, 'getRecentSessionMessages'>): FailedTurns {
  const failedTurnsOf = async (projectName: string, sessionId: string, userId: UserId) =>
    (await getSessionMetadata(projectName, sessionId, userId))?.failedTurns ?? []

  return {
    async upsertSessionFailedTurn(projectName, sessionId, turn, userId) {
      if (!projectName || !sessionId || !turn.runId) return false
      return changeSessionMetadata(projectName, sessionId, userId, (entry) => {
        const others = (entry?.failedTurns ?? []).filter((known) => known.runId !== turn.runId)
        return { ...entry, failedTurns: [...others, turn] }
      })
    },

    async isTurnStored(projectName, sessionId, turn, userId) {
      const { entries } = await getRecentSessionMessages(projectName, sessionId, userId)
      return !restoreFailedTurns(entries, [turn]).some(isRestoredFrom(turn))
    },

    async findUnheardTurns(projectName, sessionId, userId) {
      const turns = await failedTurnsOf(projectName, sessionId, userId)
      const unheard = turns.filter(({ isUnheard }) => isUnheard)
      if (unheard.length === 0) return []
      // The program may have written them down late.
      const { entries } = await getRecentSessionMessages(projectName, sessionId, userId)
      return unheard.filter((turn) => entries.some(isRestoredFrom(turn)))
    },

    noteHeardTurns: (projectName, sessionId, runIds, userId) =>
      changeSessionMetadata(projectName, sessionId, userId, (entry) => {
        if (!entry?.failedTurns) return undefined
        const failedTurns = entry.failedTurns.map(({ isUnheard, ...turn }) =>
          isUnheard && !runIds.includes(turn.runId) ? { ...turn, isUnheard } : turn,
        )
        return { ...entry, failedTurns }
      }),

    async moveFailedTurns(projectName, from, to, userId) {
      const moved = await failedTurnsOf(projectName, from, userId)
      if (moved.length === 0) return
      await changeSessionMetadata(projectName, to, userId, (entry) => ({
        ...entry,
        failedTurns: [...moved, ...(entry?.failedTurns ?? [])],
      }))
      await changeSessionMetadata(projectName, from, userId, (entry) => ({ ...entry, failedTurns: [] }))
    },
  }
}

const restoredId = ({ runId }: FailedTurn) => `${runId}:user`
const isRestoredFrom =
  (turn: FailedTurn) =>
  ({ uuid }: TranscriptEntry) =>
    uuid === restoredId(turn)

/**
 * Puts what is missing of failed turns back in its place in time: the user's words, unless the transcript
 * has them, and the failure, unless the user has stopped the turn. Doing it twice adds nothing.
 */
export function restoreFailedTurns(
  messages: readonly TranscriptEntry[],
  failedTurns: readonly FailedTurn[] = [],
): TranscriptEntry[] {
  const restored = [...messages]
  for (const turn of failedTurns) {
    const { runId, userMessage, error, isStopped, startedAt, completedAt } = turn
    // An agent that is stopped while it starts may still write them down.
    const latest = timeOf(completedAt) + (isStopped ? TOLERANCE_MS : 0)
    // A work's or a duty's are the host's, and the transcript has them if anything had begun.
    const words = userWordsOf(userMessage)
    const isStored = (entry: TranscriptEntry) =>
      timeOf(entry.timestamp) >= timeOf(startedAt) - TOLERANCE_MS &&
      timeOf(entry.timestamp) <= latest &&
      userWordsOf(wordsOfUser(entry)) === words
    if (words && !restored.some(isStored)) {
      const message = { role: 'user', content: words }
      restored.push({ uuid: restoredId(turn), timestamp: startedAt, message })
    }
    const uuid = `${runId}:failure`
    if (isStopped || restored.some((entry) => entry.uuid === uuid)) continue
    restored.push({ uuid, timestamp: completedAt, isRunFailure: true, content: error, runId })
  }
  return sortByTime(restored)
}

/**
 * What a branch has in common with a history: up to which message of the transcript, and which stopped turns before it
 * and behind it. People may branch at their words in such a turn, too, or at a failure.
 */
export function findCommonPart(
  history: readonly TranscriptEntry[],
  failedTurns: readonly FailedTurn[],
  messageId: string,
): { lastStoredId: string; stoppedBefore: FailedTurn[]; stoppedBehind: FailedTurn[] } {
  const common = history.slice(0, history.findIndex(({ uuid }) => uuid === messageId) + 1)
  const isStored = ({ uuid, message }: TranscriptEntry) =>
    Boolean(message && uuid) && !failedTurns.some((turn) => restoredId(turn) === uuid)
  const last = common.findLastIndex(isStored)
  const stoppedIn = (part: readonly TranscriptEntry[]) =>
    failedTurns.filter((turn) => turn.isStopped && part.some(isRestoredFrom(turn)))
  return {
    lastStoredId: String(common[last]?.uuid ?? messageId),
    stoppedBefore: stoppedIn(common.slice(0, last + 1)),
    stoppedBehind: stoppedIn(common.slice(last + 1)),
  }
}

const timeOf = (timestamp: unknown) => (typeof timestamp === 'string' ? Date.parse(timestamp) : Number.NaN)
