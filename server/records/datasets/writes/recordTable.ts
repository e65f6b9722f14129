import { randomUUID } from 'node:crypto'
import type { Prepare } from '../../../base/preparedStatements.ts'
import {
  type RecordActor,
  type RecordChangeKind,
  type RecordRow,
  type RecordSourceKind,
  type RecordStatus,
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
 * Writes records. Every change of content also appends the row as it then stands to the history, from which
 * earlier states are rebuilt. All of it runs inside the transaction in which the stored row was read.
 */
export interface RecordTable {
  /** The saved record or the candidate that holds a key. */
  findLive(datasetId: string, businessKey: string): RecordRow | undefined
  create(change: Change, content: RecordContent): RecordRow
  update(change: Change, stored: RecordRow, content: RecordContent): RecordRow
  remove(change: Change, stored: RecordRow): RecordRow
  /** Not data yet: it has no history. */
  propose(change: Change, content: RecordContent, proposal: Proposal): RecordRow
  /** Neither this nor the next one is a new version of the record. */
  adopt(change: Change, candidate: RecordRow, content: RecordContent): RecordRow
  discard(change: Change, candidate: RecordRow): RecordRow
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

/** What confirms a record stays: it says which revision it covers. */
const UPDATE = `
  UPDATE records SET payload_json = @payload_json, status = @status, revision = @revision,
    dataset_revision = @dataset_revision, source_kind = @source_kind, actor_type = @actor_type, actor_id = @actor_id,
    occurred_at = @occurred_at, origin_instance_id = @origin_instance_id, event_id = @event_id,
    content_hash = @content_hash, updated_at = @updated_at
  WHERE id = @id`

const APPEND_TO_HISTORY = `
  INSERT INTO record_revisions (record_id, dataset_id, revision, dataset_revision, business_key, payload_json,
    change_kind, actor_type, actor_id, source_kind, event_id, content_hash, created_at)
  VALUES (@id, @dataset_id, @revision, @dataset_revision, @business_key, @payload_json,
    @changeKind, @actor_type, @actor_id, @source_kind, @event_id, @content_hash, @updated_at)`

export function createRecordTable(prepare: Prepare): RecordTable {
  function insert(
    change: Change,
    content: RecordContent,
    status: RecordStatus,
    proposal?: Proposal,
  ): RecordRow {
    const stamp = stampOf(change)
    const row: RecordRow = {
      id: randomUUID(),
      dataset_id: content.datasetId,
      business_key: content.businessKey,
      ...columnsOf(content),
      status,
      revision: 1,
      occurred_at: change.occurredAt ?? null,
      fact_id: null,
      confirmed_revision: null,
      confirmed_at: null,
      proposed_conversation_id: proposal?.conversationId ?? null,
      proposed_reason: proposal?.reason ?? null,
      created_at: stamp.updated_at,
      ...stamp,
    }
    prepare(INSERT).run(row)
    return row
  }

  function update(row: RecordRow): RecordRow {
    prepare(UPDATE).run(row)
    return row
  }

  function keep(row: RecordRow, changeKind: RecordChangeKind): RecordRow {
    prepare(APPEND_TO_HISTORY).run({ ...row, changeKind })
    return row
  }

  const remove = (change: Change, stored: RecordRow, revision: number) =>
    keep(
      update({
        ...stored,
        ...stampOf(change),
        content_hash: storedContentHash(stored),
        status: 'deleted',
        revision,
      }),
      'delete',
    )

  return {
    findLive: (datasetId, businessKey) =>
      prepare<RecordRow>(
        "SELECT * FROM records WHERE dataset_id = ? AND business_key = ? AND status <> 'deleted'",
      ).get(datasetId, businessKey),

    create: (change, content) => keep(insert(change, content, 'saved'), 'create'),
    update(change, stored, content) {
      const revision = stored.revision + 1
      const occurred_at = change.occurredAt ?? stored.occurred_at
      const row = { ...stored, ...columnsOf(content), ...stampOf(change), revision, occurred_at }
      return keep(update(row), 'update')
    },
    remove: (change, stored) => remove(change, stored, stored.revision + 1),

    propose: (change, content, proposal) => insert(change, content, 'candidate', proposal),
    adopt: (change, candidate, content) =>
      keep(update({ ...candidate, ...columnsOf(content), ...stampOf(change), status: 'saved' }), 'adopt'),
    discard: (change, candidate) => remove(change, candidate, candidate.revision),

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

function stampOf({ actor, sourceKind, originInstanceId, datasetRevision }: Change) {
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
