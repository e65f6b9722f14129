import { randomUUID } from 'node:crypto'
import { messageOf } from '../../../../base/errors.ts'
import type { Log } from '../../../../base/log.ts'
import type { LiveSessions } from '../../../live/sessions/index.ts'
import type { AgentQuery, LiveSessionRuntime } from '../../../live/sessions/runtime/liveSessionRuntime.ts'
import type { TaskExecutions } from '../../../progress/tasks/index.ts'
import type { Options, SDKUserMessage, SpawnedProcess } from '../../agentSdk.ts'
import type { Decisions } from '../../decisions/index.ts'
import { FORCE_KILL_DELAY_MS } from '../../request/engine/escalateChildTermination.ts'
import type { SessionBridges } from '../../request/session/sessionBridges.ts'
import type { SessionTurnRef } from '../../request/session/sessionTurnRef.ts'
import type { OpenRun, Turn } from '../openRun.ts'
import type { RunReports } from '../reports/runReports.ts'
import type { LiveBackgroundSink } from './backgroundSink.ts'
import type { HandleMessage, TurnProcess } from './turnProcess.ts'

export type Runtime = LiveSessionRuntime<Turn>

export interface LiveTurnsNeeds {
  live: Pick<
    LiveSessions<Turn>,
    | 'buildLiveSessionControlState'
    | 'buildLiveSessionIdentity'
    | 'buildStreamUserMessage'
    | 'createLiveSessionRuntime'
    | 'createPushQueue'
    | 'sessionRuntimeRegistry'
  >
  progress: { taskExecutions: Pick<TaskExecutions, 'registerTaskProcess'> }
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

/** How a run talks through an agent process that may live on after it. */
export interface LiveTurns {
  openSession(turn: Turn, session: NewSession): Runtime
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
  const processes = new WeakMap<Runtime, { child: SpawnedProcess | null; processEpoch: string }>()

  /** Whoever talks now goes before whoever talked longest ago; the registry itself ends nobody. */
  function keep({ latestProviderConversationRef: ref, request, runtime30 }: Turn, runtime: Runtime): boolean {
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
    return registry.closeEntry(oldest?.providerConversationRef, 'no_room') && registry.register(ref, runtime)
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
        ...{ sdkQuery, inputQueue, bridges, turnRef, processEpoch, conversationId, childProcess: child },
        identity: live.buildLiveSessionIdentity(built),
        controlState: live.buildLiveSessionControlState({ ...built.options, mcpServers }),
        forceKillDelayMs: FORCE_KILL_DELAY_MS,
        sink: parts.sink,
      })
      processes.set(runtime, { child, processEpoch })
      progress.taskExecutions.registerTaskProcess(processEpoch, {
        runtime,
        openInput: true,
        perTaskStop: true,
      })
      return runtime
    },

    talkThrough(turn, runtime, handler) {
      const { live, built, handle, protection } = turn
      live.runtime = runtime
      // What the agent leaves in the background can be stopped only through the process that it runs in.
      live.processEpoch = processes.get(runtime)?.processEpoch ?? null
      // Its hooks and tool servers were made for another run.
      runtime.updateTurnRefs(built.turnRef)
      needs.live.sessionRuntimeRegistry.trackHostTurn(handle.aliases, runtime)
      return {
        async send(prompt) {
          protection.runPromptDispatched = true
          runtime.bridges.bind(parts.createBridgeImplementations(turn))
          const end = runtime.dispatchTurn({
            ...{ turnContext: turn, handler },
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
      live.retained = isRetainable && keep(turn, runtime)
      if (live.retained) runtime.releaseTurnSlot()
      else runtime.close(isRetainable ? 'no_place' : 'turn_failed')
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
