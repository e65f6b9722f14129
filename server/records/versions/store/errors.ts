/*
 * Builds the errors with which the registration of a file refuses its input; each function only
 * returns one, and the caller throws it.
 */
import { AppError } from '../../../base/errors.ts'
import { ORIGIN_RANK } from './fileRecords.ts'

const refuse = (code: string, message: string, statusCode = 400) =>
  new AppError(code, message, { statusCode })

export const workspaceRequired = () =>
  refuse('FILE_WORKSPACE_REQUIRED', '登记文件必须指明 workspaceId（平台项目标识）。')

export const pathInvalid = (path: unknown) =>
  refuse('FILE_PATH_INVALID', `文件路径 "${path}" 不是合法的工作空间相对路径。`)

export const hashInvalid = () => refuse('FILE_HASH_INVALID', '文件指纹必须是 64 位 sha256 十六进制串。')

export const sizeInvalid = () => refuse('FILE_SIZE_INVALID', '文件大小必须是非负整数。')

/**
 * The accepted names come from the keys of ORIGIN_RANK, so an origin added there shows up in this
 * message too.
 */
export const originInvalid = (origin: unknown) =>
  refuse('FILE_ORIGIN_INVALID', `origin 只能是 ${Object.keys(ORIGIN_RANK).join(' | ')}，收到 "${origin}"。`)

export const ownerMismatch = () =>
  refuse('FILE_OWNER_MISMATCH', '这个路径上的文件属于另一个组织，不能登记新的版本。', 409)
