/*
 * Deletes the messages and cursors of one conversation, or of a user's whole workspace, in one
 * transaction each. Afterwards the ends of answers that are still held in room.unsavedEnds are
 * dropped for the same rooms. Only the deletion of a conversation leaves a record in
 * room_deleted_sessions.
 */
import type { RoomScope } from '../vocabulary.ts'
import { isDeleted, refuseForeign } from './messageRows.ts'
import { requireScope, requireText } from './refusals.ts'
import type { RoomDatabase } from './roomDatabase.ts'
import { failTakeoversOfRoom } from './takeovers.ts'

/** Empties a room for good: nothing can be written into it again. */
export function deleteSession(room: RoomDatabase, input: { scope: RoomScope }) {
  const scope = requireScope(input.scope)
  const { conversationId, workspaceId, userId } = scope
  const result = room.transaction(() => {
    refuseForeign(room, scope)
    // Deleting a room twice is no error: the second time meets the same three keys and only renews
    // deleted_at.
    room
      .prepare(
        `INSERT INTO room_deleted_sessions (conversation_id, workspace_id, user_id, deleted_at)
         VALUES (?, ?, ?, ?)
         ON CONFLICT (conversation_id, workspace_id, user_id) DO UPDATE SET deleted_at = excluded.deleted_at`,
      )
      .run(conversationId, workspaceId, userId, new Date().toISOString())
    room.prepare('DELETE FROM room_participant_cursors WHERE conversation_id = ?').run(conversationId)
    const failedTakeovers = failTakeoversOfRoom(room, scope)
    // The count is of messages alone; a room without any gives 0 and is recorded as deleted all
    // the same.
    const deleted = room.prepare('DELETE FROM room_messages WHERE conversation_id = ?').run(conversationId)
    return { ok: true as const, persisted: true as const, deleted: deleted.changes, failedTakeovers }
  })
  // Stands after the transaction, so that a throw in there leaves the unsaved ends as they were.
  forgetUnsavedEnds(room, (end) => end.conversationId === conversationId)
  return result
}

/** Removes what a user's rooms of a workspace hold; a workspace of the same name may have rooms again. */
export function deleteWorkspace(
  room: RoomDatabase,
  { scope }: { scope: Pick<RoomScope, 'workspaceId' | 'userId'> },
) {
  const workspaceId = requireText(scope?.workspaceId)
  const userId = requireText(scope?.userId)
  const ofWorkspace = 'FROM room_messages WHERE workspace_id = ? AND user_id = ?'
  const result = room.transaction(() => {
    // Cursors carry neither workspace nor user and are found through the messages. Were those
    // deleted first, the subquery would be empty and the cursors would stay behind.
    room
      .prepare(
        `DELETE FROM room_participant_cursors WHERE conversation_id IN (SELECT conversation_id ${ofWorkspace})`,
      )
      .run(workspaceId, userId)
    const deleted = room.prepare(`DELETE ${ofWorkspace}`).run(workspaceId, userId)
    return { ok: true as const, persisted: true as const, deleted: deleted.changes }
  })
  forgetUnsavedEnds(room, (end) => end.workspaceId === workspaceId && end.userId === userId)
  return result
}

export function isSessionDeleted(room: RoomDatabase, { scope }: { scope: RoomScope }): boolean {
  return isDeleted(room, requireScope(scope))
}

function forgetUnsavedEnds(room: RoomDatabase, isGone: (scope: RoomScope) => boolean): void {
  for (const [messageId, end] of room.unsavedEnds) if (isGone(end)) room.unsavedEnds.delete(messageId)
}
