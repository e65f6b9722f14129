/**
 * The tables as they are stored. Times are ISO texts in UTC, so that their order is that of time; columns marked as
 * JSON are read with `parseJson`, and what can't be parsed is missing. Owners are user ids as texts.
 */

/** The mirror. Only the projector writes it. */
export interface ItemRow {
  /** The kind, a colon and the key of what it mirrors. */
  item_id: string
  kind: string
  owner_user_id: string
  /** JSON */
  source_ref: string
  /** A fingerprint: as long as it is the same, nothing is written. */
  source_version: string
  title: string | null
  /** JSON */
  speaker: string | null
  phase: string
  outcome: string | null
  waiting_for: string | null
  attention: string
  must: 0 | 1
  gist: string | null
  /** JSON */
  brief: string | null
  /** JSON */
  decide_by: string | null
  /** JSON */
  page: string | null
  /** JSON */
  brakes: string | null
  opened_at: string
  closed_at: string | null
  seq: number
  updated_at: string
}

/** An item that is registered: its owner is to know of it. The row outlives the mirror. */
export interface AttentionRow {
  item_id: string
  registered_at: string
  revision: number
  meaning_fp: string
  /** Of the last change of this row or of its item: devices ask by it. */
  seq: number
  seen_at: string | null
  seen_on: string | null
  seen_revision: number | null
  acked: string | null
  remind_at: string | null
  voice_line: string | null
  voice_revision: number | null
  voice_source: string | null
  owed_kind: 'promised' | 'upgraded' | 'asked' | 'delegated' | 'requested' | null
  /** JSON */
  owed_target: string | null
  owed_at: string | null
  owed_settled: 'seen' | 'sent' | 'released' | null
  away_at: string | null
  /** JSON */
  files: string | null
  files_revision: number | null
}

export interface PromiseRow {
  promise_id: string
  item_id: string
  due_at: string
  label: string
  basis: 'slot' | 'history'
  state: 'open' | 'kept' | 'broken' | 'revised'
  revised_from: string | null
  late_said_at: string | null
  late_seen_at: string | null
  made_at: string
  settled_at: string | null
}

/** One of an item's revision, purpose and discriminator, however often it is decided. */
export interface DeliveryRow {
  delivery_id: string
  item_id: string
  revision: number
  purpose: 'primary' | 'escalation' | 'reminder' | 'late'
  discriminator: string
  body_id: string | null
  channel: string
  status: 'held' | 'queued' | 'failed' | 'sent' | 'expired' | 'superseded'
  not_before: string | null
  attempts: number
  next_attempt_at: string | null
  last_error: string | null
  channel_ref: string | null
  created_at: string
  sent_at: string | null
  postponed: number
}

/** Something said on a device. */
export interface InboundRow {
  inbound_id: string
  request_id: string
  body_id: string
  owner_user_id: string
  fingerprint: string
  /** JSON */
  payload: string
  parent_inbound_id: string | null
  attempt: number
  state: 'received' | 'judging' | 'routed' | 'failed'
  route: 'answer' | 'task' | 'note' | 'refused' | null
  /** JSON */
  result: string | null
  received_at: string
  settled_at: string | null
}

export interface NoteRow {
  inbound_id: string
  owner_user_id: string
  text: string
  created_at: string
  delivered_at: string | null
}

export interface BodyRow {
  body_id: string
  owner_user_id: string
  owner_sub: string | null
  kind: string
  /** JSON */
  declaration: string
  /** JSON */
  effective: string
  protocol: number
  label: string | null
  state: 'active' | 'revoked'
  wake_platform: string | null
  created_at: string
  last_seen_at: string | null
  revoked_at: string | null
}
