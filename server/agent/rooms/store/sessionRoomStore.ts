import { join } from 'node:path'
import type { Environment } from '../../../base/environment.ts'
import { type HostCardKind, ROOM_MESSAGE_KINDS, type RoomParty, type RoomScope } from '../vocabulary.ts'
import { consumeCatchup, listMetricRows, noteCatchup } from './catchupCursors.ts'
import {
  columnsOf,
  insertMessage,
  isDeleted,
  optionalName,
  optionalText,
  Refusal,
  type RefusalReason,
  type Refused,
  type RoomMessageRow,
  refuse,
  refuseForeign,
  requireOneOf,
  requireScope,
  requireText,
} from './messageRows.ts'
import { openRoomDatabase, type RoomDatabase } from './roomDatabase.ts'
import {
  createTakeover,
  failTakeoversOfRoom,
  findActiveTakeover,
  getTakeover,
  getTakeoverForHost,
  listTakeoversByReceipt,
  listTakeoversByStateForHost,
  listUnkeptPromisesForHost,
  markTakeoverCommitted,
  setTakeoverState,
} from './takeovers.ts'
import {
  beginMessage,
  cancelMessage,
  canStreamMessage,
  completeMessage,
  failMessage,
  findWorkspaceOf,
  getMessage,
  listMessages,
} from './utterances.ts'

export type SessionRoomStore = ReturnType<typeof createSessionRoomStore>

/** `KAVRO_SESSION_ROOM_DB_PATH`, or a file beside the other databases. */
export function getSessionRoomDbPath({ variables, paths }: Pick<Environment, 'variables' | 'paths'>): string {
  return variables.KAVRO_SESSION_ROOM_DB_PATH || join(paths.getSorvaneDir(), 'session-rooms.db')
}

/** Every list asks for the file, and a disk that is full or busy may be well again in a moment. */
const PAUSE_MS = 30_000

/**
 * Everything that is said in a conversation beside the employee's own transcript. The file is opened at
 * first use. No operation fails: a refusal is an answer, and while the file can't be used each answers
 * "store-unavailable", by which the rest of the system knows that there are no rooms.
 */
export function createSessionRoomStore(
  env: Environment,
  filename?: string,
  { now = Date.now }: { now?: () => number } = {},
) {
  let opened: RoomDatabase | null = null
  let triedAt = Number.NEGATIVE_INFINITY
  const open = () => {
    if (opened || now() - triedAt < PAUSE_MS) return opened
    triedAt = now()
    opened = openRoomDatabase(env, filename ?? getSessionRoomDbPath(env))
    return opened
  }

  function guarded<Input, Result>(name: string, operation: (room: RoomDatabase, input: Input) => Result) {
    return (input: Input): Result | Refused => {
      const room = open()
      if (!room) return refused('store-unavailable')
      try {
        return operation(room, input)
      } catch (error) {
        if (error instanceof Refusal) return refused(error.reason)
        // The error's own text may quote what was to be stored.
        env.log.error('[SessionRoom] operation failed', { operation: name, reason: 'store-unavailable' })
        return refused('store-unavailable')
      }
    }
  }

  return {
    get available() {
      return open() !== null
    },
    /** A file of an earlier release that could not be brought forward may lack some kinds. */
    get supportsHostCards() {
      return open()?.kinds.hostCards ?? false
    },
    get supportsBlockerCards() {
      return open()?.kinds.blockerCards ?? false
    },
    get supportsWorkNotices() {
      return open()?.kinds.workNotices ?? false
    },

    beginMessage: guarded('beginMessage', beginMessage),
    completeMessage: guarded('completeMessage', completeMessage),
    failMessage: guarded('failMessage', failMessage),
    cancelMessage: guarded('cancelMessage', cancelMessage),
    canStreamMessage: guarded('canStreamMessage', canStreamMessage),
    getMessage: guarded('getMessage', getMessage),
    findWorkspaceOf: guarded('findWorkspaceOf', findWorkspaceOf),
    listMessages: guarded('listMessages', listMessages),
    listRecentExchanges: guarded('listRecentExchanges', listRecentExchanges),
    appendHostCard: guarded('appendHostCard', appendHostCard),
    consumeCatchup: guarded('consumeCatchup', consumeCatchup),
    noteCatchup: guarded('noteCatchup', noteCatchup),
    listMetricRows: guarded('listMetricRows', listMetricRows),
    beginDeletion: guarded('beginDeletion', beginDeletion),
    cancelDeletion: guarded('cancelDeletion', cancelDeletion),
    listBegunDeletions: guarded<void, ReturnType<typeof listBegunDeletions>>(
      'listBegunDeletions',
      listBegunDeletions,
    ),
    deleteSession: guarded('deleteSession', deleteSession),
    deleteWorkspace: guarded('deleteWorkspace', deleteWorkspace),
    /** Anything but true counts as not deleted. */
    isSessionDeleted: guarded('isSessionDeleted', isSessionDeleted),

    createTakeover: guarded('createTakeover', createTakeover),
    getTakeover: guarded('getTakeover', getTakeover),
    getTakeoverForHost: guarded('getTakeoverForHost', getTakeoverForHost),
    findActiveTakeover: guarded('findActiveTakeover', findActiveTakeover),
    listTakeoversByReceipt: guarded('listTakeoversByReceipt', listTakeoversByReceipt),
    listTakeoversByStateForHost: guarded('listTakeoversByStateForHost', listTakeoversByStateForHost),
    listUnkeptPromisesForHost: guarded<void, ReturnType<typeof listUnkeptPromisesForHost>>(
      'listUnkeptPromisesForHost',
      listUnkeptPromisesForHost,
    ),
    setTakeoverState: guarded('setTakeoverState', setTakeoverState),
    markTakeoverCommitted: guarded('markTakeoverCommitted', markTakeoverCommitted),
  }
}

const refused = (reason: RefusalReason): Refused => ({ ok: false, persisted: false, reason })

interface HostCard {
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

function appendHostCard(room: RoomDatabase, input: HostCard) {
  const { hostCards, blockerCards, workNotices } = room.kinds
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
    const known = findAnywhere(room, card.message_id)
    if (known) {
      const isSame =
        known.conversation_id === scope.conversationId &&
        known.workspace_id === scope.workspaceId &&
        known.user_id === scope.userId &&
        known.message_kind === kind
      if (!isSame) refuse('invalid-transition')
      return { ok: true as const, persisted: true as const, replayed: true, message: known }
    }
    refuseForeign(room, scope)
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
    if (author?.kind !== 'mivo' || optionalName(author.id) !== null) refuse('invalid-input')
    return { author_kind: 'mivo' as const, author_id: null, author_name }
  }
  const author_kind = requireOneOf(['employee', 'workspace'] as const, author?.kind)
  return { author_kind, author_id: requireText(author.id), author_name }
}

interface RecentExchanges {
  scope: RoomScope
  /** Only what was said before this place. */
  beforeSeq: number
  /** How much text is enough; a room may hold years of it. */
  chars: number
}

/** The assistant's last whole answers with the questions that they answer, oldest first. */
function listRecentExchanges(room: RoomDatabase, { scope, beforeSeq, chars }: RecentExchanges) {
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

/** The session counts as deleted from now on; its room keeps what it holds until `deleteSession`. */
function beginDeletion(room: RoomDatabase, input: { scope: RoomScope }) {
  const scope = requireScope(input.scope)
  return room.transaction(() => {
    refuseForeign(room, scope)
    room
      .prepare(
        `INSERT OR IGNORE INTO room_deleted_sessions
           (conversation_id, workspace_id, user_id, deleted_at, unfinished) VALUES (?, ?, ?, ?, 1)`,
      )
      .run(scope.conversationId, scope.workspaceId, scope.userId, new Date().toISOString())
    return { ok: true as const }
  })
}

function cancelDeletion(room: RoomDatabase, { scope }: { scope: RoomScope }) {
  const { conversationId, workspaceId, userId } = requireScope(scope)
  room
    .prepare(
      `DELETE FROM room_deleted_sessions
       WHERE conversation_id = ? AND workspace_id = ? AND user_id = ? AND unfinished = 1`,
    )
    .run(conversationId, workspaceId, userId)
  return { ok: true as const }
}

/** Those that a kill or a failure has cut off. */
function listBegunDeletions(room: RoomDatabase) {
  const scopes = room
    .prepare<RoomScope>(
      `SELECT conversation_id AS conversationId, workspace_id AS workspaceId, user_id AS userId
       FROM room_deleted_sessions WHERE unfinished = 1`,
    )
    .all()
  return { ok: true as const, scopes }
}

/** Empties a room for good: nothing can be written into it again. */
function deleteSession(room: RoomDatabase, input: { scope: RoomScope }) {
  const scope = requireScope(input.scope)
  const { conversationId, workspaceId, userId } = scope
  const result = room.transaction(() => {
    refuseForeign(room, scope)
    room
      .prepare(
        `INSERT INTO room_deleted_sessions (conversation_id, workspace_id, user_id, deleted_at)
         VALUES (?, ?, ?, ?)
         ON CONFLICT (conversation_id, workspace_id, user_id) DO UPDATE
         SET deleted_at = excluded.deleted_at, unfinished = 0`,
      )
      .run(conversationId, workspaceId, userId, new Date().toISOString())
    room.prepare('DELETE FROM room_participant_cursors WHERE conversation_id = ?').run(conversationId)
    const failedTakeovers = failTakeoversOfRoom(room, scope)
    const deleted = room.prepare('DELETE FROM room_messages WHERE conversation_id = ?').run(conversationId)
    return { ok: true as const, persisted: true as const, deleted: deleted.changes, failedTakeovers }
  })
  room.emptyLog()
  forgetUnsavedEnds(room, (end) => end.conversationId === conversationId)
  return result
}

/** Removes what a user's rooms of a workspace hold; a workspace of the same name may have rooms again. */
function deleteWorkspace(
  room: RoomDatabase,
  { scope }: { scope: Pick<RoomScope, 'workspaceId' | 'userId'> },
) {
  const workspaceId = requireText(scope?.workspaceId)
  const userId = requireText(scope?.userId)
  const ofWorkspace = 'FROM room_messages WHERE workspace_id = ? AND user_id = ?'
  const result = room.transaction(() => {
    room
      .prepare(
        `DELETE FROM room_participant_cursors WHERE conversation_id IN (SELECT conversation_id ${ofWorkspace})`,
      )
      .run(workspaceId, userId)
    const deleted = room.prepare(`DELETE ${ofWorkspace}`).run(workspaceId, userId)
    return { ok: true as const, persisted: true as const, deleted: deleted.changes }
  })
  room.emptyLog()
  forgetUnsavedEnds(room, (end) => end.workspaceId === workspaceId && end.userId === userId)
  return result
}

function isSessionDeleted(room: RoomDatabase, { scope }: { scope: RoomScope }): boolean {
  return isDeleted(room, requireScope(scope))
}

function forgetUnsavedEnds(room: RoomDatabase, isGone: (scope: RoomScope) => boolean): void {
  for (const [messageId, end] of room.unsavedEnds) if (isGone(end)) room.unsavedEnds.delete(messageId)
}
