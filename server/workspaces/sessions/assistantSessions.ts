import type { Participant } from './sessionIdentity.ts'
import type { TranscriptEntry } from './transcriptEntry.ts'

export interface AssistantSessionsNeeds {
  assistant: {
    /** What is recorded about a conversation that the assistant began by itself. */
    sessionVisibility(sessionId: string): { canonicalId: string; projectName: string | null } | null
    /** One look at all of them: false for those that the user has not been shown yet. */
    sessionVisibilitySnapshot(): { isVisible(sessionId: string): boolean }
    /** Tells which entries of such a conversation are the assistant's own doing. */
    annotateSessionEntry(sessionId: string, entry: TranscriptEntry): TranscriptEntry
    /** Adds the assistant to the participants of a conversation that it began. */
    mivoParticipants(sessionId: string, participants: Participant[]): Participant[]
  }
}

/** A conversation that the assistant continues under a new id is still the same one. */
export function currentSessionId(
  needs: AssistantSessionsNeeds,
  projectName: string,
  sessionId: string,
): string {
  const known = needs.assistant.sessionVisibility(sessionId)
  return known?.canonicalId && known.projectName === projectName ? known.canonicalId : sessionId
}
