import { AppError } from '../../../base/errors.ts'

/** The host party that starts such a run has to register it first. */
export const unregisteredRun = (kind: 'PROACTIVE' | 'WORK' | 'TAKEOVER') =>
  new AppError(`UNREGISTERED_${kind}_RUN`, `UNREGISTERED_${kind}_RUN`)

export const invalidWorkRun = () => new AppError('INVALID_WORK_RUN_CAPABILITY', 'INVALID_WORK_RUN_CAPABILITY')

export const proactiveMustNotAsk = () =>
  new AppError('PROACTIVE_REQUIRES_ASK_USER_DENY', 'PROACTIVE_REQUIRES_ASK_USER_DENY')

export const notImplemented = (operation: string) =>
  new AppError('ENGINE_OPERATION_MISSING', `${operation}() must be implemented by engine adapter`, {
    statusCode: 501,
  })

export const LIVE_SESSION_BUSY_CODE = 'LIVE_SESSION_BUSY'

/** "busy": a turn runs and another one waits already. "timeout": the running turn took too long. */
export type LiveSessionBusyReason = 'busy' | 'timeout'

/** The conversation takes no further turn now. Callers that no user waits for try again later. */
export function createLiveSessionBusyError(reason: LiveSessionBusyReason = 'busy') {
  const message =
    reason === 'timeout'
      ? '上一条消息处理得太久，这条没能排上队。请等它结束后再发送。'
      : '上一条消息还在处理，请等它结束后再发送。'
  const error = new AppError(LIVE_SESSION_BUSY_CODE, message, { statusCode: 409 })
  return Object.assign(error, { liveSessionBusy: true as const, liveSessionBusyReason: reason })
}
