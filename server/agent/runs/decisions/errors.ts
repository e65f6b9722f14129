import { AppError } from '../../../base/errors.ts'
import type { DecisionResolution, WaitRefusal } from '../../progress/index.ts'

const EXPIRED =
  '当前问题卡片已经失效：任务可能已超时、中止或后端已重启。请重新发起该操作，或让助手继续当前会话。'

/** Nobody waits for this answer any more. */
export const createInteractiveRequestExpiredError = (toolUseId: string | null) =>
  Object.assign(new AppError('INTERACTIVE_REQUEST_EXPIRED', EXPIRED, { statusCode: 409 }), {
    clientMessage: EXPIRED,
    toolUseId,
    recoverable: true as const,
  })

export const foreignRequest = () =>
  new AppError('DECISION_OWNERSHIP_MISMATCH', '该交互请求不属于当前用户或会话', { statusCode: 403 })

/** The page of this run can't show the card, so that nobody would ever answer it. */
export const decisionUnavailable = (reason: WaitRefusal) =>
  new AppError('DECISION_UNAVAILABLE', `No card can be shown: ${reason}`, { details: { reason } })

/** The engine takes it for a stop, not for a failure. */
export const conversationAborted = (resolution: DecisionResolution) =>
  new AppError('ABORT_ERR', 'Conversation aborted', { details: { resolution } })

/** Only this tool call was given up; the run goes on. */
export const toolCallStopped = () => new AppError('TOOL_CALL_STOPPED', 'Tool call stopped')

export const decisionOver = () => new AppError('DECISION_OVER', '决策请求已结束', { statusCode: 409 })
