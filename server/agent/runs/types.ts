import type { ResolvedAiConfig, RuntimeFlagSnapshot } from '../../host/settings/index.ts'
import type { DeliveryContract } from '../../office/skills/index.ts'
import type { Options, PermissionMode, SDKResultMessage } from '../live/agentSdk.ts'
import type { SessionBridges } from '../live/index.ts'
import type { ApprovalPreset, PolicyMode, RunPreflightResult } from '../permissions/index.ts'
import type { ProgressRuntime } from '../progress/index.ts'
import type { RuntimeToolProjection } from '../tools/index.ts'
import type { StructuredTaskError } from './options/structuredOutput.ts'
import type { RunChannel } from './request/runChannel.ts'
import type { EventMeta, RunEventSink } from './request/runEvents.ts'
import type { InteractionPolicy, RunRequest, ToolPolicy } from './request/runRequest.ts'
import type { RunPermissionLedger, SessionTurnRef } from './request/sessionTurnRef.ts'
import type { RunHandle } from './turn/runHandle.ts'
import type { RunStatus, RunTelemetry } from './turn/runTelemetry.ts'

/**
 * What the orchestrator and the body of a run tell one another. The orchestrator fills the first three; the
 * turn adds the rest, of which the orchestrator reads the outcome and the run's record everything.
 */
export interface RuntimeContext {
  readonly flags: RuntimeFlagSnapshot
  readonly telemetry: RunTelemetry
  readonly channel: RunChannel
  /** Who acts, and what the run may do; it stands here because no request can bring it along. */
  preflight?: RunPreflightResult
  handle?: RunHandle
  /** "completed" unless the turn says otherwise. */
  outcome?: RunStatus
  warmupResult?: { warmed: boolean; reason: string | null }
  /** The run got the process that it had warmed. */
  warmupHit?: boolean
  /** A live session took the turn, so that the warmed process was not needed. */
  warmupSkippedForLiveHit?: boolean
  /** How the live session did, for the record. */
  liveSession?: object
  /** What went on without something, each with its time. */
  degradedEvents?: object[]
  structuredOutput?: unknown
  structuredOutputValid?: boolean
  structuredTaskError?: StructuredTaskError | null
}

/** Filled by the options builder, read by whoever decides about a tool call. */
export interface ToolSettings extends Omit<ToolPolicy, 'permissionMode'> {
  permissionMode: PermissionMode | null
}

/** Filled by the options builder, read by whoever asks the user something. */
export interface InteractionSettings extends Omit<InteractionPolicy, 'timeoutMs'> {
  timeoutMs: number | null
}

/** Whether the model sees pictures, and how that is known. */
export interface ModelVisionCapability {
  supportsVision: boolean
  source: 'provider_setting' | 'env' | 'probe' | 'heuristic' | 'proxy_unknown_default' | 'unknown_default'
}

/** The employee that works in a session; filled by the employees. */
export interface EmployeeContext {
  employeeId: string
  name: string
  /** The names of the skills in the backpack. */
  skills: readonly string[]
  /** Its own model; none for that of the conversation. */
  model?: string | null
  directiveVersion: number
}

/** What a skill promises to deliver. */
export interface SkillDeliveryContract {
  skillName: string
  contract: DeliveryContract
}

/**
 * Everything that a turn needs before it starts the agent. The options builder fills it; the turn starts
 * processes from `options` and hands the rest to whoever decides, asks, measures and records.
 */
export interface ClaudeRunOptions {
  workingDir: string
  /** For the agent SDK. Nobody adds native fields to them later. */
  options: Options
  toolSettings: ToolSettings
  interactionSettings: InteractionSettings
  workspaceRuntimePolicyMode: PolicyMode
  /** As corrected by what could really be mounted. */
  runtimeToolProjection: RuntimeToolProjection
  projectionHash: string
  mcpProjectionPlan: object
  modelVisionCapability: ModelVisionCapability
  /** A probe may have ended since the options were built. */
  resolveModelVisionNow(): ModelVisionCapability
  /** The same, after asking the model itself where nobody knows yet. */
  probeModelVision(): Promise<ModelVisionCapability>
  ocrCapableMcpServerNames: readonly string[]
  /** Part of what tells whether a waiting process fits. */
  resolvedAgentConfig: Omit<ResolvedAiConfig, 'env'>
  sessionBridges: SessionBridges
  interactionBridge: SessionBridges['interaction']
  subagentPolicyBridge: SessionBridges['subagentPolicy']
  /** Of this turn; a live session copies it into its own. */
  turnRef: SessionTurnRef
  runPermissionLedger: RunPermissionLedger
  /** How long the agent may say nothing. */
  livenessTimeoutMs: number
  /** How long a running tool may. */
  toolSilenceTimeoutMs: number
  snapshotSettings: { enabled: boolean; preTimeoutMs: number }
  employeeContext: EmployeeContext | null
  employeeRequest: { requested: string | null; injectedBy: EventMeta['employeeInjectedBy'] }
  skillDeliveryContracts: readonly SkillDeliveryContract[]
  /** The skills that the user picked for this message; part of what tells whether a waiting process fits. */
  skillRefs: readonly { name: string; revision: string }[]
  /** Changes with the instructions of the folder; part of the same. */
  instructionsStamp: string
  /** What rooms have to say in the system prompt; part of the same. */
  saidByRooms: Record<string, string | null>
  contextManifest: { contextHash: string }
}

export type BuildClaudeOptions = (request: RunRequest) => Promise<ClaudeRunOptions>

/**
 * One turn while it runs. The turn creates and changes it; the permission callback, the questions, the
 * watchdogs and the end of the run read it. What only the turn itself needs stays in the turn's own folder;
 * what outlives a turn is in the bridges and in the turn reference.
 */
export interface RunState {
  readonly request: RunRequest
  conversationId: string
  readonly built: ClaudeRunOptions
  /** Holds the run's aliases, its process and whether it was stopped. */
  readonly handle: RunHandle
  readonly runtime30: RuntimeContext
  readonly sink: RunEventSink
  readonly meta: EventMeta
  /** None when the page asked for no task progress. */
  readonly progressRuntime: ProgressRuntime | null

  /** The agent's session; begins as the one that the request resumes. */
  sessionId: string | null
  /** Read at every call, so that a switched preset holds for the next one. */
  approvalPreset: ApprovalPreset
  /** A watchdog has ended the turn. */
  livenessTimedOut: boolean
  finalResult: SDKResultMessage | null
  /** A card has been answered or taken back: the time that it was open was no silence of the agent. */
  afterDecision(): void

  readonly activity: ToolActivity
  readonly protection: RunProtection
  readonly reply: RunReply
}

/** What runs in the agent, for the watchdogs. Times are epoch milliseconds. */
export interface ToolActivity {
  /** By tool use id, or by a made-up key where there is none. */
  readonly inFlightTools: Map<string, { toolName: string; startedAt: number }>
  readonly runBackgroundTasks: Map<string, { startedAt: number }>
  readonly toolCounts: Record<string, number>
  lastSdkMessageAt: number | null
  lastToolProgressAt: number | null
  lastBackgroundProgressAt: number | null
  toolSilenceNotifiedAt: number | null
}

/** The protection points around a turn, between which its changes lie. */
export interface RunProtection {
  /** Null without a safety net. */
  runPreSnapshotRef: string | null
  runPromptDispatched: boolean
  /**
   * Settles on every way out, once the point after the run is fixed and it is decided whether the process is
   * kept: the conversation's next turn waits for it.
   */
  readonly runPostCaptureSettled: Promise<void>
  settlePostCapture(): void
}

/** What the agent has said, as far as the end of the run wants it. */
export interface RunReply {
  /** The last few thousand characters. */
  readonly assistantMessageSnippets: string[]
  /** Collected before the text is cut. */
  readonly ledgerCitationIds: Set<string>
}
