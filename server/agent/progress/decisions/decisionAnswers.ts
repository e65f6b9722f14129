import { createHash } from 'node:crypto'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { canonicalJson } from '../../../base/data/canonicalJson.ts'

const SUMMARY_CHARS = 100

/** The same for the same answer, however its fields are ordered. */
export function decisionAnswerFingerprint(value: unknown): string {
  return createHash('sha256').update(jsonOf(value), 'utf8').digest('hex')
}

/** What of an answer may be kept with the decision: the choice, never a whole text or form. */
export function decisionAnswerSummary(value: unknown): { value: string } | { answered: true } {
  const answer = isRecord(value) ? value : {}
  const selection =
    answer.decision ?? answer.selection ?? (typeof answer.answer === 'string' ? answer.answer : undefined)
  if (selection === undefined || selection === null) return { answered: true }
  const text = typeof selection === 'string' ? selection : jsonOf(selection)
  return { value: text.slice(0, SUMMARY_CHARS) }
}

function jsonOf(value: unknown): string {
  try {
    // A text is an answer by itself and not the JSON that it may hold.
    return typeof value === 'string' ? JSON.stringify(value) : canonicalJson(value)
  } catch {
    return 'null'
  }
}
