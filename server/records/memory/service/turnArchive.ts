import { createKeyedTurns } from '../../../base/async/createTurns.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { MemorySources } from '../governance/memoryDiff.ts'
import { archiveMessages, messagesOfTurn } from './archiveMessages.ts'
import { preferenceMessages } from './archivePolicy.ts'
import type { CreateConversationSession } from './conversationSession.ts'
import type { OpenVikingServices } from './memoryServices.ts'
import { isOpenVikingAuthError } from './openVikingErrors.ts'

export interface TurnArchiveNeeds {
  /** Which session of the memory service belongs to a conversation; forgotten with the process. */
  runs: {
    getOpenVikingSessionRef(conversationId: string): string | null
    setOpenVikingSessionRef(conversationId: string, sessionRef: string): void
  }
}

/** What somebody and the agent have said in a turn that is over. */
export interface FinishedTurn {
  projectName: string | null
  /** The agent's session, which is the conversation's lasting id. */
  sessionId: string
  userMessage: string
  assistantMessage: string
  runCompletedAt: string
  /** The session of the memory service that was begun beside the first search. */
  memorySession: Promise<string | null> | null
}

export interface TurnArchive {
  /**
   * Tells the memory service of a turn: what the user likes, and the turn itself. It goes on beside everything else,
   * each conversation in its own order, until the conversation is deleted or the server stops.
   */
  archiveTurn(turn: FinishedTurn, services: OpenVikingServices): void
}

interface Job extends Pick<FinishedTurn, 'projectName' | 'sessionId'> {
  readonly stop: AbortController
}

export function createTurnArchive(
  { log, closing, departures }: Pick<Environment, 'closing' | 'departures' | 'log'>,
  needs: TurnArchiveNeeds,
  createSession: CreateConversationSession,
  { backfillSources }: Pick<MemorySources, 'backfillSources'>,
): TurnArchive {
  const inTurn = createKeyedTurns()
  const jobs = new Set<Job>()

  function giveUp(isMeant: (job: Job) => boolean): void {
    for (const job of jobs) if (isMeant(job)) job.stop.abort()
  }
  departures.conversation.add(({ sessionIds }) => giveUp((job) => sessionIds.includes(job.sessionId)))
  departures.workspace.add(({ projectName }) => giveUp((job) => job.projectName === projectName))
  closing.add('what the memory service is being told', () => giveUp(() => true))

  async function archive(turn: FinishedTurn, services: OpenVikingServices, signal: AbortSignal) {
    const { sessionId, userMessage, memorySession } = turn
    const { archiveEnabled, incrementalWriteEnabled } = services.config.memory
    const messages = [
      ...(incrementalWriteEnabled ? preferenceMessages(userMessage) : []),
      ...(archiveEnabled ? messagesOfTurn(turn) : []),
    ]
    if (messages.length === 0) return null
    const keepSession = (ref: string) => needs.runs.setOpenVikingSessionRef(sessionId, ref)
    const known = needs.runs.getOpenVikingSessionRef(sessionId) ?? (await memorySession)
    signal.throwIfAborted()
    if (known) keepSession(known)
    return archiveMessages(services, createSession, { messages, known, keepSession, signal })
  }

  async function carryOut(job: Job, turn: FinishedTurn, services: OpenVikingServices): Promise<void> {
    const { signal } = job.stop
    try {
      const archived = await inTurn(job.sessionId, async () => {
        signal.throwIfAborted()
        return archive(turn, services, signal)
      })
      if (!archived?.taskId) return
      const { taskId, sessionRef, archiveUri } = archived
      const { client } = services
      const { sessionId: conversationId, projectName: workspaceId } = job
      const source = { client, taskId, sessionRef, archiveUri, conversationId, workspaceId }
      await backfillSources(source, signal)
    } catch (error) {
      // The client has said that its key was refused.
      if (signal.aborted || isOpenVikingAuthError(error)) return
      log.warn('[OpenViking] A turn was not archived:', messageOf(error))
    } finally {
      jobs.delete(job)
    }
  }

  return {
    archiveTurn(turn, services) {
      const { archiveEnabled, incrementalWriteEnabled } = services.config.memory
      if (!(archiveEnabled || incrementalWriteEnabled) || !services.client.isConfigured()) return
      const { projectName, sessionId } = turn
      const job = { projectName, sessionId, stop: new AbortController() }
      jobs.add(job)
      void carryOut(job, turn, services)
    },
  }
}
