/*
 * Branches a session in two steps: the transcript is forked first, then metadata is written under
 * the id that the fork returned. If the fork fails, no metadata is written. The title goes to
 * both, and what the new session takes over from its source is chosen here.
 */
import { basename } from 'node:path'
import type { UserId } from '../catalogue/workspace.ts'
import { type AssistantSessionsNeeds, currentSessionId } from './assistantSessions.ts'
import { forkError } from './errors.ts'
import type { ForkSessionTranscript } from './sessionFork.ts'
import { isBound } from './sessionIdentity.ts'
import type { SessionMetadataFile } from './sessionMetadata.ts'
import type { SessionTranscripts } from './sessionTranscripts.ts'

interface Parts
  extends Pick<SessionMetadataFile, 'loadSessionMetadata' | 'updateSessionMetadata'>,
    Pick<SessionTranscripts, 'getSessionTranscriptFiles'> {
  forkSessionTranscript: ForkSessionTranscript
}

export interface Branching {
  /** A new session that has everything up to a message in common with this one, and goes its own way. */
  forkProjectSession(
    projectName: string,
    sessionId: string,
    branch: { upToMessageId: string; title: string },
    userId?: UserId,
  ): Promise<{ sessionId: string }>
}

export function createBranching(needs: AssistantSessionsNeeds, parts: Parts): Branching {
  return {
    async forkProjectSession(projectName, givenId, { upToMessageId, title }, userId) {
      // From here on the current id counts, also in `forkedFrom`: a branch of a continued
      // conversation refers to the id it goes by now.
      const sessionId = currentSessionId(needs, projectName, givenId)
      const files = await parts.getSessionTranscriptFiles(projectName, sessionId, userId)
      // A session can have several files; the one to fork bears exactly its id. For session `abc`
      // that is `abc.jsonl`.
      const transcriptFile = files.find((file) => basename(file) === `${sessionId}.jsonl`)
      if (!transcriptFile) throw forkError('SESSION_FORK_SOURCE_NOT_FOUND', 'Session transcript not found')

      // Undefined for a session without an entry. The branch then gets its title and its source,
      // but neither employee nor model.
      const source = (await parts.loadSessionMetadata(projectName, userId))[sessionId]
      const branch = await parts.forkSessionTranscript({ transcriptFile, sessionId, upToMessageId, title })
      await parts.updateSessionMetadata(
        projectName,
        branch.sessionId,
        {
          displayName: title,
          displayNameSource: 'fork',
          forkedFrom: { sessionId, messageUuid: upToMessageId },
          // Otherwise the branch's first message would bind it anew.
          ...(isBound(source) && {
            employeeId: source!.employeeId ?? null,
            employeeName: source!.employeeName ?? null,
          }),
          ...(source?.model && { model: source.model }),
        },
        userId,
      )
      return branch
    },
  }
}
