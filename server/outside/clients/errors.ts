/*
 * Turns a refusal code into an AppError with a fixed status and message, so that callers throw by
 * code alone. The table is the single source: its keys are also the type of what may be asked for.
 */
import { AppError } from '../../base/errors.ts'

/**
 * The const assertion keeps each entry a pair of number and text, which refusal takes apart, and
 * makes a misspelt code a compile error.
 */
const REFUSALS = {
  missing_key: [401, 'Missing API key'],
  invalid_api_key: [401, 'Invalid or revoked API key'],
  workspace_mismatch: [403, 'Workspace mismatch for API key'],
  service_disabled: [403, 'The client service is switched off for this workspace'],
  insufficient_scope: [403, 'Insufficient scope for this operation'],
  rate_limited: [429, 'Rate limit exceeded'],
  task_quota_exceeded: [429, 'Task quota exceeded'],
  concurrent_tasks_limit: [429, 'Concurrent task limit reached'],
  workspace_not_found: [404, 'Workspace not found'],
  session_not_found: [404, 'Session not found'],
  model_not_found: [404, 'Model not found'],
  missing_prompt: [400, 'prompt is required'],
  invalid_task_type: [400, 'Invalid task type'],
  task_not_found: [404, 'Task not found'],
  task_expired: [410, 'Task has expired'],
  task_not_retryable: [400, 'Task is not retryable'],
  missing_file: [400, 'No file provided'],
  file_not_found: [404, 'File not found'],
  too_many_files: [400, 'Too many files, or too large ones'],
  turn_stopped: [409, 'The run was stopped'],
  answer_changed: [502, 'The connection to the model broke, and the answer began anew in other words'],
} as const

/** As a program's library reads it: a stable code, and words for whoever reads its log. */
export function refusal(code: keyof typeof REFUSALS, details?: Record<string, unknown>): AppError {
  const [statusCode, message] = REFUSALS[code]
  // A request without a key is told 401 with the code invalid_api_key, though its message still
  // reads 'Missing API key'.
  const told = code === 'missing_key' ? 'invalid_api_key' : code
  return new AppError(told, message, { statusCode, ...(details && { details }) })
}
