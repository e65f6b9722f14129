import { readSchemaDialect, type SchemaWarning } from '../catalogue/schemaDialect.ts'
import { type Payload, recordContentHash } from './record.ts'
import type { RecordContent } from './recordTable.ts'
import { type RecordError, validateRecordPayload } from './validateRecordPayload.ts'
import type { WritableDataset } from './writeGate.ts'

export interface BatchRow extends RecordContent {
  /** Its place in the batch, counted from 1. */
  row: number
}

export interface Batch {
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

export function contentOf(datasetId: string, businessKey: string, payload: Payload): RecordContent {
  return {
    datasetId,
    businessKey,
    payloadJson: JSON.stringify(payload),
    contentHash: recordContentHash({ datasetId, businessKey, payload }),
  }
}
