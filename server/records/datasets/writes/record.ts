import { isRecord } from '../../../../contracts/isRecord.ts'
import { contentHash, parseJsonInput, toFingerprint } from '../../../base/data/canonicalJson.ts'
import { readJson } from '../../ledger/facts/normalise.ts'
import { valueText } from '../valueText.ts'

/** A candidate waits for a person to take it over; a deleted record keeps its row and its history. */
const RECORD_STATUSES = ['saved', 'candidate', 'deleted'] as const
export type RecordStatus = (typeof RECORD_STATUSES)[number]

/** Whether the last write was a whole batch or a single one. */
const RECORD_SOURCE_KINDS = ['import', 'tool'] as const
export type RecordSourceKind = (typeof RECORD_SOURCE_KINDS)[number]

export const RECORD_CHANGE_KINDS = ['create', 'update', 'delete', 'adopt'] as const
export type RecordChangeKind = (typeof RECORD_CHANGE_KINDS)[number]

export type Payload = Record<string, unknown>

/** Who writes, as the host knows it. What a payload says about that is business data. */
export interface RecordActor {
  type: string
  id: string | null
}

/** By what a record is known, in the form in which somebody gave it. */
export interface RecordKey {
  datasetId: unknown
  businessKey: unknown
}

/** The current version of one record of a dataset. */
export interface DatasetRecord {
  id: string
  datasetId: string
  businessKey: string
  payload: Payload
  status: RecordStatus
  revision: number
  /** The revision of the dataset in which this version was written. */
  datasetRevision: number
  sourceKind: RecordSourceKind | null
  actorType: string | null
  actorId: string | null
  /** When it happened in the business, if the writer said so. */
  occurredAt: string | null
  /** The fact that confirmed it first; it stays when that fact is corrected. */
  factId: string | null
  confirmedRevision: number | null
  confirmedAt: string | null
  proposedConversationId: string | null
  proposedReason: string | null
  /** Null only for rows of an earlier release until they are filled in. */
  contentHash: string | null
  fingerprint: string | null
  createdAt: string
  updatedAt: string
}

export interface RecordRow {
  id: string
  dataset_id: string
  business_key: string
  payload_json: string
  status: RecordStatus
  revision: number
  dataset_revision: number
  source_kind: RecordSourceKind | null
  actor_type: string | null
  actor_id: string | null
  occurred_at: string | null
  origin_instance_id: string | null
  event_id: string | null
  fact_id: string | null
  confirmed_revision: number | null
  confirmed_at: string | null
  proposed_conversation_id: string | null
  proposed_reason: string | null
  content_hash: string | null
  created_at: string
  updated_at: string
}

/** Which event wrote a row, and where, stays in the store. */
export function toDatasetRecord(row: RecordRow): DatasetRecord {
  return {
    id: row.id,
    datasetId: row.dataset_id,
    businessKey: row.business_key,
    payload: readPayload(row.payload_json),
    status: row.status || 'saved',
    revision: row.revision,
    datasetRevision: row.dataset_revision,
    sourceKind: row.source_kind || null,
    actorType: row.actor_type || null,
    actorId: row.actor_id || null,
    occurredAt: row.occurred_at || null,
    factId: row.fact_id || null,
    confirmedRevision: row.confirmed_revision,
    confirmedAt: row.confirmed_at || null,
    proposedConversationId: row.proposed_conversation_id || null,
    proposedReason: row.proposed_reason || null,
    contentHash: row.content_hash || null,
    fingerprint: toFingerprint(row.content_hash),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

export function readPayload(text: string | null): Payload {
  const payload = readJson(text)
  return isRecord(payload) ? payload : {}
}

/** A field of the payload's own; what every object inherits is none. */
export function fieldOf(payload: Payload, name: string): unknown {
  return Object.hasOwn(payload, name) ? payload[name] : undefined
}

/**
 * The value by which a record is known, or the empty text. Lists and objects are no keys: different ones
 * could read the same.
 */
export function normalizeBusinessKey(value: unknown): string {
  return typeof value === 'object' ? '' : valueText(value).trim()
}

/** The hash of one version's content. When it was written, and by whom, stays outside. */
export function recordContentHash(content: {
  datasetId: string
  businessKey: string
  /** Also as its JSON text. */
  payload: unknown
}): string {
  return contentHash({
    dataset_id: content.datasetId,
    business_key: content.businessKey,
    payload: parseJsonInput(content.payload),
  })
}

/** The hash of a stored version, also when its row is older than hashes are. */
export function storedContentHash(row: RecordRow): string {
  const { dataset_id: datasetId, business_key: businessKey, payload_json: payload } = row
  return row.content_hash || recordContentHash({ datasetId, businessKey, payload })
}
