import { firstCharacters } from '../../base/text/clipText.ts'

/** A text for a card, no longer than it may be there. */
export function clip(text: unknown, limit: number): string {
  const words = String(text ?? '').trim()
  return words.length > limit ? `${firstCharacters(words, limit - 1)}…` : words
}

/** The same on one line, counted as a reader counts. */
export function clipLine(text: unknown, limit: number): string {
  const letters = [
    ...String(text ?? '')
      .replace(/\s+/g, ' ')
      .trim(),
  ]
  return letters.length > limit ? `${letters.slice(0, limit - 1).join('')}…` : letters.join('')
}

/** The beginning of a text, by characters as people count them. */
export const firstLetters = (text: string, limit: number): string => [...text].slice(0, limit).join('')
