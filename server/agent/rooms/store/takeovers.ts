/*
 * Keeps the rows of room_takeovers: opening a takeover, moving it between states, noting its
 * lasting effects, and looking it up. Callers' input is checked before it reaches SQL, and a
 * refusal is thrown, which the store's guarded wrapper turns into an answer. Writes that depend on
 * an earlier read do both in one transaction, and rows leave here as RoomTakeover through viewOf.
 * Functions named ForHost compare no user, while the other lookups answer for one owner.
 */
import { randomUUID } from 'node:crypto'
import {
  ACTIVE_ROOM_TAKEOVER_STATES,
  ROOM_TAKEOVER_KINDS,
  ROOM_TAKEOVER_STATES,
  ROOM_TAKEOVER_TRIGGERS,
  type RoomScope,
  type RoomTakeoverKind,
  type RoomTakeoverState,
  type RoomTakeoverTrigger,
} from '../vocabulary.ts'
import {
  isDeleted,
  optionalName,
  optionalText,
  type RoomMessageRow,
  refuse,
  requireOneOf,
  requireScope,
  requireText,
} from './messageRows.ts'
import type { RoomDatabase } from './roomDatabase.ts'
import { type RoomTakeover, type TakeoverEffect, type TakeoverRow, viewOf } from './takeoverView.ts'

interface CreateTakeover {
  scope: RoomScope
  /** The utterance that asked for it; asked for twice, it is the same takeover. */
  inboundMessageId: string
  kind: RoomTakeoverKind
  trigger: RoomTakeoverTrigger
  state?: 'undo_window' | 'running' | undefined
  receiptMessageId?: string | null | undefined
  /**
   * Kept on the row as a record; the takeover leaves undo_window through setTakeoverState, not
   * because this time has passed.
   */
  undoUntil?: string | null | undefined
  takeoverId?: string | null | undefined
}

interface TakeoverTransition {
  takeoverId: string
  to: RoomTakeoverState
  /** Nothing changes unless the takeover is in one of these; the active states by default. */
  from?: readonly RoomTakeoverState[] | undefined
  patch?:
    | {
        handSessionRef?: string | null | undefined
        questionMessageId?: string | null | undefined
        receiptMessageId?: string | null | undefined
        failureReason?: string | null | undefined
      }
    | undefined
}

/**
 * The state names are put between quotes without escaping, so they must stay plain constants from
 * the vocabulary. Two states a and b would give: state IN ('a', 'b').
 */
const IN_ACTIVE_STATE = `state IN (${ACTIVE_ROOM_TAKEOVER_STATES.map((state) => `'${state}'`).join(', ')})`

/** Opens a takeover; a conversation has one at a time. */
export function createTakeover(room: RoomDatabase, input: CreateTakeover) {
  const scope = requireScope(input.scope)
  const now = new Date().toISOString()
  const takeover = {
    takeover_id: optionalName(input.takeoverId) ?? `tko_${randomUUID()}`,
    user_id: scope.userId,
    workspace_id: scope.workspaceId,
    conversation_id: scope.conversationId,
    inbound_message_id: requireText(input.inboundMessageId),
    receipt_message_id: optionalName(input.receiptMessageId),
    kind: requireOneOf(ROOM_TAKEOVER_KINDS, input.kind),
    trigger_kind: requireOneOf(ROOM_TAKEOVER_TRIGGERS, input.trigger),
    state: requireOneOf(['undo_window', 'running'] as const, input.state ?? 'undo_window'),
    undo_until: optionalText(input.undoUntil),
    created_at: now,
    updated_at: now,
  }
  // The checks and the insert share one transaction, so that no other takeover can slip in between
  // the look for an active one and the new row.
  return room.transaction(() => {
    if (isDeleted(room, scope)) refuse('session-deleted')
    const known = room
      .prepare<TakeoverRow>(
        'SELECT * FROM room_takeovers WHERE conversation_id = ? AND inbound_message_id = ? AND user_id = ?',
      )
      .get(scope.conversationId, takeover.inbound_message_id, scope.userId)
    // This must come before the busy check, or a repeated request would be refused because of the
    // very takeover it had opened. The stored row is returned as it is, even if it has ended or
    // the new input differs.
    if (known) return { ok: true as const, persisted: true as const, replayed: true, takeover: viewOf(known) }
    // The conversation alone decides here, without regard to user or workspace.
    const active = room.prepare(
      `SELECT 1 FROM room_takeovers WHERE conversation_id = ? AND ${IN_ACTIVE_STATE}`,
    )
    if (active.get(scope.conversationId)) refuse('takeover-busy')
    // Column names come from the keys of the literal above, never from input, and the values are
    // bound by name. Columns left out, such as committed_json, get the table's defaults.
    const names = Object.keys(takeover)
    const row = room
      .prepare<TakeoverRow>(
        `INSERT INTO room_takeovers (${names.join(', ')})
         VALUES (${names.map((name) => `@${name}`).join(', ')}) RETURNING *`,
      )
      .get(takeover)!
    return { ok: true as const, persisted: true as const, replayed: false, takeover: viewOf(row) }
  })
}

/** Moves a takeover on from the states that the caller expects; whoever comes second changes nothing. */
export function setTakeoverState(room: RoomDatabase, input: TakeoverTransition) {
  const takeoverId = requireText(input.takeoverId)
  const to = requireOneOf(ROOM_TAKEOVER_STATES, input.to)
  const expected = input.from ?? ACTIVE_ROOM_TAKEOVER_STATES
  // Filtering the known states drops unknown names and duplicates; if nothing remains, the call is
  // refused rather than run as an update that could match no row.
  const from = ROOM_TAKEOVER_STATES.filter((state) => expected.includes(state))
  if (from.length === 0) refuse('invalid-input')
  const patch = input.patch ?? {}
  const now = new Date().toISOString()
  return room.transaction(() => {
    // The state test sits in the UPDATE itself, so of two calls from undo_window to running the
    // first reports changed and the second finds running and changes nothing. A null hand session
    // or failure reason keeps the stored value, and a receipt once set is never replaced. Entering
    // awaiting_user overwrites the question even with null, so that an old question can't pass for
    // the new one.
    const { changes } = room
      .prepare(
        `UPDATE room_takeovers SET state = @to, updated_at = @now,
           hand_session_ref = COALESCE(@hand, hand_session_ref),
           question_message_id = CASE @to WHEN 'awaiting_user' THEN @question ELSE question_message_id END,
           receipt_message_id = COALESCE(receipt_message_id, @receipt),
           failure_reason = COALESCE(@failure, failure_reason),
           finished_at = COALESCE(@finished, finished_at)
         WHERE takeover_id = @takeoverId AND state IN (SELECT value FROM json_each(@from))`,
      )
      .run({
        takeoverId,
        to,
        now,
        from: JSON.stringify(from),
        hand: optionalText(patch.handSessionRef),
        question: optionalText(patch.questionMessageId),
        receipt: optionalText(patch.receiptMessageId),
        failure: optionalText(patch.failureReason),
        finished: isActive(to) ? null : now,
      })
    // Read again even when nothing changed, so that the caller learns the present state; null
    // means that there is no such takeover.
    const row = findTakeover(room, takeoverId)
    return { ok: true as const, changed: changes === 1, takeover: row && viewOf(row) }
  })
}

/** Notes what has taken effect, so that a failure can tell truthfully what stays. */
export function markTakeoverCommitted(
  room: RoomDatabase,
  input: { takeoverId: string; effect: { type: string; ref?: string | null | undefined } },
) {
  const takeoverId = requireText(input.takeoverId)
  // A missing ref becomes null, so that it compares equal to a stored null below.
  const effect: TakeoverEffect = { type: requireText(input.effect?.type), ref: input.effect.ref ?? null }
  return room.transaction(() => {
    const row = findTakeover(room, takeoverId) ?? refuse('not-found')
    const effects = viewOf(row).committedEffects
    // Type and ref together identify an effect: claim/a noted twice stays one entry, while claim/b
    // adds a second. The list is read and rewritten whole, hence the transaction.
    const isKnown = effects.some(({ type, ref }) => type === effect.type && ref === effect.ref)
    const changed = room
      .prepare<TakeoverRow>(
        `UPDATE room_takeovers SET committed = 1, committed_json = ?, updated_at = ?
         WHERE takeover_id = ? RETURNING *`,
      )
      .get(JSON.stringify(isKnown ? effects : [...effects, effect]), new Date().toISOString(), takeoverId)!
    return { ok: true as const, takeover: viewOf(changed) }
  })
}

/** Null for another user's. */
export function getTakeover(
  room: RoomDatabase,
  { userId, takeoverId }: { userId: string; takeoverId: string },
) {
  const row = findTakeover(room, requireText(takeoverId))
  // An unknown id and another user's takeover give the same null, so the answer doesn't reveal
  // that the id exists.
  return { ok: true as const, takeover: row?.user_id === requireText(userId) ? viewOf(row) : null }
}

export function getTakeoverForHost(room: RoomDatabase, takeoverId: string) {
  const row = findTakeover(room, requireText(takeoverId))
  return { ok: true as const, takeover: row && viewOf(row) }
}

export function findActiveTakeover(room: RoomDatabase, { scope }: { scope: RoomScope }) {
  return { ok: true as const, takeover: listTakeovers(room, scope, IN_ACTIVE_STATE)[0] ?? null }
}

export function listTakeoversByReceipt(room: RoomDatabase, { scope }: { scope: RoomScope }) {
  return { ok: true as const, takeovers: listTakeovers(room, scope, 'receipt_message_id IS NOT NULL') }
}

/** Of every user. */
export function listTakeoversByStateForHost(
  room: RoomDatabase,
  { states }: { states: readonly RoomTakeoverState[] },
) {
  // Missing or wholly unknown states leave an empty list, which matches no row.
  const known = ROOM_TAKEOVER_STATES.filter((state) => states?.includes(state))
  const rows = room
    .prepare<TakeoverRow>(
      `SELECT * FROM room_takeovers WHERE state IN (SELECT value FROM json_each(?)) ORDER BY created_at, rowid`,
    )
    .all(JSON.stringify(known))
  return { ok: true as const, takeovers: rows.map(viewOf) }
}

/**
 * Answers by which the assistant has taken a job that no takeover came of, because the server ended in between. One that
 * goes on begins none: there the last question still waits for its answer.
 */
export function listUnkeptPromisesForHost(room: RoomDatabase) {
  // The LIKE patterns need usage_json without a space after the colon. A "resume" promise is
  // listed while a takeover still awaits the user and hasn't changed since: question at 10:00,
  // answer at 10:05. A new question at 10:10 takes it off the list. For other promises a takeover
  // in any state, even an ended one, counts as kept.
  const rows = room
    .prepare<Pick<RoomMessageRow, 'message_id' | 'user_id' | 'workspace_id' | 'conversation_id'>>(
      `SELECT message_id, user_id, workspace_id, conversation_id FROM room_messages AS promise
       WHERE author_kind = 'mivo' AND status = 'complete' AND usage_json LIKE '%"promises":%' AND CASE
         WHEN usage_json LIKE '%"promises":"resume"%' THEN EXISTS (
           SELECT 1 FROM room_takeovers
           WHERE conversation_id = promise.conversation_id AND state = 'awaiting_user'
             AND updated_at <= promise.completed_at)
         ELSE NOT EXISTS (
           SELECT 1 FROM room_takeovers
           WHERE conversation_id = promise.conversation_id
             AND inbound_message_id = promise.reply_to_message_id) END
       ORDER BY created_at`,
    )
    .all()
  const promises = rows.map(({ message_id: messageId, ...row }) => ({
    messageId,
    scope: { userId: row.user_id, workspaceId: row.workspace_id, conversationId: row.conversation_id },
  }))
  return { ok: true as const, promises }
}

/** Ends what is under way in a room that is being deleted; only inside a transaction. */
export function failTakeoversOfRoom(room: RoomDatabase, scope: RoomScope): RoomTakeover[] {
  const now = new Date().toISOString()
  // RETURNING yields just the rows changed here, so takeovers that had already ended keep their
  // outcome and aren't reported.
  return room
    .prepare<TakeoverRow>(
      `UPDATE room_takeovers
       SET state = 'failed', failure_reason = 'room_deleted', updated_at = ?, finished_at = ?
       WHERE conversation_id = ? AND user_id = ? AND ${IN_ACTIVE_STATE} RETURNING *`,
    )
    .all(now, now, scope.conversationId, scope.userId)
    .map(viewOf)
}

function findTakeover(room: RoomDatabase, takeoverId: string): TakeoverRow | null {
  const find = room.prepare<TakeoverRow>('SELECT * FROM room_takeovers WHERE takeover_id = ?')
  return find.get(takeoverId) ?? null
}

/**
 * The condition goes into the SQL as it stands, so pass constants and never input. Oldest come
 * first, with rowid settling equal timestamps.
 */
function listTakeovers(room: RoomDatabase, scope: RoomScope, condition: string): RoomTakeover[] {
  const { conversationId, workspaceId, userId } = requireScope(scope)
  return room
    .prepare<TakeoverRow>(
      `SELECT * FROM room_takeovers
       WHERE conversation_id = ? AND workspace_id = ? AND user_id = ? AND ${condition}
       ORDER BY created_at, rowid`,
    )
    .all(conversationId, workspaceId, userId)
    .map(viewOf)
}

/**
 * Decides in setTakeoverState whether a move stamps finished_at.
 */
const isActive = (state: RoomTakeoverState) => ACTIVE_ROOM_TAKEOVER_STATES.some((active) => active === state)
