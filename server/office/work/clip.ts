import { clipLetters, clipText } from '../../base/text/clipText.ts'

/** A text for a card, no longer than it may be there. */
export function clip(text: unknown, limit: number): string {
  return clipText(String(text ?? '').trim(), limit)
}

/** The same on one line, counted as a reader counts. */
export function clipLine(text: unknown, limit: number): string {
  const line = String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim()
  return clipLetters(line, limit)
}

/** The beginning of a text, by characters as people count them. */
export const firstLetters = (text: string, limit: number): string => [...text].slice(0, limit).join('')
