/*
 * Pushes a user's words into a live turn that is still active, and notes them with the run under
 * the id of the message. That note is what lets words the agent never answered be given back when
 * the run ends.
 */
import { randomUUID } from 'node:crypto'
import type { Log } from '../../../../base/log.ts'
import type { LiveSessions } from '../../../live/sessions/index.ts'
import type { AgentEngineAdapter } from '../../request/engine/engineAdapter.ts'
import { prependRoomCatchups, type RoomCatchupNeeds } from '../preparation/runPrompt.ts'
import type { LocateLiveRuntimeWithActiveTurn } from './locateLiveTurn.ts'

export type SteerNeeds = RoomCatchupNeeds & { live: Pick<LiveSessions, 'buildStreamUserMessage'> }

/** Adds the user's words to the reply that is being written. The model sees them once its present tool call is over. */
export function createSteerConversation(
  log: Log,
  needs: SteerNeeds,
  locate: LocateLiveRuntimeWithActiveTurn,
): AgentEngineAdapter['steerConversation'] {
  return async (conversationId, { text, uuid, userId }) => {
    const words = typeof text === 'string' ? text.trim() : ''
    if (!words) return { ok: false, reason: 'empty_text' }
    // A turn that has replied and only waits for background work isn't found, as
    // includeBackgroundWait stays off.
    const { run, runtime, reason } = locate(conversationId, { userId, includeHostTurn: true })
    if (!runtime) return { ok: false, reason }
    const prompt = prependRoomCatchups(needs, run, words)
    const id = uuid || randomUUID()
    const message = needs.live.buildStreamUserMessage(prompt, { uuid: id })
    const steered = runtime.pushInput(message)
    // Refused words are not noted: the caller hears of it now, so nothing must be returned later.
    if (!steered.ok) return { ok: false, reason: steered.reason }
    // Keeps the user's own words, without the catch-ups put before them in the prompt.
    run.addedWords.set(id, { text: words, saidAt: Date.now() })
    const sessionId = run.latestProviderConversationRef ?? conversationId
    const { turnCount } = runtime
    const { steerCount } = steered
    log.info('[AgentDiag] live session turn steered', {
      ...{ conversationId, sessionId, turnCount, steerCount, chars: words.length },
    })
    return { ok: true, sessionId, uuid: id }
  }
}
