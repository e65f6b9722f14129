import type { Environment } from '../../../base/environment.ts'
import type { RoomsNeeds } from '../index.ts'
import type { RoomParticipant } from '../participants.ts'
import type { VerifiedRoom } from '../roomResolver.ts'
import type { RoomScope } from '../vocabulary.ts'
import { type AnswerParts, answerQuestion } from './answerQuestion.ts'
import type { ParticipantExecutor, RoomEvent } from './participantExecutor.ts'
import type { Publish } from './roomRequests.ts'
import type { SentQuestion } from './sentQuestion.ts'
import { ROOM_DEEP_EFFORT } from './sessionRoomConfig.ts'
import { createStreamedReply, type StreamedReply } from './streamedReply.ts'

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
