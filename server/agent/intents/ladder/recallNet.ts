/*
 * Searches the message for the names and hints of an intent's recall source and, at the first one
 * found, returns a candidate for the judge with the words that gave rise to it.
 */
import type { IntentDefinition, RecallHint } from '../intentDefinition.ts'
import type { IntentMatch } from './intentMatch.ts'
import type { ResolveContext } from './resolveContext.ts'
import { isDeniedHere } from './sourceHit.ts'

/** Whether a message looks as if it asked for the capability. Only the judge can tell that it does. */
export function findCandidate(
  definition: IntentDefinition,
  context: ResolveContext,
): Pick<IntentMatch, 'candidate' | 'judgeable' | 'quote'> | null {
  const recall = definition.sources?.recall
  if (!recall) return null
  const { names = [], hints = [], criterion, performer } = recall
  // Names go first, so a name is quoted even when a hint occurs too.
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
  const { token, requires = [] } = typeof hint === 'string' ? { token: hint } : hint
  const contains = (word: string) => lowerText.includes(word.toLowerCase())
  // One of the required words is enough: 'sheet' with requires ['export', 'save'] holds for 'Save
  // the sheet'.
  const isCarried = requires.length === 0 || requires.some(contains)
  // A blank token is contained in any text but returns '', which firstWords passes over.
  return contains(token.trim()) && isCarried ? token.trim() : null
}
