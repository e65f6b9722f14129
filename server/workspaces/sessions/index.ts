import type { FastifyPluginAsync } from 'fastify'
import type { Environment } from '../../base/environment.ts'
import { type Branching, createBranching } from './branching.ts'
import { createIsSessionDeleted, type DeletedSessionsNeeds } from './deletedSessions.ts'
import { createFailedTurns, type FailedTurns } from './failedTurns.ts'
import type { ListedSessionNeeds } from './listedSession.ts'
import { createListRoutes } from './listRoutes.ts'
import { createProjectDirectory, type ProjectDirectory } from './projectDirectory.ts'
import { publishProjectSnapshots } from './projectSnapshots.ts'
import { createRoomMetricsRoute, type RoomMetricsNeeds } from './roomMetricsRoute.ts'
import { createRunChangeSummaries, type RunChangeSummaries } from './runChangeSummaries.ts'
import { createForkSessionTranscript } from './sessionFork.ts'
import { createSessionHistory, type SessionHistory } from './sessionHistory.ts'
import { createSessionIdentity, type SessionIdentity } from './sessionIdentity.ts'
import { createSessionList, type SessionList } from './sessionList.ts'
import { createSessionMetadataFile, type SessionMetadataFile } from './sessionMetadata.ts'
import {
  createSessionParticipants,
  type SessionParticipants,
  type SessionParticipantsNeeds,
} from './sessionParticipants.ts'
import { createSessionRecords, type SessionRecords } from './sessionRecords.ts'
import { createSessionRoutes, type SessionRoutesNeeds } from './sessionRoutes.ts'
import { createSessionState, type SessionState } from './sessionState.ts'
import { createSessionTitles, type SessionTitles } from './sessionTitles.ts'
import { createSessionTranscripts, type SessionTranscripts } from './sessionTranscripts.ts'
import { createTranscriptFolders, type TranscriptFolders } from './transcriptFolders.ts'
import { createTranscriptHeads } from './transcriptHeads.ts'
import { createTranscriptReader } from './transcriptLines.ts'
import { createReadSessionTranscriptTail } from './transcriptTail.ts'
import { createOpenWorkspaceTranscripts, type WorkspaceTranscriptsNeeds } from './workspaceTranscripts.ts'

export type SessionsNeeds = WorkspaceTranscriptsNeeds &
  DeletedSessionsNeeds &
  ListedSessionNeeds &
  SessionParticipantsNeeds &
  SessionRoutesNeeds &
  RoomMetricsNeeds

/**
 * The conversations of each workspace: the transcripts that the agent program writes, which are only ever
 * read here, and what the system knows about them beside that.
 */
export interface Sessions
  extends TranscriptFolders,
    SessionTranscripts,
    SessionRecords,
    SessionList,
    SessionHistory,
    Branching,
    Omit<SessionMetadataFile, 'changeSessionMetadata'>,
    SessionTitles,
    SessionIdentity,
    SessionParticipants,
    RunChangeSummaries,
    FailedTurns,
    SessionState,
    ProjectDirectory {
  publishProjectSnapshots: typeof publishProjectSnapshots
  routes: FastifyPluginAsync
}

export function createSessions(env: Environment, needs: SessionsNeeds): Sessions {
  const reader = createTranscriptReader(env)
  const heads = createTranscriptHeads(reader)
  const folders = createTranscriptFolders(env)
  const openWorkspaceTranscripts = createOpenWorkspaceTranscripts(needs, folders, heads)
  const isSessionDeleted = createIsSessionDeleted(env, needs)
  const records = createSessionRecords(env, reader)
  const transcripts = createSessionTranscripts(openWorkspaceTranscripts, heads, records, isSessionDeleted)
  const metadataFile = createSessionMetadataFile(env, folders)
  const { changeSessionMetadata: _, ...metadata } = metadataFile
  const list = createSessionList(env, needs, {
    ...metadata,
    ...records,
    openWorkspaceTranscripts,
    isSessionDeleted,
  })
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
    forkSessionTranscript: createForkSessionTranscript(env),
  })
  const summaries = createRunChangeSummaries(metadataFile)
  const routes = [
    createListRoutes(env, list),
    createSessionRoutes(env, needs, { ...metadata, ...transcripts, ...history, ...summaries, ...branching }),
    createRoomMetricsRoute(env, needs),
  ]

  return {
    ...folders,
    ...transcripts,
    ...records,
    ...list,
    ...history,
    ...branching,
    ...metadata,
    ...createSessionTitles(metadataFile),
    ...createSessionIdentity(metadataFile),
    ...createSessionParticipants(needs, metadataFile, transcripts),
    ...summaries,
    ...createFailedTurns(metadataFile),
    ...createSessionState(env),
    ...createProjectDirectory(env, needs),
    publishProjectSnapshots,
    async routes(app) {
      for (const each of routes) await app.register(each)
    },
  }
}
