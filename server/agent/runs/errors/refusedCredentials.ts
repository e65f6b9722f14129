import { AppError } from '../../../base/errors.ts'
import type { SDKAPIRetryMessage } from '../agentSdk.ts'
import { normalizeAgentApiErrorText } from './agentApiError.ts'
import type { UpstreamFailureSignal } from './upstreamError.ts'

/**
 * The agent program goes on for minutes with a key that was refused, although its process never gets another one.
 * One more attempt is left to services that stumble.
 */
export const isRefusedForGood = ({ error_status: status, attempt }: SDKAPIRetryMessage): boolean =>
  status === 401 && attempt > 1

export function createCredentialsRefused(
  { error: sdkError, error_status: status }: SDKAPIRetryMessage,
  isMember: boolean,
): {
  failure: AppError
  signal: UpstreamFailureSignal
} {
  const text = `API Error: ${status}`
  const message = normalizeAgentApiErrorText(text, isMember)!.friendlyMessage
  const failure = new AppError('AGENT_API_ERROR', message, { statusCode: 502 })
  return { failure, signal: { status, sdkError, text } }
}
