/*
 * Joins what a session's record says with what the metadata store knows about it, giving one entry
 * for a list. The participants are derived from both and then pass through the assistant's part,
 * which has the last word on them.
 */
import { type UserId, userIdText } from '../catalogue/workspace.ts'
import type { AssistantSessionsNeeds } from './assistantSessions.ts'
import type { SessionMetadata } from './sessionMetadata.ts'
import type { Participant } from './sessionParticipants.ts'
import type { SessionRecord } from './sessionRecord.ts'

export interface ListedSessionNeeds extends AssistantSessionsNeeds {
  rooms: {
    /** The user and the session's employee, and then the guests when there are rooms. */
    deriveSessionParticipants(
      session: SessionRecord,
      entry: SessionMetadata | undefined,
      userId: string,
    ): Participant[]
  }
}

/** A session as lists show it. What isn't known is left out. */
export interface ListedSession extends SessionRecord {
  isLightweight?: true
  displayName?: string
  displayNameSource?: string
  origin?: { kind: string; workId?: string }
  progressSentence?: string
  progressUpdatedAt?: string
  participants: Participant[]
}

export function toListedSession(
  needs: ListedSessionNeeds,
  session: SessionRecord,
  entry: SessionMetadata | undefined,
  userId: UserId,
): ListedSession {
  const { displayName, displayNameSource, origin, progressSentence, progressUpdatedAt } = entry ?? {}
  // Without a text for the user's id, the participants are derived for 'default'.
  const participants = needs.rooms.deriveSessionParticipants(session, entry, userIdText(userId) ?? 'default')
  // A falsy value spreads to nothing, so its key is absent instead of undefined. The time of the
  // progress goes only with a sentence: if that is blank, both are missing. The sentence itself is
  // kept untrimmed.
  return {
    ...session,
    ...(displayName && { displayName }),
    ...(displayNameSource && { displayNameSource }),
    ...(origin?.kind && { origin }),
    ...(progressSentence?.trim() && {
      progressSentence,
      ...(progressUpdatedAt && { progressUpdatedAt }),
    }),
    participants: needs.assistant.mivoParticipants(session.id, participants),
  }
}
