import { AppError } from '../../base/errors.ts'

/** What can be wrong with somebody who is to join a room. */
export function invalidParticipant(
  message:
    | 'Invalid guest participant'
    | 'Invalid participant id'
    | 'Invalid participant brain'
    | 'Invalid participant joinedAt',
): AppError {
  return new AppError('INVALID_PARTICIPANT', message, { statusCode: 400 })
}
