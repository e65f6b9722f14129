/*
 * Reads what is stored about the revisions of a record, either as a list or as the reference and
 * hash of a single one. The hash is taken from the reference, so both pick the same row. While the
 * records are switched off, the answers are empty or null and no statement is run.
 */
import { toFingerprint } from '../../../base/canonicalJson.ts'
import { clampLimit } from '../clampLimit.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import type { RecordChangeKind, RecordSourceKind } from '../writes/record.ts'

/**
 * Serves as the default and as the upper bound.
 */
const MAX_HISTORY_ROWS = 200

export interface RecordRevision {
  revision: number
  datasetRevision: number
  changeKind: RecordChangeKind
  actorType: string | null
  actorId: string | null
  sourceKind: RecordSourceKind | null
  contentHash: string | null
  /**
   * Not a column: it is derived from `contentHash` when the rows are listed.
   */
  fingerprint: string | null
  createdAt: string
}

export interface RecordHistory {
  /** The newest first. */
  listRecordRevisions(recordId: string, options?: { limit?: unknown }): RecordRevision[]
  getRecordRevisionHash(recordId: string, revision: number): string | null
  /** What a pinned version has to be compared with; null when there is no such version. */
  getRecordRevisionRef(
    recordId: string,
    revision: number,
  ): { datasetId: string; contentHash: string | null } | null
}

export function createRecordHistory(records: RecordsDatabase): RecordHistory {
  const { prepare } = records

  const getRecordRevisionRef: RecordHistory['getRecordRevisionRef'] = (recordId, revision) => {
    if (!recordId || !Number.isInteger(revision) || !records.isOn()) return null
    // An empty hash is turned into null, so callers have one form of "no hash" to handle. Should a
    // revision number occur twice for a record, the row with the highest id wins.
    const row = prepare<{ datasetId: string; contentHash: string | null }>(
      `SELECT dataset_id AS datasetId, NULLIF(content_hash, '') AS contentHash FROM record_revisions
       WHERE record_id = ? AND revision = ? ORDER BY id DESC LIMIT 1`,
    ).get(recordId, revision)
    return row ?? null
  }

  return {
    listRecordRevisions(recordId, { limit } = {}) {
      if (!recordId || !records.isOn()) return []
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
    // Null here means either that there is no such revision or that it has no hash; only the
    // reference tells the two apart.
    getRecordRevisionHash: (recordId, revision) =>
      getRecordRevisionRef(recordId, revision)?.contentHash ?? null,
    getRecordRevisionRef,
  }
}
