import { messageOf } from '../../../base/errors.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import type { IntentMatch } from '../intentDefinition.ts'
import { buildRuntimeHint } from '../runtimeHints.ts'
import { createIntentJudge, type IntentJudge, type JudgeHost } from './intentJudge.ts'
import type { Degradation } from './judgeBackends.ts'
import type { JudgeDecision } from './judgeEvidence.ts'
import type { AskedQuestion } from './judgeQuestions.ts'

export interface JudgementRequest {
  questions: readonly AskedQuestion[]
  userMessage?: string | null | undefined
  conversationId?: string | null | undefined
  /** The provider that the run itself uses. */
  envOverride?: Variables | null | undefined
  judge?: Pick<IntentJudge, 'judge'>
}

/** One call to a model, under way while the run is being prepared. Its promises never fail. */
export interface IntentJudgement {
  questions: readonly AskedQuestion[]
  /** The verdict on the questions for which the tools of the run wait. */
  blocking(): Promise<Verdicts>
  all(): Promise<Verdicts>
  /** Why there is no verdict, once that is known. */
  degraded: Degradation | null
}

/** By the keys that were asked. */
export type Verdicts = Record<string, Omit<JudgeDecision, 'key' | 'rejected'>>

export function startIntentJudgement(host: JudgeHost, request: JudgementRequest): IntentJudgement {
  const { userMessage, conversationId, envOverride } = request
  const questions = request.questions.filter(({ key, criterion }) => key && criterion)
  const asked = questions.map(({ key }) => key)
  const blockingKeys = questions.filter(({ blocking }) => blocking).map(({ key }) => key)

  const judgement: IntentJudgement = {
    questions,
    all: () => verdicts,
    blocking: async () => {
      const known = Object.entries(await verdicts)
      return Object.fromEntries(known.filter(([key]) => blockingKeys.includes(key)))
    },
    degraded: null,
  }
  const verdicts: Promise<Verdicts> = questions.length > 0 ? ask() : Promise.resolve({})
  return judgement

  async function ask(): Promise<Verdicts> {
    try {
      const judge = request.judge ?? createIntentJudge(host, { legacyProfile: sharedSwitchOf(questions) })
      const maxTokens = Math.max(...questions.map((question) => question.maxTokens ?? 0)) || undefined
      const result = await judge.judge({
        state: { userMessage },
        questions,
        context: { conversationId, envOverride, scope: 'intent-judge', maxTokens },
      })
      if (result.ok) return accept(result)
      judgement.degraded = result.degraded ?? { reason: 'unknown' }
    } catch (error) {
      judgement.degraded = { reason: 'unexpected-error', error: messageOf(error) }
    }
    // An operator who switched the judge off needs no warning.
    if (judgement.degraded.reason !== 'disabled') {
      host.log.warn('[IntentJudge] degraded', { conversationId, asked, ...judgement.degraded })
    }
    return {}
  }

  function accept({ decisions, latencyMs, backend }: Awaited<ReturnType<IntentJudge['judge']>>): Verdicts {
    for (const { key, quote = '', rejected } of decisions) {
      if (rejected !== 'quote-anchor-failed') continue
      host.log.info('[IntentJudge] quote anchor failed', { conversationId, key, quoteLength: quote.length })
    }
    const verdicts = byKey(decisions.filter(({ key }) => asked.includes(key)))
    const matched = asked.filter((key) => verdicts[key]?.matched)
    const details = { conversationId, asked, matched, blockingKeys, latencyMs, backend }
    host.log.info('[IntentJudge] verdict', details)
    return verdicts
  }
}

/**
 * Waits for the answers on which tools depend, and builds the projection again with what they confirmed. Without a
 * verdict the projection stays as it is.
 */
export async function applyBlockingJudgement<
  Projection extends { intents?: readonly Pick<IntentMatch, 'key' | 'matched'>[] },
>(request: {
  projection: Projection
  judgement?: Pick<IntentJudgement, 'questions' | 'blocking'> | null
  runtimeHints?: Readonly<Record<string, unknown>> | null
  rebuild?: ((runtimeHints: Record<string, unknown>) => Projection) | null
}): Promise<{ projection: Projection; confirmed: string[] }> {
  const { projection, judgement, runtimeHints, rebuild } = request
  if (!judgement?.questions.some(({ blocking }) => blocking)) return { projection, confirmed: [] }
  const verdicts = Object.entries(await judgement.blocking())
  // A hint would take the place of what already decided, and rename it.
  const certain = new Set(projection.intents?.filter(({ matched }) => matched).map(({ key }) => key))
  const confirmed = verdicts.filter(([key, { matched }]) => matched && !certain.has(key)).map(([key]) => key)
  if (confirmed.length === 0 || !rebuild) return { projection, confirmed: [] }

  const hints: Record<string, unknown> = { ...runtimeHints }
  for (const key of confirmed) {
    // Hints are stored, so the user's words stay out of them.
    const reason = `${key} intent confirmed by judge`
    hints[key] = buildRuntimeHint(key, { matchedBy: 'intent_arbiter', reason, at: null })
  }
  return { projection: rebuild(hints), confirmed }
}

function sharedSwitchOf(questions: readonly AskedQuestion[]): string {
  const [first, ...others] = new Set(questions.map(({ judgeSwitch }) => judgeSwitch))
  return others.length === 0 && first ? first : 'all'
}

/** A model may answer a question twice; a yes counts more than an earlier no. */
function byKey(decisions: readonly JudgeDecision[]): Verdicts {
  const verdicts: Verdicts = {}
  for (const { key, matched, quote, confidence } of decisions) {
    if (verdicts[key] && (verdicts[key].matched || !matched)) continue
    verdicts[key] = {
      matched,
      ...(quote !== undefined && { quote }),
      ...(confidence !== undefined && { confidence }),
    }
  }
  return verdicts
}
