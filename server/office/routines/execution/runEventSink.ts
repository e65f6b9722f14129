import type { UpstreamFailure } from '../../../../contracts/models/upstreamFailure.ts'
import { toUserFacingRuntimeMessage } from '../../../agent/runs/agentErrors.ts'
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'
import type { RunStore } from '../store/runStore.ts'
import type { ToolLoopDetector, ToolLoopTrip } from './toolLoopDetector.ts'

type Event = Record<string, unknown>

export interface RunEventSinkOptions {
  /** Without one there is no row to write the session to. */
  runStore?: Pick<RunStore, 'getRun' | 'updateConversationId' | 'appendEvent'> | null
  runId?: string | null
  /** Once for each session that the turn begins. */
  onSessionCreated?: ((sessionId: string) => void) | undefined
  /** Every event, after the sink has taken it in. */
  onEvent?: ((event: Event) => void) | undefined
  /** The run's own, which goes from turn to turn. */
  loopDetector?: ToolLoopDetector | null
  /** For a conversation that its user doesn't see yet: no other sink hears of it. */
  internalProactive?: boolean
}

/**
 * Listens to one turn that no page follows, and keeps what decides how it has ended. What the agent did on the way
 * stands in its transcript. The row learns of the session at once: that is how people find their way to it.
 */
export class RunEventSink {
  /** May be set before the turn: to the session that is resumed, or to an id of our own for a new one. */
  conversationId: string | null = null
  /** What the agent has said, narration included. */
  text = ''
  /** What it has said last, without anything before a later step. */
  finalText = ''
  streamError: Error | null = null
  aborted = false
  exitCode: number | null = null
  resultSubtype: string | null = null
  upstreamError: UpstreamFailure | null = null
  /** Calls that were refused because nobody was there to allow them. */
  unansweredCalls = 0
  loopTrip: ToolLoopTrip | null = null
  readonly loopDetector: ToolLoopDetector | null
  readonly internalProactive: boolean
  /** Whether the agent has said in which session it works. */
  hasSession = false
  /** Both are set while somebody watches over the turn. */
  onLoopDetected: (() => void) | null = null
  onSession: ((sessionId: string) => void) | null = null
  readonly #options: RunEventSinkOptions
  readonly #created = new Set<string>()
  readonly #refused = new Set<string>()

  constructor(options: RunEventSinkOptions = {}) {
    this.#options = options
    this.loopDetector = options.loopDetector ?? null
    this.internalProactive = options.internalProactive ?? false
  }

  /** What was not carried out because nobody was there to allow it, each once, in the words of its card. */
  get refusedOperations(): string[] {
    // Some tools refuse by themselves, and only count it.
    if (this.#refused.size === 0 && this.unansweredCalls > 0) return ['需要有人在场才能做的操作']
    return [...this.#refused]
  }

  /** Whether the run was stopped, as far as its row tells. */
  get isCanceled(): boolean {
    const { runStore, runId } = this.#options
    return Boolean(runStore && runId) && runStore?.getRun(runId!)?.status === 'canceled'
  }

  send(raw: unknown): void {
    const event = typeof raw === 'string' ? parseJson(raw) : raw
    if (!isJsonObject(event)) return
    this.#take(event)
    try {
      this.#options.onEvent?.(event)
    } catch {
      // Whoever listens can't stop the turn.
    }
  }

  #take(event: Event): void {
    const { type } = event
    const sessionId = textIn(event, 'sessionId')
    if (type === 'session-created' && sessionId) this.#enter(sessionId, true)
    if (type === 'session-resumed' && sessionId) this.#enter(sessionId, false)
    if (type === 'claude-response') this.#hear(event.data)
    if (type === 'session-aborted') this.aborted = true
    if (type === 'operation-refused') this.#refused.add(String(event.operation))
    if (type === 'claude-error') {
      const message = toUserFacingRuntimeMessage(textIn(event, 'error') ?? '')
      this.streamError = new AppError(textIn(event, 'code') ?? 'RUN_FAILED', message)
    }
    if (type === 'claude-complete') {
      this.exitCode = typeof event.exitCode === 'number' ? event.exitCode : null
      this.resultSubtype = textIn(event, 'resultSubtype')
      this.upstreamError = isJsonObject(event.upstreamError)
        ? (event.upstreamError as unknown as UpstreamFailure)
        : null
      this.unansweredCalls = Number(event.unansweredCalls) || 0
    }
  }

  #enter(sessionId: string, isNew: boolean): void {
    const { runStore, runId, onSessionCreated } = this.#options
    const isKnown = this.hasSession && this.conversationId === sessionId
    this.conversationId = sessionId
    this.hasSession = true
    if (!isKnown) {
      if (runStore && runId) {
        runStore.updateConversationId(runId, sessionId)
        runStore.appendEvent(runId, isNew ? 'session-created' : 'session-resumed', sessionId)
      }
      this.onSession?.(sessionId)
    }
    if (!isNew || this.#created.has(sessionId)) return
    this.#created.add(sessionId)
    onSessionCreated?.(sessionId)
  }

  #hear(message: unknown): void {
    const isOfTurnItself = isJsonObject(message) && !message.parent_tool_use_id
    const text = isOfTurnItself ? extractTextFromEngineMessage(message) : ''
    if (text.trim()) {
      this.text = this.text ? `${this.text}\n\n${text}` : text
      this.finalText = text
    }
    const trip = this.loopDetector?.observe(message)
    if (!trip) return
    this.loopTrip = trip
    this.onLoopDetected?.()
  }
}

/** What the agent says in one message; what its tools answer is none of it. */
export function extractTextFromEngineMessage(message: unknown): string {
  if (!isJsonObject(message) || message.type === 'user') return ''
  const content = (isJsonObject(message.message) ? message.message.content : undefined) ?? message.content
  if (typeof content === 'string') return content
  if (Array.isArray(content)) {
    const texts = content.filter(isJsonObject).filter(({ type }) => type === 'text')
    return texts.map(({ text }) => (typeof text === 'string' ? text : '')).join('')
  }
  return typeof message.text === 'string' ? message.text : ''
}

const textIn = (event: Event, name: string): string | null => {
  const value = event[name]
  return typeof value === 'string' && value !== '' ? value : null
}
