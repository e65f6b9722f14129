import { AppError } from '../../base/errors.ts'

/** Work of an earlier binding must end here, and is never taken up by the next one. */
export const staleLocalEpoch = () =>
  new AppError('STALE_LOCAL_EPOCH', 'STALE_LOCAL_EPOCH', { statusCode: 409 })

export const incompleteRecord = (message: string) =>
  new AppError('KAVRO_RECORD_INCOMPLETE', message, { statusCode: 400 })
