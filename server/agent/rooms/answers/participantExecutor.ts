import type { ContextMessage } from '../context/recentRoomContext.ts'
import type { RoomParticipant } from '../participants.ts'
import type { VerifiedRoom } from '../roomResolver.ts'

export interface RoomEvent {
  type: string
  [field: string]: unknown
}

/** A question as whoever answers it gets it. */
export interface RoomQuestion {
  room: VerifiedRoom
  participant: RoomParticipant
  inbound: { messageId: string; seq: number; text: string; fileRefs: unknown[] }
  context: {
    /** The run user context of who asks; null when the caller gave none. */
    user: object | null
    recentVisible: ContextMessage[]
  }
  deepThinking: boolean
  /** The answer's own message, which streams from now on. */
  replyMessageId: string
  /** Fires when nobody waits for the answer any more. */
  signal: AbortSignal
  /** Takes deltas and, once, the end of the answer; whatever comes after the end is ignored. */
  emit(event: RoomEvent): void
}

/** Answers for one kind of participant. */
export interface ParticipantExecutor {
  /** Gathers what the answer rests on; `ok` false when the conversation can't be read. */
  prepare?(question: RoomQuestion): Promise<unknown>
  run(question: RoomQuestion & { catchup: string; prepared: unknown }): Promise<unknown>
}
