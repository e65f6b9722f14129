import { isRecord } from '../../../../contracts/isRecord.ts'
import { normalizeDatasetId } from '../../ledger/cites.ts'
import { businessKeyCondition } from '../catalogue/businessKeyIndex.ts'
import type { Dataset } from '../catalogue/dataset.ts'
import { type DatasetCatalogue, MAX_LIST_LIMIT } from '../catalogue/datasetCatalogue.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import { type Refusal, refuse } from '../refusal.ts'
import { clampLimit, toNumber, valueText } from '../valueText.ts'
import {
  type DatasetRecord,
  fieldOf,
  type Payload,
  type RecordRow,
  readPayload,
  toDatasetRecord,
} from '../writes/record.ts'
import { SAVED } from '../writes/recordTable.ts'

/** Candidates have to be asked for: they don't count yet. */
const SCOPES = {
  saved: SAVED,
  candidate: "status = 'candidate'",
  all: "status <> 'deleted'",
} as const
type QueryScope = keyof typeof SCOPES

export interface RecordQuery {
  datasetId: unknown
  filters?: unknown
  /** A payload field, with "-" in front for the largest first. Otherwise the order is that of the keys. */
  sort?: unknown
  limit?: unknown
  offset?: unknown
  /** Reads the saved records as they were at an earlier revision of the dataset. */
  atRevision?: unknown
  includeDeleted?: boolean
  status?: unknown
}

/** A record as it was; how it was confirmed isn't kept for earlier versions. */
export interface SnapshotRecord {
  id: string
  datasetId: string
  businessKey: string
  payload: Payload
  status: 'saved'
  revision: number
  datasetRevision: number
  createdAt: string
  updatedAt: string
}

export type RecordPage = {
  ok: true
  datasetId: string
  /** The revision that was read. */
  datasetRevision: number
  status: QueryScope
  /** How many records there are on all pages. */
  total: number
  limit: number
  offset: number
} & ({ atRevision: null; records: DatasetRecord[] } | { atRevision: number; records: SnapshotRecord[] })

export type NotReadable = Refusal<'ledger_disabled' | 'invalid_dataset_id' | 'dataset_not_found'>

export type QueryRecords = (query: RecordQuery) => RecordPage | NotReadable

/** The row of the history by which every record stood at a revision, but for those that were deleted by then. */
const SNAPSHOT = `
  record_revisions r WHERE dataset_id = @datasetId AND dataset_revision <= @revision AND change_kind <> 'delete'
    AND NOT EXISTS (SELECT 1 FROM record_revisions later
                    WHERE later.record_id = r.record_id AND later.dataset_revision <= @revision
                      AND (later.revision, later.id) > (r.revision, r.id))`

export function createQueryRecords(
  records: RecordsDatabase,
  { getDataset }: Pick<DatasetCatalogue, 'getDataset'>,
): QueryRecords {
  const { prepare } = records

  /** Finds and orders the rows. Payloads are only read when a filter or the order needs them. */
  function select(source: string, parameters: object, { filters, order }: Selection): number[] {
    const needsPayload = filters.length > 0 || order !== null
    const rows = prepare<{ position: number; business_key: string; payload_json?: string }>(
      `SELECT rowid AS position, business_key ${needsPayload ? ', payload_json' : ''} FROM ${source}`,
    )
    const selected: (SortKey & { position: number })[] = []
    for (const { position, business_key, payload_json = null } of rows.iterate(parameters)) {
      const payload = needsPayload ? readPayload(payload_json) : {}
      if (!filters.every((filter) => matchesFilter(payload, filter))) continue
      const key = order ? sortKeyOf(payload, order) : { text: business_key, number: null }
      selected.push({ position, ...key })
    }
    const direction = order?.descending ? -1 : 1
    return selected.sort((a, b) => direction * compareSortKeys(a, b)).map(({ position }) => position)
  }

  function selectCurrent(dataset: Dataset, query: RecordQuery, scope: QueryScope, selection: Selection) {
    const scopeCondition = query.includeDeleted ? 'TRUE' : SCOPES[scope]
    const byKey = selection.filters.find(({ field, op }) => field === dataset.businessKey && op === 'equals')
    const narrowed = byKey && businessKeyCondition(dataset.businessKey, byKey.text)
    return select(
      `records WHERE dataset_id = @datasetId AND ${scopeCondition} AND ${narrowed?.sql ?? 'TRUE'}`,
      { datasetId: dataset.id, ...narrowed?.parameters },
      selection,
    )
  }

  const readRecord = (rowid: number) =>
    toDatasetRecord(prepare<RecordRow>('SELECT * FROM records WHERE rowid = ?').get(rowid)!)

  const readVersion = (rowid: number) =>
    toSnapshotRecord(prepare<VersionRow>('SELECT * FROM record_revisions WHERE id = ?').get(rowid)!)

  return (query) => {
    if (!records.isOn()) return refuse('ledger_disabled')
    if (!normalizeDatasetId(query.datasetId)) return refuse('invalid_dataset_id')
    return records.read(() => {
      const dataset = getDataset(query.datasetId)
      if (!dataset) return refuse('dataset_not_found')

      const selection = { filters: readFilters(query.filters), order: readOrder(query.sort) }
      const status = readScope(query.status)
      const limit = clampLimit(query.limit, { usual: MAX_LIST_LIMIT, most: MAX_LIST_LIMIT })
      const offset = Math.max(Math.trunc(toNumber(query.offset) ?? 0), 0)
      const answer = { ok: true as const, datasetId: dataset.id, status, limit, offset }

      const asked = toNumber(query.atRevision)
      if (asked === null) {
        const rows = selectCurrent(dataset, query, status, selection)
        const page = rows.slice(offset, offset + limit).map(readRecord)
        const datasetRevision = dataset.revision
        return { ...answer, datasetRevision, atRevision: null, total: rows.length, records: page }
      }
      // A revision that is still to come would read differently later, under the same number.
      const revision = Math.min(Math.trunc(asked), dataset.revision)
      const rows = select(SNAPSHOT, { datasetId: dataset.id, revision }, selection)
      const page = rows.slice(offset, offset + limit).map(readVersion)
      return { ...answer, datasetRevision: revision, atRevision: revision, total: rows.length, records: page }
    })
  }
}

interface Selection {
  filters: RecordFilter[]
  order: RecordOrder | null
}

interface VersionRow {
  record_id: string
  dataset_id: string
  business_key: string
  payload_json: string
  revision: number
  dataset_revision: number
  created_at: string
}

function toSnapshotRecord(row: VersionRow): SnapshotRecord {
  return {
    id: row.record_id,
    datasetId: row.dataset_id,
    businessKey: row.business_key,
    payload: readPayload(row.payload_json),
    status: 'saved',
    revision: row.revision,
    datasetRevision: row.dataset_revision,
    createdAt: row.created_at,
    updatedAt: row.created_at,
  }
}

/** Anything that isn't a scope is the narrow one. */
function readScope(value: unknown): QueryScope {
  const scope = valueText(value).trim()
  return scope === 'candidate' || scope === 'all' ? scope : 'saved'
}

interface RecordFilter {
  field: string
  op: 'equals' | 'contains'
  text: string
}

/** A list of `{ field, op, value }`, or `{ field: value }` for what has to be equal. */
function readFilters(given: unknown): RecordFilter[] {
  if (!isRecord(given)) return []
  const entries = Array.isArray(given)
    ? given.filter(isRecord)
    : Object.entries(given).map(([field, value]) => ({ field, op: 'equals', value }))
  return entries
    .map(({ field, op, value }) => ({
      field: valueText(field).trim(),
      op: valueText(op).trim().toLowerCase() === 'contains' ? ('contains' as const) : ('equals' as const),
      text: valueText(value),
    }))
    .filter(({ field }) => field !== '')
}

function matchesFilter(payload: Payload, { field, op, text }: RecordFilter): boolean {
  const value = fieldOf(payload, field)
  if (op === 'equals') return valueText(value) === text
  if (value === null || value === undefined) return false
  return valueText(value).toLowerCase().includes(text.toLowerCase())
}

interface RecordOrder {
  field: string
  descending: boolean
}

interface SortKey {
  text: string
  /** Null when it isn't one. Two numbers are compared as such. */
  number: number | null
}

/** "field", or "-field" for the largest first. */
function readOrder(sort: unknown): RecordOrder | null {
  const text = valueText(sort).trim()
  const descending = text.startsWith('-')
  const field = descending ? text.slice(1).trim() : text
  return field ? { field, descending } : null
}

function sortKeyOf(payload: Payload, { field }: RecordOrder): SortKey {
  const value = fieldOf(payload, field)
  return { text: valueText(value), number: toNumber(value) }
}

function compareSortKeys(a: SortKey, b: SortKey): number {
  if (a.number !== null && b.number !== null) return a.number - b.number
  return a.text.localeCompare(b.text)
}
