import { isJsonObject } from '../../base/jsonValues.ts'

/**
 * Reads what people, pages and earlier releases have written: a member that isn't of the expected kind
 * counts as missing, so that one bad value never costs the rest.
 */
export type JsonRecord = Record<string, unknown>

export function recordOf(value: unknown): JsonRecord {
  return isJsonObject(value) ? value : {}
}
