import { messageOf } from '../../../base/errors.ts'
import { actorSpecMatches, isExcludedActor } from '../actorSpec.ts'
import type { IntentDefinition } from '../intentDefinition.ts'
import { LADDER_STEPS, type LadderStep } from '../vocabulary.ts'
import { findFastHit } from './fastRules.ts'
import { findFileHit } from './fileSource.ts'
import { type IntentMatch, missOf } from './intentMatch.ts'
import { findCandidate } from './recallNet.ts'
import type { ResolveContext } from './resolveContext.ts'
import { findHint } from './runtimeHintSource.ts'
import { fileEvidenceOf, type HitSource, isDeniedHere, type SourceHit } from './sourceHit.ts'

const HIT_SOURCES: Record<Exclude<LadderStep, 'suppress' | 'recall'>, HitSource> = {
  channel: findChannelHit,
  hint: findHint,
  explicit: findExplicitHit,
  files: findFileHit,
  fast: findFastHit,
  snapshot: findSnapshotHit,
  actor: findActorHit,
}

/** Asks the sources of one intent in their fixed order, until one hits. */
export function climbLadder(definition: IntentDefinition, context: ResolveContext): IntentMatch {
  let miss = missOf(definition.key)
  for (const step of LADDER_STEPS) {
    if (step === 'suppress') {
      const isOwnResult = definition.sources?.suppress?.some((pattern) => pattern.test(context.text))
      if (isOwnResult) return { ...miss, source: step, suppressed: true }
    } else if (step === 'recall') {
      miss = { ...miss, ...findCandidate(definition, context) }
    } else {
      const hit = HIT_SOURCES[step](definition, context)
      if (hit) return toMatch(hit, step, definition, context)
    }
  }
  return miss
}

function toMatch(
  hit: SourceHit,
  source: LadderStep,
  definition: IntentDefinition,
  context: ResolveContext,
): IntentMatch {
  const denied = isDeniedHere(definition, context)
  const excluded = isExcludedActor(definition, context.actorType)
  return {
    key: definition.key,
    matched: true,
    matchedBy: hit.matchedBy || definition.legacy?.matchedByAlias?.[hit.by] || hit.by,
    canonicalMatchedBy: hit.by,
    source,
    exposable: !denied && !excluded && hit.exposable !== false,
    ratchet: !denied && hit.ratchet !== false,
    reason: hit.reason,
    ...(hit.quote && { quote: hit.quote }),
    ...(hit.evidence && { evidence: hit.evidence }),
    ...(hit.value !== undefined && { value: hit.value }),
  }
}

/** The channel itself is evidence: a mail asks for an answer by mail. */
function findChannelHit({ sources }: IntentDefinition, { channelName }: ResolveContext): SourceHit | null {
  if (!channelName || !sources?.channel || !Object.hasOwn(sources.channel, channelName)) return null
  const { matched, exposable, ratchet, reason } = sources.channel[channelName] ?? {}
  if (matched === false) return null
  return {
    by: 'channel',
    reason: reason || `run originated from the ${channelName} channel`,
    exposable,
    ratchet,
    evidence: { channel: channelName },
  }
}

function findExplicitHit(definition: IntentDefinition, { explicitRaw }: ResolveContext): SourceHit | null {
  const { explicit = [], explicitPatterns = [] } = definition.sources ?? {}
  if (explicitRaw === null) return null
  const value = explicitRaw.trim().toLowerCase()
  const isAccepted =
    explicit === '*' || explicit.includes(value) || explicitPatterns.some((pattern) => pattern.test(value))
  if (!isAccepted) return null
  return {
    by: 'explicit_task_intent',
    reason: value,
    evidence: fileEvidenceOf(definition, [], []),
    value: explicitRaw,
  }
}

function findSnapshotHit({ key, sources }: IntentDefinition, context: ResolveContext): SourceHit | null {
  try {
    const finding = sources?.snapshot?.(context.snapshot, context.run, context.needs)
    if (!finding || finding.matched === false) return null
    const { matchedBy, reason = '', evidence } = finding
    return { by: 'snapshot_declaration', matchedBy, reason, evidence }
  } catch (error) {
    // The run only lacks one tool pack then.
    context.log.warn('[IntentDefinition] Snapshot source failed', { key, error: messageOf(error) })
    return null
  }
}

function findActorHit(
  { key, sources, legacy }: IntentDefinition,
  { actorType }: ResolveContext,
): SourceHit | null {
  if (!actorSpecMatches(actorType, sources?.actor)) return null
  return {
    by: 'actor',
    reason: legacy?.reasons?.actor || `${actorType} actor keeps ${key} resident`,
    evidence: { actor: actorType },
  }
}
