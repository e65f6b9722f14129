/**
 * Who answers for the state of a record, a fact or a file. The page and the tools say it in the same words,
 * so that an employee repeats them and never translates a code.
 */
export interface ResponsibilityLine {
  text: string
  detail: string | null
  /** For what was corrected: the fact that is valid now, which the text leads up to. */
  current: CurrentFact | null
  tone: Tone
}

/** How a state looks. */
export type Tone = 'confirmed' | 'pending' | 'warning' | 'danger' | 'muted' | 'neutral'

export interface CurrentFact {
  factId: string
  label?: string | null
  cite?: string | null
  citeHref?: string | null
}

export type Stamp = string | number | Date | null | undefined

export const CORRECTED_TO = '已被更正 · 当前有效的是'
export const CONFIRMED_BY_RULE = '规则自动确认'

export function responsibilityLine(
  tone: Tone,
  text: string,
  { detail = '', current = null }: { detail?: string; current?: CurrentFact | null } = {},
): ResponsibilityLine {
  return { text, detail: detail || null, current, tone }
}

/** The line where there is room for one text only, such as a tooltip. */
export function plainResponsibility({ text, detail }: ResponsibilityLine): string {
  if (!detail) return text
  return text === CORRECTED_TO ? `${text} ${detail}` : joinParts(text, detail)
}

export function joinParts(...parts: (string | null | undefined)[]): string {
  return parts.filter(Boolean).join(' · ')
}

export function joinLines(...lines: (string | null | undefined)[]): string {
  return lines.filter(Boolean).join('\n')
}

export function nameOrUnsigned(name: string | null | undefined): string {
  return name || '未署名'
}

/** "第 3 版", or nothing when the number isn't known. */
export function versionPart(version: unknown): string {
  return Number.isInteger(version) ? `第 ${version} 版` : ''
}

/** "已作废", with its reason when there is one. */
export function voidedLine(reason: string | null | undefined): ResponsibilityLine {
  return responsibilityLine('danger', reason ? `已作废 · 原因：${reason}` : '已作废', {
    detail: '不再作为有效结论',
  })
}
