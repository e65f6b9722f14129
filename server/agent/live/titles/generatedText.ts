const QUOTES = ['""', "''", '“”', '‘’']

/** Without the quotes around the whole text, of which only one layer goes. */
export function stripWrappingQuotes(text: string): string {
  const trimmed = text.trim()
  const isWrapped = QUOTES.some(([open, close]) => trimmed[0] === open && trimmed.at(-1) === close)
  return isWrapped && trimmed.length > 2 ? trimmed.slice(1, -1).trim() : trimmed
}

/** The only line of a model's answer, without what marks it as an item or names it; null for anything else. */
export function onlyLineOf(value: unknown, labels: RegExp): string | null {
  if (typeof value !== 'string') return null
  const lines = value.split(/\r?\n/).flatMap((line) => line.trim() || [])
  const [line] = lines
  if (line === undefined || lines.length > 1) return null
  // A number may also be a date or a version.
  return line
    .replace(/^(?:[-*]+|\d+[.)](?!\d))\s*/, '')
    .replace(labels, '')
    .trim()
}

export const hasEmoji = (text: string) => /\p{Extended_Pictographic}/u.test(text)

/** Characters as a reader counts them, without white space. */
export const countCharacters = (text: string) => [...text.replace(/\s/g, '')].length
