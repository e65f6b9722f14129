import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'

export const DELIVERY_TITLE_MAX = 200
export const DELIVERY_SUMMARY_MAX = 2000

/** What is wrong with a declaration, and in which of its fields. */
export function invalid(message: string, field: string, more: Record<string, unknown> = {}): DeliveryError {
  return new DeliveryError(DELIVERY_ERROR_CODES.DECLARATION_INVALID, message, { field, ...more })
}

/** Without the blanks around it; empty when there is none. Too long a text is refused, never cut. */
export function normalizeText(value: unknown, { max, field }: { max: number; field: string }): string {
  if (value === undefined || value === null) return ''
  if (typeof value !== 'string') throw invalid(`${field} 必须是字符串`, field)
  const text = value.trim()
  if (text.length > max) throw invalid(`${field} 超过 ${max} 字符`, field)
  return text
}
