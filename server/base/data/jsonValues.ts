/** An object of JSON whose fields are still unknown. */
export type JsonRecord = Record<string, unknown>

/** What JSON calls an object: a list is none. */
export function isJsonObject(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Undefined for a text that is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/*
 * For what people, pages and earlier releases have written: a value that isn't of the expected kind counts as
 * missing, so that one bad value never costs the rest.
 */

export function recordOf(value: unknown): JsonRecord {
  return isJsonObject(value) ? value : {}
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** The trimmed text. */
export function textOf(value: unknown): string {
  return stringOf(value).trim()
}

/** The text as it stands. */
export function stringOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
