import type { z } from 'zod'
import type { Runs } from '../../../agent/runs/index.ts'
import { stringOf } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Sockets } from '../index.ts'
import type { WsMessage } from '../wsPayload.ts'
import { DecisionAnswer, parseMessage, type Steering } from './pageMessages.ts'

export interface SteerTurnNeeds {
  runs: Pick<Runs, 'steerConversation'>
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
  const steered = await runs.steerConversation(sessionId, {
    text,
    userId,
    ...(uuid && { uuid }),
  })
  const answer = { type: 'steer-session-result', sessionId }
  if (!steered.ok) {
    const error = REFUSALS[steered.reason] ?? '这句话没能送达正在进行的回复，请稍后再发。'
    return { ...answer, uuid: uuid ?? null, ok: false, reason: steered.reason, error }
  }
  if (steered.isNew) {
    await work.recordExecutionSessionSupplement({
      sessionIds: [steered.sessionId],
      userId,
      messageRef: steered.uuid,
      text,
    })
  }
  return { ...answer, uuid: steered.uuid, ok: true }
}

export interface StopNeeds {
  runs: Pick<Runs, 'abortConversation'>
  sockets: Pick<Sockets, 'broadcastToUser'>
  work: {
    /** Keeps that the user wants a delegated work in one of these sessions to stop. Never fails. */
    recordExecutionSessionStop(stop: { sessionIds: readonly string[]; userId: string | number }): unknown
  }
}

export interface StopRequest {
  userId: string | number
  /** The ids by which the conversation may be known. */
  sessionIds: readonly unknown[]
  /** "reply" leaves the work in the background alone. */
  scope?: 'all' | 'reply'
  clientRequestId?: null
}

/** Stops a user's conversation and tells their pages. Whether there was something to stop. */
export type StopConversation = (request: StopRequest) => Promise<boolean>

export function createStopConversation(needs: StopNeeds): StopConversation {
  return async ({ userId: given, sessionIds, scope: mode = 'all', ...told }) => {
    const ids = [...new Set(sessionIds.filter((id): id is string => typeof id === 'string' && id !== ''))]
    if (ids.length === 0) return false
    const userId = toUserId(given)
    // Before the run ends, or whoever carries out the work would take the end for a failure.
    await needs.work.recordExecutionSessionStop({ sessionIds: ids, userId })
    for (const sessionId of ids) {
      if (!(await needs.runs.abortConversation(sessionId, { mode, userId }))) continue
      const message = { type: 'claude-complete', sessionId, reason: 'aborted', ...told }
      needs.sockets.broadcastToUser(userId, message)
      return true
    }
    return false
  }
}

/** Accounts have numbers, which some callers carry as text. */
export const toUserId = (id: string | number): string | number =>
  typeof id === 'string' && /^\d+$/.test(id) ? Number(id) : id

export interface AnswerNeeds {
  runs: Pick<Runs, 'sanitizeCommandSessionOptions' | 'submitToolResult'>
}

const REFUSED = '这个会话已被删除，或不属于当前工作空间，回答没有提交。'
const FAILED = '回答没有提交成功，请重试。'

/** Hands a card's answer to the turn that waits, and answers the page so that it can offer the card again. */
export async function answerDecision(
  log: Log,
  { runs }: AnswerNeeds,
  userId: number,
  message: WsMessage,
): Promise<object> {
  // Also of an answer that is no good: the page has to know which card it was about.
  const idOf = (field: string) => stringOf(message[field]) || null
  const about = {
    decisionId: idOf('decisionId'),
    submissionId: idOf('submissionId'),
    sessionId: idOf('sessionId'),
    toolUseId: idOf('toolUseId'),
  }
  const refuse = (code: string, error: string) => ({
    type: 'tool-result-error',
    ...about,
    code,
    error,
    recoverable: true,
  })
  try {
    const { options: given, content } = parseMessage(DecisionAnswer, message)
    const { sessionId, ...card } = about
    const claimed = { ...given, sessionId }
    const context = { source: 'ws:tool-result', rejectInvalid: true, userId }
    const { options, rejected } = await runs.sanitizeCommandSessionOptions(claimed, context)
    if (rejected) return refuse('SESSION_REFUSED', REFUSED)
    await runs.submitToolResult({ ...options, ...card, userId, content })
    return { type: 'tool-result-accepted', ...about }
  } catch (error) {
    if (error instanceof AppError) return refuse(error.code, error.message)
    log.error('A decision could not be answered:', { ...about, error })
    return refuse('INTERNAL_ERROR', FAILED)
  }
}
