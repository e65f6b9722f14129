import { randomUUID } from 'node:crypto'
import { type Batch, readBatch } from './readBatch.ts'
import type { StagedBatches } from './stagedBatches.ts'
import type { WritableDataset } from './writeGate.ts'

/** Rows that were checked against the declaration of a dataset, and staged if nothing is wrong with them. */
export interface CheckedRows extends Omit<Batch, 'rows'> {
  batch: string
  staged: number
  firstKey: string
}

/** How many rows are staged between two pauses. */
const STAGED_AT_ONCE = 200

export function* checkRows(
  staging: StagedBatches,
  dataset: WritableDataset,
  given: readonly unknown[],
): Generator<void, CheckedRows> {
  const { rows, ...found } = yield* readBatch(dataset, given)
  const batch = randomUUID()
  const sound = found.errors.length > 0 ? [] : rows
  // In this order new records go to the end of an index and not all over it.
  const ids = sound.map(() => randomUUID()).sort()
  try {
    for (let from = 0; from < sound.length; from += STAGED_AT_ONCE) {
      const to = from + STAGED_AT_ONCE
      staging.stage(batch, sound.slice(from, to), ids.slice(from, to))
      yield
    }
  } catch (error) {
    // On a full disk the rows that found room would go on taking it up.
    staging.forget(batch)
    throw error
  }
  return { ...found, batch, staged: sound.length, firstKey: rows[0]?.businessKey ?? '' }
}
