import type { WorkNotice } from '../../../contracts/work/workNotice.ts'
import type { Environment } from '../../base/environment.ts'
import type { ParticipantExecutor, RoomEvent } from './answers/participantExecutor.ts'
import type { RoomResult } from './answers/roomRequests.ts'
import * as sessionRoomConfig from './answers/sessionRoomConfig.ts'
import {
  type ClientSink,
  createSessionRoomDispatcher,
  type RoomCaller,
  type SessionRoomDispatcher,
} from './answers/sessionRoomDispatcher.ts'
import { createRoomCatchup, type RoomCatchup } from './catchup/roomCatchup.ts'
import { createWorkCardCatchup, type WorkCardCatchup } from './catchup/workCardCatchup.ts'
import { createGetRecentRoomContext, type GetRecentRoomContext } from './context/recentRoomContext.ts'
import { readRoomFileRefs } from './context/roomFileRefs.ts'
import { visibleText } from './context/visibleText.ts'
import { createReadHostCard } from './hostCardReader.ts'
import {
  deriveSessionParticipants,
  normalizeGuestParticipant,
  type ParticipantMetadata,
  type RoomParticipant,
} from './participants.ts'
import { roomUsage } from './roomEventFields.ts'
import { summarizeRoomMetrics } from './roomMetrics.ts'
import {
  createRoomPopulationReader,
  type PopulatedSession,
  type ReadRoomPopulation,
} from './roomPopulation.ts'
import { createRoomResolver, type RoomResolver, type VerifiedRoom } from './roomResolver.ts'
import { createRoomTimeline, type RoomTimeline } from './roomTimeline.ts'
import { createSessionRoomStore, type SessionRoomStore } from './store/sessionRoomStore.ts'
import type { RoomTakeover } from './store/takeoverView.ts'
import { roomUserId, type UserId } from './vocabulary.ts'

export interface SessionMetadata extends ParticipantMetadata {
  origin?: VerifiedRoom['origin'] | undefined
}

/** A hand-off that waits for the user's word, or has had it; only the work's own functions look inside. */
export type HandoffDraft = object

export interface RoomsNeeds {
  catalogue: {
    listProjectsMetadata(userId: UserId): Promise<readonly { name: string }[]>
    loadProjectConfig(): Promise<Readonly<Record<string, { displayName?: string | null }>>>
  }
  sessions: {
    getSessions(
      projectName: string,
      limit: number,
      offset: number,
      userId: string | null,
    ): Promise<{
      sessions: readonly { id: string; participants?: PopulatedSession['participants'] }[]
      hasMore: boolean
    }>
    getSessionTranscriptFiles(
      projectName: string,
      sessionId: string,
      userId: string | null,
    ): Promise<string[]>
    /** The last transcript entries; `truncated` when there are older ones. */
    getRecentSessionMessages(
      projectName: string,
      sessionId: string,
      userId: string | null,
    ): Promise<{ entries: readonly unknown[]; truncated: boolean }>
    loadSessionMetadata(
      projectName: string,
      userId: string | null,
    ): Promise<Readonly<Record<string, SessionMetadata | undefined>>>
    upsertSessionParticipant(
      projectName: string,
      sessionId: string,
      participant: RoomParticipant,
      userId: string | null,
    ): Promise<{ participant: RoomParticipant; added: boolean }>
  }
  runs: {
    /** Whether this user may use the conversation in the workspace, and the folder in which. */
    sanitizeCommandSessionOptions(
      options: { projectName: string; sessionId: string },
      context: { source: string; rejectInvalid: boolean; userId: UserId },
    ): Promise<{
      options: { cwd?: string | null; sessionId?: string | null; projectDisplayName?: string | null }
      rejected: boolean
    }>
    emitCompatibilityEvent(sink: ClientSink, event: RoomEvent): void
    listActiveConversations(): readonly { aliases: readonly string[] }[]
  }
  assistant: {
    /** The participants of a conversation as the assistant's rules let them be seen. */
    mivoParticipants(sessionId: string, participants: RoomParticipant[]): RoomParticipant[]
  }
  work: {
    parseWorkResultCard(content: string): object | null
    parseWorkBlockerCard(content: string): object | null
    parseWorkNotice(content: string): WorkNotice | null
    renderWorkResultText(card: object, options?: { maxChars?: number }): string
    renderWorkBlockerText(card: object, options?: { maxChars?: number }): string
    renderWorkNoticeText(notice: WorkNotice): string
    projectHandoffConfirmNotice(notice: WorkNotice, draft: HandoffDraft | null): WorkNotice
    takeoverClientView(takeover: RoomTakeover): object
    continuousWorkStore: { getHandoffDraftForHost(draftId: string): HandoffDraft | null }
  }
}

/**
 * What is said in a conversation beside the employee's own transcript: questions to the assistant, cards
 * about delegated work, and jobs that the assistant takes over.
 */
export interface Rooms extends RoomCatchup, WorkCardCatchup, RoomTimeline {
  sessionRoomStore: SessionRoomStore
  sessionRoomDispatcher: SessionRoomDispatcher
  /** There are rooms whenever their database can be used; no setting turns them off. */
  isSessionRoomEnabled(): boolean
  /** Opens the database at the start, which ends the answers that the last process left streaming. */
  initializeSessionRoomFeature(): boolean
  /** Takes the chat connection's `room-send` and `room-cancel`; settles when the answer has ended. */
  handleRoomMessage(message: Record<string, unknown>, caller: RoomCaller): Promise<RoomResult>
  /** Time limits and efforts, for whoever answers. */
  sessionRoomConfig: typeof sessionRoomConfig
  registerParticipantExecutor(kind: string, executor: ParticipantExecutor): void
  abortSessionRoom: SessionRoomDispatcher['abortScope']
  createSessionRoomResolver(): RoomResolver
  readRoomPopulation: ReadRoomPopulation
  /** With guests unless told otherwise, as long as there are rooms. */
  deriveSessionParticipants(
    session: Parameters<typeof deriveSessionParticipants>[0],
    meta: ParticipantMetadata | null | undefined,
    userId: UserId,
    includeGuests?: boolean,
  ): RoomParticipant[]
  normalizeGuestParticipant: typeof normalizeGuestParticipant
  getRecentRoomContext: GetRecentRoomContext
  readRoomFileRefs: typeof readRoomFileRefs
  visibleText: typeof visibleText
  roomUsage: typeof roomUsage
  summarizeRoomMetrics: typeof summarizeRoomMetrics
}

/** The catch-up quotes a card no longer than this. */
const CARD_CHARS = 900

export function createRooms(env: Environment, needs: RoomsNeeds): Rooms {
  const store = createSessionRoomStore(env)
  const isSessionRoomEnabled = () => store.available
  const readHostCard = createReadHostCard(needs, env.log)
  const renderCard = (row: Parameters<typeof readHostCard>[0]) =>
    readHostCard(row, { maxChars: CARD_CHARS })?.text ?? null
  const catchup = createRoomCatchup(store, renderCard, env.log)
  const resolveRoom = createRoomResolver(env, needs, store)
  const { consumeRoomCatchup } = catchup
  const dispatcher = createSessionRoomDispatcher(env, needs, { store, resolveRoom, consumeRoomCatchup })

  return {
    sessionRoomStore: store,
    sessionRoomDispatcher: dispatcher,
    isSessionRoomEnabled,
    initializeSessionRoomFeature: isSessionRoomEnabled,
    async handleRoomMessage(message, caller) {
      return message.type === 'room-cancel'
        ? dispatcher.cancel(message, caller)
        : dispatcher.send(message, caller)
    },
    sessionRoomConfig,
    registerParticipantExecutor: dispatcher.registerParticipantExecutor,
    abortSessionRoom: dispatcher.abortScope,

    ...catchup,
    ...createWorkCardCatchup(store, renderCard, env.log),
    ...createRoomTimeline(needs, store, readHostCard),
    createSessionRoomResolver: () => resolveRoom,
    readRoomPopulation: createRoomPopulationReader({
      loadProjects: (userId) => needs.catalogue.listProjectsMetadata(userId),
      loadSessions: (projectName, limit, offset, userId) =>
        needs.sessions.getSessions(projectName, limit, offset, roomUserId(userId)),
    }),
    deriveSessionParticipants: (session, meta, userId, includeGuests = store.available) =>
      deriveSessionParticipants(session, meta, userId, includeGuests),
    normalizeGuestParticipant,
    getRecentRoomContext: createGetRecentRoomContext(needs, store),
    readRoomFileRefs,
    visibleText,
    roomUsage,
    summarizeRoomMetrics,
  }
}
