import { randomUUID } from 'node:crypto'
import type { Prepare } from '../../../base/data/preparedStatements.ts'
import {
  type RecordActor,
  type RecordChangeKind,
  type RecordRow,
  type RecordSourceKind,
  storedContentHash,
} from './record.ts'

/** The condition for saved records. The first half is that of the index in which they are found. */
export const SAVED = "status <> 'deleted' AND status = 'saved'"

/** Who changes records, through what and from where: the same for every row of a batch. */
export interface Change {
  actor: RecordActor
  sourceKind: RecordSourceKind
  originInstanceId: string | null
  occurredAt?: string | null
  /** The revision of the dataset that the change makes, or leaves as it is. */
  datasetRevision: number
}

export interface RecordContent {
  datasetId: string
  businessKey: string
  payloadJson: string
  contentHash: string
}

/** Who proposed a candidate, and why it is only proposed. */
export interface Proposal {
  conversationId: string | null
  reason: string | null
}

/**
 * Changes single records; batches are written by `StagedBatches`. Every change of content also appends the row as it
 * then stands to the history, from which earlier states are rebuilt. All of it runs inside the transaction in which
 * the stored row was read.
 */
export interface RecordTable {
  /** The saved record or the candidate that holds a key. */
  findLive(datasetId: string, businessKey: string): RecordRow | undefined
  remove(change: Change, stored: RecordRow): void
  /** Not data yet: it has no history. */
  propose(change: Change, content: RecordContent, proposal: Proposal): RecordRow
  /** Neither this nor the next one is a new version of the record. */
  adopt(change: Change, candidate: RecordRow, content: RecordContent): void
  discard(change: Change, candidate: RecordRow): void
  /** Counts one batch on the dataset. */
  advanceDataset(datasetId: string, revision: number): void
}

const INSERT = `
  INSERT INTO records (id, dataset_id, business_key, payload_json, status, revision, dataset_revision, source_kind,
    actor_type, actor_id, occurred_at, origin_instance_id, event_id, proposed_conversation_id, proposed_reason,
    content_hash, created_at, updated_at)
  VALUES (@id, @dataset_id, @business_key, @payload_json, @status, @revision, @dataset_revision, @source_kind,
    @actor_type, @actor_id, @occurred_at, @origin_instance_id, @event_id, @proposed_conversation_id, @proposed_reason,
    @content_hash, @created_at, @updated_at)`

const UPDATE = `
  UPDATE records SET payload_json = @payload_json, status = @status, revision = @revision,
    dataset_revision = @dataset_revision, source_kind = @source_kind, actor_type = @actor_type, actor_id = @actor_id,
    origin_instance_id = @origin_instance_id, event_id = @event_id, content_hash = @content_hash,
    updated_at = @updated_at
  WHERE id = @id`

/** Notes records as they stand now. Both texts are SQL of ours. */
export const appendToHistory = (changeKind: string, records: string) => `
  INSERT INTO record_revisions (record_id, dataset_id, revision, dataset_revision, business_key, payload_json,
    change_kind, actor_type, actor_id, source_kind, event_id, content_hash, created_at)
  SELECT id, dataset_id, revision, dataset_revision, business_key, payload_json,
    ${changeKind}, actor_type, actor_id, source_kind, event_id, content_hash, updated_at
  FROM ${records}`

export function createRecordTable(prepare: Prepare): RecordTable {
  function change(row: RecordRow, changeKind: RecordChangeKind): void {
    prepare(UPDATE).run(row)
    prepare(appendToHistory('@changeKind', 'records WHERE id = @id')).run({ id: row.id, changeKind })
  }

  function remove(who: Change, stored: RecordRow, revision: number): void {
    const content_hash = storedContentHash(stored)
    change({ ...stored, ...stampOf(who), content_hash, status: 'deleted', revision }, 'delete')
  }

  return {
    findLive: (datasetId, businessKey) =>
      prepare<RecordRow>(
        "SELECT * FROM records WHERE dataset_id = ? AND business_key = ? AND status <> 'deleted'",
      ).get(datasetId, businessKey),

    remove: (who, stored) => remove(who, stored, stored.revision + 1),

    propose(who, content, proposal) {
      const stamp = stampOf(who)
      const row: RecordRow = {
        id: randomUUID(),
        dataset_id: content.datasetId,
        business_key: content.businessKey,
        ...columnsOf(content),
        status: 'candidate',
        revision: 1,
        occurred_at: null,
        fact_id: null,
        confirmed_revision: null,
        confirmed_at: null,
        proposed_conversation_id: proposal.conversationId,
        proposed_reason: proposal.reason,
        created_at: stamp.updated_at,
        ...stamp,
      }
      prepare(INSERT).run(row)
      return row
    },
    adopt: (who, candidate, content) =>
      change({ ...candidate, ...columnsOf(content), ...stampOf(who), status: 'saved' }, 'adopt'),
    discard: (who, candidate) => remove(who, candidate, candidate.revision),

    advanceDataset(datasetId, revision) {
      prepare(
        `UPDATE datasets SET revision = ?, updated_at = ?,
           current_source_kind = CASE current_source_kind WHEN 'file_package' THEN 'file_package' ELSE 'records' END
         WHERE id = ?`,
      ).run(revision, new Date().toISOString(), datasetId)
    },
  }
}

const columnsOf = ({ payloadJson, contentHash }: RecordContent) => ({
  payload_json: payloadJson,
  content_hash: contentHash,
})

export function stampOf({ actor, sourceKind, originInstanceId, datasetRevision }: Change) {
  return {
    dataset_revision: datasetRevision,
    source_kind: sourceKind,
    actor_type: actor.type,
    actor_id: actor.id,
    origin_instance_id: originInstanceId,
    event_id: randomUUID(),
    updated_at: new Date().toISOString(),
  }
}
