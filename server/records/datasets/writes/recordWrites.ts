import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SchemaWarning } from '../catalogue/schemaDialect.ts'
import { type Refusal, refuse } from '../refusal.ts'
import { type CheckedRows, checkRows, inTurns, withoutPause } from './checkRows.ts'
import {
  type DatasetRecord,
  normalizeBusinessKey,
  type RecordActor,
  type RecordSourceKind,
  toDatasetRecord,
} from './record.ts'
import type { RecordTable } from './recordTable.ts'
import type { StagedBatches, WriteCounts } from './stagedBatches.ts'
import type { RecordError } from './validateRecordPayload.ts'
import type { NotWritable, RevisionListeners, WritableDataset, WriteGate } from './writeGate.ts'

/** The most rows that a caller may hand over in its arguments. The host's own imports have no limit. */
export const MAX_IMPORT_ROWS = 2000

export interface WriteRequest {
  datasetId: unknown
  actor: RecordActor
  originInstanceId?: string | null
  /** Only says what would happen. The same stored records and the same request give the same answer. */
  dryRun?: boolean | undefined
}

interface ImportRequest extends WriteRequest {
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

interface ImportPreview extends ImportAnswer {
  executed: false
}

interface ImportOutcome extends ImportAnswer {
  executed: true
  changed: boolean
  /** The records that were created or updated. */
  records: DatasetRecord[]
}

export interface InvalidRows extends Refusal<'validation_failed' | 'candidate_conflict'> {
  errors: RecordError[]
  droppedFields: string[]
}

type ImportRefusal =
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
  /**
   * The same for a batch of any size: its rows are checked a few at a time, and only the write itself keeps others
   * waiting. The records that were written are counted and not handed out.
   */
  importRecordsInTurns(
    request: ImportRequest,
  ): Promise<ImportPreview | Omit<ImportOutcome, 'records'> | ImportRefusal>
  saveRecord(
    request: WriteRequest & Pick<ImportRequest, 'occurredAt'> & { payload: unknown },
  ): ((ImportPreview | ImportOutcome) & SavedRecord) | ImportRefusal
}

export function createRecordImports(
  staging: StagedBatches,
  table: RecordTable,
  { resolveWritableDataset, writeInto }: WriteGate,
  { announce }: Pick<RevisionListeners, 'announce'>,
): RecordImports {
  /** Answers why not, or what was done or would be. */
  function runImport(dataset: WritableDataset, request: ImportRequest, checked: CheckedRows) {
    const { errors, droppedFields, schemaWarnings } = checked
    if (errors.length > 0) return { ...refuse('validation_failed'), errors, droppedFields }

    const mode = request.mode === 'replace' ? 'replace' : 'upsert'
    const batch = { batch: checked.batch, datasetId: dataset.id, replaces: mode === 'replace' }
    const conflicts = staging.listConflicts(batch)
    if (conflicts.length > 0 && request.onCandidateConflict !== 'keep') {
      const reason = '这个业务键下还有一条待补记录'
      const pending = conflicts.map(({ row }) => ({ row, field: dataset.businessKey, reason }))
      return { ...refuse('candidate_conflict'), errors: pending, droppedFields }
    }

    const { actor, originInstanceId = null, occurredAt = null, dryRun } = request
    const sourceKind = request.sourceKind === 'tool' ? ('tool' as const) : ('import' as const)
    const datasetRevision = dataset.revision + 1
    const changes = dryRun
      ? staging.compare(batch)
      : staging.write(batch, { actor, sourceKind, originInstanceId, occurredAt, datasetRevision })
    const touched = changes.insert + changes.update + conflicts.length
    const preview: ImportPreview = {
      ok: true,
      executed: false,
      datasetId: dataset.id,
      mode,
      revision: dataset.revision,
      counts: { ...changes, unchanged: checked.staged + checked.repeated - touched },
      droppedFields,
      schemaWarnings,
      candidateConflicts: conflicts.map(({ businessKey }) => businessKey),
    }
    if (dryRun) return preview
    const changed = changes.insert + changes.update + changes.delete > 0
    if (changed) table.advanceDataset(dataset.id, datasetRevision)
    const revision = changed ? datasetRevision : dataset.revision
    return { ...preview, executed: true as const, changed, revision }
  }

  function announceChange(answer: ReturnType<typeof runImport>): void {
    if (answer.ok && answer.executed && answer.changed) announce(answer.datasetId)
  }

  /** In one go, with the records that were written and the key of the first row. */
  function importAtOnce(request: ImportRequest) {
    const result = writeInto(request.datasetId, request.dryRun, (dataset) => {
      const given = rowsOf(request)
      if (!given.ok) return given
      const checked = withoutPause(checkRows(staging, dataset, given.rows))
      const { batch, firstKey } = checked
      const answer = runImport(dataset, request, checked)
      const written =
        answer.ok && answer.executed ? staging.listWritten({ batch, datasetId: dataset.id }) : []
      staging.forget(batch)
      if (!answer.ok) return answer
      return { ok: true as const, answer, businessKey: firstKey, records: written.map(toDatasetRecord) }
    })
    if (result.ok) announceChange(result.answer)
    return result
  }

  return {
    importRecords(request) {
      const result = importAtOnce(request)
      if (!result.ok) return result
      const { answer, records } = result
      return answer.executed ? { ...answer, records } : answer
    },

    async importRecordsInTurns(request) {
      for (;;) {
        const gate = resolveWritableDataset(request.datasetId)
        if (!gate.ok) return gate
        const given = rowsOf(request)
        if (!given.ok) return given
        const checked = await inTurns(checkRows(staging, gate.dataset, given.rows))
        try {
          const answer = writeInto(request.datasetId, request.dryRun, (dataset) => {
            // Meanwhile the dataset may have been declared anew, or the file opened anew.
            const isSame = declarationOf(dataset) === declarationOf(gate.dataset)
            if (!isSame || staging.countStaged(checked.batch) !== checked.staged) return null
            return runImport(dataset, request, checked)
          })
          if (!answer) continue
          if (answer.ok) announceChange(answer)
          // Clearing the rows away takes a while of its own.
          await nextTurn()
          return answer
        } finally {
          staging.forget(checked.batch)
        }
      }
    },

    saveRecord({ payload, ...request }) {
      const result = importAtOnce({ ...request, rows: [payload], sourceKind: 'tool' })
      if (!result.ok) return result
      const { answer, businessKey, records } = result
      const saved = { sourceKind: 'tool' as const, businessKey, record: records[0] ?? null }
      return answer.executed ? { ...answer, records, ...saved } : { ...answer, ...saved }
    },
  }
}

function rowsOf({ rows, unbounded = false }: ImportRequest) {
  if (!Array.isArray(rows)) return refuse('rows_required')
  if (rows.length === 0) return refuse('rows_empty')
  if (rows.length > MAX_IMPORT_ROWS && !unbounded) {
    return { ...refuse('rows_too_many'), limit: MAX_IMPORT_ROWS }
  }
  return { ok: true as const, rows: rows as unknown[] }
}

/** By what the rows of a dataset are checked. */
const declarationOf = ({ businessKey, schemaRaw }: WritableDataset) =>
  JSON.stringify([businessKey, schemaRaw])

interface DeleteAnswer {
  ok: true
  datasetId: string
  businessKey: string
  revision: number
  counts: WriteCounts
}

/** Takes the live record of a key out of the dataset; its row and its history stay. */
export type DeleteRecord = (
  request: WriteRequest & { businessKey: unknown },
) =>
  | (DeleteAnswer & ({ executed: false } | { executed: true; changed: true }))
  | NotWritable
  | Refusal<'business_key_required' | 'record_not_found'>

export function createDeleteRecord(
  table: RecordTable,
  { writeInto }: WriteGate,
  { announce }: Pick<RevisionListeners, 'announce'>,
): DeleteRecord {
  return ({ datasetId, actor, originInstanceId = null, dryRun, ...request }) => {
    const answer = writeInto(datasetId, dryRun, (dataset) => {
      const businessKey = normalizeBusinessKey(request.businessKey)
      if (!businessKey) return refuse('business_key_required')
      const row = table.findLive(dataset.id, businessKey)
      if (!row) return refuse('record_not_found')

      const preview: DeleteAnswer = {
        ok: true,
        datasetId: dataset.id,
        businessKey,
        revision: dataset.revision,
        counts: { insert: 0, update: 0, unchanged: 0, delete: 1 },
      }
      if (dryRun) return { ...preview, executed: false as const }
      const revision = dataset.revision + 1
      table.remove({ actor, sourceKind: 'tool', originInstanceId, datasetRevision: revision }, row)
      table.advanceDataset(dataset.id, revision)
      return { ...preview, executed: true as const, changed: true as const, revision }
    })
    if (answer.ok && answer.executed) announce(answer.datasetId)
    return answer
  }
}
