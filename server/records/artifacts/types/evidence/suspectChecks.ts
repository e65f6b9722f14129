import { matchPatterns } from './matchPatterns.ts'
import type { EvidenceItem, Severity } from './payload.ts'

type SuspectCode = 'pattern_mismatch' | 'length_mismatch' | 'value_source_mismatch' | 'low_confidence'

export interface Escalation {
  itemId: string
  code: SuspectCode
  severity: Severity
}

const RANK: Record<Severity, number> = { normal: 0, warning: 1, error: 2 }
const USUAL_THRESHOLD = 0.85
const MOST_VALUE_CHARACTERS = 512

/**
 * Finds what the agent has missed: a suspect must not depend on its diligence alone. What it has marked itself stays;
 * severities only rise.
 */
export function runSuspectChecks(
  items: EvidenceItem[],
  { confidenceThreshold }: { confidenceThreshold?: unknown } = {},
): { items: EvidenceItem[]; applied: Escalation[] } {
  const isThreshold =
    typeof confidenceThreshold === 'number' && confidenceThreshold > 0 && confidenceThreshold <= 1
  const threshold = isThreshold ? confidenceThreshold : USUAL_THRESHOLD
  const applied: Escalation[] = []
  const checked = items.filter(({ pattern, value }) => pattern && value.length <= MOST_VALUE_CHARACTERS)
  const found = matchPatterns(checked.map(({ pattern, value }) => ({ pattern: pattern!, value })))
  const mismatched = new Set(checked.filter((_, index) => found[index] === false))

  for (const item of items) {
    const escalate = (severity: Severity, code: SuspectCode, reason: string) => {
      if (RANK[severity] <= RANK[item.severity]) return
      item.severity = severity
      item.reason ??= reason
      applied.push({ itemId: item.id, code, severity })
    }
    const { value, sourceText, confidence, pattern, expectedLength } = item
    if (mismatched.has(item)) {
      escalate('error', 'pattern_mismatch', `提取值不符合该字段的格式要求（${pattern}）`)
    }
    if (expectedLength !== null && value.length !== expectedLength) {
      const reason = `提取值长度 ${value.length} 位，与预期的 ${expectedLength} 位不符`
      escalate('error', 'length_mismatch', reason)
    }
    if (sourceText && value !== sourceText && !isFormattingOnly(value, sourceText)) {
      escalate('warning', 'value_source_mismatch', '提取值与 OCR 原文不一致，请核对')
    }
    if (confidence !== null && confidence < threshold) {
      const [actual, least] = [(confidence * 100).toFixed(1), (threshold * 100).toFixed(0)]
      escalate('warning', 'low_confidence', `OCR 置信度 ${actual}% 低于 ${least}%，请核对`)
    }
  }
  return { items, applied }
}

/** Taking "300.00" from "¥300.00" is what extraction is for; marking that would bury the real mistakes. */
export function isFormattingOnly(value: string, sourceText: string): boolean {
  const dates = [dateSignature(value), dateSignature(sourceText)]
  if (dates[0] && dates[1]) return dates[0] === dates[1]
  return plainForm(value) === plainForm(sourceText)
}

const DATE = /(\d{4})\D{1,2}(\d{1,2})\D{1,2}(\d{1,2})(?:\D+(\d{1,2})\D(\d{1,2})(?:\D(\d{1,2}))?)?/

/** Null for what is no date. */
function dateSignature(text: string): string | null {
  const match = DATE.exec(text)
  if (!match) return null
  return match
    .slice(1)
    .map((part) => Number(part ?? 0))
    .join('-')
}

function plainForm(text: string): string {
  const plain = text
    .replace(/\s/g, '')
    .replace(/[¥￥$€£]/g, '')
    .replace(/元$/, '')
    // Only in front: within a name it belongs to the content.
    .replace(/^[+-]/, '')
    .replace(/(?<=\d),(?=\d{3}\b)/g, '')
  const [, whole, fraction] = /^(\d*)\.(\d+)$/.exec(plain) ?? []
  if (fraction === undefined) return plain
  // Only from the first zero of a row on, or a long one would be walked through again from each.
  const rest = fraction.replace(/(?<!0)0+$/, '')
  return `${whole || '0'}${rest && `.${rest}`}`
}
