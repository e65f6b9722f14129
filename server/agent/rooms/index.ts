/*
 * Assembles everything about rooms behind one object. A single store, one card reader and one
 * resolver are created here and handed to the parts that catch up, answer and list, so all of them
 * see the same state. Incoming messages go to the dispatcher, which gets the room catch-up as a
 * function and so has to be built after it. Most other members pass straight through to the part
 * that does the work.
 */
import type { RoomsNeeds } from './needs.ts'

export type { RoomsNeeds } from './needs.ts'

import { stringOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import type { ParticipantExecutor } from './answers/participantExecutor.ts'
import type { RoomResult } from './answers/roomRequests.ts'
import * as sessionRoomConfig from './answers/sessionRoomConfig.ts'
import {
  createSessionRoomDispatcher,
  type RoomCaller,
  type SessionRoomDispatcher,
} from './answers/sessionRoomDispatcher.ts'
import {
  createRoomCatchup,
  createWorkCardCatchup,
  type RoomCatchup,
  type WorkCardCatchup,
} from './catchup/roomCatchup.ts'
import {
  createGetRecentRoomContext,
  type GetRecentRoomContext,
  readRoomFileRefs,
} from './context/recentRoomContext.ts'
import {
  deriveSessionParticipants,
  normalizeGuestParticipant,
  type ParticipantMetadata,
  type RoomParticipant,
} from './participants.ts'
import { createRoomPopulationReader, type ReadRoomPopulation, summarizeRoomMetrics } from './roomMetrics.ts'
import { createRoomResolver, type RoomResolver } from './roomResolver.ts'
import { createReadHostCard, createRoomTimeline, type RoomTimeline } from './roomTimeline.ts'
import { createSessionRoomStore, type SessionRoomStore } from './store/sessionRoomStore.ts'
import { roomUserId, type UserId } from './vocabulary.ts'

export type { ParticipantExecutor, RoomQuestion } from './answers/participantExecutor.ts'
export type { WhenTold } from './catchup/roomCatchup.ts'
export type { ContextMessage } from './context/recentRoomContext.ts'
export type { RoomParticipant } from './participants.ts'
export type { VerifiedRoom } from './roomResolver.ts'
export type { RoomMessageRow } from './store/messageRows.ts'
export type { RoomTakeover, TakeoverEffect } from './store/takeoverView.ts'
export type { HostCardKind, RoomParty, RoomScope, RoomTakeoverKind, RoomTakeoverState } from './vocabulary.ts'

/**
 * What is said in a conversation beside the employee's own transcript: questions to the assistant, cards
 * about delegated work, and jobs that the assistant takes over.
 */
export interface Rooms extends RoomCatchup, WorkCardCatchup, RoomTimeline {
  /**
   * The same store that the dispatcher and both catch-ups work on, so what is written through it
   * shows up there.
   */
  sessionRoomStore: SessionRoomStore
  /** There are rooms whenever their database can be used; no setting turns them off. */
  isSessionRoomEnabled(): boolean
  /** Opens the database at the start, which ends the answers that the last process left streaming. */
  initializeSessionRoomFeature(): boolean
  /** Takes the chat connection's `room-send` and `room-cancel`; settles when the answer has ended. */
  handleRoomMessage(message: Record<string, unknown>, caller: RoomCaller): Promise<RoomResult>
  /** Time limits and efforts, for whoever answers. */
  sessionRoomConfig: typeof sessionRoomConfig
  /**
   * Goes directly to the dispatcher.
   */
  registerParticipantExecutor(kind: string, executor: ParticipantExecutor): void
  abortSessionRoom: SessionRoomDispatcher['abortScope']
  /**
   * Hands out the one resolver that the dispatcher also uses, not a new one for each call.
   */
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
  /**
   * Takes the room and a sequence number before which to look, so that a question isn't part of
   * its own context.
   */
  getRecentRoomContext: GetRecentRoomContext
  /**
   * Expects the path of the workspace, not its name; rejects when that folder can't be resolved,
   * while a bad reference only yields a note.
   */
  readRoomFileRefs: typeof readRoomFileRefs
  summarizeRoomMetrics: typeof summarizeRoomMetrics
}

/** The catch-up quotes a card no longer than this. */
const CARD_CHARS = 900

export function createRooms(env: Environment, needs: RoomsNeeds): Rooms {
  const store = createSessionRoomStore(env)
  // Reads the store's state on each call instead of remembering it. The start-up step below is
  // this same function.
  const isSessionRoomEnabled = () => store.available
  const readHostCard = createReadHostCard(needs, env.log)
  // Both catch-ups quote through this limit, whereas the timeline gets readHostCard itself and
  // chooses its own. A chat row gives null, a damaged card an empty text; the catch-ups skip
  // either.
  const renderCard = (row: Parameters<typeof readHostCard>[0]) =>
    readHostCard(row, { maxChars: CARD_CHARS })?.text ?? null
  const catchup = createRoomCatchup(store, renderCard, env.log)
  const resolveRoom = createRoomResolver(env, needs, store)
  // Taken out of its object and called on its own by the dispatcher, so it must not depend on
  // `this`.
  const { consumeRoomCatchup } = catchup
  const dispatcher = createSessionRoomDispatcher(env, needs, { store, resolveRoom, consumeRoomCatchup })

  return {
    sessionRoomStore: store,
    isSessionRoomEnabled,
    initializeSessionRoomFeature: isSessionRoomEnabled,
    async handleRoomMessage(message, caller) {
      // Cancelling needs neither the lookup nor the hold on the name, so it goes ahead without
      // waiting for the catalogue.
      if (message.type === 'room-cancel') return dispatcher.cancel(message, caller)
      // The name that the client sent is replaced by the catalogue's key before anything is
      // dispatched.
      const projectName = await needs.catalogue.findKeyAtRest(stringOf(message.projectName))
      // Follows the lookup with no await between, so no other task can run before the key is held.
      const letGo = needs.catalogue.keepName(projectName)
      // The key found is spread last and so wins over the message's own projectName. The hold ends
      // when the send settles, whether it succeeds or fails; letting go earlier would leave a
      // running answer without it.
      return dispatcher.send({ ...message, projectName }, caller).finally(letGo)
    },
    sessionRoomConfig,
    registerParticipantExecutor: dispatcher.registerParticipantExecutor,
    abortSessionRoom: dispatcher.abortScope,

    ...catchup,
    ...createWorkCardCatchup(store, renderCard, env.log),
    ...createRoomTimeline(needs, store, readHostCard),
    // The name says create, but the shared resolver is returned.
    createSessionRoomResolver: () => resolveRoom,
    readRoomPopulation: createRoomPopulationReader({
      // The catalogue gets the user id as it comes, while the sessions below get it through
      // roomUserId.
      loadProjects: (userId) => needs.catalogue.listProjectsMetadata(userId),
      loadSessions: (projectName, limit, offset, userId) =>
        needs.sessions.getSessions(projectName, limit, offset, roomUserId(userId)),
    }),
    // The default is worked out at each call, so guests vanish from lists while the store is
    // unavailable. An explicit true or false overrides that. The inner call is the imported
    // function, not this member.
    deriveSessionParticipants: (session, meta, userId, includeGuests = store.available) =>
      deriveSessionParticipants(session, meta, userId, includeGuests),
    normalizeGuestParticipant,
    getRecentRoomContext: createGetRecentRoomContext(needs, store),
    readRoomFileRefs,
    summarizeRoomMetrics,
  }
}
