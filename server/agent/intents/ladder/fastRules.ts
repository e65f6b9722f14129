/*
 * Tests the fast rules of one intent against the message and returns a hit for the first that
 * holds. A rule is brought to one shape, then needs a criterion (activity in a group, a contained
 * text or a pattern) and after that its conditions. Rule order decides which reason, value and
 * quote are published.
 */
import type { FastRule, FastRuleSpec } from '../intentDefinition.ts'
import { hasMaterial } from './intentInputs.ts'
import type { ResolveContext } from './resolveContext.ts'
import { fileEvidenceOf, type HitSource } from './sourceHit.ts'

/** Words that leave no doubt: the first rule of which the criterion and every condition hold. */
export const findFastHit: HitSource = (definition, context) => {
  const { key, sources, legacy } = definition
  // With raw_lowercase the text is lowercased but not trimmed, so a pattern with capitals needs
  // the i flag.
  const text = legacy?.fastText === 'raw_lowercase' ? context.rawText.toLowerCase() : context.text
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
  return { ...rule, patterns: rule.patterns ?? (rule.pattern ? [rule.pattern] : []) }
}

function findCriterion(rule: Rule, text: string, context: ResolveContext): { quote?: string } | null {
  const { groupActivity, contains, quote } = rule
  // The criteria exclude each other: groupActivity hides contains, and contains hides the
  // patterns.
  if (groupActivity) {
    const hasStirred = context
      .groupMatches(groupActivity)
      .some(({ matched, candidate, suppressed }) => matched || candidate || suppressed)
    return hasStirred ? {} : null
  }
  if (contains)
    return context.lowerText.includes(contains.toLowerCase()) ? { quote: quote || contains } : null
  const words = firstMatch(rule.patterns, text)
  return words ? { quote: quote || words } : null
}

function meetsConditions(rule: Rule, text: string, context: ResolveContext): boolean {
  const { requiresAny, requiresMaterial, requiresIntentValue } = rule
  // A condition that isn't declared counts as met; files() is called here only once requiresAny
  // has passed.
  return (
    (!requiresAny || requiresAny.some((pattern) => pattern.test(text))) &&
    (!requiresMaterial || hasMaterial(context.files(), context.rawText, requiresMaterial)) &&
    (!requiresIntentValue ||
      requiresIntentValue.anyOf.some((value) => value === context.viewOf(requiresIntentValue.key)))
  )
}

function firstMatch(patterns: readonly RegExp[], text: string): string | undefined {
  for (const pattern of patterns) {
    // An empty match is no evidence, so the search goes on.
    const words = pattern.exec(text)?.[0]
    if (words) return words
  }
  return undefined
}
