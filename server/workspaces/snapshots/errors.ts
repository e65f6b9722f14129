import { AppError, codeOf } from '../../base/errors.ts'

export const projectNotFound = () =>
  new AppError('PROJECT_NOT_FOUND', 'Project not found', { statusCode: 404 })

export const lockTimeout = () =>
  new AppError('SNAPSHOT_LOCK_TIMEOUT', 'Snapshot lock timeout', { statusCode: 423 })

export const targetRefRequired = () =>
  new AppError('TARGET_REF_REQUIRED', 'targetRef is required', { statusCode: 400 })

export const invalidPath = () =>
  new AppError('INVALID_PATH', 'filePath is outside the workspace', { statusCode: 400 })

/** The path belongs to the system, or the ignore rules keep it out: protection points know nothing of it. */
export const systemStatePath = () =>
  new AppError(
    'SYSTEM_STATE_PATH',
    'filePath belongs to internal state and is outside snapshot restore scope',
  )

/** Somebody writes what a rollback would replace. Nothing was touched. */
export const filesChanging = () =>
  new AppError('SNAPSHOT_FILES_CHANGING', '文件正在被修改，没有撤销任何内容，请稍后再试', { statusCode: 409 })

/** The file could not be put back; the message says why. */
export const restoreFailed = (path: string, reason: string) =>
  new AppError('SNAPSHOT_RESTORE_FAILED', `${path} could not be restored: ${reason}`)

const DISK_FULL = 'SNAPSHOT_DISK_FULL'

export const diskFull = (cause: unknown) =>
  new AppError(DISK_FULL, 'There is not enough room on the disk for a protection point', { cause })

/** Another try would only fill it once more. */
export const isDiskFull = (error: unknown) => codeOf(error) === DISK_FULL

export const refUnavailable = (message: string, cause?: unknown) =>
  new AppError('SNAPSHOT_REF_UNAVAILABLE', message, { cause })

export const invalidObject = () => new AppError('INVALID_OBJECT', 'invalid object id')

export const readFailed = (message: string, cause?: unknown) =>
  new AppError('SNAPSHOT_READ_FAILED', message, { cause })
