import type { JudgePerformer } from '../intentDefinition.ts'

/** What the model is asked about one capability. */
export interface JudgeQuestion {
  key: string
  criterion: string
  names?: readonly string[]
  performer?: JudgePerformer
}

export interface JudgeDecision {
  key: string
  matched: boolean
  quote?: string
  confidence?: number
  /** The model said yes and its evidence doesn't carry it. */
  rejected?: 'quote-anchor-failed' | 'confidence-below-threshold'
}

/** What has to back a yes: the user's own words, or the confidence of a model that measures it. */
export type EvidencePolicy =
  { kind: 'quote'; minQuoteLength?: number } | { kind: 'confidence'; minConfidence?: number }

export const MIN_QUOTE_LENGTH = 4
export const DEFAULT_MIN_CONFIDENCE = 0.8

/** Lets a yes stand only with evidence that code can check. */
export function applyEvidencePolicy(
  decision: Readonly<Record<string, unknown>>,
  policy: EvidencePolicy | null | undefined,
  userMessage: string,
): JudgeDecision {
  const { quote, confidence } = decision
  const claim = {
    key: decisionKeyOf(decision),
    ...(quote !== undefined && quote !== null && { quote: String(quote) }),
    ...(typeof confidence === 'number' && Number.isFinite(confidence) && { confidence }),
  }
  if (decision.matched !== true) return { ...claim, matched: false }
  if (policy?.kind === 'confidence') {
    const isSure = (claim.confidence ?? -1) >= (policy.minConfidence ?? DEFAULT_MIN_CONFIDENCE)
    return isSure
      ? { ...claim, matched: true }
      : { ...claim, matched: false, rejected: 'confidence-below-threshold' }
  }
  // A model without a policy of its own doesn't get past the strictest.
  return isQuoteAnchored(claim.quote, userMessage, policy?.minQuoteLength)
    ? { ...claim, matched: true }
    : { ...claim, matched: false, rejected: 'quote-anchor-failed' }
}

function isQuoteAnchored(
  quote: string | undefined,
  userMessage: string,
  minLength = MIN_QUOTE_LENGTH,
): boolean {
  return quote !== undefined && quote.trim().length >= minLength && userMessage.includes(quote)
}

/** Some models answer with the name that artifact questions go by. */
function decisionKeyOf(decision: Readonly<Record<string, unknown>>): string {
  return String(decision.key || decision.artifactType || '').trim()
}
