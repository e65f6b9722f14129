import type { Log } from '../../../base/log.ts'
import { normalizeDatasetId } from '../../ledger/cites.ts'
import { toJsonText } from '../../ledger/facts/normalise.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import { type Refusal, refuse } from '../refusal.ts'
import { clampLimit, valueTextOrNull } from '../valueText.ts'
import { ensureBusinessKeyIndex } from './businessKeyIndex.ts'
import {
  DATASET_SOURCE_KINDS,
  DATASET_STATUSES,
  type Dataset,
  type DatasetRow,
  type DatasetStatus,
  type SourceReference,
  sourceFingerprint,
  toDataset,
} from './dataset.ts'

/** The most rows that a list of the records layer hands out at once. */
export const MAX_LIST_LIMIT = 200

/** The status of a row of the table `d`. */
export const DATASET_STATUS = "COALESCE(NULLIF(d.status, ''), 'active')"

/** What a skill declares, or a package of master data brings before any skill has declared it. */
interface DatasetRegistration {
  id: unknown
  label?: string | null | undefined
  /** From the identity of the installation, never from a declaration. */
  ownerOrgId?: string | null | undefined
  declaredBy?: string | null | undefined
  declaredVersion?: string | null | undefined
  businessKey?: string | null | undefined
  schema?: unknown
  materialize?: unknown
  package?: unknown
}

type InvalidId = Refusal<'ledger_disabled' | 'invalid_dataset_id'>
type NotFound = InvalidId | Refusal<'dataset_not_found'>

export interface DatasetCatalogue {
  /**
   * Adds a dataset, or brings its declaration up to date when the skill that declared it first says so
   * (`mutable`). Nobody else can change the declaration or take the dataset over. While it has records, its business key
   * stays: each would get a second one with the next save, and what was confirmed and cited stay with the first.
   */
  registerDataset(
    registration: DatasetRegistration,
  ): { ok: true; created: boolean; changed: boolean; mutable: boolean; dataset: Dataset } | InvalidId
  getDataset(id: unknown): Dataset | null
  /** In the order of their ids. Every status when none or "all" is given. */
  listDatasets(filter?: { status?: unknown; ownerOrgId?: unknown; limit?: unknown }): Dataset[]
  /** Says where the current data comes from; the same source again changes nothing. */
  updateDatasetSource(
    id: unknown,
    source: { kind: string; ref?: SourceReference | null },
  ): { ok: true; changed: boolean; dataset: Dataset } | NotFound | Refusal<'invalid_source_kind'>
  /** Replaces the whole list. */
  setDatasetConsumers(
    id: unknown,
    skillNames: readonly string[],
  ): { ok: true; changed: boolean; consumers: string[] } | NotFound
  setDatasetImportedFingerprint(
    id: unknown,
    fingerprint: string | null,
  ): { ok: true; fingerprint: string | null } | NotFound
  setDatasetStatus(
    id: unknown,
    status: string,
  ): { ok: true; dataset: Dataset } | NotFound | Refusal<'invalid_status'>
}

/** What a declaration says; it is compared and replaced as a whole. */
type Contract = Pick<
  DatasetRow,
  'label' | 'declared_version' | 'schema_json' | 'business_key' | 'materialize_json' | 'package_json'
>

export function createDatasetCatalogue(records: RecordsDatabase, log: Log): DatasetCatalogue {
  const { prepare } = records
  const readRow = (id: string) => prepare<DatasetRow>('SELECT * FROM datasets WHERE id = ?').get(id)
  const readStored = (id: string) => toDataset(readRow(id)!)

  function refuseId(id: unknown): InvalidId | null {
    if (!records.isOn()) return refuse('ledger_disabled')
    return normalizeDatasetId(id) ? null : refuse('invalid_dataset_id')
  }

  /** Runs the work on the row of an id, or says why it can't. */
  function withRow<Answer>(id: unknown, work: (row: DatasetRow) => Answer): Answer | NotFound {
    return (
      refuseId(id) ??
      records.write(() => {
        const row = readRow(normalizeDatasetId(id))
        return row ? work(row) : refuse('dataset_not_found')
      })
    )
  }

  /** The names of the columns are written here, not given from outside. */
  function setColumns(id: string, columns: Partial<DatasetRow>): void {
    const assignments = Object.keys(columns).map((column) => `${column} = @${column}`)
    prepare(`UPDATE datasets SET ${assignments.join(', ')}, updated_at = @now WHERE id = @id`).run({
      ...columns,
      id,
      now: new Date().toISOString(),
    })
  }

  function insert(id: string, registration: DatasetRegistration): void {
    const row = {
      ...contractOf(id, registration),
      id,
      owner_org_id: valueTextOrNull(registration.ownerOrgId),
      declared_by: valueTextOrNull(registration.declaredBy),
      now: new Date().toISOString(),
    }
    prepare(
      `INSERT INTO datasets (id, label, owner_org_id, declared_by, declared_version, schema_json, business_key,
         current_source_kind, materialize_json, package_json, revision, status, created_at, updated_at)
       VALUES (@id, @label, @owner_org_id, @declared_by, @declared_version, @schema_json, @business_key,
         'declared', @materialize_json, @package_json, 0, 'active', @now, @now)`,
    ).run(row)
  }

  function keepingKey(stored: DatasetRow, contract: Contract): Partial<DatasetRow> {
    const { business_key } = stored
    const isKept =
      business_key &&
      business_key !== contract.business_key &&
      prepare("SELECT 1 FROM records WHERE dataset_id = ? AND status <> 'deleted' LIMIT 1").get(stored.id)
    return isKept
      ? { ...contract, business_key, refused_business_key: contract.business_key }
      : { ...contract, refused_business_key: null }
  }

  /** Whether the registration may change the declaration, and whether anything is different now. */
  function update(stored: DatasetRow, registration: DatasetRegistration) {
    const declarer = valueTextOrNull(registration.declaredBy)
    const mutable = declarer !== null && (stored.declared_by || declarer) === declarer
    const next: Partial<DatasetRow> = {
      owner_org_id: stored.owner_org_id || valueTextOrNull(registration.ownerOrgId),
      declared_by: stored.declared_by || declarer,
      ...(mutable && keepingKey(stored, contractOf(stored.id, registration))),
    }
    const columns = Object.keys(next) as (keyof DatasetRow)[]
    const changed = columns.some((column) => next[column] !== stored[column])
    if (changed) setColumns(stored.id, next)
    return { changed, mutable }
  }

  return {
    registerDataset(registration) {
      const refusal = refuseId(registration.id)
      if (refusal) return refusal
      const id = normalizeDatasetId(registration.id)
      return records.write(() => {
        const stored = readRow(id)
        if (!stored) insert(id, registration)
        const { changed, mutable } = stored ? update(stored, registration) : { changed: true, mutable: true }
        const dataset = readStored(id)
        if (changed) ensureBusinessKeyIndex(prepare, dataset, log)
        return { ok: true, created: !stored, changed, mutable, dataset }
      })
    },

    getDataset(givenId) {
      const id = normalizeDatasetId(givenId)
      const row = id && records.isOn() ? readRow(id) : undefined
      return row ? toDataset(row) : null
    },

    listDatasets({ status, ownerOrgId, limit } = {}) {
      const wanted = readStatusFilter(status)
      if (!records.isOn() || wanted.length === 0) return []
      return prepare<DatasetRow>(
        `SELECT * FROM datasets d
         WHERE ${DATASET_STATUS} IN (SELECT value FROM json_each(@statuses))
           AND (@owner IS NULL OR owner_org_id = @owner)
         ORDER BY id LIMIT @limit`,
      )
        .all({
          statuses: JSON.stringify(wanted),
          owner: valueTextOrNull(ownerOrgId),
          limit: clampLimit(limit, { usual: MAX_LIST_LIMIT, most: MAX_LIST_LIMIT }),
        })
        .map(toDataset)
    },

    updateDatasetSource: (givenId, { kind, ref = null }) =>
      withRow(givenId, (row) => {
        if (!isOneOf(DATASET_SOURCE_KINDS, kind)) return refuse('invalid_source_kind')
        const stored = toDataset(row)
        const changed =
          kind !== stored.currentSourceKind || sourceFingerprint(ref) !== stored.sourceFingerprint
        if (changed) setColumns(row.id, { current_source_kind: kind, current_source_ref: toJsonText(ref) })
        return { ok: true, changed, dataset: readStored(row.id) }
      }),

    setDatasetConsumers: (givenId, skillNames) =>
      withRow(givenId, (row) => {
        const names = new Set(skillNames.map((name) => name.trim()).filter(Boolean))
        const consumers = [...names].sort((a, b) => a.localeCompare(b))
        const text = consumers.length > 0 ? JSON.stringify(consumers) : null
        const changed = text !== row.consumers_json
        if (changed) setColumns(row.id, { consumers_json: text })
        return { ok: true, changed, consumers }
      }),

    setDatasetImportedFingerprint: (givenId, given) =>
      withRow(givenId, ({ id }) => {
        const fingerprint = valueTextOrNull(given)
        setColumns(id, { imported_source_fingerprint: fingerprint })
        return { ok: true, fingerprint }
      }),

    setDatasetStatus(givenId, given) {
      const status = given.trim().toLowerCase()
      if (!isOneOf(DATASET_STATUSES, status)) return refuseId(givenId) ?? refuse('invalid_status')
      return withRow(givenId, ({ id }) => {
        setColumns(id, { status })
        return { ok: true, dataset: readStored(id) }
      })
    },
  }
}

/** The statuses that a filter lets through: none for a word that isn't one, so that a slip never shows everything. */
export function readStatusFilter(value: unknown): readonly DatasetStatus[] {
  const status = valueTextOrNull(value)?.toLowerCase() ?? 'all'
  return status === 'all' ? DATASET_STATUSES : DATASET_STATUSES.filter((known) => known === status)
}

function contractOf(id: string, registration: DatasetRegistration): Contract {
  return {
    label: valueTextOrNull(registration.label) ?? id,
    declared_version: valueTextOrNull(registration.declaredVersion),
    schema_json: toJsonText(registration.schema),
    business_key: valueTextOrNull(registration.businessKey),
    materialize_json: toJsonText(registration.materialize),
    package_json: toJsonText(registration.package),
  }
}

function isOneOf<Known extends string>(known: readonly Known[], value: string): value is Known {
  return (known as readonly string[]).includes(value)
}
