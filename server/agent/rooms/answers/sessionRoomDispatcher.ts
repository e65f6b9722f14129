/*
 * Takes a user's question to a room participant, sees that one answer runs for it, and lets the
 * user or a deletion stop that answer. A question is read, its room resolved, the participant
 * admitted and an executor found by kind before askParticipant does the work. The set of
 * dispatches ties the methods together: send enters a question there before its first await, and
 * cancelling, holding a scope and the busy check look it up there. A refusal is both published to
 * the page and returned as a result. An executor has to be registered before questions for its
 * kind arrive.
 */
import { isTemporarySessionId } from '../../../../contracts/conversation/isTemporarySessionId.ts'
import type { Environment } from '../../../base/environment.ts'
import { messageOf } from '../../../base/errors.ts'
import type { RoomsNeeds } from '../needs.ts'
import { admitRoomParticipant, type RoomParticipant } from '../participants.ts'
import type { RoomResolver } from '../roomResolver.ts'
import { participantKey, type RoomScope, roomUserId, type UserId } from '../vocabulary.ts'
import {
  type AnswerParts,
  askParticipant,
  type Dispatch,
  fingerprintOf,
  readSentQuestion,
} from './askParticipant.ts'
import type { ParticipantExecutor } from './participantExecutor.ts'
import { createRoomRequests, type Publish, type RoomResult } from './roomRequests.ts'
import { ROOM_DISPATCH_TIMEOUT_MS } from './sessionRoomConfig.ts'

const MAX_REQUESTS = 100

/** The page's socket, or whatever stands in for it. */
export interface ClientSink {
  send(message: string): unknown
}

/** Who asks, and where the answer goes. */
export interface RoomCaller {
  userId: UserId
  proxy: ClientSink
  /** The run user context, by which the answer's model is chosen. */
  user?: { username?: string | null } | null | undefined
}

/** Lets a user ask a participant something beside the employee's work, and streams the answer. */
export interface SessionRoomDispatcher {
  /** Settles when the answer has ended. */
  send(request: Record<string, unknown>, caller: RoomCaller): Promise<RoomResult>
  cancel(request: Record<string, unknown>, caller: RoomCaller): RoomResult
  /**
   * Ends the answers of a conversation, or of a whole workspace, and takes no question there until the
   * function that it answers is called.
   */
  abortScope(scope: HeldScope, workspace?: boolean): () => void
  registerParticipantExecutor(kind: string, executor: ParticipantExecutor): void
}

/**
 * The timeout is optional here and filled in by the default below, so that what askParticipant
 * receives has one in any case.
 */
type Parts = Omit<AnswerParts, 'timeoutMs'> & {
  resolveRoom: RoomResolver
  maxRequests?: number | undefined
  timeoutMs?: number | undefined
}

export function createSessionRoomDispatcher(
  env: Environment,
  needs: RoomsNeeds,
  { resolveRoom, maxRequests = MAX_REQUESTS, timeoutMs = ROOM_DISPATCH_TIMEOUT_MS, ...parts }: Parts,
): SessionRoomDispatcher {
  const { store } = parts
  const answerParts = { ...parts, timeoutMs }
  // Keyed by participant kind. Registering a second executor for a kind replaces the first.
  const executors = new Map<string, ParticipantExecutor>()
  const requests = createRoomRequests(maxRequests)
  const deletions = createDeletionHolds()
  // Holds each question from the moment its scope is found free until send settles, so an entry
  // may not have a reply yet.
  const dispatches = new Set<Dispatch>()

  const publishTo =
    ({ proxy }: RoomCaller): Publish =>
    (event) => {
      try {
        needs.runs.emitCompatibilityEvent(proxy, event)
      } catch (error) {
        // The answer is saved whether or not this page hears of it.
        env.log.warn('[SessionRoom] event not sent', { type: event.type, error: messageOf(error) })
      }
    }

  async function send(request: Record<string, unknown>, caller: RoomCaller): Promise<RoomResult> {
    const publish = publishTo(caller)
    const reject = (reason: string, to = publish) => rejectRequest(request, reason, to)
    if (!store.available) return reject('disabled')
    const question = readSentQuestion(request)
    if (!question) return reject('invalid-request')
    const { sessionId, projectName } = question
    if (sessionId === null || isTemporarySessionId(sessionId)) return reject('no-room')

    const userId = roomUserId(caller.userId)
    const scope = { conversationId: sessionId, workspaceId: projectName, userId }
    // No await stands between this check and the entry into the set. A deletion that begins
    // earlier is seen here, and one that begins later finds the dispatch and aborts it. An await
    // in between would let a question slip past both.
    if (deletions.isHeld(scope)) return reject('not-owner')
    const dispatch: Dispatch = { scope, stop: new AbortController() }
    dispatches.add(dispatch)
    try {
      const room = await resolveRoom({ projectName, sessionId }, caller.userId)
      // The conversation may have been deleted in the meantime.
      const isGone = dispatch.stop.signal.aborted || store.isSessionDeleted({ scope }) === true
      if (!room || isGone) return reject('not-owner')

      // The user is part of the key, so two users who happen to pick the same clientRequestId do
      // not meet each other's requests.
      const id = JSON.stringify([userId, question.clientRequestId])
      const fingerprint = fingerprintOf(question)
      // Replay comes before the busy check. A question sent again while its own answer is running
      // joins that answer instead of being refused because of it.
      const known = requests.replay(id, fingerprint, publish)
      if (known === 'conflict') return reject('request-conflict')
      // The await matters: returning the bare promise would run the finally block at once and
      // bypass the catch if the answer failed.
      if (known) return await known

      const { to } = question
      // A question to the employee who owns the conversation belongs in an ordinary message.
      // Without an id in the question this test does not apply, and admitRoomParticipant decides.
      if (to.kind === 'employee' && to.id && to.id === room.employeeId) return reject('founder-target')
      const participant = admitRoomParticipant(room, to)
      if (!participant) return reject('not-participant')
      const executor = executors.get(participant.kind)
      if (!executor) return reject('no-executor')

      const answered = requests.start(id, fingerprint, publish, async (publishToAll) => {
        // Refusals in here go through publishToAll, which the request hands in, and not through
        // this caller's own publisher.
        if (isAnswering(scope, participant)) return reject('busy', publishToAll)
        const refusal = await askParticipant(env, needs, answerParts, dispatch, {
          question,
          room,
          participant,
          executor,
          user: caller.user ?? null,
          publish: publishToAll,
        })
        return refusal === null ? { ok: true } : reject(refusal, publishToAll)
      })
      // Null means that the request was not started because there was no room for it. Otherwise
      // the dispatch stays in the set until the answer ends, which keeps it open to cancel and
      // abortScope.
      return answered === null ? reject('capacity') : await answered
    } catch (error) {
      env.log.error('[SessionRoom] question not taken', { error: messageOf(error) })
      return reject('store-unavailable')
    } finally {
      dispatches.delete(dispatch)
    }
  }

  // One participant gives one answer at a time in a conversation, while different participants may
  // answer side by side. Dispatches without a reply do not count, since undefined is not false;
  // that also leaves out the dispatch that is asking.
  function isAnswering(scope: RoomScope, participant: RoomParticipant): boolean {
    return [...dispatches].some(
      ({ reply, scope: other }) =>
        reply?.hasEnded === false &&
        isWithin(scope, other) &&
        participantKey(reply.participant) === participantKey(participant),
    )
  }

  return {
    send,

    cancel(request, caller) {
      const reject = (reason: string) => rejectRequest(request, reason, publishTo(caller))
      if (!store.available) return reject('disabled')
      const userId = roomUserId(caller.userId)
      // Message, conversation and user must all match, and the reply must still be open. An answer
      // that has ended is therefore refused in the same way as somebody else's.
      const dispatch = [...dispatches].find(
        ({ scope, reply }) =>
          reply?.hasEnded === false &&
          reply.messageId === request.messageId &&
          scope.conversationId === request.sessionId &&
          scope.userId === userId,
      )
      if (!dispatch) return reject('not-owner')
      stopDispatch(dispatch)
      return { ok: true }
    },

    abortScope(scope, workspace = false) {
      // Without a conversation id the scope stands for the whole workspace, both in the key of the
      // hold and in isWithin.
      const held = workspace ? { ...scope, conversationId: undefined } : scope
      // The hold is set before the running answers are stopped, so no new question can enter
      // behind them. The caller must call the returned function, or the scope stays closed to
      // questions.
      const release = deletions.hold(held)
      for (const dispatch of dispatches) if (isWithin(held, dispatch.scope)) stopDispatch(dispatch)
      return release
    },

    registerParticipantExecutor: (kind, executor) => void executors.set(kind, executor),
  }
}

/** The answer ends first, so that nothing the executor still says can end it otherwise. */
function stopDispatch({ reply, stop }: Dispatch): void {
  // There may be no reply while the room is still being resolved. Then only the signal is set, and
  // send reads it after that await.
  reply?.cancel()
  stop.abort()
}

function rejectRequest(request: Record<string, unknown>, reason: string, publish: Publish): RoomResult {
  // The request may be the very thing that was invalid, so fields that are not strings go out as
  // null.
  const text = (value: unknown) => (typeof value === 'string' ? value : null)
  publish({
    type: 'room-send-rejected',
    clientRequestId: text(request.clientRequestId),
    sessionId: text(request.sessionId),
    reason,
    userMessage: rejectionMessage(reason),
  })
  return { ok: false, reason }
}

/** A conversation, or a whole workspace of a user. */
type HeldScope = Pick<RoomScope, 'workspaceId' | 'userId'> & { conversationId?: string | undefined }

/** Where questions are refused while something is being deleted; several deletions may overlap. */
interface DeletionHolds {
  hold(scope: HeldScope): () => void
  isHeld(scope: RoomScope): boolean
}

function createDeletionHolds(): DeletionHolds {
  // Counts holds per key. With two deletions of one conversation the count is 2; the first release
  // leaves 1 and the conversation stays held, and the second removes the key. The key has to go at
  // zero because isHeld asks only whether it exists.
  const counts = new Map<string, number>()
  return {
    hold(scope) {
      const key = keyOf(scope)
      counts.set(key, (counts.get(key) ?? 0) + 1)
      let isReleased = false
      return () => {
        // A second call of the same release would otherwise take away the hold of another
        // deletion.
        if (isReleased) return
        isReleased = true
        const left = counts.get(key)! - 1
        if (left === 0) counts.delete(key)
        else counts.set(key, left)
      }
    },
    // A conversation is held by its own key or by that of its workspace, so both are looked up.
    isHeld: (scope) => counts.has(keyOf(scope)) || counts.has(keyOf({ ...scope, conversationId: undefined })),
  }
}

/** Whether a conversation is the held one or lies in the held workspace. */
function isWithin(held: HeldScope, scope: RoomScope): boolean {
  return (
    held.userId === scope.userId &&
    held.workspaceId === scope.workspaceId &&
    (held.conversationId === undefined || held.conversationId === scope.conversationId)
  )
}

/**
 * A workspace gives a list of two and a conversation a list of three, such as ["1","sales"] and
 * ["1","sales","talk"]. As JSON they can't collide, whatever characters the ids contain.
 */
const keyOf = ({ userId, workspaceId, conversationId }: HeldScope) =>
  JSON.stringify(conversationId === undefined ? [userId, workspaceId] : [userId, workspaceId, conversationId])

const MESSAGES = {
  disabled: '会话问答暂未开启',
  'no-room': '请先发送一条普通消息，建立会话后再 @Oza',
  'not-owner': '无法访问这个场所或会话',
  'founder-target': '请直接向当前员工发送消息',
  'not-participant': '该参与者暂不可加入',
  'no-executor': '该参与者暂不可用',
  capacity: '当前问答请求较多，请稍后重试',
  busy: 'Oza 还在回答上一条，等它说完再问',
  'store-unavailable': '这条消息暂时无法保存，请稍后重试',
  'invalid-request': '消息或请求标识无效',
  'request-conflict': '请求标识已被使用，请重新发送',
} as const

/** What the page shows when a question is not taken; the store has reasons of its own. */
function rejectionMessage(reason: string): string {
  // Looks at own keys only, so a reason such as "toString" does not pick up an inherited member. A
  // reason without an entry gets the words for an invalid request, while the event still carries
  // the reason itself.
  return Object.hasOwn(MESSAGES, reason)
    ? MESSAGES[reason as keyof typeof MESSAGES]
    : MESSAGES['invalid-request']
}
