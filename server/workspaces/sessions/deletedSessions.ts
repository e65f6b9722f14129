/*
 * Asks the rooms about one session, under a scope made from workspace, session and user. Failures
 * are logged and answered with false, so a list can still be shown when the rooms don't respond
 * properly.
 */
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { type UserId, userIdText } from '../catalogue/workspace.ts'

export interface RoomScope {
  conversationId: string
  workspaceId: string
  userId: string
}

export interface DeletedSessionsNeeds {
  rooms: { sessionRoomStore: { isSessionDeleted(input: { scope: RoomScope }): unknown } }
}

/** Whether the rooms have recorded a session as deleted: then it is gone, even while its file is still there. */
export type IsSessionDeleted = (projectName: string, sessionId: string, userId: UserId) => boolean

export function createIsSessionDeleted(env: Environment, needs: DeletedSessionsNeeds): IsSessionDeleted {
  return (projectName, sessionId, userId) => {
    try {
      const scope = roomScope(projectName, sessionId, userId)
      // Nothing but a literal true counts; a promise or another truthy value would mean "not
      // deleted".
      return needs.rooms.sessionRoomStore.isSessionDeleted({ scope }) === true
    } catch (error) {
      env.log.warn('The rooms could not tell whether a session was deleted:', messageOf(error))
      return false
    }
  }
}

/**
 * The conversation's id is the session's own. A user id without a text falls under 'default'.
 */
export function roomScope(projectName: string, sessionId: string, userId: UserId): RoomScope {
  return { conversationId: sessionId, workspaceId: projectName, userId: userIdText(userId) ?? 'default' }
}
