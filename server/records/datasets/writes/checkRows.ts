import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { readSchemaDialect, type SchemaWarning } from '../catalogue/schemaDialect.ts'
import { type Payload, recordContentHash } from './record.ts'
import type { RecordContent } from './recordTable.ts'
import type { StagedBatches } from './stagedBatches.ts'
import { type RecordError, validateRecordPayload } from './validateRecordPayload.ts'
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

export interface BatchRow extends RecordContent {
  /** Its place in the batch, counted from 1. */
  row: number
}

interface Batch {
  /** One row a business key. */
  rows: BatchRow[]
  /** Rows that said the same as an earlier one. */
  repeated: number
  errors: RecordError[]
  /** Fields that the dataset doesn't take, each once. */
  droppedFields: string[]
  schemaWarnings: SchemaWarning[]
}

/**
 * Checks every row, so that all errors come at once, and pauses after each. A key that comes twice with different
 * content is an error: whichever row won, the other one would be lost.
 */
export function* readBatch(
  dataset: WritableDataset,
  given: readonly unknown[],
  { enforceRequired = true }: { enforceRequired?: boolean } = {},
): Generator<void, Batch> {
  const dialect = readSchemaDialect(dataset.schema)
  const businessKeyField = dataset.businessKey
  const rows = new Map<string, BatchRow>()
  const errors: RecordError[] = []
  const dropped = new Set<string>()
  let repeated = 0

  for (const [index, payload] of given.entries()) {
    yield
    const row = index + 1
    const checked = validateRecordPayload({ dialect, businessKeyField, payload, row, enforceRequired })
    for (const field of checked.dropped) dropped.add(field)
    if (!checked.ok) {
      errors.push(...checked.errors)
      continue
    }
    const content = contentOf(dataset.id, checked.businessKey, checked.payload)
    const earlier = rows.get(checked.businessKey)
    if (!earlier) rows.set(checked.businessKey, { ...content, row })
    else if (earlier.contentHash === content.contentHash) repeated++
    else errors.push({ row, field: businessKeyField, reason: `业务键与第 ${earlier.row} 行重复，但内容不同` })
  }
  return {
    rows: [...rows.values()],
    repeated,
    errors,
    droppedFields: [...dropped],
    schemaWarnings: dialect.warnings,
  }
}

function contentOf(datasetId: string, businessKey: string, payload: Payload): RecordContent {
  return {
    datasetId,
    businessKey,
    payloadJson: JSON.stringify(payload),
    contentHash: recordContentHash({ datasetId, businessKey, payload }),
  }
}

/** How long everybody else waits at most, but for a single step that takes longer. */
const SLICE_MS = 10

/** Work that pauses after each of its steps, done without a pause. */
export function withoutPause<Result>(work: Generator<void, Result>): Result {
  for (;;) {
    const step = work.next()
    if (step.done) return step.value
  }
}

/** The same work, between which everybody else has a turn. */
export async function inTurns<Result>(work: Generator<void, Result>): Promise<Result> {
  for (let pauseAt = performance.now() + SLICE_MS; ; ) {
    const step = work.next()
    if (step.done) return step.value
    if (performance.now() < pauseAt) continue
    await nextTurn()
    pauseAt = performance.now() + SLICE_MS
  }
}
