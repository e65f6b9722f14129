import { textOf } from './valueText.ts'

const DATASET_ID = /^[a-z0-9][a-z0-9._-]{0,127}$/

/** The id in the form in which it is stored, or the empty text when it is none. */
export function normalizeDatasetId(value: unknown): string {
  const id = textOf(value).trim().toLowerCase()
  return DATASET_ID.test(id) ? id : ''
}
