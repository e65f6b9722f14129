/*
 * Stores questions and answers of a room and moves an answer through its states. An answer is
 * opened empty and streaming, together with its question or tied to a stored one, and is later
 * ended once as complete, degraded or cancelled. Ending reads the row, merges the input into it
 * and writes it back only while the stored row still streams. If that write fails, the end is kept
 * in room.unsavedEnds, which canStream consults beside the stored status. Refusals leave through
 * refuse, which doesn't return to its caller.
 */
import { randomUUID } from 'node:crypto'
import { codeOf } from '../../../base/errors.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import { MAX_REASONING_CHARS, type RoomMessageStatus, type RoomParty, type RoomScope } from '../vocabulary.ts'
import {
  findMessage,
  insertMessage,
  isDeleted,
  listRows,
  optionalName,
  optionalText,
  type RoomMessageRow,
  refuse,
  refuseForeign,
  requireScope,
  requireText,
} from './messageRows.ts'
import type { RoomDatabase } from './roomDatabase.ts'

interface BeginMessage {
  scope: RoomScope
  /** Who answers: an employee, or the assistant. */
  author: RoomParty & { name?: string | null | undefined }
  messageId?: string | null | undefined
  /** The caller's own reference to what produces the answer. */
  runRef?: string | null | undefined
  /** The question that the answer is for, stored with it. */
  inbound?: InboundQuestion | null | undefined
  /** Or one that is stored already. */
  replyToMessageId?: string | null | undefined
}

interface InboundQuestion {
  messageId?: string | null | undefined
  authorId: string
  authorName?: string | null | undefined
  text: string
}

interface EndMessage {
  scope: RoomScope
  messageId: string
  content?: string | undefined
  reasoningContent?: string | undefined
  sources?: readonly unknown[] | undefined
  usage?: object | undefined
  retrievedAt?: string | null | undefined
  model?: string | null | undefined
  personaVersion?: string | null | undefined
  latencyMs?: number | null | undefined
}

/** Opens an answer that streams, with the question that it is for. */
export function beginMessage(room: RoomDatabase, input: BeginMessage) {
  const scope = requireScope(input.scope)
  const author = requireAnswerer(input.author)
  const messageId = optionalName(input.messageId) ?? randomUUID()
  const runRef = optionalName(input.runRef)
  const replyTo = optionalName(input.replyToMessageId)
  // An answer has one question: a new one in inbound or a stored one by its id. Giving both is
  // refused, not resolved in favour of one.
  if (input.inbound && replyTo !== null) refuse('invalid-input')

  // The checks and both inserts belong to one transaction, so that a question isn't stored without
  // the answer that it is for.
  return room.transaction(() => {
    refuseForeign(room, scope)
    if (isDeleted(room, scope)) refuse('not-owner')
    // The question goes in first, because the answer's reply_to_message_id takes the id that its
    // row has received.
    const inbound = input.inbound ? insertQuestion(room, scope, author, input.inbound) : null
    if (replyTo !== null) requireQuestion(room, scope, author, replyTo)
    const message = insertMessage(room, scope, {
      message_id: messageId,
      author_kind: author.kind,
      author_id: author.id,
      author_name: author.name,
      content: '',
      status: 'streaming',
      reply_to_message_id: inbound?.message_id ?? replyTo,
      run_ref: runRef,
    })
    return { ok: true as const, persisted: true as const, message, inbound }
  })
}

export const completeMessage = (room: RoomDatabase, input: EndMessage & { content: string }) =>
  typeof input.content === 'string' ? endMessage(room, input, 'complete') : refuse('invalid-input')

/**
 * Content is optional here and in cancelMessage: without it the stored content stays, which
 * beginMessage has set to an empty text.
 */
export const failMessage = (room: RoomDatabase, input: EndMessage) => endMessage(room, input, 'degraded')

export const cancelMessage = (room: RoomDatabase, input: EndMessage) => endMessage(room, input, 'cancelled')

/** False also for a reply whose end could not be saved: it has ended for everybody who watches. */
export function canStreamMessage(
  room: RoomDatabase,
  { scope, messageId }: { scope: RoomScope; messageId: string },
) {
  const row = findMessage(room, requireScope(scope), requireText(messageId))
  return { canStream: row !== null && canStream(room, row) }
}

/**
 * The stored status alone isn't enough: after a failed write the row still says streaming,
 * although the reply has ended. The entry in unsavedEnds then keeps it from being continued or
 * ended again.
 */
export function canStream(room: RoomDatabase, row: RoomMessageRow): boolean {
  return row.status === 'streaming' && !room.unsavedEnds.has(row.message_id)
}

export function getMessage(
  room: RoomDatabase,
  { scope, messageId }: { scope: RoomScope; messageId: string },
) {
  return { ok: true as const, message: findMessage(room, requireScope(scope), requireText(messageId)) }
}

/** Null for a message that is gone. */
export function findWorkspaceOf(room: RoomDatabase, messageId: string) {
  // Found by the message id alone; no scope is needed, since the workspace is what the caller
  // wants to learn.
  const row = room
    .prepare<{ workspaceId: string }>(
      'SELECT workspace_id AS workspaceId FROM room_messages WHERE message_id = ?',
    )
    .get(messageId)
  return { ok: true as const, workspaceId: row?.workspaceId ?? null }
}

export function listMessages(room: RoomDatabase, { scope }: { scope: RoomScope }) {
  return { ok: true as const, messages: listRows(room, requireScope(scope)) }
}

/**
 * The author after checking: an employee has an id, the assistant has null. requireQuestion relies
 * on this when it compares ids with ===.
 */
interface Answerer {
  kind: 'employee' | 'mivo'
  id: string | null
  name: string | null
}

/**
 * Narrows the free kind of the input to the two that can answer. An assistant that comes with an
 * id is refused, as is any other kind or a missing author.
 */
function requireAnswerer(author: BeginMessage['author']): Answerer {
  const name = optionalText(author?.name)
  if (author?.kind === 'employee') return { kind: 'employee', id: requireText(author.id), name }
  if (author?.kind === 'mivo' && optionalName(author.id) === null) return { kind: 'mivo', id: null, name }
  return refuse('invalid-input')
}

function insertQuestion(
  room: RoomDatabase,
  scope: RoomScope,
  { kind, id }: Answerer,
  { messageId, authorId, authorName, text }: InboundQuestion,
): RoomMessageRow {
  // A question is complete from the start and carries its addressee in to_kind and to_id, by which
  // requireQuestion later decides who may answer it.
  return insertMessage(room, scope, {
    message_id: optionalName(messageId) ?? randomUUID(),
    author_kind: 'user',
    author_id: requireText(authorId),
    author_name: optionalText(authorName),
    to_kind: kind,
    to_id: id,
    content: requireText(text),
    status: 'complete',
  })
}

/**
 * The stored message must be a user's, complete, and addressed to this very answerer. A question
 * to employee emp-1 can't be answered by the assistant, nor by employee emp-2. A message that
 * isn't found fails the first comparison and is refused alike.
 */
function requireQuestion(room: RoomDatabase, scope: RoomScope, { kind, id }: Answerer, messageId: string) {
  const question = findMessage(room, scope, messageId)
  const isTheirs = question?.to_kind === kind && question.to_id === id
  if (question?.author_kind !== 'user' || question.status !== 'complete' || !isTheirs) refuse('invalid-reply')
}

/** Ends a streaming reply, once. What the input doesn't give stays as it is stored. */
function endMessage(room: RoomDatabase, input: EndMessage, status: RoomMessageStatus) {
  const scope = requireScope(input.scope)
  const row = findMessage(room, scope, requireText(input.messageId))
  // A message that isn't there and one that has already ended get the same refusal, so a second
  // end can't overwrite the first.
  if (!row || !canStream(room, row)) return refuse('invalid-transition')
  const message: RoomMessageRow = {
    ...row,
    status,
    content: optionalText(input.content) ?? row.content,
    reasoning_content: firstCharacters(
      optionalText(input.reasoningContent) ?? row.reasoning_content,
      MAX_REASONING_CHARS,
    ),
    sources_json: input.sources ? JSON.stringify(input.sources) : row.sources_json,
    usage_json: input.usage ? JSON.stringify(input.usage) : row.usage_json,
    retrieved_at: optionalText(input.retrievedAt) ?? row.retrieved_at,
    model: optionalText(input.model) ?? row.model,
    persona_version: optionalText(input.personaVersion) ?? row.persona_version,
    latency_ms: optionalCount(input.latencyMs) ?? row.latency_ms,
    completed_at: new Date().toISOString(),
  }
  const persisted = saveEnd(room, message)
  // The row still streams in the database, so the end is noted in memory, with its scope and
  // status. The caller gets the ended message either way and learns from persisted whether it was
  // stored.
  if (!persisted) room.unsavedEnds.set(row.message_id, { ...scope, status })
  return { ok: true as const, persisted, message }
}

/** False when the file could not be written: the answer must end on the page all the same. */
function saveEnd(room: RoomDatabase, message: RoomMessageRow): boolean {
  // Declared outside the try, so that the refusal after it isn't caught and reported as a failed
  // write.
  let changes: number
  try {
    changes = room
      .prepare(
        `UPDATE room_messages SET status = @status, content = @content, reasoning_content = @reasoning_content,
           sources_json = @sources_json, usage_json = @usage_json, retrieved_at = @retrieved_at, model = @model,
           persona_version = @persona_version, latency_ms = @latency_ms, completed_at = @completed_at
         WHERE message_id = @message_id AND status = 'streaming'`,
      )
      .run(message).changes
  } catch (error) {
    room.log.error('[SessionRoom] terminal not saved', {
      messageId: message.message_id,
      authorKind: message.author_kind,
      workspaceId: message.workspace_id,
      code: codeOf(error),
    })
    return false
  }
  // The update asks for status streaming once more. No changed row means that the message has
  // ended or gone since it was read, which is a refusal and not a failure to save.
  return changes === 1 || refuse('invalid-transition')
}

/**
 * Zero is a valid count and survives the ?? in endMessage. Negative numbers, fractions and NaN are
 * refused.
 */
function optionalCount(value: number | null | undefined): number | null {
  if (value === undefined || value === null) return null
  return Number.isSafeInteger(value) && value >= 0 ? value : refuse('invalid-input')
}
