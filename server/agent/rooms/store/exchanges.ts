import type { RoomScope } from '../vocabulary.ts'
import { columnsOf, type RoomMessageRow } from './messageRows.ts'
import { requireScope } from './refusals.ts'
import type { RoomDatabase } from './roomDatabase.ts'

export interface RecentExchanges {
  scope: RoomScope
  /** Only what was said before this place. */
  beforeSeq: number
  /** How much text is enough; a room may hold years of it. */
  chars: number
}

/** The assistant's last whole answers with the questions that they answer, oldest first. */
export function listRecentExchanges(room: RoomDatabase, { scope, beforeSeq, chars }: RecentExchanges) {
  const { conversationId, workspaceId, userId } = requireScope(scope)
  const newestFirst = room.prepare<RoomMessageRow>(
    `SELECT ${columnsOf(room)} FROM room_messages
     WHERE conversation_id = ? AND workspace_id = ? AND user_id = ? AND seq < ?
       AND status = 'complete' AND mirror_of IS NULL
     ORDER BY seq DESC`,
  )
  const messages: RoomMessageRow[] = []
  const answered = new Set<string | null>()
  let left = chars
  for (const row of newestFirst.iterate(conversationId, workspaceId, userId, beforeSeq)) {
    const isAnswer = row.author_kind === 'mivo'
    if (row.message_kind !== 'chat' || !(isAnswer || answered.has(row.message_id))) continue
    if (isAnswer) answered.add(row.reply_to_message_id)
    messages.push(row)
    left -= row.content.length
    if (left <= 0) break
  }
  return { ok: true as const, messages: messages.reverse() }
}
