import { randomUUID } from 'node:crypto'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { Options, SDKMessage, SDKUserMessage, SpawnedProcess } from '../../../live/agentSdk.ts'
import type {
  AgentQuery,
  BackgroundSink,
  LiveSessionRuntime,
  LiveSessions,
  SessionBridges,
} from '../../../live/index.ts'
import { FORCE_KILL_DELAY_MS } from '../../../live/processes/escalateChildTermination.ts'
import { isUntrustedExternalChannel } from '../../../permissions/actors/untrustedChannel.ts'
import type { Progress } from '../../../progress/index.ts'
import type { Decisions } from '../../decisions/index.ts'
import type { RunCapabilities } from '../../request/runCapabilities.ts'
import { applyTurnRefUpdate, type SessionTurnRef, type TurnRefUpdate } from '../../request/sessionTurnRef.ts'
import type { NoteTaskFact } from '../messages/toolActivity.ts'
import type { OpenRun, Turn } from '../openRun.ts'
import type { RunReports } from '../runReports.ts'
import { buildLiveSessionIdentity } from './fingerprints.ts'
import type { HeldSessions } from './heldSession.ts'
import type { OwnProcesses } from './ownProcess.ts'
import type { SpareSessions } from './spareSessions.ts'

export type Runtime = LiveSessionRuntime<Turn>

export interface LiveTurnsNeeds {
  live: Pick<
    LiveSessions<Turn>,
    | 'buildLiveSessionControlState'
    | 'buildStreamUserMessage'
    | 'createLiveSessionRuntime'
    | 'createPushQueue'
    | 'sessionRuntimeRegistry'
  >
  progress: Pick<Progress, 'taskExecutions'>
}

export interface NewSession {
  /** Gets the prompt, which ends only with the session, and answers the agent's stream. */
  converse(input: AsyncIterable<SDKUserMessage>): AgentQuery
  /** What the process has been started with, whichever run that was for. */
  bridges: SessionBridges
  turnRef: SessionTurnRef
  /** Known once the stream has been asked for. */
  childProcess(): SpawnedProcess | null
  mcpServers: NonNullable<Options['mcpServers']>
}

interface AgentProcess {
  child: SpawnedProcess | null
  processEpoch: string
  /** Everything that its hooks and tool servers read their turn from. */
  turnRefs: Set<SessionTurnRef>
}

/** How a run talks through an agent process that may live on after it. */
export interface LiveTurns {
  openSession(turn: Turn, session: NewSession): Runtime
  /** Lets hooks and tool servers that were made for this turn follow the later ones of the session. */
  registerTurnRef(runtime: Runtime, turnRef: SessionTurnRef): void
  /** Tells all that the process has of them. */
  updateTurnRefs(runtime: Runtime | null, values: TurnRefUpdate): void
  /** The session is the run's from here on. */
  talkThrough(turn: Turn, runtime: Runtime, handler: HandleMessage): TurnProcess
  /**
   * Lets it live on for the conversation's next turn when it is as good as before. Otherwise it ends, and the answer
   * is the process that does.
   */
  keepOrClose(turn: Turn, isRetainable: boolean): SpawnedProcess | null
  /** Ends the session under a turn whose process is in doubt. */
  closeLiveRuntimeForFailure(run: OpenRun, reason: string): void
}

export function createLiveTurns(
  log: Log,
  needs: LiveTurnsNeeds,
  parts: Pick<Decisions, 'createBridgeImplementations'> & { sink: LiveBackgroundSink; reports: RunReports },
): LiveTurns {
  const processes = new WeakMap<Runtime, AgentProcess>()

  const updateTurnRefs: LiveTurns['updateTurnRefs'] = (runtime, values) => {
    for (const ref of processes.get(runtime!)?.turnRefs ?? []) applyTurnRefUpdate(ref, values)
  }

  /** Whoever talks now goes before whoever talked longest ago; the registry itself ends nobody. */
  function keep({ sessionId: ref, request, runtime30 }: Turn, runtime: Runtime): boolean {
    const { sessionRuntimeRegistry: registry } = needs.live
    if (!ref || runtime.isClosed()) return false
    const { providerConversationRef: before } = request
    // A cleared conversation goes on under a new name; under the old one somebody may still take up what was said.
    if (before !== ref && registry.peek(before) === runtime) registry.remove(before, 'renamed')
    if (registry.register(ref, runtime)) return true
    if (runtime30.channel !== 'interactive') return false
    const [oldest] = registry
      .listForDiagnostics()
      .filter((kept) => kept.state === 'idle' && kept.backgroundTaskCount === 0 && !kept.autonomousActive)
      .sort((one, other) => one.lastActivityAt - other.lastActivityAt)
    if (!registry.closeEntry(oldest?.providerConversationRef, 'no_room')) return false
    return registry.register(ref, runtime, { inPlaceOfAnother: true })
  }

  return {
    openSession(turn, { converse, bridges, turnRef, childProcess, mcpServers }) {
      const { live, progress } = needs
      const { built, conversationId, handle } = turn
      const processEpoch = randomUUID()
      const inputQueue = live.createPushQueue<SDKUserMessage>()
      const sdkQuery = converse(inputQueue)
      if (sdkQuery.interrupt) handle.setQuery(sdkQuery as Required<Pick<AgentQuery, 'interrupt'>>)
      const child = childProcess()
      const runtime = live.createLiveSessionRuntime({
        sdkQuery,
        inputQueue,
        bridges,
        processEpoch,
        conversationId,
        childProcess: child,
        identity: buildLiveSessionIdentity(built),
        controlState: live.buildLiveSessionControlState({ ...built.options, mcpServers }),
        forceKillDelayMs: FORCE_KILL_DELAY_MS,
        sink: parts.sink,
      })
      processes.set(runtime, { child, processEpoch, turnRefs: new Set([turnRef]) })
      progress.taskExecutions.registerTaskProcess(processEpoch, {
        runtime,
        openInput: true,
        perTaskStop: true,
      })
      return runtime
    },

    registerTurnRef: (runtime, turnRef) => void processes.get(runtime)?.turnRefs.add(turnRef),
    updateTurnRefs,

    talkThrough(turn, runtime, handler) {
      const { live, built, handle, protection } = turn
      live.runtime = runtime
      // What the agent leaves in the background can be stopped only through the process that it runs in.
      live.processEpoch = processes.get(runtime)?.processEpoch ?? null
      // Its hooks and tool servers were made for another run.
      updateTurnRefs(runtime, built.turnRef)
      needs.live.sessionRuntimeRegistry.trackHostTurn(handle.aliases, runtime)
      return {
        async send(prompt) {
          protection.runPromptDispatched = true
          runtime.bridges.bind(parts.createBridgeImplementations(turn))
          const end = runtime.dispatchTurn({
            turnContext: turn,
            handler,
            userMessage: needs.live.buildStreamUserMessage(prompt),
            hostBoundary: protection.runPostCaptureSettled,
          })
          if (live.hit) parts.reports.emitRuntimeStage(turn, 'live_turn_dispatched')
          await end
        },
      }
    },

    keepOrClose(turn, isRetainable) {
      const { live, protection } = turn
      const { runtime } = live
      if (!runtime) return null
      const { sessionRuntimeRegistry: registry } = needs.live
      registry.untrackHostTurn(runtime)
      if (live.hit && !protection.runPromptDispatched) runtime.releaseReservation()
      const isWanted = isFollowed(turn)
      live.retained = isRetainable && isWanted && keep(turn, runtime)
      if (live.retained) runtime.releaseTurnSlot()
      else runtime.close(!isRetainable ? 'turn_failed' : isWanted ? 'no_place' : 'nobody_follows')
      return live.retained ? null : (processes.get(runtime)?.child ?? null)
    },

    closeLiveRuntimeForFailure({ live, conversationId }, reason) {
      try {
        live.runtime?.close(reason)
      } catch (error) {
        const facts = { conversationId, reason, error: messageOf(error) }
        log.warn('[AgentDiag] closeLiveRuntimeForFailure failed', facts)
      }
    },
  }
}

/**
 * Whether somebody may go on at once. What works by itself would leave a process behind each time; one that it has found
 * was a person's.
 */
const isFollowed = ({ runtime30, live }: Turn) => runtime30.channel === 'interactive' || live.hit

export interface BackgroundSinkNeeds {
  progress: Pick<Progress, 'taskExecutions' | 'telemetry'>
}

export type LiveBackgroundSink = BackgroundSink<Turn>

/** Takes what an agent says after its run has gone. The agent keeps the words themselves in the transcript. */
export function createLiveBackgroundSink(
  needs: BackgroundSinkNeeds,
  { tellPage }: RunReports,
  noteTaskFact: NoteTaskFact,
): LiveBackgroundSink {
  return {
    onTaskFact(message, { turnContext: turn, processEpoch }) {
      if (turn) noteTaskFact(turn, message, processEpoch)
    },

    /** What the agent spends by itself belongs to the run that gave it the work, not to the user's next one. */
    onAutonomousResult(message, { turnContext: turn, runtime }) {
      if (!turn || message.type !== 'result') return
      const { userId, runId, projectName, built, marks } = turn
      const cost = needs.progress.telemetry.recordSdkSessionCost({
        userId,
        runId,
        workspaceId: projectName ?? built.workingDir,
        sessionId: message.session_id || runtime.providerConversationRef,
        totalCostUsd: message.total_cost_usd,
        isNewSession: false,
      })
      const before = marks.lastRunCostUsd
      if (cost !== null && before !== null && cost > before) {
        needs.progress.telemetry.addRunBackgroundCost({ runId, costUsd: cost - before })
      }
      marks.lastRunCostUsd = cost
      // A page that shows the conversation reads it anew.
      tellPage(turn, {
        type: 'background-turn',
        sessionId: turn.sessionId,
        phase: 'completed',
        runId,
        isError: message.is_error,
      })
    },

    onProcessClosed({ processEpoch, reason, turnContext }) {
      const conversationId = turnContext?.conversationId ?? null
      needs.progress.taskExecutions.closeTaskProcess({ conversationId, processEpoch, reason })
    },
  }
}

/** The agent process that has a turn. */
export interface TurnProcess {
  /** Sends words to the agent; settles when it has replied. A run may have to speak more than once. */
  send(prompt: string): Promise<void>
}

export type HandleMessage = (message: SDKMessage) => Promise<void>

interface Parts extends Pick<RunCapabilities, 'getTakeoverRun'> {
  fitHeldSession: HeldSessions['fitHeldSession']
  claimSpare: SpareSessions['claimSpare']
  ownProcesses: OwnProcesses
  talkThrough: LiveTurns['talkThrough']
}

/**
 * Places a turn in the cheapest process that does the same as a new one: the conversation's own, one that waits for
 * a new conversation, or one that starts while the run still secures the workspace. The first is given reserved, and
 * is either used or ended. The answer waits until the process can be spoken to.
 */
export type ChooseProcess = (
  turn: Turn,
  held: Runtime | null,
  handler: HandleMessage,
) => Promise<() => Promise<TurnProcess>>

export function createChooseProcess(parts: Parts): ChooseProcess {
  const { fitHeldSession, claimSpare, ownProcesses, talkThrough } = parts
  return async (turn, held, handler) => {
    if (!mayLiveOn(turn, parts)) {
      // It would never hear of this turn, and its next one would leave it out.
      held?.close('other_process')
      return async () => ownProcesses.startClosed(turn, handler)
    }
    const isNew = turn.sessionId === null
    const ready = held ? await fitHeldSession(turn, held) : isNew ? await claimSpare(turn) : null
    if (ready) {
      const process = talkThrough(turn, ready, handler)
      return async () => process
    }
    const open = ownProcesses.startSession(turn)
    return async () => talkThrough(turn, await open(), handler)
  }
}

/** What outsiders drive, and what the assistant does in a room, gets a process that is gone afterwards. */
export const mayLiveOn = ({ request, runtime30 }: OpenRun, rights: Pick<RunCapabilities, 'getTakeoverRun'>) =>
  !isUntrustedExternalChannel(request) && runtime30.channel !== 'email' && !rights.getTakeoverRun(request)
