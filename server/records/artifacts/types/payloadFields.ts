import { isJsonObject, type JsonRecord, listOf } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import { firstCharacters } from '../../../base/text/clipText.ts'

const TEXT_LIMIT = 2000

/** Refuses a payload in words with which the agent can correct it. */
export type Refuse = (message: string) => AppError

export function refuseFor(artifactType: string, code: string): Refuse {
  return (message) => new AppError(code, `${artifactType}: ${message}`, { statusCode: 400 })
}

/** Whatever was given, as text that isn't too long; nothing is the empty text. */
export function textField(value: unknown, limit = TEXT_LIMIT): string {
  if (value === null || value === undefined) return ''
  return firstCharacters(typeof value === 'object' ? JSON.stringify(value) : String(value), limit)
}

export function requiredText(value: unknown, field: string, refuse: Refuse, limit = TEXT_LIMIT): string {
  const text = textField(value, limit).trim()
  if (text === '') throw refuse(`${field} is required and must be a non-empty string`)
  return text
}

/** Null for what is neither a number nor a text that holds one. */
export function numberField(value: unknown): number | null {
  const isGiven = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '')
  const number = isGiven ? Number(value) : Number.NaN
  return Number.isFinite(number) ? number : null
}

/** The entries of a list, each an object; a list that isn't there is empty. */
export function recordsOf(
  value: unknown,
  field: string,
  refuse: Refuse,
  { max, noun, shape = '' }: { max: number; noun: string; shape?: string },
): JsonRecord[] {
  const list = listOf(value)
  if (list.length > max) throw refuse(`${field} exceeds the ${max} ${noun} limit`)
  return list.map((entry, index) => {
    if (!isJsonObject(entry)) throw refuse(`${field}[${index}] must be an object${shape}`)
    return entry
  })
}

export function assertUniqueIds(entries: readonly { id: string }[], field: string, refuse: Refuse): void {
  if (new Set(entries.map(({ id }) => id)).size < entries.length) throw refuse(`${field}[].id must be unique`)
}
