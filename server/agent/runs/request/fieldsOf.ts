import { isJsonObject } from '../../../base/data/jsonValues.ts'

/** The fields of a record that somebody may have sent; anything else has none. */
export function fieldsOf(value: unknown): Readonly<Record<string, unknown>> {
  return isJsonObject(value) ? value : {}
}
