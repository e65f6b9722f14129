import { isRecord } from '../../../../contracts/isRecord.ts'
import type { UpstreamFailure } from '../../../../contracts/models/upstreamFailure.ts'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { SDKMessage } from '../../live/agentSdk.ts'
import type { ProgressCapabilities, ProgressSnapshot } from '../../progress/index.ts'
import { fieldsOf } from './fieldsOf.ts'

type Ref = string | null

/** What the page's status line shows. */
export interface RunStatusData {
  message: string
  /** A passing line, which the next one replaces. */
  live?: boolean
  can_interrupt?: boolean
  phase?: string
  stage?: string
  waiting_for_user?: boolean
  toolSilence?: boolean
  silenceMs?: number
  technicalDetails?: unknown
  backgroundTaskCount?: number
}

/** A piece of a text that is being written. */
export interface StreamedText {
  /** Names the text among all of the conversation. */
  blockKey: string
  text: string
  /** The piece stands in the place of all that came before of this text; an empty one takes it back. */
  replaces?: boolean
  /** The text before it was cut off in the middle, and goes on here. */
  continues?: boolean
}

/** What happens in a run, by the names under which the pipeline reports it. */
export interface RunEventData {
  /** The agent has a session that differs from the one the run began with. */
  'conversation.updated': {
    conversationId: Ref
    providerConversationRef: string
    originalProviderConversationRef: Ref
    isResumed: boolean
    isNewSessionFromResume: boolean
  }
  'conversation.resumed': { conversationId: Ref; providerConversationRef: string }
  /** Also the agent's messages that carry tool results. */
  'assistant.message': { data: SDKMessage }
  /** Streamed text of a message, for pages that asked for it. */
  'assistant.delta': { providerConversationRef: Ref; data: StreamedText }
  status: { providerConversationRef: Ref; data: RunStatusData }
  'raw.output': { providerConversationRef: Ref; data: string }
  error: { providerConversationRef: Ref; error: string; code?: string | undefined }
  'progress.snapshot': { data: ProgressSnapshot }
  'session.title.updated': { providerConversationRef: string; displayName: string }
  'session.progress.updated': {
    providerConversationRef: string
    projectName: Ref
    progressSentence: string
    progressUpdatedAt: string
  }
  /** What the user has allowed for the rest of the session. */
  'permission.ledger': {
    providerConversationRef: Ref
    data: { reason: string; grants: readonly unknown[] }
  }
  /** Nobody was there to allow it. Told in the words in which a user would have been asked. */
  'operation.refused': { providerConversationRef: Ref; operation: string }
  'run.completed': {
    providerConversationRef: Ref
    exitCode: number
    isNewSession: boolean
    timedOut?: boolean
    resultSubtype?: string | null
    upstreamError?: UpstreamFailure | null
    /** Calls that were refused because nobody was there to allow them. */
    unansweredCalls?: number | undefined
  } & RunFigures
  'run.aborted': { providerConversationRef: Ref }
  'run.started': RunStageData
  'run.stage': RunStageData
  'run.finished': RunStageData
}

/** What a run has taken, as far as it is known. */
export interface RunFigures {
  durationMs?: number | null
  totalCostUsd?: number | null
  numTurns?: number | null
  usage?: object | null
}

/** Stays inside the server. */
export interface RunStageData {
  stage: string
  runId?: Ref
  conversationId?: Ref
  runtimeMode?: Ref
  data?: object
}

export type RunEventType = keyof RunEventData

export type StandardRunEvent<Type extends RunEventType = RunEventType> = {
  [Each in Type]: { type: Each } & RunEventData[Each]
}[Type]

/** A message that is ready for the page, such as those of the conversation's room. */
export interface ReadyMessage {
  type: string
  [field: string]: unknown
}

/** Of which run, page tab, workspace and employee a message tells; added to every message of a run. */
export interface EventMeta {
  capabilities: ProgressCapabilities | null | undefined
  runId: string | null | undefined
  clientRequestId: string | null
  clientInstanceId: string | null
  /** The workspace key. */
  projectName: string | null
  projectDisplayName: string | null
  conversationId: string | null
  backend: string | null
  jobId: string | null
  /** An employee's id, "none", or nothing for whoever is responsible. */
  requestedEmployeeId: string | null
  employeeId: string | null
  employeeName: string | null
  employeeInjectedBy: 'explicit' | 'default' | null
  /** Of the directive that this turn works by. */
  employeeDirectiveVersion: number | null
}

export function buildMeta(meta: Partial<EventMeta>): EventMeta {
  return {
    capabilities: meta.capabilities,
    runId: meta.runId,
    clientRequestId: meta.clientRequestId ?? null,
    clientInstanceId: meta.clientInstanceId ?? null,
    projectName: meta.projectName ?? null,
    projectDisplayName: meta.projectDisplayName ?? null,
    conversationId: meta.conversationId ?? null,
    backend: meta.backend ?? null,
    jobId: meta.jobId ?? null,
    requestedEmployeeId: meta.requestedEmployeeId ?? null,
    employeeId: meta.employeeId ?? null,
    employeeName: meta.employeeName ?? null,
    employeeInjectedBy: meta.employeeInjectedBy ?? null,
    employeeDirectiveVersion: meta.employeeDirectiveVersion ?? null,
  }
}

type Message = Readonly<Record<string, unknown>>

/** The message with whatever it doesn't say itself; only the capabilities are always the run's. */
export function mergeMeta(message: Message, { capabilities, ...meta }: Partial<EventMeta>): Message {
  const missing = Object.entries(meta).filter(([name, value]) => isKnown(value) && !isKnown(message[name]))
  return { ...message, ...Object.fromEntries(missing), ...(capabilities && { capabilities }) }
}

const isKnown = (value: unknown) => value !== null && value !== undefined

/** Whatever takes the messages of a run: a page's socket, what delivers to all pages of a user, a collector. */
export interface MessageSink {
  send(message: string): unknown
  /** Without a state it always takes messages. */
  readonly readyState?: number | undefined
  readonly OPEN?: number | undefined
  /** Takes the messages of a duty that works in the background, where no page sees them. */
  readonly internalProactive?: boolean | undefined
}

/** Where a run reports to. It has the shape of a socket and a side channel that stays inside the server. */
export interface RunEventSink extends MessageSink {
  readonly OPEN: number
  readonly internalProactive: boolean
  readonly conversationId: string | null
  /** Completes the event, hands it to the consumer, if there is one, and answers it. */
  emitRuntimeEvent(event: RuntimeEvent): RuntimeEvent
  readonly rawSocket: MessageSink | null
}

export interface RuntimeEvent extends Partial<RunStageData> {
  type?: string
}

export interface RunEventSinkMeta {
  conversationId?: string | null
  runId?: string | null
  runtimeMode?: string | null
  onRuntimeEvent?: (event: RuntimeEvent) => void
}

export function createRunEventSink(socket?: MessageSink | null, meta: RunEventSinkMeta = {}): RunEventSink {
  return {
    OPEN: socket?.OPEN ?? 1,
    get readyState() {
      return socket?.readyState
    },
    internalProactive: socket?.internalProactive === true,
    conversationId: meta.conversationId ?? null,
    rawSocket: socket ?? null,
    send: (message) => socket?.send(message),
    emitRuntimeEvent(event) {
      const complete = {
        type: 'run.event',
        ...event,
        runId: event.runId ?? meta.runId ?? null,
        conversationId: event.conversationId ?? meta.conversationId ?? null,
        runtimeMode: event.runtimeMode ?? meta.runtimeMode ?? null,
      }
      try {
        meta.onRuntimeEvent?.(complete)
      } catch {
        // Whoever watches a run can't stop it.
      }
      return complete
    },
  }
}

export function isRunEventSink(value: unknown): value is RunEventSink {
  const { send, emitRuntimeEvent } = (value ?? {}) as Partial<RunEventSink>
  return typeof send === 'function' && typeof emitRuntimeEvent === 'function'
}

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
  const isHidden = (event: StandardRunEvent | ReadyMessage) => {
    const conversation = conversationOf(event)
    return conversation !== null && !needs.assistant.isSessionVisible(conversation)
  }
  return (sink, event, meta = {}) => {
    if (sink.readyState !== undefined && sink.readyState !== (sink.OPEN ?? 1)) return
    if (!sink.internalProactive && isHidden(event)) return
    const message = toWireMessage(event)
    if (message.type === 'claude-error') message.error = toUserFacingRuntimeMessage(String(message.error))
    sink.send(JSON.stringify(mergeMeta(message, meta)))
  }
}

/** What a page has to be told on behalf of a run. */
interface TellingRun {
  readonly sink: MessageSink
  readonly meta: EventMeta
  readonly conversationId: string
  readonly sessionId: string | null
}

/** Tells the page of a run something. A page that can't be told costs the run nothing. */
export type TellPage = (run: TellingRun, event: StandardRunEvent | ReadyMessage) => void

export const createTellPage =
  (log: Log, emitCompatibilityEvent: EmitCompatibilityEvent): TellPage =>
  (run, event) => {
    try {
      emitCompatibilityEvent(run.sink, event, run.meta)
    } catch (error) {
      const { conversationId, sessionId: providerConversationRef } = run
      const facts = { conversationId, providerConversationRef, type: event.type, error: messageOf(error) }
      log.warn('[AgentDiag] The page could not be told:', facts)
    }
  }

/** The newest id under which the event knows its conversation; an older one may have been hidden since. */
function conversationOf(event: StandardRunEvent | ReadyMessage): string | null {
  const fields: Readonly<Record<string, unknown>> = { ...event }
  const inMessage = isRecord(fields.data) ? fields.data.session_id : null
  const id = fields.providerConversationRef ?? inMessage ?? fields.sessionId
  return typeof id === 'string' && id !== '' ? id : null
}

function toWireMessage({ type, ...fields }: StandardRunEvent | ReadyMessage): ReadyMessage {
  if (!Object.hasOwn(wireMessages, type)) return { type, ...fields }
  const build = wireMessages[type as RunEventType] as (fields: object) => ReadyMessage
  return build(fields)
}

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
  'operation.refused': ({ providerConversationRef: sessionId, operation }) => ({
    type: 'operation-refused',
    sessionId,
    operation,
  }),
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
      unansweredCalls: event.unansweredCalls,
      durationMs: event.durationMs,
      totalCostUsd: event.totalCostUsd,
      numTurns: event.numTurns,
      usage: event.usage,
    }),
  }),
  'run.aborted': (event) => ({ type: 'session-aborted', sessionId: event.providerConversationRef }),
}

const onlyKnown = (fields: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null && value !== undefined))

/**
 * What one run has cost in US dollars, from the agent's result. The engine's own figure adds up over the
 * whole session; where the run's share has been worked out, it counts, even when it came out as unknown.
 */
export function getSdkRunCost(result: unknown): number | null {
  const fields = fieldsOf(result)
  const cost = 'run_cost_usd' in fields ? fields.run_cost_usd : (fields.total_cost_usd ?? fields.totalCostUsd)
  return typeof cost === 'number' ? cost : null
}
