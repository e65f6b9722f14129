import type { Variables } from '../../../base/processes.ts'
import type { RuntimeUserContext } from '../../../host/identity/runtimeUserContext.ts'
import type { ApprovalOptions } from '../../permissions/approval/approvalOptions.ts'
import {
  approvalPresetToClaudePermissionMode,
  type EnginePermissionMode,
} from '../../permissions/approval/engineProjection.ts'
import type { ProgressCapabilities } from '../../progress/state/progressEvent.ts'
import type { ThinkingConfig } from '../agentSdk.ts'
import type { RuntimeContext } from '../types.ts'
import type { ChannelRequest } from './channels/resolveRunChannel.ts'
import { type ExecutionPolicy, normalizeExecutionPolicy } from './executionPolicy.ts'
import { fieldsOf } from './fieldsOf.ts'
import { type InteractionPolicy, normalizeInteractionPolicy } from './interactionPolicy.ts'
import { normalizeRunOptions, normalizeToolPolicy, type ToolPolicy } from './toolPolicy.ts'

type Maybe<T> = T | null | undefined

/** The attempt of a routine to which a run belongs. */
export interface RoutineContext {
  routineId: string | null
  routineVersion: number
  runId: string
  workspaceId: string | null
  /** How many earlier experiences the run can read. */
  experienceCount: number
}

/** What a caller says about a run beside its words and policies; it passes through as it came. */
export interface RunDetails extends ChannelRequest {
  userId?: Maybe<string | number>
  userContext?: Maybe<Partial<RuntimeUserContext>>

  workspaceId?: Maybe<string>
  /** The workspace key. */
  projectName?: Maybe<string>
  projectDisplayName?: Maybe<string>
  projectPath?: Maybe<string>
  /** Where the agent works; the workspace itself without it. */
  cwd?: Maybe<string>

  runId?: Maybe<string>
  jobId?: Maybe<string>
  /** One page tab. */
  clientInstanceId?: Maybe<string>
  clientSessionId?: Maybe<string>
  capabilities?: Maybe<ProgressCapabilities>

  /** An employee's id, "none", or nothing for whoever is responsible. */
  employeeId?: Maybe<string>
  taskIntent?: Maybe<string>
  /** The pictures that came with the words. */
  images?: Maybe<readonly unknown[]>
  routineContext?: Maybe<RoutineContext>

  model?: Maybe<string>
  effort?: Maybe<string>
  thinking?: Maybe<ThinkingConfig>
  thinkingConfig?: Maybe<ThinkingConfig>
  maxTurns?: Maybe<number>
  maxBudgetUsd?: Maybe<number>
  /** Asks for an answer in a given form; the options builder checks it. */
  structuredTask?: unknown

  /** Nobody has said anything yet: the request only prepares a process. */
  runtime30Prewarm?: Maybe<boolean>
  /** The host's own; whatever a caller puts here is replaced before anybody reads it. */
  __runtime30?: Maybe<Pick<RuntimeContext, 'flags'> & Partial<RuntimeContext>>
}

/** A run as callers old and new ask for it. */
export interface RunPayload extends RunDetails {
  userMessage?: Maybe<string>
  /** Older name of the user's words. */
  command?: Maybe<string>

  /** Leaves aside whatever there is to resume. */
  forceNewSession?: Maybe<boolean>
  /** The agent session to resume. */
  providerConversationRef?: Maybe<string>
  /** Older name of the same. */
  sessionId?: Maybe<string>
  conversationId?: Maybe<string>
  resumeMode?: Maybe<ResumeMode>
  resume?: Maybe<boolean>

  approvalPreset?: unknown
  planMode?: unknown
  permissionMode?: unknown
  toolPolicy?: unknown
  toolsSettings?: unknown
  executionPolicy?: unknown
  timeoutMs?: Maybe<number>
  interactionPolicy?: unknown
  autoHandleAskUserQuestion?: unknown
  /** The page's option bag, which may hold the approval settings instead. */
  options?: unknown
}

/** Every mode but "new" resumes something. */
export type ResumeMode = 'new' | 'resume_by_id' | (string & {})

/** A run as everything behind the engine's door reads it. */
export interface RunRequest extends RunDetails, ApprovalOptions {
  userMessage: string
  providerConversationRef: string | null
  /** Our own id; a new conversation may have one before the agent has a session. */
  conversationId: string | null
  sessionId: string | null
  resume: boolean
  resumeMode: ResumeMode
  permissionMode: EnginePermissionMode
  toolPolicy: ToolPolicy
  executionPolicy: ExecutionPolicy
  interactionPolicy: InteractionPolicy
}

export function normalizeRunRequest(payload: RunPayload, variables: Variables): RunRequest {
  const isNew = payload.forceNewSession === true
  const sessionId = isNew ? null : payload.sessionId || null
  const providerConversationRef = isNew ? null : payload.providerConversationRef || sessionId
  const approval = normalizeRunOptions(payload.options, payload)
  const permissionMode = approvalPresetToClaudePermissionMode(approval)
  const bag = fieldsOf(payload.options)
  return {
    ...payload,
    ...approval,
    userMessage: payload.userMessage ?? payload.command ?? '',
    providerConversationRef,
    conversationId: payload.conversationId || providerConversationRef,
    sessionId,
    resume: !isNew && payload.resume === true,
    resumeMode: isNew ? 'new' : resumeModeOf(payload.resumeMode, providerConversationRef),
    permissionMode,
    toolPolicy: normalizeToolPolicy(
      payload.toolPolicy ?? bag.toolPolicy,
      payload.toolsSettings ?? bag.toolsSettings,
      permissionMode,
      approval,
    ),
    executionPolicy: normalizeExecutionPolicy(
      payload.executionPolicy ?? bag.executionPolicy,
      permissionMode,
      payload.timeoutMs,
    ),
    interactionPolicy: normalizeInteractionPolicy(
      payload.interactionPolicy,
      payload.autoHandleAskUserQuestion,
      variables,
    ),
  }
}

function resumeModeOf(given: Maybe<ResumeMode>, providerConversationRef: string | null): ResumeMode {
  if (given && given !== 'resume_by_id') return given
  return providerConversationRef ? 'resume_by_id' : 'new'
}

export const isResumed = ({ resumeMode }: Pick<RunRequest, 'resumeMode'>) => resumeMode !== 'new'

/** A page's answer to a card of a running turn. */
export interface ToolResultPayload extends RunPayload {
  content?: unknown
  toolCallId?: Maybe<string>
  toolUseId?: Maybe<string>
  tool_use_id?: Maybe<string>
  decisionId?: Maybe<string>
  submissionId?: Maybe<string>
}

export interface ToolResultRequest extends RunRequest {
  toolCallId: string | null
  /** The answer as it came; the user's message is its text. */
  content?: unknown
  decisionId?: Maybe<string>
  submissionId?: Maybe<string>
}

export function normalizeToolResultRequest(
  payload: ToolResultPayload,
  variables: Variables,
): ToolResultRequest {
  const { content } = payload
  const userMessage = typeof content === 'string' ? content : JSON.stringify(content ?? {})
  return {
    ...normalizeRunRequest({ ...payload, userMessage, resumeMode: 'resume_by_id' }, variables),
    toolCallId: payload.toolCallId || payload.toolUseId || payload.tool_use_id || null,
  }
}
