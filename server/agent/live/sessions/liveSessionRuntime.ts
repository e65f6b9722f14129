import { randomUUID } from 'node:crypto'
import { messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import type { Query, SDKMessage, SDKUserMessage, SpawnedProcess } from '../agentSdk.ts'
import { diffFingerprints, type Fingerprint } from '../fingerprint.ts'
import { escalateChildTermination, FORCE_KILL_DELAY_MS } from '../processes/escalateChildTermination.ts'
import {
  type BackgroundBinding,
  BackgroundFrames,
  type BackgroundSink,
  type BackgroundTurnOptions,
  type IdleMessages,
} from './backgroundFrames.ts'
import { type DrainOutcome, type DrainWaitOptions, DrainWaits } from './drainWaits.ts'
import { agentExited, closedForTurns, closedUnderTurn, streamEnded } from './errors.ts'
import {
  type DispatchOptions,
  type HostTurn,
  HostTurns,
  type SteerOutcome,
  type TurnEnd,
} from './hostTurns.ts'
import { LiveTurnRouter } from './liveTurnRouter.ts'
import type { PushQueue } from './pushQueue.ts'
import {
  type AppliedReconcile,
  applyReconcile,
  type ControlOperations,
  type LiveSessionControlState,
  planReconcile,
  type ReconcilePlan,
} from './reconcile.ts'
import type { SessionBridges } from './sessionBridges.ts'
import { TurnSlot } from './turnSlot.ts'
import { WorkStops } from './workStops.ts'

/** The agent's stream and what it can be told meanwhile. Whoever needs a missing operation says so. */
export type AgentQuery = AsyncIterable<SDKMessage> &
  ControlOperations &
  Partial<Pick<Query, 'interrupt' | 'stopTask'>>

export interface LiveSessionOptions<Context> {
  sdkQuery: AgentQuery
  /** The stream's prompt. */
  inputQueue: PushQueue<SDKUserMessage>
  bridges: SessionBridges
  /** What the process has fixed with its start, and what else it was started with. */
  identity: Fingerprint
  controlState: LiveSessionControlState
  /** The agent's session, when it is known already. */
  providerConversationRef?: string | null
  conversationId?: string | null
  childProcess?: SpawnedProcess | null
  forceKillDelayMs?: number
  sink?: BackgroundSink<Context>
  /** Names the process; without one it gets a random name. */
  processEpoch?: string | null
  onClosed?(closed: { runtime: LiveSessionRuntime<Context>; reason: string }): void
}

/**
 * One agent process that is kept alive for the turns of one conversation. Only one turn writes into it at a
 * time, and each frame of its stream goes to exactly one place. It saves starting the agent again and nothing
 * more: whenever it can't serve a turn, the caller starts a process of its own.
 */
export interface LiveSessionRuntime<Context = unknown>
  extends Pick<
      TurnSlot,
      'tryReserve' | 'waitForTurnSlot' | 'releaseTurnSlot' | 'releaseReservation' | 'markIdle'
    >,
    Pick<WorkStops, 'interruptCurrentTurn' | 'stopTask' | 'stopAllWork'> {
  readonly state: TurnSlot['state']
  readonly bridges: SessionBridges
  readonly providerConversationRef: string | null
  readonly process: SpawnedProcess | null
  /** What the process was told last. */
  readonly control: LiveSessionControlState
  readonly currentTurn: HostTurn<Context> | null
  /** How many have ended. */
  readonly turnCount: number
  readonly ageMs: number
  readonly lastActivityAt: number | null
  readonly lastAbortInterrupt: WorkStops['lastAbortInterrupt']
  readonly idleMessageCount: number
  readonly idleMessages: IdleMessages['latest']
  readonly hasActiveTurn: boolean
  /** Also while a run listens on after its reply. */
  readonly hasHostActivity: boolean
  /** The agent runs a turn that the host hasn't asked for. */
  readonly autonomousActive: boolean
  readonly hasBackgroundWork: boolean
  isClosed(): boolean
  isBackgroundDrained(): boolean
  backgroundTasks: LiveTurnRouter['activeBackground']
  unansweredWords: LiveTurnRouter['unansweredWords']
  bindProviderConversationRef(ref: string): void

  /** Begins a turn and answers its end. Fails at once when the caller doesn't own the slot. */
  dispatchTurn(options: DispatchOptions<Context>): Promise<TurnEnd>
  /** Adds words of the user to the running turn. */
  pushInput(message: SDKUserMessage): SteerOutcome
  /** Lets a run listen on after its reply. None when a turn runs or the session is closed. */
  attachBackgroundTurn(options: BackgroundTurnOptions<Context>): BackgroundBinding | null
  detachBackgroundTurn(binding: BackgroundBinding | null): void
  waitForBackgroundDrain(options?: DrainWaitOptions): Promise<DrainOutcome>
  /** True for a turn of the agent's own from which nothing has been heard for so long. */
  isStuck(silenceMs: number): boolean

  /** The first thing in which only another process could serve; none when this one can. */
  diffIdentity(wanted: Fingerprint): string | null
  planReconcile(desired: Partial<LiveSessionControlState>): ReconcilePlan
  applyReconcile(plan: ReconcilePlan): Promise<AppliedReconcile>

  /** Ends the session and its process. False when that was done already. */
  close(reason?: string): boolean
}

/** How long the last words of an agent that has ended may take to arrive. */
const LAST_WORDS_MS = 2000
/** While a tool runs, the agent gives a sign every half minute; below this nobody calls it stuck. */
const SHORTEST_SILENCE_MS = 60_000

export function createLiveSessionRuntime<Context>(
  options: LiveSessionOptions<Context>,
  { log, now }: { log: Log; now: () => number },
): LiveSessionRuntime<Context> {
  const { sdkQuery, inputQueue, bridges, identity, childProcess, conversationId = null } = options
  const forceKillDelayMs = options.forceKillDelayMs || FORCE_KILL_DELAY_MS
  const processEpoch = options.processEpoch ?? randomUUID()
  const createdAt = now()
  let providerConversationRef = options.providerConversationRef ?? null
  let control = options.controlState
  let lastActivityAt: number | null = null
  let exit: Error | null = null
  let lastWordsTimer: NodeJS.Timeout | undefined

  const touch = () => {
    lastActivityAt = now()
  }
  const isClosed = () => slot.state === 'closed'
  const router = new LiveTurnRouter({ now })
  const slot = new TurnSlot({ now, isOwnTurnRunning: () => router.autonomousActive })
  const drainWaits = new DrainWaits(router, now)
  const background = new BackgroundFrames<Context>({
    log,
    now,
    bridges,
    drainWaits,
    sink: options.sink ?? {},
    context: (turnContext) => ({ runtime, processEpoch, turnContext }),
  })
  const stops = new WorkStops({
    sdkQuery,
    router,
    drainWaits,
    forceKillDelayMs,
    now,
    touch,
    isClosed,
    close,
    currentTurn: () => turns.current,
  })
  const turns = new HostTurns<Context>({
    sdkQuery,
    inputQueue,
    bridges,
    router,
    slot,
    drainWaits,
    stops,
    background,
    log,
    now,
    touch,
    close,
    endOfStream,
  })

  function close(reason = 'closed'): boolean {
    if (isClosed()) return false
    clearTimeout(lastWordsTimer)
    slot.close()
    background.close(reason, router.activeBackground())
    router.reset()
    drainWaits.finishAll({ drained: false, reason: 'closed' })
    bridges.reset()
    inputQueue.end()
    escalateChildTermination(childProcess, { forceKillDelayMs })
    turns.abandon(closedUnderTurn(reason))
    const { turnCount, idleMessageCount } = runtime
    log.info('[LiveSession] closed', { providerConversationRef, reason, turnCount, idleMessageCount })
    try {
      options.onClosed?.({ runtime, reason })
    } catch (error) {
      log.warn('[LiveSession] close callback failed', messageOf(error))
    }
    return true
  }

  function endOfStream(error: unknown): void {
    if (isClosed()) return
    turns.abandon(exit ?? error ?? streamEnded())
    close(exit || error ? 'pump_error' : 'stream_ended')
  }

  function childExited(exitCode: number | null, signal: NodeJS.Signals | null): void {
    if (isClosed()) return
    const { state, hasActiveTurn, turnCount } = runtime
    log.error('[LiveSession] 子进程在会话活跃期间退出', {
      providerConversationRef,
      conversationId,
      state,
      exitCode,
      signal,
      hasActiveTurn,
      turnCount,
      pid: (childProcess as { pid?: number }).pid,
    })
    exit = agentExited({ exitCode, signal })
    // A result may still be on its way.
    if (runtime.hasHostActivity) lastWordsTimer = setTimeout(endOfStream, LAST_WORDS_MS)
    else endOfStream(exit)
  }

  const runtime: LiveSessionRuntime<Context> = {
    bridges,
    get state() {
      return slot.state
    },
    get providerConversationRef() {
      return providerConversationRef
    },
    process: childProcess ?? null,
    get control() {
      return control
    },
    get currentTurn() {
      return turns.current
    },
    get turnCount() {
      return turns.count
    },
    get ageMs() {
      return now() - createdAt
    },
    get lastActivityAt() {
      return lastActivityAt
    },
    get lastAbortInterrupt() {
      return stops.lastAbortInterrupt
    },
    get idleMessageCount() {
      return background.idleMessages.count
    },
    get idleMessages() {
      return background.idleMessages.latest
    },
    get hasActiveTurn() {
      return turns.current !== null
    },
    get hasHostActivity() {
      return turns.current !== null || background.isAttached
    },
    get autonomousActive() {
      return router.autonomousActive
    },
    get hasBackgroundWork() {
      return router.autonomousActive || router.activeBackground().length > 0
    },
    isClosed,
    isBackgroundDrained: () => router.isDrained(),
    backgroundTasks: () => router.activeBackground(),
    unansweredWords: () => router.unansweredWords(),
    bindProviderConversationRef(ref) {
      providerConversationRef = ref
    },

    tryReserve: () => slot.tryReserve(),
    async waitForTurnSlot(wanted) {
      const wait = await slot.waitForTurnSlot(wanted)
      if (wait.reason !== 'timeout' || !runtime.isStuck(wait.waitedMs)) return wait
      // Nobody else watches such a turn, and the conversation would stay blocked for good.
      close('own_turn_stuck')
      return { ...wait, reason: 'closed' }
    },
    releaseTurnSlot: () => slot.releaseTurnSlot(),
    releaseReservation: () => slot.releaseReservation(),
    markIdle: () => slot.markIdle(),
    isStuck(silenceMs) {
      const silentForMs = now() - (lastActivityAt ?? createdAt)
      const isUnheard = silentForMs >= Math.max(silenceMs, SHORTEST_SILENCE_MS)
      return isUnheard && router.autonomousActive && !runtime.hasHostActivity
    },

    dispatchTurn(turn) {
      if (isClosed()) throw closedForTurns()
      return turns.dispatch(turn)
    },
    pushInput: (message) => turns.steer(message),
    attachBackgroundTurn: (listener) => (isClosed() || turns.current ? null : background.attach(listener)),
    detachBackgroundTurn: (binding) => background.detach(binding),
    async waitForBackgroundDrain(wanted = {}) {
      return isClosed() ? { drained: false, reason: 'closed', waitedMs: 0 } : drainWaits.wait(wanted)
    },
    interruptCurrentTurn: (limits) => stops.interruptCurrentTurn(limits),
    stopTask: (taskId) => stops.stopTask(taskId),
    stopAllWork: (limits) => stops.stopAllWork(limits),

    diffIdentity: (wanted) => diffFingerprints(identity, wanted),
    planReconcile: (desired) => planReconcile(control, desired),
    applyReconcile: (plan) =>
      applyReconcile(sdkQuery, plan, {
        current: () => control,
        change(next) {
          control = { ...control, ...next }
        },
        answerLimitMs: forceKillDelayMs,
      }),

    close,
  }
  childProcess?.once('exit', childExited)
  return runtime
}
