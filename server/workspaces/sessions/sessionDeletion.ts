import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Rooms } from '../../agent/rooms/index.ts'
import type { Environment } from '../../base/environment.ts'
import { AppError, messageOf } from '../../base/errors.ts'
import { isPlainName } from '../../base/pathInside.ts'
import { type UserId, userIdText } from '../../base/userId.ts'
import { refusal } from './errors.ts'
import type { SessionMetadataFile } from './sessionMetadata.ts'
import type { SessionRecords } from './sessionRecords.ts'
import type { SessionTranscripts } from './sessionTranscripts.ts'
import type { TranscriptFolders } from './transcriptFolders.ts'

type RoomStore = Rooms['sessionRoomStore']

export interface DeletedSessionsNeeds {
  rooms: { sessionRoomStore: Pick<RoomStore, 'isSessionDeleted'> }
}

export interface SessionDeletionNeeds {
  rooms: Pick<Rooms, 'isSessionRoomEnabled' | 'abortSessionRoom'> & {
    sessionRoomStore: Pick<RoomStore, 'deleteSession' | 'deleteWorkspace'>
  }
}

/** Removes sessions with their rooms, in which nobody works meanwhile. */
export interface SessionDeletion {
  deleteSession(projectName: string, sessionId: string, userId?: UserId): Promise<void>
  /** Stops the work in all rooms of a workspace, and keeps new work out until this is done. */
  holdingRooms<T>(projectName: string, userId: UserId, work: () => Promise<T>): Promise<T>
  /** Removes the workspace's own transcripts. False when some are left: a later try can go on. */
  clearSessions(projectName: string, userId: UserId): Promise<boolean>
  /** Removes what is kept under the workspace's key: its folder of transcripts, and its rooms. */
  forgetWorkspace(projectName: string, userId: UserId): Promise<void>
}

interface Parts
  extends SessionTranscripts,
    Pick<SessionRecords, 'parseJsonlSessions'>,
    Pick<SessionMetadataFile, 'removeSessionMetadata'>,
    Pick<TranscriptFolders, 'getScopedClaudeProjectsDir'> {}

export function createSessionDeletion(
  env: Environment,
  needs: SessionDeletionNeeds,
  parts: Parts,
): SessionDeletion {
  async function holding<T>(release: () => void, work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    } finally {
      release()
    }
  }

  /** Transcripts of earlier releases may hold several sessions; those stay for the sake of the others. */
  async function belongsTo(sessionId: string, file: string): Promise<boolean> {
    if (basename(file) !== `${sessionId}.jsonl`) return false
    return (await parts.parseJsonlSessions(file)).every((session) => session.id === sessionId)
  }

  return {
    async deleteSession(projectName, sessionId, userId) {
      if (!isPlainName(sessionId)) throw refusal('INVALID_SESSION_ID')
      const scope = { ...workspaceScope(projectName, userId), conversationId: sessionId }
      await holding(needs.rooms.abortSessionRoom(scope), async () => {
        // Once it is recorded as deleted, nobody finds its files any more.
        const files = await parts.getSessionTranscriptFiles(projectName, sessionId, userId)
        const own = await Promise.all(files.map((file) => belongsTo(sessionId, file)))
        const deletion = needs.rooms.sessionRoomStore.deleteSession({ scope })
        if (!deletion.ok) throw notDeleted(`the session ${sessionId}`, deletion.reason)
        await parts.removeSessionMetadata(projectName, sessionId, userId)
        for (const [index, file] of files.entries()) {
          if (own[index]) await removeTranscript(file).catch((error) => env.log.warn('Left behind:', error))
        }
      })
    },

    holdingRooms: async (projectName, userId, work) =>
      holding(needs.rooms.abortSessionRoom(workspaceScope(projectName, userId), true), work),

    async clearSessions(projectName, userId) {
      try {
        const files = await parts.getWorkspaceTranscriptFiles(projectName, userId)
        for (const file of files) await removeTranscript(file)
        env.log.info(`Cleared ${files.length} session files from project ${projectName}`)
        return true
      } catch (error) {
        env.log.warn(`Cannot clear every session of ${projectName}:`, messageOf(error))
        return false
      }
    },

    async forgetWorkspace(projectName, userId) {
      const scope = workspaceScope(projectName, userId)
      const transcripts = join(parts.getScopedClaudeProjectsDir(userId), projectName)
      await rm(transcripts, { recursive: true, force: true })
      if (!needs.rooms.isSessionRoomEnabled()) return
      const deletion = needs.rooms.sessionRoomStore.deleteWorkspace({ scope })
      if (!deletion.ok) throw notDeleted(`the rooms of ${projectName}`, deletion.reason)
    },
  }
}

/** With the folder beside it, in which the agent program keeps what the session's helpers did. */
async function removeTranscript(file: string): Promise<void> {
  await rm(file.slice(0, -'.jsonl'.length), { recursive: true, force: true })
  await rm(file, { force: true })
}

const notDeleted = (what: string, reason: string) =>
  new AppError('NOT_DELETED', `Could not delete ${what}: ${reason}`)

/** Whether the rooms have recorded a session as deleted: then it is gone, even while its file is still there. */
export type IsSessionDeleted = (projectName: string, sessionId: string, userId: UserId) => boolean

export function createIsSessionDeleted(env: Environment, needs: DeletedSessionsNeeds): IsSessionDeleted {
  return (projectName, sessionId, userId) => {
    try {
      const scope = roomScope(projectName, sessionId, userId)
      return needs.rooms.sessionRoomStore.isSessionDeleted({ scope }) === true
    } catch (error) {
      env.log.warn('The rooms could not tell whether a session was deleted:', messageOf(error))
      return false
    }
  }
}

/** A session under the names that the rooms have for it. */
export function roomScope(projectName: string, sessionId: string, userId: UserId) {
  return { conversationId: sessionId, workspaceId: projectName, userId: userIdText(userId) ?? 'default' }
}

function workspaceScope(projectName: string, userId: UserId) {
  if (!isPlainName(projectName)) throw refusal('INVALID_PROJECT_NAME')
  return { workspaceId: projectName, userId: userIdText(userId) ?? 'default' }
}
