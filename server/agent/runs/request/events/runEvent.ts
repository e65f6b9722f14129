import type { UpstreamFailure } from '../../../../../contracts/models/upstreamFailure.ts'
import type { ProgressSnapshot } from '../../../progress/sessions/progressSnapshot.ts'
import type { SDKMessage } from '../../agentSdk.ts'

type Ref = string | null

/** What the page's status line shows. */
export interface RunStatusData {
  message: string
  /** A passing line, which the next one replaces. */
  live?: boolean
  can_interrupt?: boolean
  phase?: string
  stage?: string
  waiting_for_user?: boolean
  toolSilence?: boolean
  silenceMs?: number
  technicalDetails?: unknown
  backgroundTaskCount?: number
}

/** What happens in a run, by the names under which the pipeline reports it. */
export interface RunEventData {
  /** The agent has a session that differs from the one the run began with. */
  'conversation.updated': {
    conversationId: Ref
    providerConversationRef: string
    originalProviderConversationRef: Ref
    isResumed: boolean
    isNewSessionFromResume: boolean
  }
  'conversation.resumed': { conversationId: Ref; providerConversationRef: string }
  /** Also the agent's messages that carry tool results. */
  'assistant.message': { data: SDKMessage }
  /** Streamed text of a message, for pages that asked for it. */
  'assistant.delta': { providerConversationRef: Ref; data: unknown }
  status: { providerConversationRef: Ref; data: RunStatusData }
  'raw.output': { providerConversationRef: Ref; data: string }
  error: { providerConversationRef: Ref; error: string; code?: string | undefined }
  'progress.snapshot': { data: ProgressSnapshot }
  'session.title.updated': { providerConversationRef: string; displayName: string }
  'session.progress.updated': {
    providerConversationRef: string
    projectName: Ref
    progressSentence: string
    progressUpdatedAt: string
  }
  /** What the user has allowed for the rest of the session. */
  'permission.ledger': {
    providerConversationRef: Ref
    data: { reason: string; grants: readonly unknown[] }
  }
  'run.completed': {
    providerConversationRef: Ref
    exitCode: number
    isNewSession: boolean
    timedOut?: boolean
    resultSubtype?: string | null
    upstreamError?: UpstreamFailure | null
  } & RunFigures
  'run.aborted': { providerConversationRef: Ref }
  'run.started': RunStageData
  'run.stage': RunStageData
  'run.finished': RunStageData
}

/** What a run has taken, as far as it is known. */
export interface RunFigures {
  durationMs?: number | null
  totalCostUsd?: number | null
  numTurns?: number | null
  usage?: object | null
}

/** Stays inside the server. */
export interface RunStageData {
  stage: string
  runId?: Ref
  conversationId?: Ref
  runtimeMode?: Ref
  data?: object
}

export type RunEventType = keyof RunEventData

export type StandardRunEvent<Type extends RunEventType = RunEventType> = {
  [Each in Type]: { type: Each } & RunEventData[Each]
}[Type]

/** A message that is ready for the page, such as those of the conversation's room. */
export interface ReadyMessage {
  type: string
  [field: string]: unknown
}

export function createStandardEvent<Type extends RunEventType>(
  type: Type,
  data: RunEventData[Type],
): { type: Type } & RunEventData[Type] {
  return { type, ...data }
}
