import type { RoomScope } from '../vocabulary.ts'

/** A conversation, or a whole workspace of a user. */
export type HeldScope = Pick<RoomScope, 'workspaceId' | 'userId'> & { conversationId?: string | undefined }

/** Where questions are refused while something is being deleted; several deletions may overlap. */
export interface DeletionHolds {
  hold(scope: HeldScope): () => void
  isHeld(scope: RoomScope): boolean
}

export function createDeletionHolds(): DeletionHolds {
  const counts = new Map<string, number>()
  return {
    hold(scope) {
      const key = keyOf(scope)
      counts.set(key, (counts.get(key) ?? 0) + 1)
      let isReleased = false
      return () => {
        if (isReleased) return
        isReleased = true
        const left = counts.get(key)! - 1
        if (left === 0) counts.delete(key)
        else counts.set(key, left)
      }
    },
    isHeld: (scope) => counts.has(keyOf(scope)) || counts.has(keyOf({ ...scope, conversationId: undefined })),
  }
}

/** Whether a conversation is the held one or lies in the held workspace. */
export function isWithin(held: HeldScope, scope: RoomScope): boolean {
  return (
    held.userId === scope.userId &&
    held.workspaceId === scope.workspaceId &&
    (held.conversationId === undefined || held.conversationId === scope.conversationId)
  )
}

const keyOf = ({ userId, workspaceId, conversationId }: HeldScope) =>
  JSON.stringify(conversationId === undefined ? [userId, workspaceId] : [userId, workspaceId, conversationId])
