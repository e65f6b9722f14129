/*
 * Turns the known refusals into an AppError with a code, an HTTP status and a message. Most
 * callers give just a code and get the rest from the table; forks bring their own words. The
 * common class matters: the takeover of earlier metadata catches an AppError and goes on, but
 * throws anything else again.
 */
import { AppError } from '../../base/errors.ts'

/** Refusals that say something about the request; the page shows their words. */
const REFUSALS = {
  INVALID_PROJECT_NAME: [400, 'Invalid project name'],
  INVALID_SESSION_ID: [400, 'Invalid session id'],
  SESSION_ID_REQUIRED: [400, 'sessionId is required'],
  ROOM_SCOPE_REQUIRED: [400, 'projectName and sessionId are required'],
  ROOM_DISABLED: [409, 'Session room is disabled'],
  SESSION_NOT_FOUND: [404, 'Session does not exist'],
  FOUNDER_PARTICIPANT: [400, 'Founder participants are derived, not writable'],
  SESSION_NOT_IN_PROJECT: [404, 'Session not found in current project'],
  SESSIONS_TIMEOUT: [408, 'Sessions loading timeout'],
  DISPLAY_NAME_NOT_TEXT: [400, 'displayName must be a string'],
  DISPLAY_NAME_BLANK: [400, '会话名称不能为空'],
  NOTHING_TO_CHANGE: [400, 'displayName, model or archived is required'],
  FORK_INPUT_REQUIRED: [400, 'upToMessageId and title are required'],
  ROOM_NOT_FOUND: [404, '会话不存在'],
  ROOM_METRICS_UNAVAILABLE: [503, '房间度量暂不可用'],
  POPULATION_UNAVAILABLE: [503, '会话统计暂不可用'],
  INVALID_SNAPSHOT_REF: [400, 'Invalid snapshot ref'],
  SNAPSHOT_LOCK_TIMEOUT: [423, 'Snapshot busy, please retry'],
  SNAPSHOT_REF_UNAVAILABLE: [404, '这次运行之前的状态已经不在了，没有撤销任何内容'],
  RUN_CHANGE_SUMMARY_NOT_FOUND: [404, 'Run change summary not found'],
  INVALID_PATH: [400, 'Path must stay within project directory'],
  METADATA_DAMAGED: [500, 'The session metadata is damaged and was left untouched'],
} as const

/**
 * For example, `SNAPSHOT_LOCK_TIMEOUT` gives status 423 with 'Snapshot busy, please retry'. The
 * parameter's type comes from the table, so a new code needs just a new row there.
 */
export function refusal(code: keyof typeof REFUSALS, cause?: unknown): AppError {
  const [statusCode, message] = REFUSALS[code]
  return new AppError(code, message, { statusCode, cause })
}

type ForkErrorCode = 'SESSION_FORK_SOURCE_NOT_FOUND' | 'SESSION_FORK_POINT_NOT_FOUND' | 'SESSION_FORK_FAILED'

/**
 * A missing source or branch point gives 404, a fork that broke down 500. A new code would get 404
 * unless the condition is extended.
 */
export const forkError = (code: ForkErrorCode, message: string, cause?: unknown) =>
  new AppError(code, message, { statusCode: code === 'SESSION_FORK_FAILED' ? 500 : 404, cause })
