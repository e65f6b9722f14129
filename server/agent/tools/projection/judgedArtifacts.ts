import { isRecord } from '../../../../contracts/isRecord.ts'
import type { Verdicts } from '../../intents/judge/intentJudgement.ts'
import type { AskedQuestion } from '../../intents/judge/judgeQuestions.ts'
import type { IntentMatch } from '../../intents/ladder/intentMatch.ts'
import type { RuntimeToolProjection } from './runtimeToolProjection.ts'

/** A gated artifact type that the user asked for. */
export interface ArtifactRequest {
  artifactType: string
  matchedBy: string
  /** The words that say so. */
  quote: string | null
}

interface ArtifactCandidate {
  artifactType: string
  criterion?: unknown
  hint?: string | null
}

/** What the message says about the gated artifact types. */
export interface ArtifactIntent {
  fastMatches: ArtifactRequest[]
  candidates: ArtifactCandidate[]
  suppressed: unknown[]
}

export interface ArtifactVerdict {
  questions: readonly Pick<AskedQuestion, 'key' | 'group'>[]
  decisions: Verdicts
}

/** The requests that the words alone show, then those that the judge confirmed, in the order of its questions. */
export function mergeJudgedArtifactUserIntent(
  projection: RuntimeToolProjection,
  { decisions, questions }: ArtifactVerdict,
): ArtifactRequest[] {
  const requests = [...artifactIntentOf(projection).fastMatches]
  const taken = new Set(requests.map((request) => request.artifactType))
  for (const { key, group } of questions) {
    // Only what was asked counts, whatever else a model answers.
    const decision = Object.hasOwn(decisions, key) ? decisions[key] : undefined
    if (group !== 'artifact' || decision?.matched !== true || taken.has(key)) continue
    requests.push({ artifactType: key, matchedBy: 'intent_arbiter', quote: decision.quote ?? '' })
    taken.add(key)
  }
  return requests
}

/** The artifact intent without the candidates that no model may be asked about. */
export function judgeableArtifactIntent(projection: RuntimeToolProjection): ArtifactIntent {
  const intent = artifactIntentOf(projection)
  return {
    ...intent,
    candidates: selectJudgeableCandidates(
      intent.candidates,
      projection.intents,
      (candidate) => candidate.artifactType,
    ),
  }
}

export function selectJudgeableCandidates<Candidate>(
  candidates: readonly Candidate[],
  intents: readonly IntentMatch[] | undefined,
  keyOf: (candidate: Candidate) => string,
): Candidate[] {
  const barred = new Set(intents?.filter((match) => match.judgeable === false).map((match) => match.key))
  return candidates.filter((candidate) => !barred.has(keyOf(candidate)))
}

function artifactIntentOf(projection: RuntimeToolProjection): ArtifactIntent {
  const field = projection.artifact
  const intent = isRecord(field) && isRecord(field.intent) ? (field.intent as Partial<ArtifactIntent>) : {}
  return { fastMatches: [], candidates: [], suppressed: [], ...intent }
}
