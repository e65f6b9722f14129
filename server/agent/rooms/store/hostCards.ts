/*
 * Writes cards about work into a room, beside its chat. Kind, scope and signature are checked
 * before the transaction opens. Inside it a message id that is already stored gives back its row,
 * and only a new one goes on to the checks of the room and is inserted.
 */
import { type HostCardKind, ROOM_MESSAGE_KINDS, type RoomParty, type RoomScope } from '../vocabulary.ts'
import { insertMessage, isDeleted, type RoomMessageRow, refuseForeign } from './messageRows.ts'
import { optionalName, optionalText, refuse, requireOneOf, requireScope, requireText } from './refusals.ts'
import type { RoomDatabase } from './roomDatabase.ts'

export interface HostCard {
  scope: RoomScope
  /** Made from what the card reports, so that a fact is told once however often it is written. */
  messageId: string
  messageKind: HostCardKind
  /** The assistant signs notices; who carried the work out signs results and blockers. */
  author: RoomParty & { name?: string | null | undefined }
  /** The card as JSON. */
  content: string
  runRef?: string | null | undefined
}

export function appendHostCard(room: RoomDatabase, input: HostCard) {
  const { hostCards, blockerCards, workNotices } = room.kinds
  // Which kinds a table takes depends on the file, so this is asked before anything is written.
  if (!hostCards) refuse('unsupported')
  const kind = requireOneOf(ROOM_MESSAGE_KINDS, input.messageKind)
  if (kind === 'chat') refuse('invalid-input')
  if (kind === 'work_blocker' && !blockerCards) refuse('unsupported')
  if (kind === 'work_notice' && !workNotices) refuse('unsupported')
  const scope = requireScope(input.scope)
  const card = {
    message_id: requireText(input.messageId),
    ...requireSignature(kind, input.author),
    content: requireText(input.content),
    status: 'complete' as const,
    run_ref: optionalName(input.runRef),
    message_kind: kind,
  }
  return room.transaction(() => {
    // Looked up by id alone, in whatever room it may be, since one id can't stand for cards in two
    // rooms.
    const known = findAnywhere(room, card.message_id)
    if (known) {
      // Content and author are not compared: a repeat with other content gets the first card back,
      // marked as replayed, and changes nothing.
      const isSame =
        known.conversation_id === scope.conversationId &&
        known.workspace_id === scope.workspaceId &&
        known.user_id === scope.userId &&
        known.message_kind === kind
      if (!isSame) refuse('invalid-transition')
      return { ok: true as const, persisted: true as const, replayed: true, message: known }
    }
    refuseForeign(room, scope)
    // deleteSession removes the rows too, so a card repeated after it is not found above and ends
    // here instead of coming back to life.
    if (isDeleted(room, scope)) refuse('session-deleted')
    const message = insertMessage(room, scope, card)
    return { ok: true as const, persisted: true as const, replayed: false, message }
  })
}

function findAnywhere(room: RoomDatabase, messageId: string): RoomMessageRow | undefined {
  return room.prepare<RoomMessageRow>('SELECT * FROM room_messages WHERE message_id = ?').get(messageId)
}

function requireSignature(kind: HostCardKind, author: HostCard['author']) {
  const author_name = optionalText(author?.name)
  if (kind === 'work_notice') {
    // An id given for the assistant is refused, not silently dropped, because its rows have
    // author_id null.
    if (author?.kind !== 'mivo' || optionalName(author.id) !== null) refuse('invalid-input')
    return { author_kind: 'mivo' as const, author_id: null, author_name }
  }
  const author_kind = requireOneOf(['employee', 'workspace'] as const, author?.kind)
  return { author_kind, author_id: requireText(author.id), author_name }
}
