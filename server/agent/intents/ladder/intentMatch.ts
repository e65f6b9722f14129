import type { CanonicalMatchedBy, JudgePerformer, LadderStep } from '../vocabulary.ts'

/** What one run's material says about one intent. */
export interface IntentMatch {
  key: string
  matched: boolean
  /** The published name of what it rests on. */
  matchedBy: string | null
  canonicalMatchedBy: CanonicalMatchedBy | null
  /** The step that decided. */
  source: LadderStep | null
  /** Whether the hit may bring its tools, and whether it may be kept for later runs. */
  exposable: boolean
  ratchet: boolean
  reason: string
  /** The words that triggered the hit or the candidate. */
  quote?: string
  evidence?: Readonly<Record<string, unknown>>
  value?: string
  /** On a miss: the question to which a model would have to say yes. */
  candidate?: JudgeCandidate
  /** False: the words come from outside and are shown to no model. */
  judgeable?: boolean
  /** The message is the platform's own result. */
  suppressed?: true
}

export interface JudgeCandidate {
  key: string
  criterion: string
  names?: readonly string[]
  performer?: JudgePerformer
}

export function missOf(key: string): IntentMatch {
  return {
    key,
    matched: false,
    matchedBy: null,
    canonicalMatchedBy: null,
    source: null,
    exposable: false,
    ratchet: false,
    reason: '',
  }
}
