/*
 * Takes the answer a person gave on a card, has the guard check the conversation it names, and
 * submits it to the engine. Every outcome, failure included, is returned as a payload for the page
 * and never thrown.
 */
import type { z } from 'zod'
import type { CommandSessionGuard } from '../../../agent/runs/guard/index.ts'
import type { AgentEngineAdapter } from '../../../agent/runs/request/engine/engineAdapter.ts'
import { AppError } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { DecisionAnswer } from './pageMessages.ts'

export interface AnswerNeeds {
  runs: Pick<AgentEngineAdapter, 'submitToolResult'> &
    Pick<CommandSessionGuard, 'sanitizeCommandSessionOptions'>
}

const REFUSED = '这个会话不属于当前工作空间，回答没有提交。'
const FAILED = '回答没有提交成功，请重试。'

/** Hands a card's answer to the turn that waits, and answers the page so that it can offer the card again. */
export async function answerDecision(
  log: Log,
  { runs }: AnswerNeeds,
  userId: number,
  { options: given, content, ...answer }: z.infer<typeof DecisionAnswer>,
): Promise<object> {
  // Missing ids become null, so each reply carries all four and the page can match it to its card.
  const { sessionId = null, toolUseId = null, decisionId = null, submissionId = null } = answer
  const about = { decisionId, submissionId, sessionId, toolUseId }
  const refuse = (code: string, error: string) => ({
    ...{ type: 'tool-result-error', ...about, code, error, recoverable: true },
  })
  try {
    // The message's own sessionId replaces one within the options, so the guard checks the one
    // that is echoed.
    const claimed = { ...given, sessionId }
    const context = { source: 'ws:tool-result', rejectInvalid: true, userId }
    const { options, rejected } = await runs.sanitizeCommandSessionOptions(claimed, context)
    if (rejected) return refuse('SESSION_REFUSED', REFUSED)
    // The checked options come first, so that they can't displace the user of the connection or
    // the ids.
    await runs.submitToolResult({ ...options, userId, content, toolUseId, decisionId, submissionId })
    return { type: 'tool-result-accepted', ...about }
  } catch (error) {
    // Only an AppError's words reach the page; others go to the log, and the page gets a general
    // text.
    if (error instanceof AppError) return refuse(error.code, error.message)
    log.error('A decision could not be answered:', { ...about, error })
    return refuse('INTERNAL_ERROR', FAILED)
  }
}
