import type { FastifyError, FastifyInstance } from 'fastify'
import { AppError, codeOf } from '../errors.ts'
import type { Log } from '../log.ts'

/** The shapes in which route families report a failure; the page relies on each family's own. */
const SHAPES = {
  /** Older routes. */
  plain: (_code: string, error: string) => ({ error }),
  /** The same for a page that tells failures apart. */
  coded: (code: string, error: string) => ({ error, code }),
  /** Settings-style routes. */
  settings: (_code: string, error: string) => ({ success: false, error }),
  /** Routes whose callers act on the code. */
  contract: (code: string, error: string) => ({ ok: false, code, error }),
}

/** People can help themselves there, once they know. */
const NO_ROOM = ['ENOSPC', 'EDQUOT', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE']
export const DISK_FULL = 'The disk is full. Delete files that are no longer needed, and try again.'

/**
 * Turns what the routes of one plugin throw into answers. An `AppError`, and a refusal of the framework,
 * is told as it is; anything else is our fault: it is logged, and its text, which may name paths or SQL,
 * stays here.
 */
export function answerErrors(app: FastifyInstance, shape: keyof typeof SHAPES, log: Log): void {
  app.setErrorHandler<FastifyError | AppError | Error>(async (error, request, reply) => {
    const status = 'statusCode' in error ? (error.statusCode ?? 500) : 500
    if (error instanceof AppError || status < 500) {
      const code = 'code' in error ? error.code : 'BAD_REQUEST'
      return reply.code(status).send(SHAPES[shape](code, error.message))
    }
    log.error(`${request.method} ${request.url} failed:`, error)
    if (NO_ROOM.includes(codeOf(error) ?? '')) {
      return reply.code(507).send(SHAPES[shape]('DISK_FULL', DISK_FULL))
    }
    return reply.code(500).send(SHAPES[shape]('INTERNAL_ERROR', 'Internal server error'))
  })
}
