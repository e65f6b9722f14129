import type { IntentMatch } from './ladder/intentMatch.ts'

export const ARTIFACT_INTENT_GROUP = 'artifact'

/** What a message says about the artifact types that are only built when somebody asks for them. */
export interface GatedArtifactIntent {
  fastMatches: { artifactType: string; matchedBy: string | null; quote: string | null }[]
  /** Only a model can tell whether these were asked for. */
  candidates: { artifactType: string; criterion: string; hint: string | null }[]
  /** The message is the returned result of these. */
  suppressed: { artifactType: string; matchedBy: 'own_result_return' }[]
}

export function aggregateGatedArtifactIntent(memberMatches: readonly IntentMatch[]): GatedArtifactIntent {
  const intent: GatedArtifactIntent = { fastMatches: [], candidates: [], suppressed: [] }
  for (const {
    key: artifactType,
    matched,
    matchedBy,
    suppressed,
    candidate,
    quote = null,
  } of memberMatches) {
    if (suppressed) intent.suppressed.push({ artifactType, matchedBy: 'own_result_return' })
    else if (matched) intent.fastMatches.push({ artifactType, matchedBy, quote })
    else if (candidate) intent.candidates.push({ artifactType, criterion: candidate.criterion, hint: quote })
  }
  return intent
}
