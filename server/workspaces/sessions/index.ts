/*
 * Builds the stores, readers and routes for conversations in the order in which they depend on one
 * another, and joins them into one object. The reader, the folders and the database come early
 * because the transcripts, the metadata and the list are built on them; history, branching and
 * deletion follow, since they take finished pieces. The parts get one another's functions through
 * their arguments, so a part can use just what was created above it. The HTTP routes work with the
 * same instances that the returned object hands out, and so both share one state.
 */
import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { createFailedTurns, type FailedTurns } from './failedTurns.ts'
import { createListRoutes, createRoomMetricsRoute, type RoomMetricsNeeds } from './listRoutes.ts'
import { createRunChangeSummaries, type RunChangeSummaries } from './runChangeSummaries.ts'
import { createRunRoutes, type RunRoutesNeeds } from './runRoutes.ts'
import {
  createDeletedSessions,
  createSessionDeletion,
  type DeletedSessionsNeeds,
  type SessionDeletion,
  type SessionDeletionNeeds,
} from './sessionDeletion.ts'
import {
  type Branching,
  type BranchingNeeds,
  createBranching,
  createForkSessionTranscript,
} from './sessionFork.ts'
import {
  createReadSessionTranscriptTail,
  createSessionHistory,
  type SessionHistory,
} from './sessionHistory.ts'
import {
  createSessionIdentity,
  createSessionParticipants,
  createSessionTitles,
  type SessionIdentity,
  type SessionParticipants,
  type SessionParticipantsNeeds,
  type SessionTitles,
} from './sessionIdentity.ts'
import { createSessionList, type ListedSessionNeeds, type SessionList } from './sessionList.ts'
import { createSessionMetadataStore, type SessionMetadataStore } from './sessionMetadata.ts'
import { createSessionRecords, type SessionRecords } from './sessionRecords.ts'
import { createSessionRoutes, type SessionRoutesNeeds } from './sessionRoutes.ts'
import { createSessionState, type SessionState } from './sessionState.ts'
import { createSessionsDatabase } from './sessionsDatabase.ts'
import {
  createOpenWorkspaceTranscripts,
  createSessionTranscripts,
  createTranscriptHeads,
  type SessionTranscripts,
  type WorkspaceTranscriptsNeeds,
} from './sessionTranscripts.ts'
import { createTranscriptFolders, type TranscriptFolders } from './transcriptFolders.ts'
import { createTranscriptReader } from './transcriptLines.ts'
import { createListTranscripts } from './transcriptListing.ts'
import { createTranscriptTimes } from './transcriptTimes.ts'

export type { FailedTurn } from './failedTurns.ts'
export type { RunChangeSummary } from './runChangeSummaries.ts'
export type { SessionTitles } from './sessionIdentity.ts'
export type { SessionList } from './sessionList.ts'
export type { SessionMetadata } from './sessionMetadata.ts'
export type { SessionState } from './sessionState.ts'

/**
 * One object has to meet the needs of all these parts together, because createSessions hands the
 * same `needs` on whole. When a part comes to need more, its own type grows and the compiler asks
 * the caller of createSessions for it.
 */
export type SessionsNeeds = WorkspaceTranscriptsNeeds &
  DeletedSessionsNeeds &
  ListedSessionNeeds &
  SessionParticipantsNeeds &
  SessionDeletionNeeds &
  BranchingNeeds &
  SessionRoutesNeeds &
  RunRoutesNeeds &
  RoomMetricsNeeds

/**
 * The conversations of each workspace: the transcripts that the agent program writes, which are only ever
 * read here, and what the system knows about them beside that.
 */
export interface Sessions
  extends TranscriptFolders,
    Omit<SessionTranscripts, 'findSessionTranscriptFiles'>,
    SessionRecords,
    SessionList,
    SessionHistory,
    Branching,
    Pick<
      SessionMetadataStore,
      'getSessionMetadata' | 'loadSessionMetadata' | 'updateSessionMetadata' | 'removeSessionMetadata'
    >,
    SessionTitles,
    SessionIdentity,
    SessionParticipants,
    RunChangeSummaries,
    FailedTurns,
    SessionState,
    SessionDeletion {
  routes: FastifyPluginAsync
}

export function createSessions(env: Environment, needs: SessionsNeeds): Sessions {
  // The heads, the records and the history share this one reader.
  const reader = createTranscriptReader(env)
  const heads = createTranscriptHeads(reader)
  // Just an arrival that carries `formerly` has the heads read again; for others they stay as they
  // are.
  env.arrivals.workspace.add(({ formerly }) => {
    if (formerly) heads.readAnew()
  })
  const folders = createTranscriptFolders(env)
  // The times and the metadata work on this same database object.
  const database = createSessionsDatabase(env)
  const listTranscripts = createListTranscripts(env)
  const times = createTranscriptTimes(env, database)
  const openWorkspaceTranscripts = createOpenWorkspaceTranscripts(needs, folders, listTranscripts, heads)
  // Has to exist before the transcripts, the metadata, the list and the history: they are all
  // given its isSessionDeleted, so that they agree on which sessions are gone. The deletion below
  // gets the same object whole.
  const deleted = createDeletedSessions(env, needs)
  const { isSessionDeleted } = deleted
  const records = createSessionRecords(env, reader)
  const transcripts = createSessionTranscripts(openWorkspaceTranscripts, heads, records, isSessionDeleted)
  const metadata = createSessionMetadataStore(env, database, folders, isSessionDeleted)
  const list = createSessionList(env, needs, {
    ...metadata,
    ...records,
    openWorkspaceTranscripts,
    ...times,
    isSessionDeleted,
  })
  // Created before the branching and the failed turns, which both take functions from it. A failed
  // turn looks into the recent messages to find out whether the user's words have been stored.
  const history = createSessionHistory(env, needs, {
    ...metadata,
    ...transcripts,
    reader,
    isSessionDeleted,
    readSessionTranscriptTail: createReadSessionTranscriptTail(),
  })
  const branching = createBranching(needs, {
    ...metadata,
    ...transcripts,
    ...history,
    forkSessionTranscript: createForkSessionTranscript(env),
  })
  const identity = createSessionIdentity(metadata)
  const summaries = createRunChangeSummaries(metadata)
  const deletion = createSessionDeletion(env, needs, {
    ...folders,
    ...transcripts,
    ...records,
    ...metadata,
    ...times,
    ...deleted,
  })
  // The plugins are made here once, but nothing is registered before the host runs `routes`.
  const routes = [
    createListRoutes(env, list),
    createSessionRoutes(env, needs, {
      ...identity,
      ...metadata,
      ...transcripts,
      ...history,
      ...summaries,
      ...branching,
      ...deletion,
    }),
    createRunRoutes(env, needs, { ...metadata, ...summaries }),
    createRoomMetricsRoute(env, needs),
  ]

  // Where two spreads carry the same name, the later one wins, so a new member must not be called
  // like one of another part. The metadata functions are listed singly because the store has more
  // than callers should get: changeSessionMetadata, for one, is left to parts such as the failed
  // turns.
  return {
    ...folders,
    ...transcripts,
    ...records,
    ...list,
    ...history,
    ...branching,
    getSessionMetadata: metadata.getSessionMetadata,
    loadSessionMetadata: metadata.loadSessionMetadata,
    updateSessionMetadata: metadata.updateSessionMetadata,
    removeSessionMetadata: metadata.removeSessionMetadata,
    ...createSessionTitles(metadata),
    ...identity,
    ...createSessionParticipants(needs, metadata, transcripts),
    ...summaries,
    ...createFailedTurns({ ...metadata, ...history }),
    ...createSessionState(env),
    ...deletion,
    async routes(app) {
      // One after the other, in the order of the array. If one registration fails, the error goes
      // to the host and the rest are not tried.
      for (const each of routes) await app.register(each)
    },
  }
}
