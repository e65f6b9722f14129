import {
  containsAgentApiError,
  normalizeAgentApiErrorText,
  normalizeAssistantApiError,
} from './agentApiError.ts'
import { isAbortLikeError } from './isAbortLikeError.ts'
import { toUserFacingRuntimeMessage } from './toUserFacingRuntimeMessage.ts'
import { resolveUpstreamError } from './upstreamError.ts'

export type { AgentApiError } from './agentApiError.ts'
export type { UpstreamFailureSignal } from './upstreamError.ts'

/** How failures of the agent and of the AI service are told apart, and what a person reads of them. */
export const agentErrors = {
  containsAgentApiError,
  normalizeAgentApiErrorText,
  normalizeAssistantApiError,
  resolveUpstreamError,
  isAbortLikeError,
  toUserFacingRuntimeMessage,
}
