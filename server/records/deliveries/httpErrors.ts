import type { FastifyInstance } from 'fastify'
import { AppError } from '../../base/errors.ts'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import type { Log } from '../../base/log.ts'
import { DELIVERY_ERROR_CODES, DeliveryError, type DeliveryErrorCode } from './deliveryError.ts'

interface Telling {
  log: Log
  /** Besides those that mean the same everywhere. */
  statuses?: Partial<Record<DeliveryErrorCode, number>>
  /** What is told when the fault is ours. */
  failure: { code: string; message: string; logged: string }
}

const STATUSES: Partial<Record<DeliveryErrorCode, number>> = {
  [DELIVERY_ERROR_CODES.NOT_FOUND]: 404,
  [DELIVERY_ERROR_CODES.SCOPE_DENIED]: 403,
  [DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE]: 503,
}

/** Registers routes that answer each failure of a delivery with the status that fits it. */
export async function withDeliveryErrors(
  app: FastifyInstance,
  { log, statuses = {}, failure }: Telling,
  routes: (app: FastifyInstance) => void | Promise<void>,
): Promise<void> {
  answerErrors(app, 'contract', log)
  await app.register(async (inner) => {
    inner.setErrorHandler<Error & { statusCode?: number }>((error) => {
      if (error instanceof DeliveryError) {
        const { code, message } = error
        throw new AppError(code, message, { statusCode: statuses[code] ?? STATUSES[code] ?? 400 })
      }
      if (error instanceof AppError || (error.statusCode ?? 500) < 500) throw error
      log.error(failure.logged, error)
      throw new AppError(failure.code, failure.message, { cause: error })
    })
    await routes(inner)
  })
}
