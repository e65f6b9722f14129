/*
 * Runs the executor for one stored question under a time limit and makes sure that the reply ends.
 * answerQuestion races the work against the abort signal, which the timer and the closing of the
 * environment both trigger; joinAndRun adds the participant, prepares, and then runs. Executor
 * errors are logged rather than thrown, so the final fail in answerQuestion is what ends such a
 * reply.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf } from '../../../base/errors.ts'
import type { RoomCatchup } from '../catchup/roomCatchup.ts'
import type { RoomsNeeds } from '../index.ts'
import type { SessionRoomStore } from '../store/sessionRoomStore.ts'
import type { RoomScope } from '../vocabulary.ts'
import type { ParticipantExecutor, RoomQuestion } from './participantExecutor.ts'
import type { Publish } from './roomRequests.ts'
import type { StreamedReply } from './streamedReply.ts'

const CONTEXT_UNAVAILABLE = '我暂时无法读取这段对话，请稍后再问。'

export interface AnswerParts {
  store: SessionRoomStore
  consumeRoomCatchup: RoomCatchup['consumeRoomCatchup']
  timeoutMs: number
}

export interface Answering {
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
export async function answerQuestion(
  env: Environment,
  needs: RoomsNeeds,
  parts: AnswerParts,
  answering: Answering,
): Promise<void> {
  const { reply, stop } = answering
  // The reply gets its reason before the abort, because abort listeners run synchronously and
  // could otherwise end it with another one.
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
    // Losing the race doesn't stop joinAndRun; it goes on until it notices the signal itself.
    await Promise.race([stopped, joinAndRun(env, needs, parts, answering)])
  } finally {
    clearTimeout(timer)
    forget()
    // Covers an executor that returned or threw without ending the reply.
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
  // Asked again after an await, since a timeout, an end or a deletion of the session may have come
  // meanwhile.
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
    // Only an explicit ok of false refuses; an executor without prepare gives undefined and goes
    // on.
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
