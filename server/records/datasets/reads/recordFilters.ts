/*
 * Turns loosely typed filter input into a uniform list of conditions, in which any operator but
 * "contains" means equality, and tests a payload against one condition at a time by comparing
 * texts.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import { textOf } from '../valueText.ts'
import { fieldOf, type Payload } from '../writes/record.ts'

export interface RecordFilter {
  field: string
  op: 'equals' | 'contains'
  text: string
}

/** A list of `{ field, op, value }`, or `{ field: value }` for what has to be equal. */
export function readFilters(given: unknown): RecordFilter[] {
  if (!isRecord(given)) return []
  const entries = Array.isArray(given)
    ? given.filter(isRecord)
    : Object.entries(given).map(([field, value]) => ({ field, op: 'equals', value }))
  return entries
    .map(({ field, op, value }) => ({
      field: textOf(field).trim(),
      op: textOf(op).trim().toLowerCase() === 'contains' ? ('contains' as const) : ('equals' as const),
      text: textOf(value),
    }))
    .filter(({ field }) => field !== '')
}

export function matchesFilter(payload: Payload, { field, op, text }: RecordFilter): boolean {
  const value = fieldOf(payload, field)
  if (op === 'equals') return textOf(value) === text
  // Stands after the equality test, so that null can still equal null. Without it, an empty search
  // text could match a missing value.
  if (value === null || value === undefined) return false
  return textOf(value).toLowerCase().includes(text.toLowerCase())
}
