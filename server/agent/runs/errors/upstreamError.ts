import {
  classifyUpstreamFailure,
  type UpstreamFailure,
} from '../../../../contracts/models/upstreamFailure.ts'
import type { SDKResultMessage } from '../agentSdk.ts'

/** What a turn remembers of a call of the AI service that failed. */
export interface UpstreamFailureSignal {
  status: number | null
  /** The agent program's own category. */
  sdkError: string | null
  text: string | null
}

/** The agent program's own limits: no call has failed when it ends a run by one of these. */
const OWN_LIMITS = /max_turns|budget|structured_output/i

/** Why a turn has failed, when the AI service is the reason: who waits for no user may then try again later. */
export function resolveUpstreamError(
  resultMessage: SDKResultMessage | null | undefined,
  signal: UpstreamFailureSignal | null | undefined,
): UpstreamFailure | null {
  // A call that failed on the way has done no harm when the turn came to a good end.
  if (resultMessage?.is_error === false) return null
  if (OWN_LIMITS.test(resultMessage?.subtype ?? '')) return null
  const answered =
    resultMessage && 'api_error_status' in resultMessage ? resultMessage.api_error_status : null
  return classifyUpstreamFailure({
    status: answered ?? signal?.status,
    sdkError: signal?.sdkError,
    text: signal?.text,
  })
}
