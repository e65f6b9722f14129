/*
 * Runs a user's request directly or, when it goes to a conversation that the assistant's records
 * know, within a turn on that conversation's work. In the second case the turn is entered first;
 * then the conversation is looked up again, the reply is noted, and the request is changed to
 * resume under the canonical id. While it runs, a wrapped sink registers each new session id with
 * the work. The turn is given back however the run ends.
 */
import type { MessageSink, RunPayload, Runs } from '../../../agent/runs/index.ts'
import { inSession } from '../../../agent/runs/request/runRequest.ts'
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import { AppError, codeOf } from '../../../base/errors.ts'
import type { Identity } from '../../../host/identity/index.ts'
import type { DutyConversation, DutyConversations } from './dutyConversations.ts'
import type { WorkTurns } from './workTurns.ts'

export interface InteractiveTurnsNeeds {
  identity: Pick<Identity, 'assertCurrentEpoch'>
  runs: Pick<Runs, 'getProactiveRun'>
}

export interface InteractiveTurns {
  /**
   * Lets a user into a conversation that the assistant has begun, once the assistant is at nothing there, and holds it off
   * as long as their turn lasts. Every other turn begins at once. Only the signal ends the wait.
   */
  withProactiveInteractive<Result>(
    request: RunPayload,
    sink: MessageSink,
    execute: (request: RunPayload, sink: MessageSink) => Promise<Result>,
    wait?: { signal: AbortSignal; onWait(): void },
  ): Promise<Result>
}

const WAITING = 'Oza 正在跟进这件事，马上就处理你的消息…'

export function createInteractiveTurns(
  needs: InteractiveTurnsNeeds,
  { conversations, workTurns }: { conversations: DutyConversations; workTurns: WorkTurns },
): InteractiveTurns {
  /** One of an earlier time belongs to no duty any more. */
  function isOfNow({ localEpoch }: DutyConversation): boolean {
    try {
      needs.identity.assertCurrentEpoch(localEpoch)
      return true
    } catch (error) {
      // Only this code is an answer to the question. Any other failure says nothing about the age
      // of the conversation and goes to the caller.
      if (codeOf(error) === 'STALE_LOCAL_EPOCH') return false
      throw error
    }
  }

  /** Hears under which id the conversation goes on. */
  function follow(sink: MessageSink, { workKey, localEpoch, canonicalId }: DutyConversation): MessageSink {
    // Each new id is registered as the successor of the one before. Starting from 'a', the ids
    // 'b', 'b', 'c' give two registrations: 'b' after 'a' and 'c' after 'b'.
    let previousId = canonicalId
    // Everything but `send` is reached through the prototype, so the caller's sink itself isn't
    // changed.
    return Object.create(sink, {
      send: {
        value(message: string) {
          sink.send(message)
          // The text search spares parsing the other messages. The type is still checked
          // afterwards, as the same words may occur inside some other frame.
          const frame = message.includes('"session-created"') ? parseJson(message) : null
          const id = isJsonObject(frame) && frame.type === 'session-created' ? frame.sessionId : null
          if (typeof id !== 'string' || id === previousId) return
          const work = { workKey, localEpoch }
          const session = { conversationId: id, previousId, work, wakeId: null, projectName: null }
          conversations.registerProactiveSession(session)
          previousId = id
        },
      },
    })
  }

  return {
    withProactiveInteractive(request, sink, execute, wait) {
      // Comes before the lookup, so a proactive run is neither refused for its visibility nor made
      // to wait for a turn here.
      if (needs.runs.getProactiveRun(request)) return execute(request, sink)
      const id = request.conversationId || request.providerConversationRef || request.sessionId
      const known = id ? conversations.sessionVisibility(id) : null
      if (!known) return execute(request, sink)
      return converse(known)

      async function converse(conversation: DutyConversation) {
        // Visibility is judged before the epoch: an internal conversation is refused even when it
        // is from an earlier one. As this function is async, the caller gets a rejected promise.
        if (conversation.visibility !== 'user_visible') throw notInteractive()
        if (!isOfNow(conversation)) return execute(request, sink)
        const { workKey } = conversation
        const entered = workTurns.enter(workKey, {
          signal: wait?.signal,
          onWait() {
            wait?.onWait()
            const data = { message: WAITING, live: true, can_interrupt: true, phase: 'queued_behind_duty' }
            sink.send(JSON.stringify({ type: 'claude-status', data }))
          },
        })
        // `enter` gives the function that leaves, or a promise of it. This stands outside the
        // `try`, because a wait that fails has given no turn to leave.
        const leave = typeof entered === 'function' ? entered : await entered
        try {
          // It may have got another id meanwhile.
          const present = conversations.sessionVisibility(conversation.conversationId) ?? conversation
          const { canonicalId } = present
          conversations.noteReply(canonicalId, new Date().toISOString())
          const resumed = { ...request, ...inSession(canonicalId), conversationId: canonicalId, resume: true }
          // The `await` is needed: with a bare `return`, the `finally` would give back the turn
          // while the run is still going.
          return await execute(resumed, follow(sink, present))
        } finally {
          leave()
        }
      }
    },
  }
}

const notInteractive = () =>
  new AppError('INTERNAL_SESSION_NOT_INTERACTIVE', 'INTERNAL_SESSION_NOT_INTERACTIVE', { statusCode: 409 })
