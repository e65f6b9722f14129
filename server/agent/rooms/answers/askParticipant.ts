import { isRecord } from '../../../../contracts/isRecord.ts'
import { contentHash } from '../../../base/data/canonicalJson.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'
import type { RoomCatchup } from '../catchup/roomCatchup.ts'
import type { RoomsNeeds } from '../needs.ts'
import type { RoomParticipant } from '../participants.ts'
import { roomTerminalFields, TERMINAL_EVENTS, type TerminalEventType } from '../roomEventFields.ts'
import type { VerifiedRoom } from '../roomResolver.ts'
import type { RoomMessageRow } from '../store/messageRows.ts'
import type { SessionRoomStore } from '../store/sessionRoomStore.ts'
import { MAX_REASONING_CHARS, type RoomParty, type RoomScope } from '../vocabulary.ts'
import type { ParticipantExecutor, RoomEvent, RoomQuestion } from './participantExecutor.ts'
import type { Publish } from './roomRequests.ts'
import { ROOM_DEEP_EFFORT } from './sessionRoomConfig.ts'

/** A question on its way, from its arrival to the end of its answer. */
export interface Dispatch {
  scope: RoomScope
  stop: AbortController
  /** There from when the question is stored. */
  reply?: StreamedReply
}

interface Asked {
  question: SentQuestion
  /** The run user context of who asks. */
  user: { username?: string | null } | null
  room: VerifiedRoom
  participant: RoomParticipant
  executor: ParticipantExecutor
  publish: Publish
}

/** Stores the question with an empty answer and has it answered; the store's reason when it refuses. */
export async function askParticipant(
  env: Environment,
  needs: RoomsNeeds,
  parts: AnswerParts,
  dispatch: Dispatch,
  asked: Asked,
): Promise<string | null> {
  const { store } = parts
  const { scope, stop } = dispatch
  const { room, participant, executor, user } = asked
  const { clientRequestId, text, to, fileRefs, effort } = asked.question
  const sessionId = scope.conversationId
  const employeeRunning = needs.runs
    .listActiveConversations()
    .some(({ aliases }) => aliases.includes(sessionId))
  const author = { kind: 'user', id: scope.userId, name: user?.username ?? null }
  const begun = store.beginMessage({
    scope,
    author: participant,
    inbound: { authorId: author.id, authorName: author.name, text },
  })
  if (!begun.ok) return begun.reason
  const message = begun.message
  const inbound = begun.inbound!

  const place = { sessionId, projectName: scope.workspaceId, clientRequestId }
  const publish = (event: RoomEvent) => asked.publish({ ...event, ...place })
  const reply = createStreamedReply({ store, scope, reply: message, participant, employeeRunning, publish })
  dispatch.reply = reply
  publish({
    type: 'room-message-started',
    messageId: inbound.message_id,
    seq: inbound.seq,
    author,
    to,
    text,
    status: 'complete',
    createdAt: inbound.created_at,
  })
  publish({
    type: 'room-message-started',
    messageId: message.message_id,
    seq: message.seq,
    author: participant,
    replyTo: inbound.message_id,
    status: 'streaming',
    createdAt: message.created_at,
  })

  const question = {
    room,
    participant,
    inbound: { messageId: inbound.message_id, seq: inbound.seq, text, fileRefs },
    context: { user, recentVisible: [] },
    deepThinking: effort === ROOM_DEEP_EFFORT,
    replyMessageId: message.message_id,
    signal: stop.signal,
    emit: reply.emit,
  }
  await answerQuestion(env, needs, parts, { scope, question, reply, executor, stop, publish })
  return null
}

const CONTEXT_UNAVAILABLE = '我暂时无法读取这段对话，请稍后再问。'

export interface AnswerParts {
  store: SessionRoomStore
  consumeRoomCatchup: RoomCatchup['consumeRoomCatchup']
  timeoutMs: number
}

interface Answering {
  scope: RoomScope
  question: RoomQuestion
  reply: StreamedReply
  executor: ParticipantExecutor
  stop: AbortController
  publish: Publish
}

/**
 * Has a stored question answered. It settles when the answer has ended or nobody waits for it any more,
 * also when the executor goes on; the reply always gets an end.
 */
async function answerQuestion(
  env: Environment,
  needs: RoomsNeeds,
  parts: AnswerParts,
  answering: Answering,
): Promise<void> {
  const { reply, stop } = answering
  const giveUp = (reason: string) => () => {
    reply.fail(reason)
    stop.abort()
  }
  const stopped = new Promise<void>((resolve) => {
    stop.signal.addEventListener('abort', () => resolve(), { once: true })
  })
  const timer = setTimeout(giveUp('timeout'), parts.timeoutMs)
  const forget = env.closing.add('an answer in a room', giveUp('interrupted'))
  try {
    await Promise.race([stopped, joinAndRun(env, needs, parts, answering)])
  } finally {
    clearTimeout(timer)
    forget()
    reply.fail('failed')
  }
}

async function joinAndRun(
  { log }: Environment,
  needs: RoomsNeeds,
  { store, consumeRoomCatchup }: AnswerParts,
  { scope, question, reply, executor, stop, publish }: Answering,
): Promise<void> {
  const { participant } = question
  const isOver = () => reply.hasEnded || stop.signal.aborted || store.isSessionDeleted({ scope }) === true
  try {
    const joined = await needs.sessions.upsertSessionParticipant(
      scope.workspaceId,
      scope.conversationId,
      participant,
      scope.userId,
    )
    if (isOver()) return
    if (joined.added) publish({ type: 'room-participant-joined', participant: joined.participant })

    const prepared = await executor.prepare?.(question)
    if (isOver()) return
    if (isRecord(prepared) && prepared.ok === false) {
      const reason = typeof prepared.reason === 'string' ? prepared.reason : 'context-unavailable'
      return reply.fail(reason, CONTEXT_UNAVAILABLE)
    }
    // Not before the answer is sure to be tried: what is taken here is not told again.
    const catchup = consumeRoomCatchup({ scope, participant })
    await executor.run({ ...question, catchup, prepared })
  } catch (error) {
    // The error's words may quote the conversation.
    const { name } = error instanceof Error ? error : { name: typeof error }
    log.error('[SessionRoom] answer failed', { messageId: reply.messageId, error: name, code: codeOf(error) })
  }
}

const FAILED = '这次没能回答，请稍后再问。'

/** An answer while it is written: from its first delta to its one end. */
interface StreamedReply {
  messageId: string
  participant: RoomParticipant
  readonly hasEnded: boolean
  emit(event: RoomEvent): void
  /** Ends it with words that tell nothing of the error. */
  fail(reason: string, text?: string): void
  cancel(): void
}

interface Setting {
  store: SessionRoomStore
  scope: RoomScope
  reply: RoomMessageRow
  participant: RoomParticipant
  /** Whether the conversation's own turn was running when the question came. */
  employeeRunning: boolean
  publish(event: RoomEvent): void
}

function createStreamedReply(setting: Setting): StreamedReply {
  const { store, scope, reply, participant, employeeRunning, publish } = setting
  const startedAt = performance.now()
  const messageId = reply.message_id
  const identity = { messageId, seq: reply.seq, author: participant }
  const deltas = { 'room-message-delta': 0, 'room-message-reasoning-delta': 0 }
  let reasoning = ''
  let shown = ''
  let hasEnded = false

  /** People may rename the workspace's folder meanwhile, and what is stored of it has followed then. */
  function followWorkspace(): void {
    const found = store.findWorkspaceOf(messageId)
    if (found.ok && found.workspaceId) scope.workspaceId = found.workspaceId
  }

  function stream(type: keyof typeof deltas, text: string): void {
    followWorkspace()
    const state = store.canStreamMessage({ scope, messageId })
    if (text === '' || !('canStream' in state) || !state.canStream) return
    if (type === 'room-message-reasoning-delta') reasoning += text
    else shown += text
    deltas[type]++
    publish({ type, ...identity, text, deltaSeq: deltas[type] })
  }

  /** After an end that was refused another may come. After the last word none does, and the page must not wait. */
  function end(event: RoomEvent & { type: TerminalEventType }, isLastWord = false): void {
    followWorkspace()
    const fields = roomTerminalFields({ ...event, reasoningContent: event.reasoningContent ?? reasoning })
    const given = isRecord(event.usage) ? event.usage : {}
    const saved = save(fields.type)({
      scope,
      messageId,
      content: fields.text,
      reasoningContent: fields.reasoningContent,
      sources: fields.sources,
      retrievedAt: fields.retrievedAt,
      model: fields.model,
      personaVersion: fields.personaVersion,
      latencyMs: Math.round(fields.latencyMs ?? performance.now() - startedAt),
      usage: {
        ...fields.usage,
        employee_running: employeeRunning,
        retrieved: fields.usage.retrieved === true,
        retrieval_provider: shortText(given.retrieval_provider),
        degraded_reason: fields.reason ?? shortText(given.degraded_reason),
      },
    })
    if (!saved.ok && !isLastWord) return
    hasEnded = true
    publish({
      ...fields,
      ...identity,
      retrieved: fields.usage.retrieved ?? null,
      persisted: saved.persisted,
      completedAt: saved.ok ? saved.message.completed_at : null,
    })
  }

  function save(type: TerminalEventType) {
    if (type === 'room-message-complete') return store.completeMessage
    return type === 'room-message-error' ? store.failMessage : store.cancelMessage
  }

  return {
    messageId,
    participant,
    get hasEnded() {
      return hasEnded
    },
    emit(event) {
      if (hasEnded) return
      const type = TERMINAL_EVENTS.find((terminal) => terminal === event.type)
      if (type) return end({ ...event, type })
      if (typeof event.text !== 'string') return
      if (event.type === 'room-message-delta') stream(event.type, event.text)
      if (event.type === 'room-message-reasoning-delta') {
        stream(event.type, firstCharacters(event.text, MAX_REASONING_CHARS - reasoning.length))
      }
    },
    // Somebody has begun to read: what was said until then stays.
    fail(reason, notice = FAILED) {
      const text = [shown.trimEnd(), notice].filter(Boolean).join('\n\n')
      if (!hasEnded) end({ type: 'room-message-error', reason, text }, true)
    },
    cancel() {
      if (!hasEnded) end({ type: 'room-message-cancelled', text: shown }, true)
    },
  }
}

const shortText = (value: unknown) => (typeof value === 'string' ? value.slice(0, 100) : null)

/** A question as the page sends it. */
interface SentQuestion {
  /** Null while the page has no conversation yet. */
  sessionId: string | null
  projectName: string
  clientRequestId: string
  text: string
  to: RoomParty
  fileRefs: unknown[]
  effort: string | null
}

/** Null when the words, the request id or the addressee are missing. */
export function readSentQuestion(request: Record<string, unknown>): SentQuestion | null {
  const { text, to, fileRefs } = request
  const clientRequestId = filledText(request.clientRequestId)
  const kind = isRecord(to) ? filledText(to.kind) : null
  if (typeof text !== 'string' || text.trim() === '' || !clientRequestId || !isRecord(to) || !kind)
    return null
  return {
    sessionId: filledText(request.sessionId),
    projectName: filledText(request.projectName) ?? '',
    clientRequestId,
    text,
    to: { kind, id: filledText(to.id) },
    fileRefs: Array.isArray(fileRefs) ? fileRefs : [],
    effort: filledText(request.effort),
  }
}

/** Tells a question that is sent again from another one under the same request id. */
export const fingerprintOf = (question: SentQuestion) => contentHash(question)

const filledText = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null)
