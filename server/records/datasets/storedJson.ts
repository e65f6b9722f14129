import { parseJson } from '../../base/jsonValues.ts'

/** The value of a JSON column; null when it is empty or damaged. */
export function readJson(text: string | null): unknown {
  return text ? (parseJson(text) ?? null) : null
}

/** The text for a JSON column; null when there is nothing to keep. */
export function toJsonText(value: unknown): string | null {
  return value === null ? null : (JSON.stringify(value) ?? null)
}
