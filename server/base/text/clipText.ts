/*
 * These keep at most so many characters and never half of one that takes two: model endpoints refuse a
 * request that holds such a half.
 */

export function firstCharacters(text: string, limit: number): string {
  const end = isInsidePair(text, limit) ? limit - 1 : limit
  return text.slice(0, Math.max(0, end))
}

export function lastCharacters(text: string, limit: number): string {
  const start = Math.max(0, text.length - Math.max(0, limit))
  return text.slice(isInsidePair(text, start) ? start + 1 : start)
}

/** At most so many characters, the last of which says that there was more. */
export function clipText(text: string, limit: number): string {
  return text.length > limit ? `${firstCharacters(text, limit - 1)}…` : text
}

/** The same, counted as people count. */
export function clipLetters(text: string, limit: number): string {
  const letters = [...text]
  return letters.length > limit ? `${letters.slice(0, limit - 1).join('')}…` : text
}

function isInsidePair(text: string, at: number): boolean {
  return at > 0 && /^[\uD800-\uDBFF][\uDC00-\uDFFF]$/.test(text.slice(at - 1, at + 1))
}
