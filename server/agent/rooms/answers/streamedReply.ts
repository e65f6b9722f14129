/*
 * Turns the events of an executor into what the page sees and the store keeps for one answer.
 * Deltas are numbered and published while the store allows it; a terminal event is saved first and
 * then published with the outcome of the save. All paths share one flag, hasEnded, and once it is
 * set later events, failures and cancellations do nothing.
 */
import { isRecord } from '../../../../contracts/isRecord.ts'
import { firstCharacters } from '../../../base/clipText.ts'
import type { RoomParticipant } from '../participants.ts'
import { roomTerminalFields, TERMINAL_EVENTS, type TerminalEventType } from '../roomEventFields.ts'
import type { RoomMessageRow } from '../store/messageRows.ts'
import type { SessionRoomStore } from '../store/sessionRoomStore.ts'
import { MAX_REASONING_CHARS, type RoomScope } from '../vocabulary.ts'
import type { RoomEvent } from './participantExecutor.ts'

const FAILED = '这次没能回答，请稍后再问。'

/** An answer while it is written: from its first delta to its one end. */
export interface StreamedReply {
  messageId: string
  participant: RoomParticipant
  readonly hasEnded: boolean
  emit(event: RoomEvent): void
  /** Ends it with words that tell nothing of the error. */
  fail(reason: string, text?: string): void
  cancel(): void
}

interface Setting {
  store: SessionRoomStore
  scope: RoomScope
  reply: RoomMessageRow
  participant: RoomParticipant
  /** Whether the conversation's own turn was running when the question came. */
  employeeRunning: boolean
  publish(event: RoomEvent): void
}

export function createStreamedReply(setting: Setting): StreamedReply {
  const { store, scope, reply, participant, employeeRunning, publish } = setting
  const startedAt = performance.now()
  const messageId = reply.message_id
  const identity = { messageId, seq: reply.seq, author: participant }
  // Each kind of delta has its own count, and the first one published has deltaSeq 1.
  const deltas = { 'room-message-delta': 0, 'room-message-reasoning-delta': 0 }
  // Only reasoning is gathered here. The text of the answer is saved from the terminal event, not
  // pieced together from its deltas.
  let reasoning = ''
  let hasEnded = false

  function stream(type: keyof typeof deltas, text: string): void {
    const state = store.canStreamMessage({ scope, messageId })
    // A delta that is dropped uses up no number and adds nothing to the reasoning, so the sequence
    // on the page has no gaps from it.
    if (text === '' || !('canStream' in state) || !state.canStream) return
    if (type === 'room-message-reasoning-delta') reasoning += text
    deltas[type]++
    publish({ type, ...identity, text, deltaSeq: deltas[type] })
  }

  /** After an end that was refused another may come. After the last word none does, and the page must not wait. */
  function end(event: RoomEvent & { type: TerminalEventType }, isLastWord = false): void {
    // Reasoning given by the event itself wins, even an empty string; the gathered text stands in
    // only when there is none.
    const fields = roomTerminalFields({ ...event, reasoningContent: event.reasoningContent ?? reasoning })
    const given = isRecord(event.usage) ? event.usage : {}
    const saved = save(fields.type)({
      scope,
      messageId,
      content: fields.text,
      reasoningContent: fields.reasoningContent,
      sources: fields.sources,
      retrievedAt: fields.retrievedAt,
      model: fields.model,
      personaVersion: fields.personaVersion,
      latencyMs: Math.round(fields.latencyMs ?? performance.now() - startedAt),
      usage: {
        ...fields.usage,
        employee_running: employeeRunning,
        retrieved: fields.usage.retrieved === true,
        retrieval_provider: shortText(given.retrieval_provider),
        degraded_reason: fields.reason ?? shortText(given.degraded_reason),
      },
    })
    // A refused save leaves the answer open and publishes nothing. Only fail and cancel pass
    // isLastWord, and then the page is told of the end with completedAt null.
    if (!saved.ok && !isLastWord) return
    hasEnded = true
    publish({
      ...fields,
      ...identity,
      retrieved: fields.usage.retrieved ?? null,
      persisted: saved.persisted,
      completedAt: saved.ok ? saved.message.completed_at : null,
    })
  }

  // The chosen method is called detached from the store, so these three must not depend on "this".
  function save(type: TerminalEventType) {
    if (type === 'room-message-complete') return store.completeMessage
    return type === 'room-message-error' ? store.failMessage : store.cancelMessage
  }

  return {
    messageId,
    participant,
    // A getter, because a plain property would keep the value false from the time the object was
    // made.
    get hasEnded() {
      return hasEnded
    },
    emit(event) {
      if (hasEnded) return
      const type = TERMINAL_EVENTS.find((terminal) => terminal === event.type)
      if (type) return end({ ...event, type })
      if (typeof event.text !== 'string') return
      if (event.type === 'room-message-delta') stream(event.type, event.text)
      if (event.type === 'room-message-reasoning-delta') {
        // The limit covers the reasoning as a whole. With a limit of 10 and 8 characters gathered,
        // "abcd" goes out as "ab", and after that stream drops the empty rest.
        stream(event.type, firstCharacters(event.text, MAX_REASONING_CHARS - reasoning.length))
      }
    },
    fail(reason, text = FAILED) {
      if (!hasEnded) end({ type: 'room-message-error', reason, text }, true)
    },
    cancel() {
      if (!hasEnded) end({ type: 'room-message-cancelled' }, true)
    },
  }
}

/**
 * Keeps a free text in the usage record to 100 characters; anything but a string becomes null.
 */
const shortText = (value: unknown) => (typeof value === 'string' ? value.slice(0, 100) : null)
