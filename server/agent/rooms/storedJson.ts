import { isJsonObject, parseJson } from '../../base/data/jsonValues.ts'

/** What a JSON column holds; a damaged one must not hide the message that it belongs to. */
export function readRecord(text: string | null | undefined): Record<string, unknown> {
  const value = parseJson(text ?? '')
  return isJsonObject(value) ? value : {}
}

export function readList(text: string | null | undefined): unknown[] {
  const value = parseJson(text ?? '')
  return Array.isArray(value) ? value : []
}
