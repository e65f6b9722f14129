import { roomAnswerText } from '../../../../contracts/conversation/roomAnswerText.ts'
import { lastCharacters } from '../../../base/clipText.ts'
import { sortByTime } from '../../../base/transcript/sortByTime.ts'
import { displayAuthorName } from '../authorNames.ts'
import type { RoomsNeeds } from '../index.ts'
import type { RoomMessageRow } from '../store/messageRows.ts'
import type { SessionRoomStore } from '../store/sessionRoomStore.ts'
import { readRecord } from '../storedJson.ts'
import type { RoomScope } from '../vocabulary.ts'
import { visibleText } from './visibleText.ts'

const CONTEXT_CHARS = 4000
const OMITTED = '（更早的对话已省略）\n'

export interface ContextMessage {
  role: 'user' | 'assistant'
  content: string
}

type Room = RoomScope & { employeeName: string | null }

export type GetRecentRoomContext = (room: Room, beforeSeq: number) => Promise<ContextMessage[]>

/** What was said last in a conversation and with the assistant beside it, oldest first. */
export function createGetRecentRoomContext(needs: RoomsNeeds, store: SessionRoomStore): GetRecentRoomContext {
  return async (room, beforeSeq) => {
    const { conversationId, workspaceId, userId } = room
    const { entries, truncated } = await needs.sessions.getRecentSessionMessages(
      workspaceId,
      conversationId,
      userId,
    )
    const spoken = entries.flatMap((entry) => {
      const message = visibleText(entry)
      if (!message) return []
      const speaker = message.role === 'user' ? '用户' : (room.employeeName ?? '助手')
      return [{ ...message, content: `[${speaker}] ${message.content}` }]
    })
    const asked = listExchanges(store, { conversationId, workspaceId, userId }, beforeSeq)
    return keepNewest(sortByTime([...spoken, ...asked]), truncated)
  }
}

/** The assistant's answers in the room and the questions that they answer. */
function listExchanges(store: SessionRoomStore, scope: RoomScope, beforeSeq: number) {
  // More than there is room for, since not all of a stored text is shown.
  const listed = store.listRecentExchanges({ scope, beforeSeq, chars: 2 * CONTEXT_CHARS })
  return (listed.ok ? listed.messages : []).map((row) => ({
    role: row.author_kind === 'user' ? ('user' as const) : ('assistant' as const),
    content: wordsOf(row),
    timestamp: row.created_at,
  }))
}

/** The assistant would copy a label in front of its own earlier answers into the next one. */
function wordsOf(row: RoomMessageRow): string {
  const text = roomAnswerText(row.content, readRecord(row.usage_json).retrieved as boolean | undefined)
  if (row.author_kind === 'mivo') return text
  return `[${displayAuthorName({ kind: row.author_kind, name: row.author_name }, '用户')}] ${text}`
}

function keepNewest(messages: ContextMessage[], wasTruncated: boolean): ContextMessage[] {
  const kept: ContextMessage[] = []
  let left = CONTEXT_CHARS
  let isShortened = wasTruncated
  for (const { role, content } of messages.toReversed()) {
    if (left <= 0) {
      isShortened = true
      break
    }
    const text = lastCharacters(content, left)
    if (text.length < content.length) isShortened = true
    if (text !== '') kept.unshift({ role, content: text })
    left -= content.length
  }
  const first = kept[0]
  if (first && isShortened) first.content = OMITTED + first.content
  return kept
}
