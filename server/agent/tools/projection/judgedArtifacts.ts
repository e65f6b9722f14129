import { isRecord } from '../../../../contracts/isRecord.ts'
import type { AskedQuestion, Verdicts } from '../../intents/index.ts'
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
interface ArtifactIntent {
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

function artifactIntentOf(projection: RuntimeToolProjection): ArtifactIntent {
  const field = projection.artifact
  const intent = isRecord(field) && isRecord(field.intent) ? (field.intent as Partial<ArtifactIntent>) : {}
  return { fastMatches: [], candidates: [], suppressed: [], ...intent }
}
