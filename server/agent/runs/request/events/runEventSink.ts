import type { RunStageData } from './runEvent.ts'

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
