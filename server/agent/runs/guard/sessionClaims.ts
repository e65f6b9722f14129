import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import { type UserId, userIdText } from '../../../base/userId.ts'
import type {
  ConversationProject,
  ConversationRegistry,
} from '../request/conversations/conversationRegistry.ts'

export interface SessionClaimsNeeds {
  sessions: {
    /** None when there is no such session in this workspace for this user. */
    getSessionTranscriptFiles(projectName: string, sessionId: string, userId?: UserId): Promise<string[]>
  }
  rooms: {
    sessionRoomStore: {
      /** Anything but true counts as not deleted. */
      isSessionDeleted(input: {
        scope: { conversationId: string; workspaceId: string; userId: string }
      }): unknown
    }
  }
}

/** Why a client may not go on in a session. */
export type SessionRefusal = 'temporary' | 'deleted' | 'foreign'

/** A client's word that a session is its own. */
export interface SessionClaim {
  sessionId: string
  projectName: string
  projectPath: string
  userId: UserId
}

export interface SessionClaims {
  /** Whether the workspace has a transcript of the session for this user, so that it can be resumed. */
  projectOwnsSession(projectName: string, sessionId: string, userId?: UserId): Promise<boolean>
  /** Null for a session that belongs to the workspace. */
  findRefusal(claim: SessionClaim): Promise<SessionRefusal | null>
}

export function createSessionClaims(
  { log }: Pick<Environment, 'log'>,
  needs: SessionClaimsNeeds,
  { getConversationProject }: Pick<ConversationRegistry, 'getConversationProject'>,
): SessionClaims {
  const projectOwnsSession: SessionClaims['projectOwnsSession'] = async (projectName, sessionId, userId) =>
    (await needs.sessions.getSessionTranscriptFiles(projectName, sessionId, userId)).length > 0

  function isDeleted({ sessionId, projectName, userId }: SessionClaim): boolean {
    const scope = {
      conversationId: sessionId,
      workspaceId: projectName,
      userId: userIdText(userId) ?? 'default',
    }
    return needs.rooms.sessionRoomStore.isSessionDeleted({ scope }) === true
  }

  return {
    projectOwnsSession,

    async findRefusal(claim) {
      const { sessionId, projectName, projectPath, userId } = claim
      if (isTemporarySessionId(sessionId)) return 'temporary'
      if (projectName && isDeleted(claim)) return 'deleted'
      // A run binds its ids before the agent has written a transcript.
      const bound = getConversationProject(sessionId)
      if (bound && bound.userId !== (userIdText(userId) ?? 'default')) return 'foreign'
      if (matchesConversationProject(bound, projectName, projectPath)) return null
      try {
        if (projectName && (await projectOwnsSession(projectName, sessionId, userId))) return null
      } catch (error) {
        const facts = { projectName, sessionId, error: messageOf(error) }
        log.warn('[SessionGuard] Failed to verify session ownership:', facts)
      }
      return 'foreign'
    },
  }
}

/** Whether a conversation was bound to this workspace; one of the two names is enough. */
export function matchesConversationProject(
  boundProject: ConversationProject | null | undefined,
  projectName: string | null | undefined,
  projectPath: string | null | undefined,
): boolean {
  if (!boundProject) return false
  return (
    (!!projectPath && boundProject.projectPath === projectPath) ||
    (!!projectName && boundProject.projectName === projectName)
  )
}
