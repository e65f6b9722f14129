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
