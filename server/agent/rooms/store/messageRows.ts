import type { RoomAuthorKind, RoomMessageKind, RoomMessageStatus, RoomScope } from '../vocabulary.ts'
import type { RoomDatabase } from './roomDatabase.ts'

/** An utterance or a host card as it is stored. */
export interface RoomMessageRow {
  message_id: string
  conversation_id: string
  workspace_id: string
  user_id: string
  /** The position in the conversation, from 1 on. */
  seq: number
  author_kind: RoomAuthorKind
  author_id: string | null
  author_name: string | null
  /** Whom a user's question is for. */
  to_kind: 'mivo' | 'employee' | null
  to_id: string | null
  /** Empty while the answer streams; the card's JSON for a host card. */
  content: string
  status: RoomMessageStatus
  reply_to_message_id: string | null
  run_ref: string | null
  sources_json: string | null
  usage_json: string | null
  retrieved_at: string | null
  model: string | null
  persona_version: string | null
  latency_ms: number | null
  created_at: string
  completed_at: string | null
  relayed_at: string | null
  /** Set on copies of another row, which nobody is shown. */
  mirror_of: string | null
  message_kind: RoomMessageKind
  reasoning_content: string
}

type NewMessage = Pick<
  RoomMessageRow,
  'message_id' | 'author_kind' | 'author_id' | 'author_name' | 'content' | 'status'
> &
  Partial<Pick<RoomMessageRow, 'to_kind' | 'to_id' | 'reply_to_message_id' | 'run_ref' | 'message_kind'>>

/** A table from before there were kinds holds chat alone. */
export const columnsOf = (room: RoomDatabase) => (room.kinds.hasKinds ? '*' : "*, 'chat' AS message_kind")

/** Takes the next place in the conversation; only inside a transaction. */
export function insertMessage(room: RoomDatabase, scope: RoomScope, message: NewMessage): RoomMessageRow {
  const known = room.prepare('SELECT 1 FROM room_messages WHERE message_id = ?').get(message.message_id)
  if (known) refuse('invalid-transition')
  const now = new Date().toISOString()
  const { message_kind, ...fields } = message
  const row = {
    to_kind: null,
    to_id: null,
    reply_to_message_id: null,
    run_ref: null,
    ...fields,
    // A table without kinds takes chat all the same.
    ...(message_kind ? { message_kind } : {}),
    conversation_id: scope.conversationId,
    workspace_id: scope.workspaceId,
    user_id: scope.userId,
    created_at: now,
    completed_at: message.status === 'streaming' ? null : now,
  }
  const names = Object.keys(row)
  const insert = room.prepare<RoomMessageRow>(
    `INSERT INTO room_messages (seq, ${names.join(', ')})
     VALUES (
       (SELECT COALESCE(MAX(seq), 0) + 1 FROM room_messages WHERE conversation_id = @conversation_id),
       ${names.map((name) => `@${name}`).join(', ')})
     RETURNING ${columnsOf(room)}`,
  )
  return insert.get(row)!
}

export function findMessage(room: RoomDatabase, scope: RoomScope, messageId: string): RoomMessageRow | null {
  const find = room.prepare<RoomMessageRow>(
    `SELECT ${columnsOf(room)} FROM room_messages
     WHERE message_id = ? AND conversation_id = ? AND workspace_id = ? AND user_id = ?`,
  )
  return find.get(messageId, scope.conversationId, scope.workspaceId, scope.userId) ?? null
}

/** In order, from behind a place on. */
export function listRows(room: RoomDatabase, scope: RoomScope, afterSeq = 0): RoomMessageRow[] {
  return room
    .prepare<RoomMessageRow>(
      `SELECT ${columnsOf(room)} FROM room_messages
       WHERE conversation_id = ? AND workspace_id = ? AND user_id = ? AND seq > ? ORDER BY seq`,
    )
    .all(scope.conversationId, scope.workspaceId, scope.userId, afterSeq)
}

/** A conversation belongs to the workspace and user under which its first row was written. */
export function refuseForeign(room: RoomDatabase, scope: RoomScope): void {
  const owner = room
    .prepare<{ workspace_id: string; user_id: string }>(
      'SELECT workspace_id, user_id FROM room_messages WHERE conversation_id = ? ORDER BY seq LIMIT 1',
    )
    .get(scope.conversationId)
  if (owner && (owner.workspace_id !== scope.workspaceId || owner.user_id !== scope.userId)) {
    refuse('scope-mismatch')
  }
}

export function isDeleted(room: RoomDatabase, scope: RoomScope): boolean {
  const find = room.prepare(
    `SELECT 1 FROM room_deleted_sessions WHERE conversation_id = ? AND workspace_id = ? AND user_id = ?`,
  )
  return find.get(scope.conversationId, scope.workspaceId, scope.userId) !== undefined
}

export type RefusalReason =
  | 'invalid-input'
  | 'invalid-transition'
  | 'invalid-reply'
  | 'scope-mismatch'
  | 'not-owner'
  | 'session-deleted'
  | 'unsupported'
  | 'takeover-busy'
  | 'not-found'
  | 'store-unavailable'

/** Every operation of the store answers this instead of failing. */
export interface Refused {
  ok: false
  persisted: false
  reason: RefusalReason
}

/** Ends an operation from inside its transaction, which is undone. */
export class Refusal extends Error {
  readonly reason: RefusalReason

  constructor(reason: RefusalReason) {
    super(reason)
    this.reason = reason
  }
}

export function refuse(reason: RefusalReason): never {
  throw new Refusal(reason)
}

export function requireText(value: unknown): string {
  return typeof value === 'string' && value !== '' ? value : refuse('invalid-input')
}

/** Null when it was not given; given, it has to be a name. */
export function optionalName(value: unknown): string | null {
  return value === undefined || value === null ? null : requireText(value)
}

export function optionalText(value: unknown): string | null {
  if (value === undefined || value === null) return null
  return typeof value === 'string' ? value : refuse('invalid-input')
}

export function requireOneOf<Known extends string>(known: readonly Known[], value: unknown): Known {
  return known.find((each) => each === value) ?? refuse('invalid-input')
}

export function requireScope(scope: RoomScope): RoomScope {
  return {
    conversationId: requireText(scope?.conversationId),
    workspaceId: requireText(scope?.workspaceId),
    userId: requireText(scope?.userId),
  }
}
