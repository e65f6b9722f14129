/*
 * Reads the wanted order and compares records by one payload field, always ascending, so that a
 * caller has to apply `descending` itself.
 */
import { toNumber } from '../toNumber.ts'
import { textOf } from '../valueText.ts'
import { fieldOf, type Payload } from '../writes/record.ts'

export interface RecordOrder {
  field: string
  descending: boolean
}

export interface SortKey {
  text: string
  /** Null when it isn't one. Two numbers are compared as such. */
  number: number | null
}

/**
 * Shared, since a sort compares many times.
 */
const collator = new Intl.Collator()

/** "field", or "-field" for the largest first. */
export function readOrder(sort: unknown): RecordOrder | null {
  const text = textOf(sort).trim()
  const descending = text.startsWith('-')
  const field = descending ? text.slice(1).trim() : text
  // A lone "-" names no field and so gives no order.
  return field ? { field, descending } : null
}

export function sortKeyOf(payload: Payload, { field }: RecordOrder): SortKey {
  const value = fieldOf(payload, field)
  return { text: textOf(value), number: toNumber(value) }
}

export function compareSortKeys(a: SortKey, b: SortKey): number {
  // The numbers 9 and 10 sort in this order, though as text "10" would come first.
  if (a.number !== null && b.number !== null) return a.number - b.number
  return collator.compare(a.text, b.text)
}
