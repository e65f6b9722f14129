/*
 * Asks the intent judge one question, whether a message calls for mail, and boils the answer down
 * to a match, a quote and, on failure, a reason. Missing input, a disabled judge, a failed call
 * and a no come back as a miss; `degraded` is what tells a failure from a plain no.
 */
import type { Variables } from '../../../base/processes.ts'
import { createIntentJudge, type JudgeHost } from './intentJudge.ts'
import { resolveIntentJudgeConfig } from './judgeConfig.ts'

/** The judge's verdict on mail alone, for callers outside a run. */
export interface EmailUserIntent {
  matched: boolean
  matchedBy: 'intent_arbiter' | null
  quote: string | null
  /** Why the judge couldn't tell. */
  degraded?: string
}

export interface EmailQuestion {
  candidate?: { criterion: string } | null | undefined
  userMessage?: string | null | undefined
  envOverride?: Variables | null | undefined
  conversationId?: string | null | undefined
}

const EMAIL_ARBITER_KEY = 'email'
const PROFILE = { legacyProfile: 'email-arbiter' }
/**
 * Handed out as copies, so that a caller who changes a result can't alter later misses.
 */
const MISS: EmailUserIntent = { matched: false, matchedBy: null, quote: null }

export function isEmailArbiterDisabled(variables: Variables): boolean {
  return resolveIntentJudgeConfig(variables, PROFILE).backend === 'disabled'
}

export async function resolveEmailUserIntent(
  host: JudgeHost,
  question: EmailQuestion,
): Promise<EmailUserIntent> {
  const { candidate, userMessage, envOverride, conversationId } = question
  if (!candidate?.criterion) return { ...MISS }
  const judge = createIntentJudge(host, PROFILE)
  // Checked before the message, so a disabled judge is reported even when the message is blank.
  if (judge.backend === 'disabled') return { ...MISS, degraded: 'disabled' }
  if (!userMessage?.trim()) return { ...MISS }

  const {
    ok,
    decisions,
    degraded = { reason: 'unknown' },
    latencyMs,
  } = await judge.judge({
    state: { userMessage },
    questions: [{ key: EMAIL_ARBITER_KEY, criterion: candidate.criterion }],
    context: { conversationId, envOverride, scope: 'email-arbiter', maxTokens: 400 },
  })
  if (!ok) {
    host.log.warn('[EmailIntentArbiter] degraded', { conversationId, ...degraded })
    return { ...MISS, degraded: degraded.reason }
  }
  // One question was asked and the judge drops answers to other keys, so the first entry decides;
  // an empty list counts as a no.
  const decision = decisions[0]
  const quote = decision?.quote ?? ''
  if (decision?.rejected) {
    host.log.info('[EmailIntentArbiter] quote anchor failed', { conversationId, quoteLength: quote.length })
  }
  const matched = decision?.matched === true
  host.log.info('[EmailIntentArbiter] verdict', { conversationId, matched, latencyMs })
  return matched ? { matched, matchedBy: 'intent_arbiter', quote } : { ...MISS }
}
