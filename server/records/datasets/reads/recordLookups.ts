/*
 * Finds records by dataset and business key, finds the datasets that hold a given key, and lists
 * the revisions of a record. Keys are brought into their stored form before they are searched for,
 * and an unusable key gives an empty result instead of an error. Live rows come from the record
 * table's own lookup, deleted ones from a query here, and the callers differ in which of the two
 * they prefer. While the records are switched off, nothing is queried.
 */
import { toFingerprint } from '../../../base/data/canonicalJson.ts'
import { normalizeDatasetId } from '../../ledger/cites.ts'
import { type Dataset, type DatasetRow, isVisibleTo, toDataset } from '../catalogue/dataset.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import { clampLimit, valueTextOrNull } from '../valueText.ts'
import {
  type DatasetRecord,
  normalizeBusinessKey,
  type RecordChangeKind,
  type RecordKey,
  type RecordRow,
  type RecordSourceKind,
  toDatasetRecord,
} from '../writes/record.ts'
import type { RecordTable } from '../writes/recordTable.ts'

export interface RecordLookups {
  /** The saved record or the candidate of a key; with deleted ones, whichever came furthest. */
  getRecord(key: RecordKey & { includeDeleted?: boolean }): DatasetRecord | null
  /** Also a deleted record when no other has its key, so that what cites it still leads somewhere. */
  getRecordForDisplay(key: RecordKey): DatasetRecord | null
  /** By dataset id, "/" and business key. Keys without any record are absent. */
  listRecordsForDisplay(keys: readonly RecordKey[]): Map<string, DatasetRecord>
  /** The datasets that know a key which somebody typed, perhaps with the name or the id of the table. */
  findRecordRefsByBusinessKey(search: {
    businessKey: unknown
    table?: string | null
    orgId?: string | null
    limit?: unknown
  }): { datasetId: string; businessKey: string }[]
}

export function createRecordLookups(records: RecordsDatabase, table: RecordTable): RecordLookups {
  const { prepare } = records

  /** Looks a record up by a key in its stored form, when it is one. */
  function lookUp(
    { datasetId, businessKey }: RecordKey,
    find: (datasetId: string, businessKey: string) => RecordRow | undefined,
  ): DatasetRecord | null {
    const id = normalizeDatasetId(datasetId)
    const key = normalizeBusinessKey(businessKey)
    // `find` only runs with two usable keys, so the finders needn't check them again.
    const row = id && key && records.isOn() ? find(id, key) : undefined
    return row ? toDatasetRecord(row) : null
  }

  // A column name can't be bound as a parameter, so it is written into the SQL; the type admits
  // only these two. Several deleted rows may share a key, and the row id decides between equal
  // ones.
  const findDeleted = (datasetId: string, businessKey: string, order: 'updated_at' | 'revision') =>
    prepare<RecordRow>(
      `SELECT * FROM records WHERE dataset_id = ? AND business_key = ? AND status = 'deleted'
       ORDER BY ${order} DESC, rowid DESC LIMIT 1`,
    ).get(datasetId, businessKey)

  // A live record wins here however old it is; the deleted one that changed last is only a
  // substitute.
  const getRecordForDisplay = (key: RecordKey) =>
    lookUp(
      key,
      (id, businessKey) => table.findLive(id, businessKey) ?? findDeleted(id, businessKey, 'updated_at'),
    )

  return {
    getRecord: ({ includeDeleted = false, ...key }) =>
      lookUp(key, (id, businessKey) => {
        const live = table.findLive(id, businessKey)
        // The second query is spared unless deleted records were asked for.
        const deleted = includeDeleted ? findDeleted(id, businessKey, 'revision') : undefined
        // With a live record at revision 2 and a deleted one at 5, the deleted one is returned. At
        // equal revisions the live one is, and if only one exists, that one.
        return live && deleted && deleted.revision > live.revision ? deleted : (live ?? deleted)
      }),

    getRecordForDisplay,

    listRecordsForDisplay(keys) {
      const found = new Map<string, DatasetRecord>()
      for (const key of keys) {
        // Built from the normalized parts, so different spellings of one key share an entry.
        // Callers have to look results up by this form, not by what they passed in.
        const name = `${normalizeDatasetId(key.datasetId)}/${normalizeBusinessKey(key.businessKey)}`
        // A key that was already found isn't read again.
        const record = found.has(name) ? null : getRecordForDisplay(key)
        if (record) found.set(name, record)
      }
      return found
    },

    // The limit, five by default and ten at most, is applied after the filters for name and
    // visibility, so datasets that the organisation may not see take up no places.
    findRecordRefsByBusinessKey({ businessKey: given, table: name, orgId, limit }) {
      const businessKey = normalizeBusinessKey(given)
      // Without a usable key there is nothing to search for, whatever table was named.
      if (!businessKey || !records.isOn()) return []
      const wanted = valueTextOrNull(name)
      // Without a name every dataset qualifies. The id is compared with the name in lower case,
      // whereas a label has to match in case as well.
      const isWanted = ({ id, label }: Dataset) =>
        !wanted || id === wanted.toLowerCase() || label.trim() === wanted
      // Live and deleted records have an index each.
      return prepare<DatasetRow>(
        `SELECT * FROM datasets d
         WHERE EXISTS (SELECT 1 FROM records r
                       WHERE r.dataset_id = d.id AND r.business_key = @businessKey AND r.status <> 'deleted')
            OR EXISTS (SELECT 1 FROM records r
                       WHERE r.dataset_id = d.id AND r.business_key = @businessKey AND r.status = 'deleted')
         ORDER BY d.id`,
      )
        .all({ businessKey })
        .map(toDataset)
        .filter((dataset) => isWanted(dataset) && isVisibleTo(dataset, orgId))
        .slice(0, clampLimit(limit, { usual: 5, most: 10 }))
        .map(({ id }) => ({ datasetId: id, businessKey }))
    },
  }
}

const MAX_HISTORY_ROWS = 200

interface RecordRevision {
  /**
   * Counts the versions of this one record, while `datasetRevision` is the state of the whole
   * dataset that the change belongs to.
   */
  revision: number
  datasetRevision: number
  changeKind: RecordChangeKind
  actorType: string | null
  actorId: string | null
  sourceKind: RecordSourceKind | null
  contentHash: string | null
  fingerprint: string | null
  createdAt: string
}

export interface RecordHistory {
  /** The newest first. */
  listRecordRevisions(recordId: string, options?: { limit?: unknown }): RecordRevision[]
  /** What a pinned version has to be compared with; null when there is no such version. */
  getRecordRevisionRef(
    recordId: string,
    revision: number,
  ): { datasetId: string; contentHash: string | null } | null
}

export function createRecordHistory(records: RecordsDatabase): RecordHistory {
  const { prepare } = records

  return {
    listRecordRevisions(recordId, { limit } = {}) {
      // An unknown record and records that are switched off look the same to the caller: an empty
      // list.
      if (!recordId || !records.isOn()) return []
      // The row type leaves out the fingerprint, which is no column and is added to each row
      // afterwards.
      return prepare<Omit<RecordRevision, 'fingerprint'>>(
        `SELECT revision, dataset_revision AS datasetRevision, change_kind AS changeKind, actor_type AS actorType,
           actor_id AS actorId, source_kind AS sourceKind, content_hash AS contentHash, created_at AS createdAt
         FROM record_revisions WHERE record_id = ? ORDER BY revision DESC, id DESC LIMIT ?`,
      )
        .all(
          recordId,
          clampLimit(limit, { usual: MAX_HISTORY_ROWS, most: MAX_HISTORY_ROWS, zeroIsUsual: true }),
        )
        .map((row) => ({ ...row, fingerprint: toFingerprint(row.contentHash) }))
    },
    getRecordRevisionRef(recordId, revision) {
      // A revision that isn't a whole number can't name a version, so it is answered without a
      // query.
      if (!recordId || !Number.isInteger(revision) || !records.isOn()) return null
      // The highest id wins if a revision number is stored twice. An empty hash comes back as
      // null, so a version without a hash still differs from a missing one, for which the whole
      // result is null.
      const row = prepare<{ datasetId: string; contentHash: string | null }>(
        `SELECT dataset_id AS datasetId, NULLIF(content_hash, '') AS contentHash FROM record_revisions
         WHERE record_id = ? AND revision = ? ORDER BY id DESC LIMIT 1`,
      ).get(recordId, revision)
      return row ?? null
    },
  }
}
