/*
 * Builds the errors with which the catalogue turns a request down or reports a failed step. Fixed
 * refusals come from one table that pairs each code with an HTTP status and a message, and
 * `refusal` looks them up. The other builders put a path, a name, a count or a cause into the
 * error and set no status themselves. All of them return the error, so nothing happens until the
 * caller throws it.
 */
import { AppError, messageOf } from '../../base/errors.ts'

/** Refusals that say something about the request; the page shows their words. */
const REFUSALS = {
  PROJECT_NOT_FOUND: [404, 'Project not found'],
  INVALID_PROJECT_NAME: [400, 'Invalid project name'],
  ADDED_PATH_REQUIRED: [400, 'Project path is required'],
  SYSTEM_FOLDER: [400, '这个文件夹属于系统，不能作为工作空间。'],
  PROJECT_PATH_REQUIRED: [400, 'projectPath is required for project scope'],
  PROJECT_PATH_UNAUTHORIZED: [403, 'Project path is not authorized for the current user'],
  PROTECTION_POINTS_BUSY: [423, '这个工作空间的保护点还在处理，暂时不能删除。请稍后再试。'],
  PROJECTS_TIMEOUT: [408, 'Projects loading timeout'],
  SYSTEM_WORKSPACE: [500, '不能归档系统工作空间'],
  WORKSPACE_ID_REQUIRED: [500, 'workspaceId is required'],
  INVALID_WORKSPACE_ID: [500, 'Invalid workspaceId'],
} as const

export function refusal(code: keyof typeof REFUSALS, cause?: unknown): AppError {
  // The key serves as the error's code as well: `PROTECTION_POINTS_BUSY` gives status 423 and its
  // message.
  const [statusCode, message] = REFUSALS[code]
  return new AppError(code, message, { statusCode, cause })
}

export const pathNotFound = (path: string) => new AppError('PATH_NOT_FOUND', `Path does not exist: ${path}`)

export const pathNotAFolder = (path: string) =>
  new AppError('PATH_NOT_A_FOLDER', `Path is not a directory: ${path}`)

export const projectExists = (path: string) =>
  new AppError('PROJECT_EXISTS', `Project already configured for path: ${path}`)

export const projectNotCreated = (path: string) =>
  new AppError('PROJECT_NOT_CREATED', `The workspace ${path} could not be created`)

/** Without a count where nobody has counted yet. */
export const projectNotEmpty = (count?: number) => {
  // Compared with undefined because zero is a real count: a run without a transcript yet blocks
  // deletion and reads "(0 sessions found)".
  const found = count === undefined ? '' : ` (${count} sessions found)`
  const message = `Cannot delete project with existing sessions${found}. Use force delete to override.`
  return new AppError('PROJECT_NOT_EMPTY', message)
}

/**
 * `reason` may be a caught error or a plain sentence; only an error is kept as the cause, a
 * sentence survives just in the message.
 */
export const folderNotDeleted = (path: string, reason: unknown) =>
  new AppError(
    'WORKSPACE_FOLDER_NOT_DELETED',
    `Failed to delete workspace directory ${path}: ${messageOf(reason)}`,
    { cause: reason instanceof Error ? reason : undefined },
  )

/**
 * Thrown before the folder is moved away, so the workspace's files are still in place.
 */
export const sessionsLeft = (projectName: string) =>
  new AppError('NOT_DELETED', `Could not delete every session of ${projectName}`)

export const projectConfigDamaged = () =>
  new AppError('PROJECT_CONFIG_DAMAGED', 'The workspace configuration is damaged and was left untouched')

export const workspaceNotReadable = (cause: unknown) =>
  new AppError('WORKSPACE_NOT_READABLE', 'The workspace folder could not be read', { cause })
