/*
 * Decides which workspaces are offered and whether the cited evidence singles out one of them.
 * Needs are cleaned first; they rank the cards only when there are more than the limit, while
 * diagnoseNeeds looks over all the cards it is given. The verdict then compares the refs card by
 * card, and describeAmbiguity and ambiguousCandidates turn an unclear one into text and a list for
 * the user. Nothing here keeps state or reorders the arrays passed in.
 */
import type { CapabilityCard, FactSource } from './capabilityCard.ts'

/** Hints at what a request needs; they only decide which cards are shown when there are many. */
export interface Needs {
  datasets: string[]
  keywords: string[]
}

const MAX_CARDS = 12
const MAX_KEYWORDS = 12

/**
 * Whatever isn't an array counts as empty, and entries that are blank or no strings are dropped.
 * Dataset ids keep their case, as they are compared exactly; keywords lose it.
 */
export function normalizeNeeds({
  datasets,
  keywords,
}: {
  datasets?: unknown
  keywords?: unknown
} = {}): Needs {
  const textsOf = (given: unknown) =>
    (Array.isArray(given) ? given : [])
      .filter((text) => typeof text === 'string')
      .map((text) => text.trim())
      .filter(Boolean)
  const words = new Set(textsOf(keywords).map((word) => word.toLowerCase()))
  // The first 12 distinct keywords are kept in the order given and sorted only afterwards, so the
  // cut goes by that order and not by the alphabet.
  return {
    datasets: [...new Set(textsOf(datasets))].sort(),
    keywords: [...words].slice(0, MAX_KEYWORDS).sort(),
  }
}

export function selectCandidates(
  cards: readonly CapabilityCard[],
  needs: Needs,
  limit = MAX_CARDS,
): { selected: CapabilityCard[]; truncated: boolean } {
  const inOrder = [...cards].sort((one, other) => (one.workspaceId < other.workspaceId ? -1 : 1))
  if (cards.length <= limit) return { selected: inOrder, truncated: false }
  const scores = new Map(cards.map((card) => [card, scoreCard(card, needs)]))
  // sort is stable, so cards with equal scores stay in id order.
  inOrder.sort((one, other) => scores.get(other)! - scores.get(one)!)
  return { selected: inOrder.slice(0, limit), truncated: true }
}

function scoreCard(card: CapabilityCard, { datasets, keywords }: Needs): number {
  const text = [
    ...[card.displayName, card.purpose],
    ...card.skills.flatMap(({ name, displayName, description }) => [name, displayName, description]),
    ...card.datasets.flatMap(({ id, label }) => [id, label]),
    ...card.connectors.map(({ name }) => name),
    ...card.staff.map(({ role }) => role),
  ]
    .filter(Boolean)
    .join(' ')
    .toLowerCase()
  // A needed dataset counts ten and a keyword one: one dataset and two keywords make 12. Keywords
  // match anywhere in the text, so fee is found in fees.
  const held = datasets.filter((id) => card.refs.includes(`dataset:${id}`)).length
  return held * 10 + keywords.filter((word) => text.includes(word)).length
}

/** Which workspaces have the data that is needed, over all of them and not only those that are shown. */
export const diagnoseNeeds = (cards: readonly CapabilityCard[], { datasets }: Needs) => ({
  datasets: datasets.map((id) => {
    const spaces = cards
      .flatMap(({ workspaceId, datasets: held }) =>
        held.filter((dataset) => dataset.id === id).map(({ role }) => ({ workspaceId, role })),
      )
      .sort((one, other) => (one.workspaceId < other.workspaceId ? -1 : 1))
    return { id, ref: `dataset:${id}`, spaces, status: spaces.length > 0 ? 'available' : 'no_space' }
  }),
})

export interface TargetVerdict {
  outcome: 'not_candidate' | 'unavailable' | 'evidence_invalid' | 'winner' | 'user_choice' | 'ambiguous'
  /** Workspaces of which all that was cited is true. */
  satisfying: string[]
  /** Those that may do as well, for not everything there could be read. */
  uncertain?: string[]
  /**
   * The refs that caused a refusal, or '(none)' when nothing was cited.
   */
  invalidRefs: string[]
  reason?: 'track_record_not_evidence'
  message?: string
}

/**
 * Matches trackRecord.completed, track_record and track:a in any case, but not a longer word such
 * as trackRecords.
 */
const TRACK_RECORD = /^track[-_]?record(?:[.:]|$)|^track:/i
export const TRACK_RECORD_NOT_EVIDENCE_TEXT =
  '以前做完过几件只帮你理解这个空间，不能当依据；请引用卡片上的数据、技能、连接器或员工。'

/**
 * Datasets hang on skills here, so skills that weren't read leave a dataset open too.
 */
const SOURCE_OF_REF: Readonly<Record<string, FactSource>> = {
  skill: 'skills',
  dataset: 'skills',
  connector: 'connectors',
  staff: 'staff',
}

/** Whether what was cited speaks for the target, and for no other workspace that was offered. */
export function evaluateTargetEvidence(choice: {
  currentCards: readonly CapabilityCard[]
  candidateIds: readonly string[]
  targetWorkspaceId: string
  evidenceRefs: readonly string[]
  userChoice?: boolean | undefined
}): TargetVerdict {
  const { currentCards, candidateIds, targetWorkspaceId, userChoice = false } = choice
  const refs = [...new Set(choice.evidenceRefs)].sort()
  const fails = (outcome: TargetVerdict['outcome'], invalidRefs: string[] = []) => ({
    outcome,
    satisfying: [],
    invalidRefs,
  })
  if (!candidateIds.includes(targetWorkspaceId)) return fails('not_candidate')
  const target = currentCards.find(({ workspaceId }) => workspaceId === targetWorkspaceId)
  if (!target) return fails('unavailable')

  // Comes before the refs are looked up on the target, so a track record gets its own reason and
  // message and isn't reported as an unknown ref.
  const trackRecords = refs.filter((ref) => TRACK_RECORD.test(ref))
  if (trackRecords.length > 0) {
    const why = { reason: 'track_record_not_evidence', message: TRACK_RECORD_NOT_EVIDENCE_TEXT } as const
    return { ...fails('evidence_invalid', trackRecords), ...why }
  }
  const unknown = refs.length === 0 ? ['(none)'] : refs.filter((ref) => !target.refs.includes(ref))
  if (unknown.length > 0) return fails('evidence_invalid', unknown)

  const satisfying: string[] = []
  const uncertain: string[] = []
  for (const card of currentCards) {
    if (!candidateIds.includes(card.workspaceId)) continue
    // A card stays uncertain only if it may still hold each ref it lacks; one that is ruled out
    // drops it from both lists.
    const missed = refs.filter((ref) => !satisfiesRef(card, ref, target))
    if (missed.length === 0) satisfying.push(card.workspaceId)
    else if (missed.every((ref) => mayHold(card, ref))) uncertain.push(card.workspaceId)
  }
  // The target holds all refs by now and so is among the satisfying: a count of one means the
  // target. userChoice matters only when this is false.
  const isClear = satisfying.length === 1 && uncertain.length === 0
  return {
    outcome: isClear ? 'winner' : userChoice ? 'user_choice' : 'ambiguous',
    satisfying: satisfying.sort(),
    ...(uncertain.length > 0 && { uncertain: uncertain.sort() }),
    invalidRefs: [],
  }
}

/** Somebody in the same post does as well as the one who was named. */
function satisfiesRef(card: CapabilityCard, ref: string, target: CapabilityCard): boolean {
  if (card.refs.includes(ref)) return true
  // Refs of skills, datasets and connectors find no employee and so no post; for them only the
  // exact ref counts.
  const post = target.staff.find((member) => member.ref === ref)?.role?.trim()
  // Without the check of post, two employees with no role would compare as undefined === undefined
  // and pass for the same post.
  return Boolean(post) && card.staff.some(({ role }) => role?.trim() === post)
}

/** Skills that employees bring along can't be read without the staff. */
function mayHold({ incomplete }: CapabilityCard, ref: string): boolean {
  // dataset:fees gives dataset and with it skills. An unknown prefix has no source, so its ref
  // can't be uncertain.
  const source = SOURCE_OF_REF[ref.split(':')[0]!]
  return Boolean(
    source && (incomplete.includes(source) || (source === 'skills' && incomplete.includes('staff'))),
  )
}

/** For the one question to the user. */
export function describeAmbiguity({ satisfying, uncertain = [] }: TargetVerdict): string {
  // Expects a verdict that wasn't clear: with nobody uncertain, it takes more than one satisfying
  // workspace to get here.
  if (uncertain.length === 0) {
    return '这组依据有不止一个空间都满足（员工依据按岗位算：别的空间有同岗位的员工也算满足）；'
  }
  return satisfying.length > 1
    ? '这组依据有不止一个空间都满足，另有空间的情况暂时没读全、不能排除；'
    : '有空间的情况暂时没读全（candidates 里 uncertain=true 的），不能确定只有这一个空间合适；'
}

export const ambiguousCandidates = (
  cards: readonly CapabilityCard[],
  { satisfying, uncertain = [] }: TargetVerdict,
) =>
  cards
    .filter(({ workspaceId }) => satisfying.includes(workspaceId) || uncertain.includes(workspaceId))
    .map(({ workspaceId, displayName, staff }) => ({
      workspaceId,
      name: displayName,
      staff: staff.map(({ name }) => name),
      ...(uncertain.includes(workspaceId) && { uncertain: true }),
    }))
