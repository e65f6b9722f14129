import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { SDKMessage, SDKResultMessage, SDKUserMessage } from '../agentSdk.ts'
import type { BackgroundFrames } from './backgroundFrames.ts'
import type { DrainWaits } from './drainWaits.ts'
import type { LiveSessionOptions } from './liveSessionRuntime.ts'
import type { AgentFrame, FrameRoute, LiveTurnRouter } from './liveTurnRouter.ts'
import type { TurnSlot } from './turnSlot.ts'
import type { WorkStops } from './workStops.ts'

/** How a turn has ended; without a result when it was called off before the agent began with it. */
export type TurnEnd =
  { type: 'result'; message: SDKResultMessage } | { type: 'result'; message: null; cancelled: true }

export interface HostTurnOptions<Context> {
  turnContext: Context | null
  /** Gets every frame of the turn; the next one waits for it. */
  handler: (message: SDKMessage) => unknown
  /** Until it settles, the conversation's next turn may not write. */
  hostBoundary: PromiseLike<unknown> | null
}

/** One turn of the host in a live session. */
export interface HostTurn<Context = unknown> extends HostTurnOptions<Context> {
  readonly startedAt: number
  readonly done: Promise<TurnEnd>
  isBoundaryPending: boolean
  settled: boolean
  /** Words of the user that were added while it ran. */
  steerCount: number
  resolve(end: TurnEnd): void
  reject(error: unknown): void
}

export function createHostTurn<Context>(
  options: HostTurnOptions<Context>,
  startedAt: number,
): HostTurn<Context> {
  const { promise: done, resolve, reject } = Promise.withResolvers<TurnEnd>()
  // Its run may have left already; a closed session must not end the server.
  done.catch(() => {})
  const isBoundaryPending = options.hostBoundary !== null
  return { ...options, startedAt, done, isBoundaryPending, settled: false, steerCount: 0, resolve, reject }
}

export interface DispatchOptions<Context> extends Partial<HostTurnOptions<Context>> {
  handler: HostTurnOptions<Context>['handler']
  /** None for a message that stands in the input already; then its id is given. */
  userMessage?: SDKUserMessage | null
  userMessageUuid?: string | null
}

export type SteerOutcome =
  | { ok: true; reason: null; steerCount: number }
  | { ok: false; reason: 'closed' | 'no_active_turn' | 'invalid_message' | 'input_refused' }

interface Session<Context> extends Pick<LiveSessionOptions<Context>, 'sdkQuery' | 'inputQueue' | 'bridges'> {
  log: Log
  now: () => number
  router: LiveTurnRouter
  slot: TurnSlot
  drainWaits: DrainWaits
  stops: WorkStops
  background: BackgroundFrames<Context>
  touch(): void
  close(reason: string): unknown
  endOfStream(error?: unknown): void
}

/** The turns of the host in one agent process, and the reader of its stream. */
export class HostTurns<Context> {
  current: HostTurn<Context> | null = null
  count = 0
  private readonly session: Session<Context>
  private isPumping = false

  constructor(session: Session<Context>) {
    this.session = session
  }

  dispatch(given: DispatchOptions<Context>): Promise<TurnEnd> {
    const { router, slot, stops, background, inputQueue } = this.session
    const { handler, turnContext = null, hostBoundary = null, userMessage } = given
    if (typeof handler !== 'function') throw new TypeError('dispatchTurn: handler 必须是函数')
    const turn = createHostTurn({ handler, turnContext, hostBoundary }, this.session.now())
    slot.occupy(turn)
    const boundarySettled = () => slot.boundarySettled(turn)
    hostBoundary?.then(boundarySettled, boundarySettled)
    this.current = turn
    stops.hostTurnBegan()
    background.rememberTurn(turnContext)
    router.beginTurn({ uuid: userMessage?.uuid ?? given.userMessageUuid ?? null })
    this.session.touch()
    try {
      if (userMessage) inputQueue.push(userMessage)
    } catch (error) {
      this.settle(turn, () => turn.reject(error))
      this.session.close('input_queue_push_failed')
    }
    // Not earlier, so that there is somebody for the first frame.
    if (!this.isPumping) void this.pump()
    return turn.done
  }

  /** Adds words of the user to the running turn; outside of one they would begin a turn for nobody. */
  steer(message: SDKUserMessage): SteerOutcome {
    const { current } = this
    if (this.isClosed()) return { ok: false, reason: 'closed' }
    if (!current) return { ok: false, reason: 'no_active_turn' }
    if (message?.type !== 'user') return { ok: false, reason: 'invalid_message' }
    try {
      this.session.inputQueue.push(message)
    } catch (error) {
      this.session.log.warn('[LiveSession] words for the running turn refused', messageOf(error))
      return { ok: false, reason: 'input_refused' }
    }
    if (message.uuid) this.session.router.steerTurn(message.uuid)
    current.steerCount += 1
    return { ok: true, reason: null, steerCount: current.steerCount }
  }

  /** Takes the current turn away from a session that ends; it fails with the given error. */
  abandon(error: unknown): void {
    const { current } = this
    this.current = null
    if (!current || current.settled) return
    current.settled = true
    current.reject(error)
  }

  /** The only reader. It goes on after a result, because the frames of the next turn follow. */
  private async pump(): Promise<void> {
    this.isPumping = true
    const { sdkQuery, endOfStream } = this.session
    try {
      for await (const message of sdkQuery) {
        if (!this.isClosed()) await this.take(message)
        if (this.isClosed()) return
      }
      endOfStream()
    } catch (error) {
      endOfStream(error)
    }
  }

  private async take(message: AgentFrame): Promise<void> {
    const { router, slot, drainWaits, stops, background } = this.session
    this.session.touch()
    const route = router.classify(message)
    const { current } = this
    if (route.kind === 'turn_cancelled') {
      if (current) {
        this.settle(current, () => current.resolve({ type: 'result', message: null, cancelled: true }))
      }
    } else if (current && isOfHostTurn(route)) await this.deliver(current, message as SDKMessage)
    else {
      if ('autonomousStarted' in route && route.autonomousStarted) stops.ownTurnStarted()
      await background.take(message, route)
    }
    drainWaits.check()
    slot.handOffAfterAutonomous()
  }

  private async deliver(turn: HostTurn<Context>, message: SDKMessage): Promise<void> {
    try {
      await turn.handler(message)
      if (message.type === 'result') this.settle(turn, () => turn.resolve({ type: 'result', message }))
    } catch (error) {
      // No session is left with half a turn.
      this.settle(turn, () => turn.reject(error))
      this.session.close('handler_error')
    }
  }

  private settle(turn: HostTurn<Context>, finish: () => void): void {
    if (turn.settled) return
    const { router, slot, bridges, touch } = this.session
    turn.settled = true
    // First of all, so that no later frame can land in it.
    this.current = null
    router.endTurn()
    slot.vacate(turn)
    bridges.reset()
    this.count += 1
    touch()
    finish()
  }

  private isClosed(): boolean {
    return this.session.slot.state === 'closed'
  }
}

function isOfHostTurn(route: FrameRoute): boolean {
  return route.kind === 'task_fact'
    ? route.target === 'turn'
    : route.kind === 'turn' || route.kind === 'turn_result'
}
