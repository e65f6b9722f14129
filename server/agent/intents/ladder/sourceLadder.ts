/*
 * Decides for one intent whether the material of a run matches it. climbLadder walks LADDER_STEPS:
 * a suppress pattern ends the walk as a miss, the first source that hits ends it as a match, and
 * recall only adds a candidate to the miss that is returned if nothing hits. The sources return a
 * SourceHit or null and don't call each other; toMatch turns a hit into the published match and
 * applies the trust and actor limits in one place. The steps share one context, through which fast
 * rules can also look at the results of other intents.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import { messageOf } from '../../../base/errors.ts'
import {
  actorSpecMatches,
  type CanonicalMatchedBy,
  type FastRule,
  type FastRuleSpec,
  type IntentDefinition,
  type IntentMatch,
  isExcludedActor,
  LADDER_STEPS,
  type LadderStep,
  missOf,
  type RecallHint,
} from '../intentDefinition.ts'
import type { RunRequest } from '../runRequest.ts'
import {
  collectInputFileRefs,
  extractReferencedFileRefs,
  hasMaterial,
  normalizeExtension,
  normalizeText,
  summarizeFilesByExtension,
} from './intentInputs.ts'
import type { ResolveContext } from './resolveContext.ts'

/** What a deterministic source found. */
interface SourceHit {
  by: CanonicalMatchedBy
  /** Where the source has a name of its own for it. */
  matchedBy?: string | undefined
  reason: string
  /**
   * Left undefined, this counts as yes; only false holds the tools back.
   */
  exposable?: boolean | undefined
  ratchet?: boolean | undefined
  quote?: string | undefined
  evidence?: Readonly<Record<string, unknown>> | undefined
  value?: string | undefined
}

/**
 * The type demands an entry for every step except suppress and recall, so a new step doesn't
 * compile without its source. The order of these entries means nothing; LADDER_STEPS sets it.
 */
const HIT_SOURCES: Record<
  Exclude<LadderStep, 'suppress' | 'recall'>,
  (definition: IntentDefinition, context: ResolveContext) => SourceHit | null
> = {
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
      // Returning here keeps later steps from matching words that the platform wrote itself.
      if (isOwnResult) return { ...miss, source: step, suppressed: true }
    } else if (step === 'recall') {
      // findCandidate returns null when nothing points to the intent, and spreading null leaves
      // the miss as it was. A hit in a later step still wins, and its match carries no candidate.
      miss = { ...miss, ...findCandidate(definition, context) }
    } else {
      const hit = HIT_SOURCES[step](definition, context)
      if (hit) return toMatch(hit, step, definition, context)
    }
  }
  return miss
}

/**
 * Denied trust doesn't undo the match: matched stays true, but the hit may neither bring its tools
 * nor be kept. An excluded actor loses only the tools, so ratchet can still be true.
 */
function toMatch(
  hit: SourceHit,
  source: LadderStep,
  definition: IntentDefinition,
  context: ResolveContext,
): IntentMatch {
  const denied = isDeniedHere(definition, context)
  const excluded = isExcludedActor(definition, context.actorType)
  // An empty matchedBy, as a hint without one gives, falls through to the alias and then to the
  // canonical name. An empty value is kept, while an empty quote is dropped.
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
  // hasOwn keeps a channel name such as 'constructor' from finding something inherited from
  // Object.
  if (!channelName || !sources?.channel || !Object.hasOwn(sources.channel, channelName)) return null
  const { matched, exposable, ratchet, reason } = sources.channel[channelName] ?? {}
  // An entry that leaves matched out counts as a hit.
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
  // Only the comparison and the reason use this form, so declared values have to be in lower case.
  // ' Report ' matches 'report', gives the reason 'report' and keeps ' Report ' as the value.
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

/**
 * A source that throws is logged and treated as no hit, so the climb goes on with the next step.
 */
function findSnapshotHit({ key, sources }: IntentDefinition, context: ResolveContext): SourceHit | null {
  try {
    const finding = sources?.snapshot?.(context.snapshot, context.run, context.needs)
    // A finding without a matched field counts as a hit.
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

/** Words that leave no doubt: the first rule of which the criterion and every condition hold. */
function findFastHit(definition: IntentDefinition, context: ResolveContext): SourceHit | null {
  const { key, sources, legacy } = definition
  // This text serves the patterns and requiresAny, whereas contains reads lowerText and
  // requiresMaterial the raw message.
  const text = legacy?.fastText === 'raw_lowercase' ? context.rawText.toLowerCase() : context.text
  // A rule whose criterion holds but whose conditions fail doesn't end the search; the next rule
  // gets its turn.
  for (const rule of (sources?.fast ?? []).map(normalizeFastRule)) {
    const criterion = findCriterion(rule, text, context)
    if (!criterion || !meetsConditions(rule, text, context)) continue
    return {
      by: 'fast_pattern',
      matchedBy: rule.matchedBy,
      reason: rule.reason || legacy?.reasons?.fast || `${key} keyword found in user message`,
      quote: criterion.quote,
      evidence: fileEvidenceOf(definition, [], rule.extensions ?? []),
      value: rule.value,
    }
  }
  return null
}

type Rule = FastRuleSpec & { patterns: readonly RegExp[] }

function normalizeFastRule(rule: FastRule): Rule {
  if (rule instanceof RegExp) return { patterns: [rule] }
  // patterns wins over pattern, even as an empty list. A rule with neither can still hold through
  // groupActivity or contains.
  return { ...rule, patterns: rule.patterns ?? (rule.pattern ? [rule.pattern] : []) }
}

function findCriterion(rule: Rule, text: string, context: ResolveContext): { quote?: string } | null {
  const { groupActivity, contains, quote } = rule
  if (groupActivity) {
    // A mere candidate or a suppressed result in the group is enough. Such a hit has no quote,
    // since no words of the message were compared.
    const hasStirred = context
      .groupMatches(groupActivity)
      .some(({ matched, candidate, suppressed }) => matched || candidate || suppressed)
    return hasStirred ? {} : null
  }
  // The comparison ignores case, and the quote is the rule's own spelling, not the user's.
  if (contains)
    return context.lowerText.includes(contains.toLowerCase()) ? { quote: quote || contains } : null
  const words = firstMatch(rule.patterns, text)
  return words ? { quote: quote || words } : null
}

function meetsConditions(rule: Rule, text: string, context: ResolveContext): boolean {
  const { requiresAny, requiresMaterial, requiresIntentValue } = rule
  // Conditions that aren't declared count as met. The pattern test stands first, so files and the
  // views of other intents are asked for here only when it passes.
  return (
    (!requiresAny || requiresAny.some((pattern) => pattern.test(text))) &&
    (!requiresMaterial || hasMaterial(context.files(), context.rawText, requiresMaterial)) &&
    (!requiresIntentValue ||
      requiresIntentValue.anyOf.some((value) => value === context.viewOf(requiresIntentValue.key)))
  )
}

/**
 * The order of the patterns beats the place in the text: [/csv/, /table/] on 'table as csv' gives
 * 'csv'. Patterns must come without the g flag, since exec would then start at the lastIndex left
 * by the call before.
 */
function firstMatch(patterns: readonly RegExp[], text: string): string | undefined {
  for (const pattern of patterns) {
    const words = pattern.exec(text)?.[0]
    if (words) return words
  }
  return undefined
}

/** A file of the declared kinds: by its name, else by its MIME type, else named in the message. */
function findFileHit({ key, sources, legacy }: IntentDefinition, context: ResolveContext): SourceHit | null {
  const material = sources?.files
  if (!material) return null
  const reasons = legacy?.reasons ?? {}
  const { refs, mimeRefs } = collectInputFileRefs(context.files(), material)

  // Extensions are compared with their dot and in lower case: 'reports/Q3.XLSX' yields '.xlsx', so
  // material.extensions has to be written that way.
  const given = summarizeFilesByExtension(refs, material.extensions)
  if (given.matchedFiles.length > 0) {
    return {
      by: 'input_file',
      reason: reasons.input_file || `${key} file found in input files or attachments`,
      evidence: { files: given.matchedFiles, extensions: given.matchedExtensions },
    }
  }

  // A file that gives its type in two fields turns up twice in mimeRefs; the set leaves one. A
  // file without a name is listed by its MIME type.
  const typed = new Set(mimeRefs.map((ref) => ref.trim()))
  if (typed.size > 0) {
    return {
      by: 'input_file_mime',
      reason: reasons.input_file_mime || `${key} file found in input files or attachments by MIME type`,
      // A MIME type doesn't tell which of the extensions it is.
      evidence: { files: [...typed], extensions: [...material.extensions] },
    }
  }

  // Without a textPattern this list is empty and the source finds nothing.
  const named = extractReferencedFileRefs(context.rawText, material.textPattern)
  const referenced = summarizeFilesByExtension(named, material.extensions)
  if (referenced.matchedFiles.length === 0) return null
  return {
    by: 'referenced_file',
    reason: reasons.referenced_file || `${key} file referenced in user message`,
    evidence: { files: referenced.matchedFiles, extensions: referenced.matchedExtensions },
  }
}

/** What an earlier run of the conversation earned stays, however the next question is worded. */
function findHint(definition: IntentDefinition, { run }: ResolveContext): SourceHit | null {
  if (!readsHints(definition)) return null
  const { key, sources, legacy } = definition
  const found = readHint(run, key)
  // Only the boolean true counts; a text such as 'true' doesn't keep the tools.
  if (found?.hint.availableNextRun !== true) return null
  const { name, hint } = found

  // Hints without evidence carry their file lists themselves.
  const { matchedFiles, matchedExtensions } = isRecord(hint.evidence) ? hint.evidence : hint
  const files = filledTexts(matchedFiles).map(normalizeText)
  // 'xlsx' and '.XLSX' both become '.xlsx' and are kept once. Extensions that the intent doesn't
  // declare are dropped below, but the files aren't checked against the declared kinds.
  const extensions = new Set(filledTexts(matchedExtensions).map(normalizeExtension))
  const declared = sources?.files?.extensions ?? []
  return {
    by: 'runtime_hint',
    matchedBy: normalizeText(hint.matchedBy),
    reason:
      normalizeText(hint.reason) ||
      legacy?.reasons?.hint ||
      `${key} intent was recommended by a previous run`,
    evidence: {
      hint: name,
      ...fileEvidenceOf(
        definition,
        files,
        [...extensions].filter((extension) => declared.includes(extension)),
      ),
    },
  }
}

/**
 * Only tools that a message earned can be kept: a hint must neither overrule what the workspace or the actor says
 * now nor change a classification.
 */
function readsHints({ exposure, sources = {} }: IntentDefinition): boolean {
  // An intent that rests only on channel, snapshot or actor doesn't qualify. For the lists, being
  // declared is enough, even when empty.
  const { explicit, explicitPatterns, files, fast, recall } = sources
  return Boolean(exposure && (explicit || explicitPatterns || files || fast || recall))
}

/** The first slot that holds anything counts, even when that turns out to be unusable. */
function readHint({ runtimeHints, nextRunHints }: RunRequest, key: string) {
  const older = `${key}ToolPack`
  const slots = [
    { name: key, value: runtimeHints?.[key], implied: undefined },
    { name: older, value: runtimeHints?.[older], implied: undefined },
    // Being in this older container meant that the tools stay.
    { name: key, value: nextRunHints?.[key], implied: true },
  ]
  // A slot holding false, null or an empty text is passed over.
  const slot = slots.find(({ value }) => value)
  if (!slot) return null
  const value = slot.value === true ? { availableNextRun: true } : slot.value
  if (!isRecord(value) || Array.isArray(value)) return null
  // The hint's own field beats the implied one: { reason: 'x' } in nextRunHints becomes available,
  // { availableNextRun: false } there doesn't. The same { reason: 'x' } in runtimeHints stays
  // undefined, which findHint turns down.
  const hint: Record<string, unknown> = { ...value, availableNextRun: value.availableNextRun ?? slot.implied }
  return { name: slot.name, hint }
}

/**
 * Anything but a list yields no texts, and entries that are blank or not strings are dropped, so
 * the callers can normalize what is left.
 */
function filledTexts(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((item) => normalizeText(item) !== '') : []
}

/** Whether a message looks as if it asked for the capability. Only the judge can tell that it does. */
function findCandidate(
  definition: IntentDefinition,
  context: ResolveContext,
): Pick<IntentMatch, 'candidate' | 'judgeable' | 'quote'> | null {
  const recall = definition.sources?.recall
  if (!recall) return null
  const { names = [], hints = [], criterion, performer } = recall
  // Names precede hints, so a name is quoted when both occur.
  const quote = firstWords([...names, ...hints], context)
  if (!quote) return null
  return {
    candidate: {
      key: definition.key,
      criterion,
      ...(names.length > 0 && { names }),
      ...(performer && { performer }),
    },
    // Words written by an outsider are never sent to a model.
    judgeable: !isDeniedHere(definition, context),
    quote,
  }
}

function firstWords(hints: readonly RecallHint[], context: ResolveContext): string | null {
  for (const hint of hints) {
    const words = wordsOf(hint, context)
    if (words) return words
  }
  return null
}

function wordsOf(hint: RecallHint, { text, lowerText }: ResolveContext): string | null {
  if (hint instanceof RegExp) return hint.exec(text)?.[0] ?? null
  // A plain string is a token without requirements.
  const { token, requires = [] } = typeof hint === 'string' ? { token: hint } : hint
  const contains = (word: string) => lowerText.includes(word.toLowerCase())
  // Any one required word suffices: token 'chart' with requires ['draw', 'plot'] holds for 'Plot a
  // chart' and not for 'chart of accounts'.
  const isCarried = requires.length === 0 || requires.some(contains)
  // A blank token is found in any text, but firstWords takes the empty result for none.
  return contains(token.trim()) && isCarried ? token.trim() : null
}

/** Where files are a source, every hit tells on which files it rests, if only that there are none. */
function fileEvidenceOf(
  { sources }: IntentDefinition,
  files: readonly string[],
  extensions: readonly string[],
): { files: readonly string[]; extensions: readonly string[] } | undefined {
  // Undefined for an intent without files as a source; toMatch then leaves the evidence out, and
  // findHint spreads nothing.
  return sources?.files && { files, extensions }
}

/** Whether what was found rests on the words of an outsider and the intent trusts none. */
export function isDeniedHere({ trust }: IntentDefinition, { untrusted }: { untrusted: boolean }): boolean {
  // Only 'deny' blocks; an intent that declares no trust accepts words from outside.
  return untrusted && trust?.untrustedChannel === 'deny'
}
