/*
 * Keeps the guests of a session's room in the participants of its metadata entry. A call checks
 * the names, the room switch and the guest's form before it touches the metadata; all else happens
 * in the callback given to changeSessionMetadata, which gets the current entry and returns the new
 * one. The answer's two variables are filled in there, so they hold only after the await.
 */
import { isDeepStrictEqual } from 'node:util'
import type { RoomParticipant } from '../../agent/rooms/participants.ts'
import { type UserId, userIdText } from '../catalogue/workspace.ts'
import { refusal } from './errors.ts'
import type { SessionMetadataFile } from './sessionMetadata.ts'
import type { SessionTranscripts } from './sessionTranscripts.ts'

/** Somebody in a session's room; `id` is missing only for the assistant. */
export type Participant = RoomParticipant

export interface SessionParticipantsNeeds {
  rooms: {
    isSessionRoomEnabled(): boolean
    /** A guest in the form in which it is kept; fails for anybody else. */
    normalizeGuestParticipant(participant: unknown): Participant
  }
}

export interface SessionParticipants {
  /** Adds a guest to the session's room, or brings what is known about the guest up to date. */
  upsertSessionParticipant(
    projectName: string,
    sessionId: string,
    participant: unknown,
    userId?: UserId,
  ): Promise<{ participant: Participant; added: boolean }>
}

export function createSessionParticipants(
  needs: SessionParticipantsNeeds,
  { changeSessionMetadata }: Pick<SessionMetadataFile, 'changeSessionMetadata'>,
  { getSessionTranscriptFiles }: Pick<SessionTranscripts, 'getSessionTranscriptFiles'>,
): SessionParticipants {
  return {
    async upsertSessionParticipant(projectName, sessionId, given, userId) {
      if (!projectName || !sessionId) throw refusal('ROOM_SCOPE_REQUIRED')
      if (!needs.rooms.isSessionRoomEnabled()) throw refusal('ROOM_DISABLED')
      let participant = needs.rooms.normalizeGuestParticipant(given)
      let added = false

      await changeSessionMetadata(projectName, sessionId, userId, async (entry) => {
        // A session without an entry still counts as existing when it has a transcript; the files
        // are looked up only in that case.
        if (!entry && (await getSessionTranscriptFiles(projectName, sessionId, userId)).length === 0) {
          throw refusal('SESSION_NOT_FOUND')
        }
        // Without a user id the founder is 'default', so a guest of kind user with that id is
        // refused too.
        const founderOfKind: Record<string, string | null | undefined> = {
          employee: entry?.employeeId,
          user: userIdText(userId) ?? 'default',
        }
        if (participant.id !== null && founderOfKind[participant.kind] === participant.id) {
          throw refusal('FOUNDER_PARTICIPANT')
        }
        const guests = (entry?.participants ?? []) as Participant[]
        const index = guests.findIndex(({ kind, id }) => kind === participant.kind && id === participant.id)
        // For a new guest the index is -1, which reads as undefined here.
        const known = guests[index]
        if (!known) {
          added = true
          return { ...entry, participants: [...guests, participant] }
        }
        // The first joinedAt is kept, so a repeated call with the same data compares equal below
        // and returns no new entry.
        participant = { ...participant, joinedAt: known.joinedAt }
        if (isDeepStrictEqual(known, participant)) return undefined
        return { ...entry, participants: guests.with(index, participant) }
      })
      return { participant, added }
    },
  }
}
