import type { SessionMessage } from '../../agentSdk.ts'
import { notImplemented } from '../errors.ts'
import type { MessageSink } from '../events/runEventSink.ts'
import type { RunPayload, ToolResultPayload } from '../runRequest.ts'
import { CLAUDE_AGENT_SDK_CAPABILITIES, type EngineCapabilities } from './engineCapabilities.ts'
import type { EngineEnforcementPlan, EnginePolicies, EnginePolicy } from './enginePolicy.ts'
import type { EngineRecords } from './engineRecords.ts'
import type { PrewarmResult } from './prewarmRuntime.ts'
import type { RunResult } from './runOrchestrator.ts'

type UserId = string | number | null

/** One run that is under way. */
export interface ActiveConversation {
  /** Every id under which it can be addressed, in the order in which they became known. */
  aliases: string[]
  /** The agent's session when it is known, else the last alias. */
  sessionId: string | null
  projectName: string | null
  projectPath: string | null
}

/** Whose conversation it has to be: another user's counts as not running. Without it, the host itself asks. */
interface OnBehalfOf {
  userId?: UserId
}

export interface AbortOptions extends OnBehalfOf {
  /** "all" (unless given) also ends the session's work in the background, "reply" leaves it alone. */
  mode?: 'all' | 'reply'
}

export interface SteerOptions extends OnBehalfOf {
  text: string
  /** The id that the message keeps. */
  uuid?: string | null
}

export type SteerResult = { ok: true; sessionId: string; uuid: string } | { ok: false; reason: string }

export interface SpareResult {
  prepared: boolean
  reason: string | null
  availableMb?: number
  requiredMb?: number
}

/** What the rest of the system asks of the agent engine. */
export interface AgentEngineAdapter extends EnginePolicies, EngineRecords {
  readonly backend: string
  getCapabilities(): EngineCapabilities
  buildHostEnforcementPlan(request: { policy?: EnginePolicy | null | undefined }): EngineEnforcementPlan
  /** Runs one turn to its end. What the user has to know of a failure has been sent when it throws. */
  runCommand(request: RunPayload, sink: MessageSink): Promise<RunResult>
  /** Hands the page's answer to the turn that waits for it; fails when none does. */
  submitToolResult(answer: ToolResultPayload): Promise<void>
  /** Whether there was a run to stop. */
  abortConversation(conversationId: string, options?: AbortOptions): Promise<boolean>
  /** Adds words to a running turn; never queues them and never starts a turn. */
  steerConversation(conversationId: string, message: SteerOptions): Promise<SteerResult>
  listActiveConversations(): ActiveConversation[]
  getConversationInfo(conversationId: string): object | null
  /** The messages that the agent has stored. */
  getMessages(conversationId: string, options?: OnBehalfOf): Promise<SessionMessage[]>
  /** Pays what the first run of a workspace costs once, without a model and without an agent process. */
  prewarmRuntime(request: RunPayload): Promise<PrewarmResult>
  /** Starts a process for a conversation that has not begun yet. */
  prepareSpareSession(request: RunPayload): Promise<SpareResult>
}

export const ENGINE_BACKEND = 'claude-agent-sdk'

/** The answers of an engine to what it can't do. */
export const engineDefaults = {
  backend: ENGINE_BACKEND,
  getCapabilities: () => CLAUDE_AGENT_SDK_CAPABILITIES,
  buildHostEnforcementPlan: (): EngineEnforcementPlan => ({
    allowedPaths: [],
    allowedCommands: [],
    allowedDomains: [],
    mustUseBroker: true,
    requireRuntimeCheck: [],
  }),
  submitToolResult: async () => {
    throw notImplemented('submitToolResult')
  },
  abortConversation: async () => false,
  steerConversation: async () => ({ ok: false, reason: 'unsupported' }),
  listActiveConversations: () => [],
  getConversationInfo: () => null,
  getMessages: async () => [],
  prepareSpareSession: async () => ({ prepared: false, reason: 'unsupported' }),
} satisfies Partial<AgentEngineAdapter>
