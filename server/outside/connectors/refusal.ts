import { AppError } from '../../base/errors.ts'

/** A request that isn't carried out, in words for whoever made it. */
export const refusal = (message: string, statusCode = 400): AppError =>
  new AppError('DATABASE_REQUEST_REFUSED', message, { statusCode })
