/*
 * Turns the events of a run into the JSON messages that a page reads. The sink's state and the
 * conversation's visibility first decide whether an event goes out at all. A table then builds the
 * message under its wire name, and the run's meta is merged in just before sending. A type without
 * an entry in the table keeps its name and fields, so ready messages take the same path. Nothing
 * is remembered between two events.
 */
import { isRecord } from '../../../../../contracts/isRecord.ts'
import { type EventMeta, mergeMeta } from './eventMeta.ts'
import type { ReadyMessage, RunEventData, RunEventType, StandardRunEvent } from './runEvent.ts'
import type { MessageSink } from './runEventSink.ts'

export interface WireMessagesNeeds {
  /** Whether a conversation is the user's to see: the assistant also works in some that aren't yet. */
  assistant: { isSessionVisible(conversationId: string): boolean }
}

export type EmitCompatibilityEvent = (
  sink: MessageSink,
  event: StandardRunEvent | ReadyMessage,
  meta?: Partial<EventMeta>,
) => void

/**
 * Tells the page what happens in a run, one message an event. A sink that isn't open gets nothing; whatever
 * an open one throws reaches the caller.
 */
export function createEmitCompatibilityEvent(
  needs: WireMessagesNeeds,
  toUserFacingRuntimeMessage: (text: string) => string,
): EmitCompatibilityEvent {
  // Asked anew for each event, so a conversation that becomes visible during a run shows up from
  // the next event on. An event that names no conversation counts as visible.
  const isHidden = (event: StandardRunEvent | ReadyMessage) => {
    const conversation = conversationOf(event)
    return conversation !== null && !needs.assistant.isSessionVisible(conversation)
  }
  return (sink, event, meta = {}) => {
    // A missing OPEN counts as 1, the number of a WebSocket's open state: readyState 3 without
    // OPEN ends here, while a sink without readyState goes on.
    if (sink.readyState !== undefined && sink.readyState !== (sink.OPEN ?? 1)) return
    if (!sink.internalProactive && isHidden(event)) return
    const message = toWireMessage(event)
    // Goes by the wire name, so a ready message of this type is reworded too. The message is a new
    // object here, which leaves the caller's event as it was.
    if (message.type === 'claude-error') message.error = toUserFacingRuntimeMessage(String(message.error))
    sink.send(JSON.stringify(mergeMeta(message, meta)))
  }
}

/** The newest id under which the event knows its conversation; an older one may have been hidden since. */
function conversationOf(event: StandardRunEvent | ReadyMessage): string | null {
  const fields: Readonly<Record<string, unknown>> = { ...event }
  const inMessage = isRecord(fields.data) ? fields.data.session_id : null
  // Agent messages carry their id only inside data, and ready messages as sessionId. An empty
  // string stops the search and then counts as no id.
  const id = fields.providerConversationRef ?? inMessage ?? fields.sessionId
  return typeof id === 'string' && id !== '' ? id : null
}

function toWireMessage({ type, ...fields }: StandardRunEvent | ReadyMessage): ReadyMessage {
  // Only own keys count, or a type such as "toString" would find a method that every object
  // inherits.
  if (!Object.hasOwn(wireMessages, type)) return { type, ...fields }
  // The type was taken out of the fields, so a builder that spreads them after its own type can't
  // overwrite the wire name.
  const build = wireMessages[type as RunEventType] as (fields: object) => ReadyMessage
  return build(fields)
}

/**
 * Entries are optional: "run.stage", for one, has none and would go out under that name.
 */
const wireMessages: { [Type in RunEventType]?: (event: RunEventData[Type]) => ReadyMessage } = {
  'conversation.updated': (event) => ({
    type: 'session-created',
    sessionId: event.providerConversationRef,
    originalSessionId: event.originalProviderConversationRef,
    isResumed: event.isResumed,
    isNewSessionFromResume: event.isNewSessionFromResume,
  }),
  'conversation.resumed': (event) => ({
    type: 'session-resumed',
    sessionId: event.providerConversationRef,
  }),
  'assistant.message': ({ data }) => ({ type: 'claude-response', data }),
  'assistant.delta': (event) => ({ type: 'claude-response-delta', ...event }),
  status: (event) => ({ type: 'claude-status', ...event }),
  'run.started': ({ stage }) => ({ type: 'claude-status', data: { stage } }),
  'raw.output': (event) => ({ type: 'claude-output', ...event }),
  'progress.snapshot': ({ data }) => ({ type: 'progress-snapshot', data }),
  'session.title.updated': ({ providerConversationRef: sessionId, displayName }) => ({
    type: 'session-title-updated',
    sessionId,
    displayName,
  }),
  'session.progress.updated': ({ providerConversationRef: sessionId, ...progress }) => ({
    type: 'session-progress-updated',
    sessionId,
    ...progress,
  }),
  'permission.ledger': ({ providerConversationRef: sessionId, data }) => ({
    type: 'permission-ledger',
    sessionId,
    data,
  }),
  error: (event) => ({ type: 'claude-error', ...event }),
  'run.completed': (event) => ({
    type: 'claude-complete',
    exitCode: event.exitCode,
    sessionId: event.providerConversationRef,
    // Callers without a page rely on these keys being there.
    clientRequestId: null,
    isNewSession: event.isNewSession,
    timedOut: event.timedOut === true,
    ...onlyKnown({
      resultSubtype: event.resultSubtype,
      upstreamError: event.upstreamError,
      durationMs: event.durationMs,
      totalCostUsd: event.totalCostUsd,
      numTurns: event.numTurns,
      usage: event.usage,
    }),
  }),
  'run.aborted': (event) => ({ type: 'session-aborted', sessionId: event.providerConversationRef }),
}

/**
 * Drops only null and undefined: { durationMs: 0, totalCostUsd: null } becomes { durationMs: 0 }.
 */
const onlyKnown = (fields: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null && value !== undefined))
