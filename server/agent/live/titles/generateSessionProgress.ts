/*
 * Turns the state of a conversation into a prompt, sends it to a model once and reads a sentence,
 * and perhaps a title, out of the JSON answer. Data runs from the prompt builder through the model
 * call and the JSON extraction to the two cleaners, and a stage that yields nothing ends the run
 * with a reason of its own. Expected failures thus come back as values, while an error thrown by
 * the call itself goes on to the caller. Nothing is kept from one question to the next.
 */
import type { Environment } from '../../../base/environment.ts'
import type { Variables } from '../../../base/processes.ts'
import type { CallUser } from '../../../host/models/callEnvironment.ts'
import { excerptWithout } from '../../../host/models/excerpt.ts'
import { extractJsonObject } from '../../../host/models/jsonAnswer.ts'
import type { OneShotRequest, OneShotResult } from '../../../host/models/oneShotMessages.ts'
import {
  buildSessionProgressPrompt,
  type ConversationState,
  cleanGeneratedProgressSentence,
  SESSION_PROGRESS_SYSTEM_PROMPT,
} from './progressSentence.ts'
import { cleanGeneratedSessionTitle } from './sessionTitle.ts'

const MAX_TOKENS = 200
const DEFAULT_TIMEOUT_MS = 20_000
const OUTPUT_SNIPPET_CHARS = 200

export interface SessionProgressNeeds {
  models: { runOneShotMessages(request: OneShotRequest): Promise<OneShotResult> }
}

export interface ProgressQuestion extends ConversationState {
  /** The run's agent environment, which names the provider; without one the user's own is looked up. */
  env?: Variables | null | undefined
  /** The channel picks its light model without it. */
  model?: string | null | undefined
  user?: CallUser | null | undefined
  timeoutMs?: number
  logger?: OneShotRequest['logger']
}

export interface ProgressResult {
  progressSentence: string | null
  /** A better title, on later turns. */
  title: string | null
  /** Why there is no sentence. */
  reason: string | null
  latencyMs: number
  usage: OneShotResult['usage']
  model: string | null
}

/** Asks a model for one sentence about where a conversation stands. A failed call is a result. */
export type GenerateSessionProgress = (question: ProgressQuestion) => Promise<ProgressResult>

export function createGenerateSessionProgress(
  { log }: Pick<Environment, 'log'>,
  needs: SessionProgressNeeds,
): GenerateSessionProgress {
  return async (question) => {
    const { env, model, user, timeoutMs = DEFAULT_TIMEOUT_MS, isFirstTurn, logger = log } = question
    // The base of the early returns. What is known of a call is spread over it later, so only an
    // empty prompt reports zero latency and no usage.
    const none = { progressSentence: null, title: null, latencyMs: 0, usage: null, model: null }
    const prompt = buildSessionProgressPrompt(question)
    if (!prompt) return { ...none, reason: 'empty_input' }

    // An environment without entries counts as none: {} becomes null here, just as undefined does.
    const answer = await needs.models.runOneShotMessages({
      ...{ prompt, model, user, timeoutMs, logger },
      system: SESSION_PROGRESS_SYSTEM_PROMPT,
      maxTokens: MAX_TOKENS,
      temperature: 0,
      scope: 'session-progress',
      envOverride: env && Object.keys(env).length > 0 ? env : null,
    })
    // Gathered before the check for success, so that a degraded or unreadable answer still reports
    // what it cost.
    const facts = { latencyMs: answer.latencyMs, usage: answer.usage, model: answer.model }
    if (!answer.ok) return { ...none, ...facts, reason: answer.degraded.reason || 'degraded' }

    const parsed = extractJsonObject(answer.text)
    if (!parsed) {
      // The answer may repeat what was said.
      const output = excerptWithout(prompt, answer.text, OUTPUT_SNIPPET_CHARS)
      const outputTokens = answer.usage?.output_tokens
      logger.info('[SessionProgress] 输出无法解析', { outputTokens, output })
      return { ...none, ...facts, reason: 'unparsable_output' }
    }
    // The field may hold any JSON type or be absent; the cleaner answers null for whatever is not
    // a string.
    const progressSentence = cleanGeneratedProgressSentence(parsed.progress)
    return {
      ...facts,
      progressSentence,
      title: isFirstTurn ? null : cleanGeneratedSessionTitle(parsed.title),
      reason: progressSentence ? null : 'invalid_progress',
    }
  }
}
