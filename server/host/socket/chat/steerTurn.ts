import type { z } from 'zod'
import type { AgentEngineAdapter, SteerResult } from '../../../agent/runs/request/engine/engineAdapter.ts'
import type { Steering } from './pageMessages.ts'

export interface SteerTurnNeeds {
  runs: Pick<AgentEngineAdapter, 'steerConversation'>
  work: {
    /** Keeps the words for a delegated work in one of these sessions. Never fails. */
    recordExecutionSessionSupplement(words: {
      sessionIds: readonly string[]
      userId: number
      messageRef: string
      text: string
    }): unknown
  }
}

const REFUSALS: Readonly<Record<string, string>> = {
  empty_text: '请先输入内容。',
  no_live_session: '这个会话现在没有正在进行的回复。',
  no_active_live_turn: '这个会话现在没有正在进行的回复。',
}

/** Adds words to the reply that is being written, and answers the page what came of them. */
export async function steerTurn(
  { runs, work }: SteerTurnNeeds,
  userId: number,
  { sessionId, text, uuid }: z.infer<typeof Steering>,
): Promise<object> {
  const steered: SteerResult = await runs.steerConversation(sessionId, {
    text,
    userId,
    ...(uuid && { uuid }),
  })
  const answer = { type: 'steer-session-result', sessionId }
  if (!steered.ok) {
    const error = REFUSALS[steered.reason] ?? '这句话没能送达正在进行的回复，请稍后再发。'
    return { ...answer, uuid: uuid ?? null, ok: false, reason: steered.reason, error }
  }
  await work.recordExecutionSessionSupplement({
    ...{ sessionIds: [steered.sessionId], userId, messageRef: steered.uuid, text },
  })
  return { ...answer, uuid: steered.uuid, ok: true }
}
