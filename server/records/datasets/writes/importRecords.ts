import type { SchemaWarning } from '../catalogue/schemaDialect.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import { type Refusal, refuse } from '../refusal.ts'
import { countsOf, planBatch, type WriteCounts } from './planBatch.ts'
import { readBatch } from './readBatch.ts'
import type { DatasetRecord, RecordActor, RecordRow, RecordSourceKind } from './record.ts'
import { type RecordTable, SAVED } from './recordTable.ts'
import type { RevisionListeners } from './revisionListeners.ts'
import type { RecordError } from './validateRecordPayload.ts'
import type { NotWritable, WritableDataset, WriteGate } from './writeGate.ts'
import { writePlan } from './writePlan.ts'

/** The most rows that a caller may hand over in its arguments. The host's own imports have no limit. */
export const MAX_IMPORT_ROWS = 2000

export interface WriteRequest {
  datasetId: unknown
  actor: RecordActor
  originInstanceId?: string | null
  /** Only says what would happen. The same stored records and the same request give the same answer. */
  dryRun?: boolean | undefined
}

export interface ImportRequest extends WriteRequest {
  rows: unknown
  /** "replace" also deletes the saved records that the batch doesn't carry. */
  mode?: 'upsert' | 'replace' | undefined
  sourceKind?: RecordSourceKind
  /** When it happened in the business; nobody else knows. */
  occurredAt?: string | null
  /** For rows that don't come from a caller's arguments. */
  unbounded?: boolean
  /** "keep" leaves candidates as they are and writes the other rows. */
  onCandidateConflict?: 'reject' | 'keep'
}

interface ImportAnswer {
  ok: true
  datasetId: string
  mode: 'upsert' | 'replace'
  /** Of the dataset, after the batch when it was written. */
  revision: number
  counts: WriteCounts
  droppedFields: string[]
  schemaWarnings: SchemaWarning[]
  /** Keys that were left to their candidates. */
  candidateConflicts: string[]
}

export interface ImportPreview extends ImportAnswer {
  executed: false
}

export interface ImportOutcome extends ImportAnswer {
  executed: true
  changed: boolean
  /** The records that were created or updated. */
  records: DatasetRecord[]
}

export interface InvalidRows extends Refusal<'validation_failed' | 'candidate_conflict'> {
  errors: RecordError[]
  droppedFields: string[]
}

export type ImportRefusal =
  | NotWritable
  | Refusal<'rows_required' | 'rows_empty'>
  | (Refusal<'rows_too_many'> & { limit: number })
  | InvalidRows

interface SavedRecord {
  sourceKind: 'tool'
  businessKey: string
  /** What was written; null when nothing had to be. */
  record: DatasetRecord | null
}

export interface RecordImports {
  /** Writes a batch whole or not at all. */
  importRecords(request: ImportRequest): ImportPreview | ImportOutcome | ImportRefusal
  saveRecord(
    request: WriteRequest & Pick<ImportRequest, 'occurredAt'> & { payload: unknown },
  ): ((ImportPreview | ImportOutcome) & SavedRecord) | ImportRefusal
}

export function createRecordImports(
  { prepare }: RecordsDatabase,
  table: RecordTable,
  { writeInto }: WriteGate,
  { announce }: Pick<RevisionListeners, 'announce'>,
): RecordImports {
  const savedRecords = (datasetId: string) =>
    prepare<RecordRow>(`SELECT * FROM records WHERE dataset_id = ? AND ${SAVED}`).iterate(datasetId)

  /** Answers why not, or what was done or would be, and to which record in the first place. */
  function runImport(dataset: WritableDataset, request: ImportRequest) {
    const { rows, unbounded = false, onCandidateConflict = 'reject' } = request
    if (!Array.isArray(rows)) return refuse('rows_required')
    if (rows.length === 0) return refuse('rows_empty')
    if (rows.length > MAX_IMPORT_ROWS && !unbounded) {
      return { ...refuse('rows_too_many'), limit: MAX_IMPORT_ROWS }
    }

    const batch = readBatch(dataset, rows)
    const { errors, droppedFields, schemaWarnings } = batch
    if (errors.length > 0) return { ...refuse('validation_failed'), errors, droppedFields }

    const mode = request.mode === 'replace' ? 'replace' : 'upsert'
    const plan = planBatch(batch, table.findLive, mode === 'replace' ? savedRecords(dataset.id) : [])
    if (plan.conflicts.length > 0 && onCandidateConflict === 'reject') {
      const reason = '这个业务键下还有一条待补记录'
      const pending = plan.conflicts.map(({ row }) => ({ row, field: dataset.businessKey, reason }))
      return { ...refuse('candidate_conflict'), errors: pending, droppedFields }
    }

    const preview: ImportPreview = {
      ok: true,
      executed: false,
      datasetId: dataset.id,
      mode,
      revision: dataset.revision,
      counts: countsOf(plan),
      droppedFields,
      schemaWarnings,
      candidateConflicts: plan.conflicts.map((row) => row.businessKey),
    }
    const { businessKey } = batch.rows[0]!
    if (request.dryRun) return { ok: true as const, businessKey, answer: preview }
    const { actor, originInstanceId = null, occurredAt = null } = request
    const sourceKind = request.sourceKind === 'tool' ? 'tool' : 'import'
    const written = writePlan(table, dataset, plan, { actor, sourceKind, originInstanceId, occurredAt })
    const outcome: ImportOutcome = { ...preview, executed: true, ...written }
    return { ok: true as const, businessKey, answer: outcome }
  }

  function carryOut(request: ImportRequest) {
    const result = writeInto(request.datasetId, request.dryRun, (dataset) => runImport(dataset, request))
    if (result.ok && result.answer.executed && result.answer.changed) announce(result.answer.datasetId)
    return result
  }

  return {
    importRecords(request) {
      const result = carryOut(request)
      return result.ok ? result.answer : result
    },
    saveRecord({ payload, ...request }) {
      const result = carryOut({ ...request, rows: [payload], sourceKind: 'tool' })
      if (!result.ok) return result
      const { answer, businessKey } = result
      const record = answer.executed ? (answer.records[0] ?? null) : null
      return { ...answer, sourceKind: 'tool', businessKey, record }
    },
  }
}
