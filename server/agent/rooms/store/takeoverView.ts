import { readList } from '../storedJson.ts'
import type { RoomScope, RoomTakeoverKind, RoomTakeoverState, RoomTakeoverTrigger } from '../vocabulary.ts'

export interface TakeoverRow {
  takeover_id: string
  user_id: string
  workspace_id: string
  conversation_id: string
  inbound_message_id: string
  receipt_message_id: string | null
  kind: RoomTakeoverKind
  trigger_kind: RoomTakeoverTrigger
  state: RoomTakeoverState
  undo_until: string | null
  hand_session_ref: string | null
  question_message_id: string | null
  committed: 0 | 1
  committed_json: string
  failure_reason: string | null
  created_at: string
  updated_at: string
  finished_at: string | null
}

/** Something that stays whatever becomes of the takeover: a claim, a revised contract. */
export interface TakeoverEffect {
  type: string
  ref: string | null
}

/** A job that the assistant takes over from a conversation. */
export interface RoomTakeover {
  takeoverId: string
  scope: RoomScope
  inboundMessageId: string
  /** The assistant's reply that says so. */
  receiptMessageId: string | null
  kind: RoomTakeoverKind
  trigger: RoomTakeoverTrigger
  state: RoomTakeoverState
  undoUntil: string | null
  /** The agent session that carries it out. */
  handSessionRef: string | null
  /** What the assistant asked while it waits for the user. */
  questionMessageId: string | null
  committed: boolean
  committedEffects: TakeoverEffect[]
  failureReason: string | null
  createdAt: string
  updatedAt: string
  finishedAt: string | null
}

export function viewOf(row: TakeoverRow): RoomTakeover {
  return {
    takeoverId: row.takeover_id,
    scope: { userId: row.user_id, workspaceId: row.workspace_id, conversationId: row.conversation_id },
    inboundMessageId: row.inbound_message_id,
    receiptMessageId: row.receipt_message_id,
    kind: row.kind,
    trigger: row.trigger_kind,
    state: row.state,
    undoUntil: row.undo_until,
    handSessionRef: row.hand_session_ref,
    questionMessageId: row.question_message_id,
    committed: row.committed === 1,
    committedEffects: readList(row.committed_json) as TakeoverEffect[],
    failureReason: row.failure_reason,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    finishedAt: row.finished_at,
  }
}
