import { firstCharacters } from '../../../base/text/clipText.ts'

/** At the end of a result that a person has to look at before it counts, or is sent. */
export const NEEDS_REVIEW = '[needs-review]'

const SUMMARY_LENGTH = 500

export const isMarkedForReview = (content: string) => content.trimEnd().endsWith(NEEDS_REVIEW)

export const markForReview = (content: string) =>
  isMarkedForReview(content) ? content : `${content.trimEnd()}\n\n${NEEDS_REVIEW}`

/** The beginning of a result, with the mark that it bears. */
export function buildSummary(content: string): string {
  const text = content.trim()
  if (text.length <= SUMMARY_LENGTH) return text
  const end = isMarkedForReview(text) ? `…\n${NEEDS_REVIEW}` : '…'
  return firstCharacters(text, SUMMARY_LENGTH - end.length).trimEnd() + end
}
