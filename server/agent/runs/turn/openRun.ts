import { randomUUID } from 'node:crypto'
import type { SDKAssistantMessage } from '../../live/agentSdk.ts'
import type { LiveSessionRuntime } from '../../live/index.ts'
import type { AgentApiError, UpstreamFailureSignal } from '../agentErrors.ts'
import { buildMeta, type RunEventSink } from '../request/runEvents.ts'
import type { RunPayload, RunRequest } from '../request/runRequest.ts'
import type { ClaudeRunOptions, RunState } from '../types.ts'
import type { RunNote } from './completion/endedRuns.ts'
import type { DispatchedRequest } from './runCommand.ts'
import { createRunHandle } from './runHandle.ts'

/** What the agent's stream has brought so far, as far as a later message or the end of the run asks. */
export interface StreamMarks {
  firstRuntimeEventRecorded: boolean
  firstRuntimeModelEventRecorded: boolean
  firstTextRecorded: boolean
  sessionCreatedSent: boolean
  resumeConfirmedSent: boolean
  /** The model that the agent program says it uses. */
  sessionInitModel: string | null
  structuredOutputStatus: { present: boolean; valid: boolean; errors: string[] } | null
  upstreamFailureSignal: UpstreamFailureSignal | null
  /** A failed call of the AI service that the user has already read of, in the place of the reply. */
  shownApiError: AgentApiError | null
  /** One that the agent program has kept to itself. */
  untoldApiError: AgentApiError | null
  /** Why the command that the user has typed could not run, as they have read it. */
  failedCommand: string | null
  /** What the run has cost by its latest result. */
  lastRunCostUsd: number | null
}

/** A conversation that has grown past what the model can take in, and its one cure. */
export interface ContextOverflow {
  /** Only the main reply of a run may be repeated. */
  armed: boolean
  held: SDKAssistantMessage | null
  compacting: boolean
  boundarySeen: boolean
}

export interface MemoryContext {
  prompt: string
  /** Also when an earlier turn of the conversation has been given something. */
  memoryInjected: boolean
  /** Of the memory service, for a new conversation. */
  memorySession: Promise<string | null> | null
}

/** A run from its request to its end, changed in place. Its options take a moment to build. */
export interface OpenRun extends Omit<RunState, 'built' | 'progressRuntime' | 'finalResult'> {
  /** Names the run's protection points, deliveries and records. */
  readonly runId: string
  readonly userId: string
  readonly startedAt: number
  /** Settles when the agent has said in which session it runs. */
  readonly sessionNamed: PromiseWithResolvers<void>
  /** The key of its workspace; null for a folder that is none. */
  projectName: string | null
  built: ClaudeRunOptions | null
  progressRuntime: RunState['progressRuntime']
  finalResult: RunState['finalResult']
  readonly marks: StreamMarks
  readonly overflow: ContextOverflow
  readonly live: LiveUse
  /** What the user has said while it ran, by the id of the message. */
  readonly addedWords: Map<string, { text: string; saidAt: number }>
  /** What the memory has added to the user's words. */
  memoryContext: MemoryContext | null
  /** Called with the first sign that the model has got the prompt. */
  onPromptDelivered(aliases: Iterable<string>): unknown
  /** Nobody wanted it to end but the server, which ends too. */
  endedByShutdown: boolean
  /** Its conversation is being deleted: nobody writes about it any more. */
  isForgotten: boolean
  /** What the next start knows of it, should the server be killed; none until it uses a tool. */
  note: Promise<RunNote> | null
  /** Settles when everything that its end brings is written. */
  readonly finished: PromiseWithResolvers<void>
  /** Whatever has waited is told here, such as the watchdog. */
  afterDecision(): void
}

/** Under which id words are kept that the agent hasn't got. As long as it has no session, only the page's name lasts. */
export const keptUnder = ({ sessionId, request, conversationId }: OpenRun): string =>
  sessionId ?? request.providerConversationRef ?? request.clientSessionId ?? conversationId

/** A run that can go to the agent. */
export interface Turn extends OpenRun {
  built: ClaudeRunOptions
}

export function openRun(
  payload: DispatchedRequest,
  sink: RunEventSink,
  normalizeRunRequest: (payload: RunPayload) => RunRequest,
  beginner: OpenRun | null = null,
): OpenRun {
  const given = normalizeRunRequest(payload)
  const { runId, __runtime30: runtime30 } = payload
  // Whatever is approved in the first turn is approved for a conversation, which needs a name before the agent has one.
  const conversationId = given.conversationId || beginner?.conversationId || randomUUID()
  const request: RunRequest = { ...given, conversationId, __runtime30: runtime30 }
  const { providerConversationRef, clientSessionId } = request
  const handle = createRunHandle({ runId, conversationId })
  handle.addAlias(clientSessionId).addAlias(providerConversationRef)
  runtime30.handle = handle
  Object.assign(runtime30.telemetry.meta, { runId, conversationId })
  const { promise: runPostCaptureSettled, resolve: settlePostCapture } = Promise.withResolvers<void>()

  return {
    request,
    runId,
    conversationId,
    handle,
    runtime30,
    sink,
    userId: String(request.userId || 'default'),
    startedAt: Date.now(),
    sessionNamed: Promise.withResolvers(),
    projectName: request.projectName || null,
    meta: buildMeta({
      runId,
      conversationId,
      backend: 'claude-agent-sdk',
      capabilities: request.capabilities,
      clientRequestId: request.clientRequestId ?? null,
      clientInstanceId: request.clientInstanceId ?? null,
      projectName: request.projectName ?? null,
      projectDisplayName: request.projectDisplayName ?? null,
      jobId: request.jobId ?? null,
      requestedEmployeeId: request.employeeId ?? null,
    }),
    built: null,
    memoryContext: null,
    progressRuntime: null,
    finalResult: null,
    endedByShutdown: false,
    isForgotten: false,
    note: null,
    finished: Promise.withResolvers(),
    sessionId: providerConversationRef,
    approvalPreset: request.approvalPreset,
    livenessTimedOut: false,
    afterDecision() {},
    onPromptDelivered() {},
    live: createLiveUse(),
    addedWords: new Map(),
    overflow: { armed: false, held: null, compacting: false, boundarySeen: false },
    marks: {
      firstRuntimeEventRecorded: false,
      firstRuntimeModelEventRecorded: false,
      firstTextRecorded: false,
      sessionCreatedSent: false,
      resumeConfirmedSent: false,
      sessionInitModel: null,
      structuredOutputStatus: null,
      upstreamFailureSignal: null,
      shownApiError: null,
      untoldApiError: null,
      failedCommand: null,
      lastRunCostUsd: null,
    },
    activity: {
      inFlightTools: new Map(),
      runBackgroundTasks: new Map(),
      toolCounts: {},
      lastSdkMessageAt: null,
      lastToolProgressAt: null,
      lastBackgroundProgressAt: null,
      toolSilenceNotifiedAt: null,
    },
    protection: {
      runPreSnapshotRef: null,
      runPromptDispatched: false,
      runPostCaptureSettled,
      settlePostCapture,
    },
    reply: { assistantMessageSnippets: [], ledgerCitationIds: new Set() },
  }
}

/** How a run did with the processes that had been there before it, for its record. */
export interface LiveUse {
  /** The live session that has the turn; none where the run talks to a process of its own. */
  runtime: LiveSessionRuntime<Turn> | null
  /** Names the process of the turn, for what it leaves behind. */
  processEpoch: string | null
  /** An id under which this very run, and no other, has a process started ahead. */
  readonly warmScopeId: string
  /** The session had served the conversation before. */
  hit: boolean
  /** Why an earlier session was not used. */
  restartReason: string | null
  /** How long the turn waited for the session. */
  queueWaitMs: number | null
  retained: boolean
  /** What it took to fit the session's tools to the turn; empty when nothing had to be done. */
  reconcile: {
    liveReconcileMcpMs?: number
    liveReconcileAdded?: string[]
    liveReconcileRemoved?: string[]
    liveReconcileErrors?: Record<string, string>
  }
  /** How long the run listened on after its reply; empty when it didn't have to. */
  backgroundWait: {
    backgroundWaitMs?: number
    backgroundDrained?: boolean
    backgroundWaitReason?: string
    backgroundStoppedOnTimeout?: { count: number; closed: boolean }
  }
  /** Whether the run could have used a waiting process, and what came of it. */
  spare: { eligible: boolean; reason: string | null; outcome: string | null } | null
}

export const createLiveUse = (): LiveUse => ({
  runtime: null,
  processEpoch: null,
  warmScopeId: randomUUID(),
  hit: false,
  restartReason: null,
  queueWaitMs: null,
  retained: false,
  reconcile: {},
  backgroundWait: {},
  spare: null,
})

/** Keeps it with the run's record, once it is decided whether the process lives on. */
export function captureLiveSessionRunData({ live, runtime30, handle }: Turn): void {
  const { runtime, hit, retained } = live
  runtime30.liveSession = {
    liveSessionHit: hit,
    liveTurnIndex: runtime ? runtime.turnCount : hit ? null : 1,
    liveRuntimeAgeMs: runtime?.ageMs ?? null,
    liveRestartReason: live.restartReason,
    liveRuntimeRetained: retained,
    liveRetainedOnAbort: handle.isAborted() ? retained : null,
    liveAbortInterruptReason: runtime?.lastAbortInterrupt?.reason ?? null,
    liveQueueWaitMs: live.queueWaitMs,
    ...live.reconcile,
    ...live.backgroundWait,
    ...(live.spare && { spare: live.spare }),
  }
}
