import type { Environment } from '../../../base/environment.ts'
import { withTimeout } from '../../../base/withTimeout.ts'
import type { AgentSdk } from '../agentSdk.ts'
import type { Decisions } from '../decisions/index.ts'
import type { ToolHooks } from '../hooks/index.ts'
import type { AgentProcesses } from '../process/index.ts'
import type { RunCapabilities } from '../request/channels/runCapabilities.ts'
import type { ConversationRegistry } from '../request/conversations/conversationRegistry.ts'
import type { AgentEngineAdapter } from '../request/engine/engineAdapter.ts'
import type { RunBody } from '../request/engine/runOrchestrator.ts'
import type { EmitCompatibilityEvent } from '../request/events/wireMessages.ts'
import type { RunPayload, RunRequest } from '../request/runRequest.ts'
import type { BuildClaudeOptions } from '../types.ts'
import { createActiveRuns } from './activeRuns.ts'
import { type ConversationTextsNeeds, createConversationTexts } from './completion/conversationTexts.ts'
import { type CitationNeeds, createPersistLedgerCitations } from './completion/ledgerCitations.ts'
import { createReturnWords } from './completion/returnWords.ts'
import { type ChangeSummaryNeeds, createEmitRunChangeSummary } from './completion/runChangeSummary.ts'
import {
  createKeepFailedTurn,
  createKeepTurn,
  createTellEnd,
  type TellEndNeeds,
} from './completion/tellEnd.ts'
import { createAbortConversation } from './control/abortConversation.ts'
import { createListActiveConversations } from './control/activeConversations.ts'
import { createGetMessages } from './control/getMessages.ts'
import { createLocateLiveTurn, type LocateNeeds } from './control/locateLiveTurn.ts'
import { createSteerConversation, type SteerNeeds } from './control/steerConversation.ts'
import { type BackgroundSinkNeeds, createLiveBackgroundSink } from './dispatch/backgroundSink.ts'
import { createChooseProcess } from './dispatch/chooseProcess.ts'
import { createHeldSessions, type HeldSessionNeeds } from './dispatch/heldSession.ts'
import { createLiveTurns, type LiveTurnsNeeds } from './dispatch/liveTurns.ts'
import { createOwnProcesses, type OwnProcessNeeds } from './dispatch/ownProcess.ts'
import { createSpareSessions, type SpareSessionsNeeds } from './dispatch/spareSessions.ts'
import { serverStopped } from './errors.ts'
import { createExecuteTurn } from './executeTurn.ts'
import { createFinishRun, type FinishNeeds } from './finishRun.ts'
import { createAssistantBlocks } from './messages/assistantBlocks.ts'
import { createTakeResult, type ResultNeeds } from './messages/resultMessage.ts'
import { createSessionBinding, type SessionBindingNeeds } from './messages/sessionBinding.ts'
import { createNoteTaskFact, type TaskFactsNeeds } from './messages/taskFacts.ts'
import { createToolTracking } from './messages/toolActivity.ts'
import { createTurnMessageHandlers } from './messages/turnMessageHandler.ts'
import { createJoinConversation, type JoinNeeds } from './preparation/joinConversation.ts'
import { createLeaveLostSession, type LostSessionNeeds } from './preparation/lostSession.ts'
import { createPrepareTurn, type PrepareNeeds } from './preparation/prepareTurn.ts'
import type { RunPromptNeeds } from './preparation/runPrompt.ts'
import { createProtectionPoints, type ProtectionNeeds } from './protectionPoints.ts'
import { createRunReports, type ReportNeeds } from './reports/runReports.ts'
import { createTurnProgress, type TurnProgressNeeds } from './turnProgress.ts'
import { createEnterQueue, type TurnQueueNeeds } from './turnQueue.ts'
import { createAwaitLiveBackgroundDrain } from './watch/backgroundDrain.ts'
import { createLivenessWatchdog } from './watch/livenessWatchdog.ts'
import { createRecoverFromContextOverflow } from './watch/overflowRecovery.ts'

export type { PreparedSession } from './dispatch/spareSessions.ts'
export type { Turn } from './openRun.ts'

export type TurnsNeeds = BackgroundSinkNeeds &
  ChangeSummaryNeeds &
  CitationNeeds &
  ConversationTextsNeeds &
  FinishNeeds &
  HeldSessionNeeds &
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
  TurnQueueNeeds

export interface TurnsParts
  extends ConversationRegistry,
    RunCapabilities,
    Decisions,
    Pick<AgentProcesses, 'spawnClaudeCodeSdkProcess'>,
    Pick<ToolHooks, 'appendMediaAttachmentPromptHint'> {
  loadAgentSdk(): Promise<AgentSdk>
  buildClaudeOptions: BuildClaudeOptions
  normalizeRunRequest(payload: RunPayload): RunRequest
  emitCompatibilityEvent: EmitCompatibilityEvent
}

type Operation =
  | 'abortConversation'
  | 'getMessages'
  | 'listActiveConversations'
  | 'prepareSpareSession'
  | 'steerConversation'

/** The turns of the agent: how each is run, and what can be done to one that is under way. */
export interface Turns {
  executeLegacy: RunBody
  operations: Pick<AgentEngineAdapter, Operation>
  /** Stops every turn because the server stops, and waits until each has told its end. */
  endRuns(): Promise<void>
}

/** The stop of the server has a limit of its own. */
const END_LIMIT_MS = 5000

export function createTurns(env: Environment, needs: TurnsNeeds, given: TurnsParts): Turns {
  const { log } = env
  const activeRuns = createActiveRuns(given)
  const reports = createRunReports(log, needs, given.emitCompatibilityEvent)
  const tools = createToolTracking(reports)
  const noteTaskFact = createNoteTaskFact(needs, reports, tools)

  const sink = createLiveBackgroundSink(needs, reports, noteTaskFact)
  const liveTurns = createLiveTurns(log, needs, { ...given, sink, reports })
  const watchdog = createLivenessWatchdog(log, { ...liveTurns, reports })
  const parts = { ...given, ...liveTurns, ...watchdog, activeRuns, reports }
  const ownProcesses = createOwnProcesses(needs, parts)
  const spareSessions = createSpareSessions(log, needs, parts)
  const heldSessions = createHeldSessions(log, needs, reports)
  const progress = createTurnProgress(needs, parts)
  const protection = createProtectionPoints(log, needs, reports)

  const keepTurn = createKeepTurn(log, needs)
  const finishRun = createFinishRun(env, needs, {
    ...{ ...parts, ...ownProcesses, ...protection, progress },
    ...createConversationTexts(log, needs, parts),
    tellEnd: createTellEnd(reports),
    keepFailedTurn: createKeepFailedTurn(keepTurn),
    returnWords: createReturnWords(keepTurn, reports),
    emitRunChangeSummary: createEmitRunChangeSummary(log, needs, parts),
    persistLedgerCitations: createPersistLedgerCitations(env, needs),
  })
  const executeTurn = createExecuteTurn(needs, {
    ...{ ...parts, ...protection, ...heldSessions, progress, finishRun },
    enterQueue: createEnterQueue(needs, parts),
    joinConversation: createJoinConversation(needs),
    leaveLostSession: createLeaveLostSession(env, needs),
    prepareTurn: createPrepareTurn(needs, parts),
    chooseProcess: createChooseProcess({
      ...{ ...parts, ...spareSessions, ...heldSessions, ownProcesses },
    }),
    createTurnMessageHandler: createTurnMessageHandlers(log, {
      ...{ ...parts, tools, noteTaskFact },
      blocks: createAssistantBlocks(reports),
      bindSession: createSessionBinding(log, needs, given, reports),
      takeResult: createTakeResult(log, needs, reports),
    }),
    recoverFromContextOverflow: createRecoverFromContextOverflow(log, reports, watchdog.resetLiveness),
    awaitLiveBackgroundDrain: createAwaitLiveBackgroundDrain(reports, watchdog.resetLiveness),
  })

  const locate = createLocateLiveTurn(needs, activeRuns)
  let isEnding = false
  return {
    async executeLegacy(request, sink) {
      if (isEnding) throw serverStopped()
      return executeTurn(request, sink)
    },
    operations: {
      listActiveConversations: createListActiveConversations(activeRuns, given),
      abortConversation: createAbortConversation(log, { ...parts, locate }),
      steerConversation: createSteerConversation(log, needs, locate),
      getMessages: createGetMessages(env, given),
      prepareSpareSession: spareSessions.prepareSpareSession,
    },
    async endRuns() {
      isEnding = true
      const runs = activeRuns.list()
      for (const run of runs) {
        run.endedByShutdown = true
        void run.handle.abort()
        liveTurns.closeLiveRuntimeForFailure(run, 'server_shutdown')
      }
      const ends = Promise.all(runs.map(({ protection }) => protection.runPostCaptureSettled))
      await withTimeout(ends, END_LIMIT_MS).catch(() =>
        log.warn('[AgentDiag] Not every run has ended in time'),
      )
    },
  }
}
