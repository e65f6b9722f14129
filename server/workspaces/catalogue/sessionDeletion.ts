import { rm } from 'node:fs/promises'
import { basename } from 'node:path'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { isPlainName } from '../../base/pathInside.ts'
import { notDeleted, refusal } from './errors.ts'
import { type UserId, userIdText } from './workspace.ts'

export interface RoomScope {
  workspaceId: string
  userId: string
  conversationId?: string
}

/** `ok` false, with a reason, when the records are still there. */
type RoomDeletion = { ok: boolean; reason?: string | null }

export interface SessionDeletionNeeds {
  sessions: {
    /** Exactly the transcripts that belong to this workspace alone. Fails when a folder can't be read. */
    getWorkspaceTranscriptFiles(projectName: string, userId: string | null): Promise<string[]>
    getSessionTranscriptFiles(
      projectName: string,
      sessionId: string,
      userId: string | null,
    ): Promise<string[]>
    parseJsonlSessions(file: string): Promise<{ id: string }[]>
    removeSessionMetadata(projectName: string, sessionId: string, userId: string | null): Promise<boolean>
  }
  rooms: {
    isSessionRoomEnabled(): boolean
    /** Stops the rooms' work in a session, or in a whole workspace, and keeps new work out until released. */
    abortSessionRoom(scope: RoomScope, workspace?: boolean): () => void
    sessionRoomStore: {
      deleteSession(input: { scope: RoomScope }): RoomDeletion
      deleteWorkspace(input: { scope: RoomScope }): RoomDeletion
    }
  }
}

/** Removes sessions with their rooms, in which nobody works meanwhile. */
export interface SessionDeletion {
  /** Stops the rooms' work and keeps new work out until this is done. */
  holdingRooms<T>(scope: RoomScope, work: () => Promise<T>): Promise<T>
  /** The rooms of the whole workspace. */
  deleteRooms(scope: RoomScope): void
  /** Removes the workspace's own transcripts; folders of transcripts may be shared with other workspaces. */
  clearSessions(
    projectName: string,
    scope: RoomScope,
    userId: UserId,
  ): Promise<{ removed: number; complete: boolean }>
  deleteSession(projectName: string, sessionId: string, userId?: UserId): Promise<void>
}

export function createSessionDeletion(env: Environment, needs: SessionDeletionNeeds): SessionDeletion {
  async function holdingRooms<T>(scope: RoomScope, work: () => Promise<T>): Promise<T> {
    const release = needs.rooms.abortSessionRoom(scope, scope.conversationId === undefined)
    try {
      return await work()
    } finally {
      release()
    }
  }

  function deleteRooms(scope: RoomScope): void {
    if (!needs.rooms.isSessionRoomEnabled()) return
    const { ok, reason } = needs.rooms.sessionRoomStore.deleteWorkspace({ scope })
    if (!ok) throw notDeleted(`the rooms of ${scope.workspaceId}`, reason)
  }

  async function clearSessions(projectName: string, scope: RoomScope, userId: UserId) {
    let removed = 0
    let complete = true
    try {
      for (const file of await needs.sessions.getWorkspaceTranscriptFiles(projectName, userIdText(userId))) {
        await removeTranscript(file)
        env.log.info('Cleared session file:', file)
        removed++
      }
    } catch (error) {
      env.log.warn(`Cannot clear every session of ${projectName}:`, messageOf(error))
      complete = false
    }
    // What is left can be cleared by a later try, which needs the rooms.
    if (complete) deleteRooms(scope)
    env.log.info(`Cleared ${removed} session files from project ${projectName}`)
    return { removed, complete }
  }

  /** Transcripts of earlier releases may hold several sessions; those stay for the sake of the others. */
  async function belongsTo(sessionId: string, file: string): Promise<boolean> {
    if (basename(file) !== `${sessionId}.jsonl`) return false
    return (await needs.sessions.parseJsonlSessions(file)).every((session) => session.id === sessionId)
  }

  return {
    holdingRooms,
    deleteRooms,
    clearSessions,

    async deleteSession(projectName, sessionId, userId) {
      if (!isPlainName(sessionId)) throw refusal('INVALID_SESSION_ID')
      const user = userIdText(userId)
      const scope = { ...workspaceScope(projectName, userId), conversationId: sessionId }
      await holdingRooms(scope, async () => {
        // Once it is recorded as deleted, nobody finds its files any more.
        const files = await needs.sessions.getSessionTranscriptFiles(projectName, sessionId, user)
        const own = await Promise.all(files.map((file) => belongsTo(sessionId, file)))
        const { ok, reason } = needs.rooms.sessionRoomStore.deleteSession({ scope })
        if (!ok) throw notDeleted(`the session ${sessionId}`, reason)
        await needs.sessions.removeSessionMetadata(projectName, sessionId, user)
        for (const [index, file] of files.entries()) {
          if (own[index]) await removeTranscript(file).catch((error) => env.log.warn('Left behind:', error))
        }
      })
    },
  }
}

/** With the folder beside it, in which the agent program keeps what the session's helpers did. */
async function removeTranscript(file: string): Promise<void> {
  await rm(file.slice(0, -'.jsonl'.length), { recursive: true, force: true })
  await rm(file, { force: true })
}

export function workspaceScope(projectName: string, userId: UserId): RoomScope {
  if (!isPlainName(projectName)) throw refusal('INVALID_PROJECT_NAME')
  return { workspaceId: projectName, userId: userIdText(userId) ?? 'default' }
}
