import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { SDKMessage } from '../agentSdk.ts'
import type { BackgroundTask } from './backgroundWork.ts'
import type { DrainWaits } from './drainWaits.ts'
import type { LiveSessionRuntime } from './liveSessionRuntime.ts'
import type { AgentFrame, AutonomousTurn, FrameRoute } from './liveTurnRouter.ts'
import type { BridgeImplementations, SessionBridges } from './sessionBridges.ts'

export interface SinkContext<Context> {
  runtime: LiveSessionRuntime<Context>
  /** Names the process, for what has to be told apart from its successor's. */
  processEpoch: string
  /** Of the last turn, which has ended. */
  turnContext: Context | null
}

export interface AutonomousContext<Context> extends SinkContext<Context> {
  autonomous: AutonomousTurn | null
  /** True for the first frame of a turn. */
  autonomousStarted: boolean
}

export interface ProcessClosed<Context> extends SinkContext<Context> {
  reason: string
  /** What it was still working on. */
  orphanedBackground: readonly BackgroundTask[]
}

/** Takes what an agent says while no run listens. */
export interface BackgroundSink<Context> {
  onTaskFact?(message: SDKMessage, context: SinkContext<Context>): unknown
  onAutonomousMessage?(message: SDKMessage, context: AutonomousContext<Context>): unknown
  onAutonomousResult?(message: SDKMessage, context: AutonomousContext<Context>): unknown
  onProcessClosed?(closed: ProcessClosed<Context>): unknown
}

export interface BackgroundTurnOptions<Context> {
  handler: (message: SDKMessage) => unknown
  turnContext?: Context | null
  /** Tool calls of the agent's own turns pass the decisions of this run. */
  bridgeImpls?: Partial<BridgeImplementations> | null
}

/** A run whose reply has ended and that listens on. */
export interface BackgroundBinding {
  readonly handler: (message: SDKMessage) => unknown
  readonly attachedAt: number
  readonly boundBridges: boolean
}

interface Options<Context> {
  log: Log
  now: () => number
  bridges: SessionBridges
  sink: BackgroundSink<Context>
  drainWaits: DrainWaits
  context(turnContext: Context | null): SinkContext<Context>
}

/** Where the frames go that belong to no running turn of the host: to one place, and never to an ended turn. */
export class BackgroundFrames<Context> {
  readonly idleMessages = new IdleMessages()
  private readonly options: Options<Context>
  private binding: BackgroundBinding | null = null
  /** Of the latest turn. It outlives it: whatever comes later was begun there. */
  private turnContext: Context | null = null

  constructor(options: Options<Context>) {
    this.options = options
  }

  get isAttached(): boolean {
    return this.binding !== null
  }

  rememberTurn(turnContext: Context | null | undefined): void {
    this.turnContext = turnContext ?? this.turnContext
  }

  attach({ handler, turnContext, bridgeImpls }: BackgroundTurnOptions<Context>): BackgroundBinding {
    const { bridges, now } = this.options
    this.rememberTurn(turnContext)
    if (bridgeImpls) bridges.bind(bridgeImpls)
    this.binding = { handler, attachedAt: now(), boundBridges: Boolean(bridgeImpls) }
    return this.binding
  }

  detach(binding: BackgroundBinding | null): void {
    if (!binding || this.binding !== binding) return
    this.binding = null
    if (binding.boundBridges) this.options.bridges.reset()
  }

  async take(message: AgentFrame, route: FrameRoute): Promise<void> {
    if (message.type === 'command_lifecycle' || route.kind === 'session_state') return
    const isForSomebody =
      route.kind === 'task_fact' || route.kind === 'autonomous' || route.kind === 'autonomous_result'
    if (isForSomebody && this.binding) return this.deliver(this.binding, message)

    this.idleMessages.note(message, this.options.now())
    const { sink } = this.options
    const context = this.options.context(this.turnContext)
    if (route.kind === 'task_fact') await this.tell('onTaskFact', () => sink.onTaskFact?.(message, context))
    if (route.kind === 'autonomous' || route.kind === 'autonomous_result') {
      const { kind, autonomous, autonomousStarted } = route
      const method = kind === 'autonomous' ? 'onAutonomousMessage' : 'onAutonomousResult'
      await this.tell(method, () => sink[method]?.(message, { ...context, autonomous, autonomousStarted }))
    }
  }

  close(reason: string, orphanedBackground: readonly BackgroundTask[]): void {
    this.binding = null
    const { sink, context } = this.options
    void this.tell('onProcessClosed', () =>
      sink.onProcessClosed?.({ ...context(this.turnContext), reason, orphanedBackground }),
    )
  }

  private async deliver(binding: BackgroundBinding, message: SDKMessage): Promise<void> {
    try {
      await binding.handler(message)
    } catch (error) {
      this.options.log.warn('[LiveSession] background turn handler failed, detached', messageOf(error))
      this.detach(binding)
      this.options.drainWaits.finishAll({ drained: false, reason: 'handler_error', error })
    }
  }

  private async tell(method: keyof BackgroundSink<Context>, call: () => unknown): Promise<void> {
    try {
      await call()
    } catch (error) {
      const failure = method === 'onProcessClosed' ? 'background sink close failed' : 'background sink failed'
      this.options.log.warn(`[LiveSession] ${failure}`, method, messageOf(error))
    }
  }
}

const IDLE_BUFFER_LIMIT = 20

export interface IdleMessage {
  at: number
  type: string
  subtype: string | null
  sessionId: string | null
}

/** The latest frames that belonged to no turn, for diagnostics: what they were, never what they said. */
export class IdleMessages {
  count = 0
  readonly latest: IdleMessage[] = []

  note(message: AgentFrame, at: number): void {
    this.count += 1
    if (this.latest.length === IDLE_BUFFER_LIMIT) this.latest.shift()
    this.latest.push({
      at,
      type: message.type,
      subtype: ('subtype' in message && message.subtype) || null,
      sessionId: ('session_id' in message && message.session_id) || null,
    })
  }
}
