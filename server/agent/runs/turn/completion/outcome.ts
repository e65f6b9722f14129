import type { UpstreamFailure } from '../../../../../contracts/models/upstreamFailure.ts'
import { AppError, codeOf, messageOf } from '../../../../base/errors.ts'
import { isAbortLikeError } from '../../../live/processes/isAbortLikeError.ts'
import {
  normalizeAgentApiErrorText,
  resolveUpstreamError,
  toUserFacingRuntimeMessage,
} from '../../agentErrors.ts'
import { resolveSdkTerminalErrorKind } from '../../options/sdkErrorKind.ts'
import { serverStopped } from '../errors.ts'
import type { OpenRun } from '../openRun.ts'
import type { RunStatus } from '../runTelemetry.ts'

/** How a run has ended; it is exactly one of these. */
export interface RunEnd {
  status: RunStatus
  /** Thrown on, for who called the run. */
  error: Error | null
  /** What a user gets to read of a failure. */
  text: string | null
  /** Whether the user has read it already. */
  isShown: boolean
  upstreamError: UpstreamFailure | null
  errorKind: string | null
}

const GAVE_UP = '处理过程意外中断，这条消息没有处理完。请重试，或继续对话。'
const NO_ANSWER = '模型没有给出任何回答。请重试；如果一直这样，请在设置中换一个模型。'
/** They speak of the agent's process, to whoever reads the log. */
const ENGINE_CODES: readonly (string | undefined)[] = [
  ...['AGENT_EXITED', 'AGENT_INPUT_ENDED', 'AGENT_INPUT_FULL', 'LIVE_SESSION_CLOSED'],
]
const isEngineError = (error: unknown) => ENGINE_CODES.includes(codeOf(error)) || isAbortLikeError(error)

export function endOfRun(run: OpenRun, thrown: unknown): RunEnd {
  const { finalResult, marks, livenessTimedOut, handle } = run
  const upstreamError = resolveUpstreamError(finalResult, marks.upstreamFailureSignal)
  const none = { error: null, text: null, isShown: false, upstreamError: null, errorKind: null }
  if (run.endedByShutdown) {
    const error = serverStopped(thrown)
    return { ...none, status: 'failed', error, text: error.message, errorKind: 'server_stopped' }
  }
  if (livenessTimedOut) {
    const text = '任务长时间没有响应，已自动终止。'
    const error = new AppError('RUN_TIMED_OUT', text, { statusCode: 504, cause: thrown })
    return { status: 'timed_out', error, text, isShown: true, upstreamError, errorKind: 'timed_out' }
  }
  if (marks.untoldApiError) {
    const text = marks.untoldApiError.friendlyMessage
    const error = new AppError('AGENT_API_ERROR', text, { statusCode: 502, cause: thrown })
    return { ...none, status: 'failed', error, text, errorKind: 'provider_error' }
  }
  if (handle.isAborted()) return { ...none, status: 'aborted' }
  if (thrown === null && marks.failedCommand !== null && finalResult?.num_turns === 0) {
    // The model was never asked. The answer says why, here and in the agent's transcript.
    const error = new AppError('COMMAND_FAILED', marks.failedCommand, { statusCode: 422 })
    return { ...none, status: 'failed', error, errorKind: 'command_failed' }
  }
  if (thrown === null && isUnanswered(run)) {
    const error = new AppError('EMPTY_ANSWER', NO_ANSWER, { statusCode: 502 })
    return { ...none, status: 'failed', error, text: NO_ANSWER, errorKind: 'provider_error' }
  }
  const apiError = isFailedCall(run) ? marks.shownApiError : null
  if (thrown === null && !isFailedCall(run)) {
    const isError = finalResult?.is_error === true
    const errorKind = isError ? (resolveSdkTerminalErrorKind(finalResult) ?? 'provider_error') : null
    return { ...none, status: isError ? 'failed' : 'completed', upstreamError, errorKind }
  }
  const text = apiError?.friendlyMessage ?? wordsFor(thrown ?? resultTextOf(run))
  return {
    status: 'failed',
    error: thrown instanceof Error ? thrown : new AppError('AGENT_API_ERROR', text, { statusCode: 502 }),
    text,
    isShown: apiError !== null,
    upstreamError,
    errorKind: isEngineError(thrown)
      ? 'engine_error'
      : resolveSdkTerminalErrorKind(finalResult, thrown ?? text),
  }
}

/** The model was asked, and has neither said nor done anything. The agent program calls that a success, too. */
const isUnanswered = ({ finalResult, reply, activity }: OpenRun) =>
  finalResult?.subtype === 'success' &&
  !finalResult.is_error &&
  finalResult.num_turns > 0 &&
  reply.assistantMessageSnippets.length === 0 &&
  Object.keys(activity.toolCounts).length === 0

/** No limit of the run has ended it. The agent program calls a reply a success that was none. */
const isFailedCall = ({ finalResult }: OpenRun) =>
  finalResult?.is_error === true && ['success', 'error_during_execution'].includes(finalResult.subtype)

function resultTextOf({ finalResult }: OpenRun): string {
  if (!finalResult) return ''
  return 'result' in finalResult ? finalResult.result : (finalResult.errors ?? []).join('\n')
}

/** Errors that were written for a reader say what they say; others could speak of files and tables. */
function wordsFor(error: unknown): string {
  if (isEngineError(error)) return GAVE_UP
  if (error instanceof AppError) return toUserFacingRuntimeMessage(error.message)
  const known = normalizeAgentApiErrorText(messageOf(error))
  return known?.friendlyMessage ?? GAVE_UP
}

/** Callers that no user waits for decide by these whether to try again; a page has heard everything. */
export function markAsTold(error: Error, end: RunEnd, { protection }: OpenRun): Error {
  return Object.assign(error, {
    suppressClientNotification: true,
    hasReachedAgent: protection.runPromptDispatched,
    clientMessage: end.text,
    ...(end.upstreamError && { upstreamFailure: end.upstreamError }),
  })
}

export const codeForPage = (error: unknown): string | undefined =>
  error instanceof AppError ? error.code : undefined
