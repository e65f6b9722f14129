/*
 * Gives the refusals around routines and their runs a stable code, a message and an HTTP status,
 * all carried by `AppError`. The two classes set a name of their own, while the functions build an
 * error and return it, so the caller has to throw it.
 */
import { AppError } from '../../base/errors.ts'

/** What the definitions of routines refuse, in words for the page and the model alike. */
export class RoutineServiceError extends AppError {
  /**
   * A plain message means 400 and ROUTINE_REFUSED; callers pass the rest where a missing or
   * conflicting routine needs its own code.
   */
  constructor(message: string, statusCode: 400 | 404 | 409 = 400, code = 'ROUTINE_REFUSED') {
    super(code, message, { statusCode })
    this.name = 'RoutineServiceError'
  }
}

const HOSTING_UNAVAILABLE =
  '例行工作只在云端工作台运行，本机版不交代、不执行例行工作。请到云端工作台对应的工作空间里交代。'

export class RoutineHostingUnavailableError extends AppError {
  /** `wayOut` is what else can be done. */
  constructor(wayOut = '') {
    // `wayOut` follows the closing full stop directly, so it should be a complete sentence.
    super('ROUTINE_HOSTING_UNAVAILABLE', `${HOSTING_UNAVAILABLE}${wayOut}`, { statusCode: 409 })
    this.name = 'RoutineHostingUnavailableError'
  }
}

export const workspaceNotFound = (requested: string) =>
  new AppError('WORKSPACE_NOT_FOUND', `Workspace not found: ${requested}`, { statusCode: 404 })

/** What outlives its workspace must not bring the folder back. */
export const workspaceGone = (path: string) =>
  new AppError('WORKSPACE_GONE', `The workspace ${path} is gone`, { statusCode: 404 })

/**
 * A null id leaves the end of the message empty instead of printing "null".
 */
export const taskNotFound = (taskId: string | null) =>
  new AppError('ROUTINE_NOT_FOUND', `Task not found: ${taskId ?? ''}`, { statusCode: 404 })

export const runNotFound = (runId: string) =>
  new AppError('RUN_NOT_FOUND', `Run not found: ${runId}`, { statusCode: 404 })

export const foreignRun = () =>
  new AppError('RUN_WORKSPACE_MISMATCH', 'Run workspace mismatch', { statusCode: 403 })

export const definitionChanged = () =>
  new AppError(
    'ROUTINE_CHANGED',
    '这项例行任务在等待期间改过内容，还没有启动。请看过现在的内容，再启动一次。',
    { statusCode: 409 },
  )

export const notAwaitingApproval = (status: string) =>
  new AppError('RUN_NOT_AWAITING_APPROVAL', `Run is not awaiting approval: ${status}`, { statusCode: 409 })
