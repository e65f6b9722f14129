import type { Query, SDKMessage, SDKUserMessage, SpawnedProcess } from '../../../runs/agentSdk.ts'
import type { SessionBridges } from '../../../runs/request/session/sessionBridges.ts'
import type { SessionTurnRef } from '../../../runs/request/session/sessionTurnRef.ts'
import type { LiveTurnRouter } from '../frames/liveTurnRouter.ts'
import type { AppliedReconcile, ControlOperations } from '../identity/applyReconcile.ts'
import type { LiveSessionControlState } from '../identity/controlState.ts'
import type { IdentityDimension, LiveSessionIdentity } from '../identity/liveSessionIdentity.ts'
import type { ReconcilePlan } from '../identity/planReconcile.ts'
import type { TurnRefs } from '../identity/turnRefs.ts'
import type { PushQueue } from '../input/pushQueue.ts'
import type { BackgroundBinding, BackgroundTurnOptions } from './backgroundFrames.ts'
import type { BackgroundSink } from './backgroundSink.ts'
import type { DrainOutcome, DrainWaitOptions } from './drainWaits.ts'
import type { HostTurn, TurnEnd } from './hostTurn.ts'
import type { DispatchOptions, SteerOutcome } from './hostTurns.ts'
import type { IdleMessages } from './idleMessages.ts'
import type { TurnSlot } from './turnSlot.ts'
import type { WorkStops } from './workStops.ts'

/** The agent's stream and what it can be told meanwhile. Whoever needs a missing operation says so. */
export type { LiveSessionState } from './turnSlot.ts'

export type AgentQuery = AsyncIterable<SDKMessage> &
  ControlOperations &
  Partial<Pick<Query, 'interrupt' | 'stopTask'>>

export interface LiveSessionOptions<Context> {
  sdkQuery: AgentQuery
  /** The stream's prompt. */
  inputQueue: PushQueue<SDKUserMessage>
  bridges: SessionBridges
  /** What the process has fixed with its start, and what else it was started with. */
  identity: LiveSessionIdentity
  controlState: LiveSessionControlState
  /** The agent's session, when it is known already. */
  providerConversationRef?: string | null
  conversationId?: string | null
  /** Of the turn that starts the process. */
  turnRef?: SessionTurnRef | null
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
    Pick<WorkStops, 'interruptCurrentTurn' | 'stopTask' | 'stopAllWork'>,
    Pick<TurnRefs, 'registerTurnRef' | 'updateTurnRefs'> {
  readonly state: TurnSlot['state']
  readonly bridges: SessionBridges
  readonly providerConversationRef: string | null
  /** What the process was told last. */
  readonly control: LiveSessionControlState
  readonly currentTurn: HostTurn<Context> | null
  /** How many have ended. */
  readonly turnCount: number
  readonly turnRefCount: number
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
  diffIdentity(wanted: LiveSessionIdentity): IdentityDimension | null
  planReconcile(desired: Partial<LiveSessionControlState>): ReconcilePlan
  applyReconcile(plan: ReconcilePlan): Promise<AppliedReconcile>

  /** Ends the session and its process. False when that was done already. */
  close(reason?: string): boolean
}
