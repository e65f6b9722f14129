import { parseJson } from '../../../base/data/jsonValues.ts'

/** An identifying text without the blanks around it; null when nothing is left. */
export function textOrNull(value: unknown): string | null {
  return String(value ?? '').trim() || null
}

export function normalizeFactType(value: unknown): string {
  return String(value ?? '')
    .trim()
    .toLowerCase()
}

/** People type an invoice number with blanks, in full-width digits or in lower case, and mean the same one. */
export function normalizeSubjectKey(value: unknown): string {
  return String(value ?? '')
    .normalize('NFKC')
    .replace(/\s+/g, '')
    .toUpperCase()
}

/** ISO 8601 in UTC, the only form in which times are stored: its text order is the order in time. */
export function toIsoTime(value: unknown): string | null {
  const time = value instanceof Date || typeof value === 'number' ? new Date(value) : new Date(String(value))
  return Number.isNaN(time.getTime()) ? null : time.toISOString()
}

/** Texts or one of them, normalised, without empty and repeated ones. */
export function distinct(values: unknown, normalise: (value: unknown) => string | null): string[] {
  const list = Array.isArray(values) ? values : [values]
  return [...new Set(list.map(normalise).filter((value) => value !== null && value !== ''))] as string[]
}

/** What doesn't read as a positive number gives the usual limit. */
export function readLimit(value: unknown, usual: number, most: number): number {
  const limit = Number.parseInt(String(value), 10)
  return limit > 0 ? Math.min(limit, most) : usual
}

/** The value of a JSON column; null when it is empty or damaged. */
export function readJson(text: string | null): unknown {
  return text ? (parseJson(text) ?? null) : null
}

/** The text for a JSON column; null when there is nothing to keep. */
export function toJsonText(value: unknown): string | null {
  return value === null ? null : (JSON.stringify(value) ?? null)
}
