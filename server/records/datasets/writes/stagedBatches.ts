import { randomUUID } from 'node:crypto'
import type { Database } from '../../../base/data/databases.ts'
import type { RecordsDatabase } from '../recordsDatabase.ts'
import type { BatchRow } from './checkRows.ts'
import { type RecordRow, recordContentHash } from './record.ts'
import { appendToHistory, type Change, SAVED, stampOf } from './recordTable.ts'

export interface WriteCounts {
  insert: number
  update: number
  unchanged: number
  delete: number
}

type Changes = Omit<WriteCounts, 'unchanged'>

/** A batch beside the records of its dataset. */
interface StagedBatch {
  batch: string
  datasetId: string
}

interface StagedImport extends StagedBatch {
  /** Whether the saved records go that the batch doesn't carry. */
  replaces: boolean
}

/**
 * The rows of a batch are laid beside the records first, which disturbs nobody. SQLite then compares and moves all of
 * them at once: written one by one, a large batch would keep everybody waiting for seconds.
 */
export interface StagedBatches {
  /** Each row comes with the id that its record gets if it is a new one. */
  stage(batch: string, rows: readonly BatchRow[], newIds: readonly string[]): void
  /** How many rows of a batch are there. They end with the handle of the file. */
  countStaged(batch: string): number
  /** How many records the batch would change as they are now. */
  compare(staged: StagedImport): Changes
  /** The rows whose key belongs to a candidate, on which a person still has to decide. They aren't written. */
  listConflicts(staged: StagedBatch): { row: number; businessKey: string }[]
  write(staged: StagedImport, change: Change): Changes
  /** The records that were created and updated. */
  listWritten(staged: StagedBatch): RecordRow[]
  forget(batch: string): void
}

const TABLE = `
  CREATE TEMP TABLE IF NOT EXISTS staged_rows (
    batch TEXT, staged_key TEXT, row_number INTEGER, hash TEXT, new_id TEXT, event TEXT, payload TEXT,
    PRIMARY KEY (batch, staged_key)
  )`

/** The live record of a row's key. The plus sign lets SQLite begin with the batch, however large the dataset is. */
const LIVE = "dataset_id = @datasetId AND business_key = +staged_key AND status <> 'deleted'"

const STORED_HASH = `
  COALESCE(NULLIF(content_hash, ''), record_content_hash(dataset_id, business_key, payload_json))`

const IS_CHANGED = `status <> 'candidate' AND ${STORED_HASH} <> hash`

const LEFT_OUT = `
  dataset_id = @datasetId AND ${SAVED}
  AND NOT EXISTS (SELECT 1 FROM staged_rows WHERE batch = @batch AND staged_key = business_key)`

const STAMP = `
  dataset_revision = @dataset_revision, source_kind = @source_kind, actor_type = @actor_type, actor_id = @actor_id,
  origin_instance_id = @origin_instance_id, updated_at = @updated_at`

/** What confirms a record stays: it says which revision it covers. */
const UPDATE = `
  UPDATE records SET payload_json = payload, content_hash = hash, event_id = event, revision = revision + 1,
    occurred_at = COALESCE(@occurredAt, occurred_at), ${STAMP}
  FROM staged_rows WHERE batch = @batch AND ${LIVE} AND ${IS_CHANGED}`

const REMOVE = `
  UPDATE records SET status = 'deleted', content_hash = ${STORED_HASH}, event_id = random_uuid(),
    revision = revision + 1, ${STAMP}
  WHERE ${LEFT_OUT}`

const REMOVED = `
  records WHERE dataset_id = @datasetId AND status = 'deleted' AND dataset_revision = @dataset_revision`

const CREATE = `
  INSERT INTO records (id, dataset_id, business_key, payload_json, status, revision, dataset_revision, source_kind,
    actor_type, actor_id, occurred_at, origin_instance_id, event_id, content_hash, created_at, updated_at)
  SELECT new_id, @datasetId, staged_key, payload, 'saved', 1, @dataset_revision, @source_kind,
    @actor_type, @actor_id, @occurredAt, @origin_instance_id, event, hash, @updated_at, @updated_at
  FROM staged_rows WHERE batch = @batch AND NOT EXISTS (SELECT 1 FROM records WHERE ${LIVE})`

const WRITTEN = `staged_rows JOIN records ON ${LIVE} AND event_id = event WHERE batch = @batch`

export function createStagedBatches({ prepare, read }: RecordsDatabase): StagedBatches {
  return {
    stage(batch, rows, newIds) {
      const insert = prepare('INSERT INTO staged_rows VALUES (?, ?, ?, ?, ?, ?, ?)')
      read(() => {
        for (const [index, { row, businessKey, payloadJson, contentHash }] of rows.entries()) {
          insert.run(batch, businessKey, row, contentHash, newIds[index], randomUUID(), payloadJson)
        }
      })
    },

    countStaged: (batch) =>
      prepare<number>('SELECT COUNT(*) FROM staged_rows WHERE batch = ?').pluck().get(batch)!,

    compare: (staged) => ({
      ...prepare<Omit<Changes, 'delete'>>(
        `SELECT COUNT(*) FILTER (WHERE id IS NULL) AS "insert", COUNT(*) FILTER (WHERE ${IS_CHANGED}) AS "update"
         FROM staged_rows LEFT JOIN records ON ${LIVE} WHERE batch = @batch`,
      ).get(staged)!,
      delete: staged.replaces
        ? prepare<number>(`SELECT COUNT(*) FROM records WHERE ${LEFT_OUT}`).pluck().get(staged)!
        : 0,
    }),

    listConflicts: (staged) =>
      prepare<{ row: number; businessKey: string }>(
        `SELECT row_number AS row, staged_key AS businessKey FROM staged_rows JOIN records ON ${LIVE}
         WHERE batch = @batch AND status = 'candidate' ORDER BY row_number`,
      ).all(staged),

    write(staged, change) {
      const values = { ...staged, ...stampOf(change), occurredAt: change.occurredAt ?? null }
      const run = (sql: string) => prepare(sql).run(values).changes
      const changes = { update: run(UPDATE), delete: staged.replaces ? run(REMOVE) : 0, insert: run(CREATE) }
      if (changes.delete > 0) run(appendToHistory("'delete'", REMOVED))
      if (changes.insert + changes.update > 0) {
        run(appendToHistory("IIF(revision = 1, 'create', 'update')", WRITTEN))
      }
      return changes
    },

    listWritten: (staged) =>
      prepare<RecordRow>(`SELECT records.* FROM ${WRITTEN} ORDER BY row_number`).all(staged),

    forget: (batch) => void prepare('DELETE FROM staged_rows WHERE batch = ?').run(batch),
  }
}

/** Gives a handle what the statements above need besides the records. */
export function prepareStaging(database: Database): void {
  database.exec(TABLE)
  database.function('random_uuid', () => randomUUID())
  // For rows that are older than hashes are.
  database.function(
    'record_content_hash',
    { deterministic: true },
    (datasetId: unknown, businessKey: unknown, payload: unknown) =>
      recordContentHash({ datasetId: `${datasetId}`, businessKey: `${businessKey}`, payload }),
  )
}
