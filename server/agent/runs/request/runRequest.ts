import {
  type DecisionTimeouts,
  normalizeDecisionTimeouts,
} from '../../../../contracts/decisions/decisionTimeouts.ts'
import type { Variables } from '../../../base/processes/processes.ts'
import type { RuntimeUserContext } from '../../../host/identity/index.ts'
import type { ThinkingConfig } from '../../live/agentSdk.ts'
import {
  type ApprovalOptions,
  normalizeApprovalOptions,
  normalizeRules,
  normalizeToolOverrides,
  type ToolOverrides,
  type ToolRule,
} from '../../permissions/approval/approvalOptions.ts'
import {
  approvalPresetToClaudePermissionMode,
  type EnginePermissionMode,
} from '../../permissions/approval/engineProjection.ts'
import type { ProgressCapabilities } from '../../progress/index.ts'
import type { RuntimeContext } from '../types.ts'
import { fieldsOf } from './fieldsOf.ts'
import type { ChannelRequest } from './runChannel.ts'

type Maybe<T> = T | null | undefined

/** The attempt of a routine to which a run belongs. */
export interface RoutineContext {
  routineId: string | null
  routineVersion: number
  runId: string
  /** The workspace's key. */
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

  /** Its words aren't its user's own: they call up no memories and leave none. */
  isFromProgram?: Maybe<boolean>

  /** Of an untrusted channel: the only hidden folder of the workspace that is open to it, and what else is closed. */
  outsiderFiles?: Maybe<{ ownFolder: string; closed: readonly string[] }>

  /** An employee's id, "none", or nothing for whoever is responsible. */
  employeeId?: Maybe<string>
  taskIntent?: Maybe<string>
  /** How people call the run, where its words are the host's. */
  purpose?: Maybe<string>
  /** The pictures that came with the words. */
  images?: Maybe<readonly unknown[]>
  routineContext?: Maybe<RoutineContext>
  /** What a routine is told to do, without the files that stand in its prompt. */
  routineWords?: Maybe<string>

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

/** Where a run goes on; without a session it begins one. */
export const inSession = (sessionId: string | null): RunPayload =>
  sessionId
    ? { forceNewSession: false, resumeMode: 'resume_by_id', providerConversationRef: sessionId, sessionId }
    : { forceNewSession: true, resumeMode: 'new' }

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

/** Which tools a run may use, in the terms of the engine. */
export interface ToolPolicy extends ApprovalOptions {
  allowedTools: ToolRule[]
  disallowedTools: ToolRule[]
  permissionMode: EnginePermissionMode
  skipPermissions: boolean
  enableMcpAutoAuth: boolean
}

/** Added to the older tool settings of a run that only plans. */
const PLAN_MODE_TOOLS = [
  ...['Read', 'Task', 'exit_plan_mode', 'TodoRead', 'TodoWrite'],
  ...['AskUserQuestion', 'askUserQuestion', 'ask_user_question', 'PermissionApproval'],
]

/** The approval settings of a request; what it says itself counts before its option bag. */
export function normalizeRunOptions(options: unknown, payload: unknown): ApprovalOptions {
  const request = fieldsOf(payload)
  const bag = fieldsOf(options)
  const modeIn = (policy: unknown) => fieldsOf(policy).permissionMode
  return normalizeApprovalOptions({
    approvalPreset: request.approvalPreset ?? bag.approvalPreset,
    planMode: typeof request.planMode === 'boolean' ? request.planMode : bag.planMode,
    permissionMode:
      request.permissionMode ??
      bag.permissionMode ??
      modeIn(request.executionPolicy) ??
      modeIn(bag.executionPolicy),
    toolsSettings: request.toolsSettings ?? bag.toolsSettings,
    toolPolicy: request.toolPolicy ?? bag.toolPolicy,
  })
}

export function normalizeToolPolicy(
  toolPolicy: unknown,
  legacyToolsSettings: unknown,
  permissionMode: EnginePermissionMode,
  { approvalPreset, planMode }: Pick<ApprovalOptions, 'approvalPreset' | 'planMode'>,
): ToolPolicy {
  const policy = fieldsOf(toolPolicy)
  const settings = fieldsOf(legacyToolsSettings)
  const { toolOverrides: merged } = normalizeApprovalOptions({
    approvalPreset,
    planMode,
    permissionMode,
    toolsSettings: settings,
    toolPolicy: policy,
  })
  const approval = {
    approvalPreset,
    planMode,
    permissionMode,
    skipPermissions: permissionMode === 'bypassPermissions',
  }

  if ((policy.allowedTools ?? policy.disallowedTools ?? policy.skipPermissions) !== undefined) {
    const toolOverrides = policy.toolOverrides ? normalizeToolOverrides(policy.toolOverrides) : merged
    return {
      ...approval,
      toolOverrides,
      allowedTools: toolOverrides.allow,
      disallowedTools: toolOverrides.deny,
      enableMcpAutoAuth: policy.enableMcpAutoAuth !== false,
    }
  }
  const { allow, deny } = legacyLists(settings)
  return {
    ...approval,
    toolOverrides: merged,
    allowedTools: planMode ? normalizeRules([...allow, ...PLAN_MODE_TOOLS]) : allow,
    disallowedTools: deny,
    enableMcpAutoAuth: settings.enableMcpAutoAuth !== false,
  }
}

/** A permission for each tool counts before the two lists. */
function legacyLists(settings: Readonly<Record<string, unknown>>): ToolOverrides {
  if (!settings.toolPermissions) {
    return { allow: normalizeRules(settings.allowedTools), deny: normalizeRules(settings.disallowedTools) }
  }
  const permissions = Object.entries(fieldsOf(settings.toolPermissions))
  const toolsWith = (answer: string) =>
    normalizeRules(permissions.filter(([, permission]) => permission === answer).map(([tool]) => tool))
  return { allow: toolsWith('allow'), deny: toolsWith('deny') }
}

export interface ExecutionPolicy {
  permissionMode: EnginePermissionMode
  timeoutMs: number | null
  sandboxMode: unknown
  approvalPolicy: unknown
  networkAccess: boolean | null
  /** Directories beside the working directory, in one of several forms. */
  fileAccess: unknown
  /** Read by the intents. */
  taskIntent: string | null
  /** What else a caller has put there is read by whoever knows it. */
  [other: string]: unknown
}

export function normalizeExecutionPolicy(
  executionPolicy: unknown,
  permissionMode: EnginePermissionMode,
  timeoutMs?: unknown,
): ExecutionPolicy {
  const policy = fieldsOf(executionPolicy)
  const limit = policy.timeoutMs ?? timeoutMs
  return {
    ...policy,
    permissionMode,
    timeoutMs: typeof limit === 'number' ? limit : null,
    sandboxMode: policy.sandboxMode ?? null,
    approvalPolicy: policy.approvalPolicy ?? null,
    networkAccess: typeof policy.networkAccess === 'boolean' ? policy.networkAccess : null,
    fileAccess: policy.fileAccess ?? null,
    taskIntent: typeof policy.taskIntent === 'string' ? policy.taskIntent : null,
  }
}

const QUESTION_MODES = ['manual', 'auto', 'deny'] as const
const AUTO_STRATEGIES = ['recommended', 'firstOption', 'assumeAndContinue'] as const

/** What happens when the agent has a question. */
export interface InteractionPolicy {
  /** The user answers, the strategy answers, or nobody does. */
  askUserQuestion: (typeof QUESTION_MODES)[number]
  autoStrategy: (typeof AUTO_STRATEGIES)[number]
  /** Questions have no limit of their own beside the one of their kind. */
  timeoutMs: null
  decisionTimeouts: DecisionTimeouts
}

export function normalizeInteractionPolicy(
  interactionPolicy: unknown,
  legacyAutoHandleAskUserQuestion: unknown,
  variables: Variables,
): InteractionPolicy {
  const policy = fieldsOf(interactionPolicy)
  const mode =
    policy.askUserQuestion ??
    policy.ask_user_question ??
    policy.askUserQuestionMode ??
    policy.mode ??
    (legacyAutoHandleAskUserQuestion === true ? 'auto' : 'manual')
  const strategy = policy.autoStrategy ?? policy.askUserQuestionAutoStrategy ?? policy.strategy
  return {
    askUserQuestion: QUESTION_MODES.find((known) => known === mode) ?? 'manual',
    autoStrategy: AUTO_STRATEGIES.find((known) => known === strategy) ?? 'recommended',
    timeoutMs: null,
    decisionTimeouts: normalizeDecisionTimeouts(fieldsOf(policy.decisionTimeouts), variables),
  }
}
