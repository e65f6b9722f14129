import { AppError } from '../../../base/errors.ts'
import type { OpenRun } from './openRun.ts'

export const serverStopped = (cause?: unknown) =>
  new AppError('SERVER_STOPPED', '服务在处理这条消息时停止了。请重新发送，或继续对话。', {
    statusCode: 503,
    cause,
  })

export const runAborted = () => new AppError('ABORT_ERR', 'The run was stopped')

/** Asked after every wait that a stop may have fallen into. */
export function throwIfRunAborted({ handle }: Pick<OpenRun, 'handle'>): void {
  if (handle.isAborted()) throw runAborted()
}

/** "busy": a turn runs and another one waits already. "timeout": the running turn took too long. */
type LiveSessionBusyReason = 'busy' | 'timeout'

/** The conversation takes no further turn now. Callers that no user waits for try again later. */
export function createLiveSessionBusyError(reason: LiveSessionBusyReason = 'busy') {
  const message =
    reason === 'timeout'
      ? '上一条消息处理得太久，这条没能排上队。请等它结束后再发送。'
      : '上一条消息还在处理，请等它结束后再发送。'
  const error = new AppError('LIVE_SESSION_BUSY', message, { statusCode: 409 })
  return Object.assign(error, { liveSessionBusy: true as const, liveSessionBusyReason: reason })
}
