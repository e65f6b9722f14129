/*
 * Builds the parts of a turn and joins them into the one object through which turns are run,
 * stopped, steered and cleared. The parts are made in the order in which they need each other:
 * reports first, then live sessions, watchdog and the ways to get a process, then what happens at
 * the end, and executeTurn last. They share a single register of active runs and a single set of
 * reports, so that control calls see the same runs that executeTurn adds. A flag in this closure
 * tells executeTurn when the server is going down.
 */
import { withTimeout } from '../../../base/async/withTimeout.ts'
import type { Environment } from '../../../base/environment.ts'
import type { Decisions } from '../decisions/index.ts'
import type { ConversationRegistry } from '../request/conversationRegistry.ts'
import type { RunCapabilities } from '../request/runCapabilities.ts'
import type { TellPage } from '../request/runEvents.ts'
import type { RunPayload, RunRequest } from '../request/runRequest.ts'
import type { BuildClaudeOptions } from '../types.ts'
import { createActiveRuns } from './activeRuns.ts'
import { type ConversationTextsNeeds, createConversationTexts } from './completion/conversationTexts.ts'
import { createEndedRuns } from './completion/endedRuns.ts'
import { createFinishRun, type FinishNeeds } from './completion/finishRun.ts'
import {
  createInterruptedRuns,
  type InterruptedRuns,
  type InterruptedRunsNeeds,
} from './completion/interruptedRuns.ts'
import { type CitationNeeds, createPersistLedgerCitations } from './completion/memories.ts'
import { type ChangeSummaryNeeds, createEmitRunChangeSummary } from './completion/runChangeSummary.ts'
import {
  createKeepFailedTurn,
  createKeepTurn,
  createReturnWords,
  createTellEnd,
  type TellEndNeeds,
} from './completion/tellEnd.ts'
import { createHeldSessions, type HeldSessionNeeds } from './dispatch/heldSession.ts'
import {
  type BackgroundSinkNeeds,
  createChooseProcess,
  createLiveBackgroundSink,
  createLiveTurns,
  type LiveTurnsNeeds,
} from './dispatch/liveTurns.ts'
import { createOwnProcesses, type OwnProcessNeeds } from './dispatch/ownProcess.ts'
import { createSpareSessions, type SpareSessions, type SpareSessionsNeeds } from './dispatch/spareSessions.ts'
import { createExecuteTurn } from './executeTurn.ts'
import {
  type AiHealthNeeds,
  createAssistantBlocks,
  createTakeResult,
  createTurnMessageHandlers,
  type ResultNeeds,
} from './messages/agentMessages.ts'
import { createSessionBinding, type SessionBindingNeeds } from './messages/sessionBinding.ts'
import { createNoteTaskFact, createToolTracking, type TaskFactsNeeds } from './messages/toolActivity.ts'
import {
  createLeaveLostSession,
  createPrepareTurn,
  type LostSessionNeeds,
  type PrepareNeeds,
  type RunPromptNeeds,
} from './prepareTurn.ts'
import { createProtectionPoints, type ProtectionNeeds } from './protectionPoints.ts'
import type { ExecuteTurn } from './runCommand.ts'
import {
  createAbortConversation,
  createListActiveConversations,
  createLocateLiveTurn,
  createSteerConversation,
  type LocateNeeds,
  type RunControl,
  type SteerNeeds,
} from './runControl.ts'
import { createRunReports, type ReportNeeds } from './runReports.ts'
import { type ClearingNeeds, createScopeClearing, type ScopeClearing } from './scopeClearing.ts'
import { createTurnProgress, type TurnProgressNeeds } from './turnProgress.ts'
import {
  createEnterQueue,
  createJoiningConversations,
  type JoinNeeds,
  type TurnQueueNeeds,
} from './turnQueue.ts'
import { createUnheardWords, type UnheardWordsNeeds } from './unheardWords.ts'
import { createAwaitLiveBackgroundDrain } from './watch/backgroundDrain.ts'
import { createLivenessWatchdog } from './watch/livenessWatchdog.ts'
import { createRecoverFromContextOverflow } from './watch/overflowRecovery.ts'
import { createFindUntoldFailure, type UntoldFailureNeeds } from './watch/untoldFailure.ts'

export type { PreparedSession } from './dispatch/spareSessions.ts'
export type { Turn } from './openRun.ts'

/**
 * The same needs object goes to nearly every factory below, and each one declares only the slice
 * it uses. A factory with needs of its own has to add its type here, or the call in createTurns
 * doesn't compile.
 */
export type TurnsNeeds = AiHealthNeeds &
  BackgroundSinkNeeds &
  ChangeSummaryNeeds &
  CitationNeeds &
  ClearingNeeds &
  ConversationTextsNeeds &
  FinishNeeds &
  HeldSessionNeeds &
  InterruptedRunsNeeds &
  JoinNeeds &
  LiveTurnsNeeds &
  LocateNeeds &
  LostSessionNeeds &
  OwnProcessNeeds &
  PrepareNeeds &
  ProtectionNeeds &
  ReportNeeds &
  ResultNeeds &
  RunPromptNeeds &
  SessionBindingNeeds &
  SpareSessionsNeeds &
  SteerNeeds &
  TaskFactsNeeds &
  TellEndNeeds &
  TurnProgressNeeds &
  TurnQueueNeeds &
  UnheardWordsNeeds &
  UntoldFailureNeeds

export interface TurnsParts extends ConversationRegistry, RunCapabilities, Decisions {
  buildClaudeOptions: BuildClaudeOptions
  normalizeRunRequest(payload: RunPayload): RunRequest
  tellPage: TellPage
}

/** The turns of the agent: how each is run, and what can be done to one that is under way. */
export interface Turns
  extends RunControl,
    ScopeClearing,
    Pick<InterruptedRuns, 'findInterruptedRuns' | 'finishInterruptedRuns'>,
    Pick<SpareSessions, 'prepareSpareSession'> {
  executeTurn: ExecuteTurn
  /** Stops every turn, the waiting ones too, and waits until each has told its end. */
  stopRuns(): Promise<void>
  /** The same because the server stops: none begins any more. */
  endRuns(): Promise<void>
}

/** The stop of the server has a limit of its own. */
const END_LIMIT_MS = 5000

export function createTurns(env: Environment, needs: TurnsNeeds, given: TurnsParts): Turns {
  const { log } = env
  // Set once by endRuns and never cleared. executeTurn gets a function that reads it, not its
  // value, because it changes after the wiring is done.
  let isEnding = false
  const activeRuns = createActiveRuns(env, given)
  const reports = createRunReports(needs, given.tellPage)
  // One tracking for both users: the task facts here and the message handler below, so that tool
  // calls counted by one are known to the other.
  const tools = createToolTracking(reports)
  const noteTaskFact = createNoteTaskFact(needs, reports, tools)

  // Made before the live turns, which take it as a part, so that work going on behind a turn
  // reports through the same reports.
  const sink = createLiveBackgroundSink(needs, reports, noteTaskFact)
  const liveTurns = createLiveTurns(log, needs, { ...given, sink, reports })
  const findUntoldFailure = createFindUntoldFailure(log, needs)
  const watchdog = createLivenessWatchdog(log, { ...liveTurns, reports, findUntoldFailure })
  const unheardWords = createUnheardWords(log, needs)
  // The common bag for most factories below. Where two of the spreads have the same key, the later
  // one wins, so the order matters. What is made further down, such as progress or protection, is
  // not in it and has to be passed by name.
  const parts = { ...given, ...liveTurns, ...watchdog, ...unheardWords, activeRuns, reports }
  const ownProcesses = createOwnProcesses(needs, parts)
  const spareSessions = createSpareSessions(log, needs, parts)
  const heldSessions = createHeldSessions(log, needs, parts)
  const progress = createTurnProgress(needs, parts)
  const emitRunChangeSummary = createEmitRunChangeSummary(log, needs)
  // One instance serves three users: executeTurn writes a run down at its first tool, finishRun
  // deals with its end, and the interrupted runs are built on the same records.
  const endedRuns = createEndedRuns(env)
  const interrupted = createInterruptedRuns(env, needs, { ...given, ...endedRuns, emitRunChangeSummary })
  // Records of ended runs are kept by project name, so they go when the workspace goes.
  env.departures.workspace.add(({ projectName }) => interrupted.forgetEndedRuns(projectName))
  // Only an arrival that names a former workspace moves records: if "a" comes back as "b", what
  // was kept for "a" follows to "b". A wholly new workspace has nothing to move.
  env.arrivals.workspace.add(({ projectName, formerly }) => {
    if (formerly) interrupted.followWorkspace(formerly.projectName, projectName)
  })
  // Takes the interrupted runs as a part, so it can't be made before them.
  const protection = createProtectionPoints(log, needs, { ...reports, ...interrupted })

  // Shared by the keeping of failed turns and the returning of words, so both store a turn in the
  // same way.
  const keepTurn = createKeepTurn(log, needs)
  const finishRun = createFinishRun(env, needs, {
    ...parts,
    ...ownProcesses,
    ...protection,
    progress,
    ...createConversationTexts(log, needs, parts),
    tellEnd: createTellEnd(reports),
    keepFailedTurn: createKeepFailedTurn(log, needs, keepTurn),
    returnWords: createReturnWords(keepTurn, reports),
    ...endedRuns,
    ...interrupted,
    emitRunChangeSummary,
    persistLedgerCitations: createPersistLedgerCitations(env, needs),
  })
  // throwIfBarred is taken out because it is for executeTurn alone; the rest is spread into the
  // returned object and becomes public.
  const { throwIfBarred, ...clearing } = createScopeClearing(needs, { ...parts, ...interrupted })
  const executeTurn = createExecuteTurn(needs, {
    isServerEnding: () => isEnding,
    throwIfBarred,
    ...parts,
    ...protection,
    ...endedRuns,
    ...heldSessions,
    progress,
    finishRun,
    enterQueue: createEnterQueue(needs, parts),
    ...createJoiningConversations(needs, reports),
    leaveLostSession: createLeaveLostSession(env, needs),
    prepareTurn: createPrepareTurn(needs, parts),
    chooseProcess: createChooseProcess({
      ...parts,
      ...spareSessions,
      ...heldSessions,
      ownProcesses,
    }),
    createTurnMessageHandler: createTurnMessageHandlers(log, needs, {
      ...parts,
      tools,
      noteTaskFact,
      blocks: createAssistantBlocks(reports),
      bindSession: createSessionBinding(log, needs, parts, reports),
      takeResult: createTakeResult(log, needs, reports),
    }),
    recoverFromContextOverflow: createRecoverFromContextOverflow(log, reports, watchdog.resetLiveness),
    awaitLiveBackgroundDrain: createAwaitLiveBackgroundDrain(reports, watchdog.resetLiveness),
  })

  // Used alone, it stops what runs now but doesn't keep new turns from beginning. It resolves even
  // when runs are still going after the limit.
  async function stopRuns(): Promise<void> {
    // Read once, so the runs that are told to stop are exactly those whose ends are awaited below.
    const runs = activeRuns.list()
    for (const run of runs) {
      // Marked before the abort, so that whatever the abort sets off already finds the shutdown as
      // the reason.
      run.endedByShutdown = true
      // Not awaited, so a run that is slow to stop doesn't delay the word to the next one.
      void run.handle.abort()
      liveTurns.closeLiveRuntimeForFailure(run, 'server_shutdown')
    }
    // What counts as the end is the capture after the turn, not the abort: files may still be
    // being recorded when the agent is already silent.
    const ends = Promise.all(runs.map(({ protection }) => protection.runPostCaptureSettled))
    // One limit for all runs together. With three runs that need 1, 2 and 7 seconds, the wait is
    // given up after 5, a warning is logged and the caller goes on. A wait that fails is logged as
    // well and doesn't reach the caller.
    await withTimeout(ends, END_LIMIT_MS).catch(() => log.warn('[AgentDiag] Not every run has ended in time'))
  }

  // Stopping and steering find their turn by the same search, so both mean the same turn for the
  // same conversation.
  const locate = createLocateLiveTurn(needs, activeRuns)
  return {
    executeTurn,
    listActiveConversations: createListActiveConversations(activeRuns, given),
    abortConversation: createAbortConversation(log, { ...parts, locate }),
    steerConversation: createSteerConversation(log, needs, locate),
    ...clearing,
    findInterruptedRuns: interrupted.findInterruptedRuns,
    finishInterruptedRuns: interrupted.finishInterruptedRuns,
    prepareSpareSession: spareSessions.prepareSpareSession,
    stopRuns,
    // The flag must be set before the runs are listed. The list is read at once, without a wait
    // between, so a message that comes later is refused by executeTurn and can't slip past the
    // stop.
    endRuns() {
      isEnding = true
      return stopRuns()
    },
  }
}
