/*
 * Builds the errors that refuse a progress version, a progress, a step or a decision: each call
 * makes a new AppError with a fixed code, and all but the first set their HTTP status.
 */
import { AppError } from '../../base/errors.ts'

export const unsupportedProgress = (version: string) =>
  new AppError('UNSUPPORTED_PROGRESS_VERSION', `Unsupported progress version: ${version}`)

export const foreignProgress = () =>
  new AppError('PROGRESS_OWNERSHIP_MISMATCH', '该进度不属于当前用户', { statusCode: 403 })

export const progressChanged = () =>
  new AppError('PROGRESS_CHANGED', '进度已更新，请刷新后确认', { statusCode: 409 })

export const stepNotCompleted = () =>
  new AppError('STEP_NOT_COMPLETED', '只能确认已完成的步骤', { statusCode: 400 })

export const foreignDecision = () =>
  new AppError('DECISION_OWNERSHIP_MISMATCH', '该决策请求不属于当前用户、工作空间或会话', { statusCode: 403 })
