import { isDeepStrictEqual } from 'node:util'
import { isTemporarySessionId } from '../../../contracts/conversation/isTemporarySessionId.ts'
import { isRecord } from '../../../contracts/isRecord.ts'
import type { RoomParticipant, Rooms } from '../../agent/rooms/index.ts'
import { textOf } from '../../base/data/jsonValues.ts'
import { type UserId, userIdText } from '../../base/installation/userId.ts'
import { refusal } from './errors.ts'
import type { SessionMetadata, SessionMetadataStore } from './sessionMetadata.ts'
import type { SessionTranscripts } from './sessionTranscripts.ts'

interface Beginning {
  employeeId?: string | null
  employeeName?: string | null
  /** What the page has called the session that it began, before the agent gave it a name. */
  clientSessionId?: string | null
}

interface Identity {
  employeeId: string | null
  employeeName: string | null
  origin: SessionMetadata['origin'] | null
  /** Whether the session was ever bound, be it to nobody. */
  recorded: boolean
}

/** Whose a session is and where it came from: written once, at its beginning, and never changed. */
export interface SessionIdentity {
  getSessionIdentity(projectName: string, sessionId: string, userId?: UserId): Promise<Identity | null>
  setSessionEmployeeBindingIfAbsent(
    projectName: string,
    sessionId: string,
    beginning: Beginning,
    userId?: UserId,
  ): Promise<boolean>
  /** The session that a page still calls by its own name, because it was away when the agent gave it one. */
  findSessionOfPage(projectName: string, clientSessionId: string, userId?: UserId): Promise<string | null>
  setSessionOriginIfAbsent(
    projectName: string,
    sessionId: string,
    origin: { kind?: unknown; workId?: unknown } | null,
    userId?: UserId,
  ): Promise<boolean>
}

export function createSessionIdentity({
  getSessionMetadata,
  loadSessionMetadata,
  changeSessionMetadata,
}: Pick<
  SessionMetadataStore,
  'getSessionMetadata' | 'loadSessionMetadata' | 'changeSessionMetadata'
>): SessionIdentity {
  return {
    async getSessionIdentity(projectName, sessionId, userId) {
      if (!sessionId) return null
      const entry = await getSessionMetadata(projectName, sessionId, userId)
      return {
        employeeId: entry?.employeeId ?? null,
        employeeName: entry?.employeeName ?? null,
        origin: entry?.origin ?? null,
        recorded: isBound(entry),
      }
    },

    async setSessionEmployeeBindingIfAbsent(projectName, sessionId, beginning, userId) {
      if (!sessionId) return false
      const { employeeId = null, employeeName = null, clientSessionId } = beginning
      return changeSessionMetadata(projectName, sessionId, userId, (entry) =>
        isBound(entry)
          ? undefined
          : { ...entry, employeeId, employeeName, ...(clientSessionId && { clientSessionId }) },
      )
    },

    async findSessionOfPage(projectName, clientSessionId, userId) {
      if (!isTemporarySessionId(clientSessionId)) return null
      const sessions = Object.entries(await loadSessionMetadata(projectName, userId, 'clientSessionId'))
      // A conversation that was cleared goes on as another, which is entered later.
      return sessions.findLast(([, entry]) => entry.clientSessionId === clientSessionId)?.[0] ?? null
    },

    async setSessionOriginIfAbsent(projectName, sessionId, given, userId) {
      if (!sessionId || !isRecord(given) || !given.kind) return false
      const origin = {
        kind: String(given.kind),
        ...(given.workId !== undefined && given.workId !== null && { workId: String(given.workId) }),
      }
      return changeSessionMetadata(projectName, sessionId, userId, (entry) =>
        entry?.origin ? undefined : { ...entry, origin },
      )
    },
  }
}

/** The field counts, also without a value: a session that began without an employee stays without one. */
export function isBound(entry: SessionMetadata | undefined): boolean {
  return entry !== undefined && Object.hasOwn(entry, 'employeeId')
}

interface TitleRule {
  source?: string
  /** Only titles from these sources, and missing ones, are replaced; without it every title is. */
  replaceOnlySources?: readonly string[] | null
}

/** Titles from several writers, of which the user's own always stays. Each answers whether it wrote. */
export interface SessionTitles {
  setSessionDisplayNameIfAbsent(
    projectName: string,
    sessionId: string,
    title: string,
    userId?: UserId,
  ): Promise<boolean>
  setSessionDisplayName(
    projectName: string,
    sessionId: string,
    title: string,
    rule?: TitleRule,
    userId?: UserId,
  ): Promise<boolean>
}

export function createSessionTitles({
  changeSessionMetadata,
}: Pick<SessionMetadataStore, 'changeSessionMetadata'>): SessionTitles {
  return {
    async setSessionDisplayNameIfAbsent(projectName, sessionId, title, userId) {
      const displayName = textOf(title)
      if (!sessionId || !displayName) return false
      return changeSessionMetadata(projectName, sessionId, userId, (entry) =>
        textOf(entry?.displayName) ? undefined : { ...entry, displayName, displayNameSource: 'auto' },
      )
    },

    async setSessionDisplayName(
      projectName,
      sessionId,
      title,
      { source = 'auto', replaceOnlySources } = {},
      userId,
    ) {
      const displayName = textOf(title)
      if (!sessionId || !displayName) return false
      return changeSessionMetadata(projectName, sessionId, userId, (entry) => {
        const present = textOf(entry?.displayName)
        if (replaceOnlySources && present) {
          // Without a source the title may be the user's.
          if (!replaceOnlySources.includes(entry?.displayNameSource ?? '')) return undefined
          if (present === displayName) return undefined
        }
        return { ...entry, displayName, displayNameSource: source }
      })
    },
  }
}

/** Somebody in a session's room; `id` is missing only for the assistant. */
export type Participant = RoomParticipant

export interface SessionParticipantsNeeds {
  rooms: Pick<Rooms, 'isSessionRoomEnabled' | 'normalizeGuestParticipant'>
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
  { changeSessionMetadata }: Pick<SessionMetadataStore, 'changeSessionMetadata'>,
  { getSessionTranscriptFiles }: Pick<SessionTranscripts, 'getSessionTranscriptFiles'>,
): SessionParticipants {
  return {
    async upsertSessionParticipant(projectName, sessionId, given, userId) {
      if (!projectName || !sessionId) throw refusal('ROOM_SCOPE_REQUIRED')
      if (!needs.rooms.isSessionRoomEnabled()) throw refusal('ROOM_DISABLED')
      let participant = needs.rooms.normalizeGuestParticipant(given)
      let added = false

      await changeSessionMetadata(projectName, sessionId, userId, async (entry) => {
        if (!entry && (await getSessionTranscriptFiles(projectName, sessionId, userId)).length === 0) {
          throw refusal('SESSION_NOT_FOUND')
        }
        const founderOfKind: Record<string, string | null | undefined> = {
          employee: entry?.employeeId,
          user: userIdText(userId) ?? 'default',
        }
        if (participant.id !== null && founderOfKind[participant.kind] === participant.id) {
          throw refusal('FOUNDER_PARTICIPANT')
        }
        const guests = (entry?.participants ?? []) as Participant[]
        const index = guests.findIndex(({ kind, id }) => kind === participant.kind && id === participant.id)
        const known = guests[index]
        if (!known) {
          added = true
          return { ...entry, participants: [...guests, participant] }
        }
        participant = { ...participant, joinedAt: known.joinedAt }
        if (isDeepStrictEqual(known, participant)) return undefined
        return { ...entry, participants: guests.with(index, participant) }
      })
      return { participant, added }
    },
  }
}
