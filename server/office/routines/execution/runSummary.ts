import type { ApprovalPreset } from '../../../agent/permissions/index.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'

/** At the end of a result that a person has to look at before it counts, or is sent. */
export const NEEDS_REVIEW = '[needs-review]'

const SUMMARY_LENGTH = 500

export const isMarkedForReview = (content: string) => content.trimEnd().endsWith(NEEDS_REVIEW)

export const markForReview = (content: string) =>
  isMarkedForReview(content) ? content : `${content.trimEnd()}\n\n${NEEDS_REVIEW}`

export const withoutReviewMark = (content: string) =>
  isMarkedForReview(content) ? content.trimEnd().slice(0, -NEEDS_REVIEW.length).trimEnd() : content

/** The beginning of a result, with the mark that it bears and what there is to say about it. */
export function buildSummary(content: string, remark: string | null = null): string {
  const text = content.trim()
  const isMarked = isMarkedForReview(text)
  const said = isMarked ? text.slice(0, -NEEDS_REVIEW.length).trimEnd() : text
  const end = [remark, isMarked && NEEDS_REVIEW].filter(Boolean).join('\n')
  const whole = remark ? `${said}\n\n${end}` : text
  if (whole.length <= SUMMARY_LENGTH) return whole
  const room = SUMMARY_LENGTH - end.length - 2
  return [`${firstCharacters(said, room).trimEnd()}…`, end].filter(Boolean).join('\n')
}

const MOST_NAMED = 3
const WAYS: Readonly<Record<ApprovalPreset, string>> = {
  ask: '要让它自己做，在这项例行工作的设置里把履职档位从“手动”换成别的，再运行一次。',
  auto: '要让它自己做，在这项例行工作的设置里把履职档位调高，再运行一次。',
  full_access: '这些操作只能在会话里当面批准。',
}

/** What a run has left undone because nobody was there to allow it, and what can be done about that. */
export function describeRefused(operations: readonly string[], preset: ApprovalPreset): string {
  const named = operations.slice(0, MOST_NAMED).map((operation) => firstCharacters(operation, 60))
  const more = operations.length > MOST_NAMED ? `等 ${operations.length} 项` : ''
  return `这些操作需要你批准，没有执行：${named.join('；')}${more}。${WAYS[preset]}`
}
