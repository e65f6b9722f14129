import { AppError } from '../../../base/errors.ts'

/** A selection of skills that can't go along with a message, in words for the user. */
export function invocationError(message: string, statusCode = 409): AppError {
  return new AppError('SKILL_INVOCATION_NOT_READY', message, { statusCode })
}
