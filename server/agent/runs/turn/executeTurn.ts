/*
 * Takes one turn from the request to its reported end. The run is registered first, then waits in
 * the conversation's queue, is prepared, gets a protection point and a process, and sends its
 * prompt. Whatever is thrown on the way is caught and turned into an end, so finishRun is called
 * for failed and stopped runs as well as for good ones. Stops are noticed by asking after the
 * waits, not by interrupting them.
 */
import type { Decisions } from '../decisions/index.ts'
import type { ConversationRegistry } from '../request/conversationRegistry.ts'
import type { RunPayload, RunRequest } from '../request/runRequest.ts'
import type { ActiveRuns } from './activeRuns.ts'
import type { EndedRuns } from './completion/endedRuns.ts'
import type { FinishRun } from './completion/finishRun.ts'
import { endOfRun, markAsTold } from './completion/outcome.ts'
import type { HeldSessions } from './dispatch/heldSession.ts'
import type { ChooseProcess, HandleMessage } from './dispatch/liveTurns.ts'
import { serverStopped, throwIfRunAborted } from './errors.ts'
import { type OpenRun, openRun, type Turn } from './openRun.ts'
import {
  askRoomsBesideStart,
  composePrompt,
  type LeaveLostSession,
  type PrepareTurn,
  type RunPromptNeeds,
} from './prepareTurn.ts'
import type { ProtectionPoints } from './protectionPoints.ts'
import type { ExecuteTurn } from './runCommand.ts'
import type { TurnProgress } from './turnProgress.ts'
import type { EnterQueue, JoiningConversations } from './turnQueue.ts'
import type { UnheardWords } from './unheardWords.ts'
import type { AwaitLiveBackgroundDrain } from './watch/backgroundDrain.ts'
import type { RecoverFromContextOverflow } from './watch/overflowRecovery.ts'

interface Parts
  extends Pick<
      ConversationRegistry,
      'bindConversationProject' | 'getStandingContextMark' | 'setStandingContextMark'
    >,
    Pick<Decisions, 'createBridgeImplementations'>,
    Pick<HeldSessions, 'reserveHeldSession'>,
    Pick<EndedRuns, 'writeDownAtFirstTool'>,
    JoiningConversations,
    Pick<ProtectionPoints, 'captureRunPreSnapshot'>,
    Pick<UnheardWords, 'findUnheard' | 'noteHeard'> {
  isServerEnding(): boolean
  throwIfBarred(run: OpenRun): void
  normalizeRunRequest(payload: RunPayload): RunRequest
  activeRuns: ActiveRuns
  enterQueue: EnterQueue
  prepareTurn: PrepareTurn
  leaveLostSession: LeaveLostSession
  progress: TurnProgress
  chooseProcess: ChooseProcess
  createTurnMessageHandler(turn: Turn): HandleMessage
  resetLiveness(turn: Turn): void
  recoverFromContextOverflow: RecoverFromContextOverflow
  awaitLiveBackgroundDrain: AwaitLiveBackgroundDrain
  finishRun: FinishRun
}

/** One turn of the agent, from the request to its end. */
export function createExecuteTurn(needs: RunPromptNeeds, parts: Parts): ExecuteTurn {
  return async (payload, sink) => {
    // Nothing is awaited between this check and the adding of the run, so a run is either refused
    // here or already in the list that a server stop goes through.
    if (parts.isServerEnding()) throw serverStopped()
    // Looked up before this run is added to the active ones.
    const beginner = parts.activeRuns.beginnerOf(payload)
    const run = openRun(payload, sink, parts.normalizeRunRequest, beginner)
    parts.activeRuns.add(run)
    // Kept instead of rethrown: the end is worked out and finishRun has done its work before the
    // caller hears of the error.
    let thrown: unknown = null
    try {
      await runTurn(run, beginner)
    } catch (error) {
      thrown = error
    }
    const end = endOfRun(run, thrown)
    run.runtime30.outcome = end.status
    await parts.finishRun(run, end)
    if (end.error) throw markAsTold(end.error, end, run)
  }

  async function runTurn(run: OpenRun, beginner: OpenRun | null): Promise<void> {
    parts.throwIfBarred(run)
    bindToWorkspace(run)
    const [before] = parts.activeRuns.of(run.conversationId, run.userId)
    const place = parts.enterQueue(run)
    // The queue is passed in two steps. A run first needs a place, is prepared while it may still
    // be waiting, and then waits for its turn; that second wait needs the liveness timeout, which
    // is known only from the built options.
    await place.hasPlace()
    if (beginner) await parts.joinConversation(run, beginner)
    const { turn, words } = await parts.prepareTurn(run)
    await place.isReached(turn.built.livenessTimeoutMs)
    parts.followTurnBefore(turn, before)
    await parts.leaveLostSession(turn)
    parts.progress.begin(turn)
    parts.writeDownAtFirstTool(turn, () => parts.activeRuns.hasConcurrentSnapshotRun(turn))
    const handler = parts.createTurnMessageHandler(turn)
    // Has to be over before the snapshot below begins, or a held agent could still be changing
    // files while they are captured.
    const held = await parts.reserveHeldSession(turn)

    // What is changed from here on, up to the point after the turn, is this turn's.
    parts.activeRuns.trackSnapshotRun(turn)
    // The agent does nothing before it has the prompt.
    const secured = parts.captureRunPreSnapshot(turn)
    // Choosing runs beside the snapshot to save time. It gives back a function, and the process
    // gets the turn only when that is called, after the snapshot is done.
    const open = await parts.chooseProcess(turn, held, handler)
    await secured
    // A stop that came during the snapshot or the choice ends the run here, before the rooms are
    // asked.
    throwIfRunAborted(turn)
    const found = await askRoomsBesideStart(needs, parts, turn, words)
    throwIfRunAborted(turn)
    const process = await open()
    // Only now, so that the agent hears what has just happened in the conversation's room.
    const prompt = await composePrompt(needs, parts, turn, found)
    throwIfRunAborted(turn)

    // While this is set, the message handler holds back a context overflow error instead of
    // showing it, so that the recovery below can try to cure it.
    turn.overflow.armed = true
    // Time spent waiting for a person's decision must not count as silence of the agent, so the
    // clock starts afresh afterwards.
    turn.afterDecision = () => {
      turn.activity.lastToolProgressAt = Date.now()
      parts.resetLiveness(turn)
    }
    parts.resetLiveness(turn)
    await process.send(prompt)
    // Comes after the reply has settled, and speaks through the same process, so a recovery stays
    // in the session that overflowed.
    await parts.recoverFromContextOverflow(turn, {
      originalPrompt: prompt,
      handler,
      dispatchRecoveryTurn: (recovery) => process.send(recovery),
    })
    const bridgeImpls = parts.createBridgeImplementations(turn)
    await parts.awaitLiveBackgroundDrain(turn, { handler, bridgeImpls })
    // The last wait can hide a stop, too. Without this question such a run would end as if nothing
    // had been thrown.
    throwIfRunAborted(turn)
  }

  /** So that the page may speak of the run under any of its ids. */
  function bindToWorkspace(run: OpenRun): void {
    const { request, projectName, userId, conversationId } = run
    const projectPath = request.projectPath ?? request.cwd ?? null
    for (const id of [conversationId, request.providerConversationRef]) {
      parts.bindConversationProject(id, { projectName, projectPath, userId })
    }
  }
}
