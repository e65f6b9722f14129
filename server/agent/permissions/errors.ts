import { AppError } from '../../base/errors.ts'

export const PLAN_STALE_MESSAGE =
  '预览已失效，请重新预览后再执行。本次没有执行、没有写入任何内容；目标可能已在别处被改动，预览时读到的内容不能再当作现状告诉用户——先重新查询当前内容，再说明现状或重新预览。'

/** Nothing was done; the message is read by the agent. */
export const planError = (message?: string) =>
  new AppError('PLAN_STALE', message || PLAN_STALE_MESSAGE, { statusCode: 409 })

export const confirmationContextRequired = () =>
  new AppError('CONFIRMATION_CONTEXT_REQUIRED', '这次运行没有可以确认操作的会话，本次没有执行任何操作。', {
    statusCode: 409,
  })
