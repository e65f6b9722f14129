/*
 * Reshapes one match into the view its definition names: a custom function's result, a plain
 * value, a snapshot, a basic object or one with file lists.
 */
import type { GroupMatches, IntentDefinition } from '../intentDefinition.ts'
import type { IntentMatch, JudgeCandidate } from './intentMatch.ts'

export interface BasicView {
  matched: boolean
  matchedBy: string | null
  reason: string
  /** On a miss, when a model may be asked. */
  candidate?: JudgeCandidate
}

export interface FilesView extends BasicView {
  matchedFiles: readonly string[]
  matchedExtensions: readonly string[]
}

/** A match in the shape that the consumers of this intent read. */
export function renderView(
  { legacy = {} }: IntentDefinition,
  match: IntentMatch,
  run: { groupMatches: GroupMatches },
): unknown {
  const { view = 'basic', defaultValue = null, missEvidence } = legacy
  if (typeof view === 'function') return view(match, run)
  // A blank value ends as defaultValue, not as the reason, since ?? replaces only null and
  // undefined.
  if (view === 'value') return (match.matched && (match.value ?? match.reason).trim()) || defaultValue

  const { matched, matchedBy, reason, evidence = {}, candidate, judgeable } = match
  const basic: BasicView = { matched, matchedBy, reason }
  // Evidence is spread last, so its fields override basic ones of the same name.
  if (view === 'snapshot') return { ...basic, ...(matched ? evidence : missEvidence?.()) }
  // False or undefined spreads to nothing, so the candidate key is then absent.
  const question = candidate && judgeable !== false && { candidate }
  if (view === 'basic') return { ...basic, ...question }
  const { files = [], extensions = [] } = evidence
  return { matched, matchedBy, matchedFiles: files, matchedExtensions: extensions, reason, ...question }
}
