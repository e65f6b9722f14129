import type { FastifyError, FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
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
  /** The first hour, whose page also shows what to do about it. */
  firstHour: (code: string, message: string, _status: number, details?: object) => ({
    success: false,
    error: { code, message, ...details },
  }),
  /** Those for other programs, whose libraries know this one. */
  client: (code: string, message: string, status: number, details?: object) => ({
    error: { message, type: clientErrorType(status), code: code.toLowerCase(), ...details },
  }),
}

function clientErrorType(status: number): string {
  if (status === 429) return 'rate_limit_error'
  return status < 500 ? 'invalid_request_error' : 'api_error'
}

/** People can help themselves there, once they know. */
const NO_ROOM = ['ENOSPC', 'EDQUOT', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE']
export const DISK_FULL = 'The disk is full. Delete files that are no longer needed, and try again.'

interface ErrorAnswer {
  status: number
  body: object
  /** Our fault: its words stay here. */
  isUnexpected: boolean
}

/** An `AppError`, and a refusal of the framework, is told as it is; anything else may name paths or SQL. */
export function errorAnswer(shape: keyof typeof SHAPES, error: unknown): ErrorAnswer {
  const given = (error ?? {}) as Partial<FastifyError & AppError>
  const status = given.statusCode ?? 500
  const answer = (
    status: number,
    code: string,
    message: string,
    isUnexpected: boolean,
    details?: object,
  ) => ({
    status,
    body: SHAPES[shape](code, message, status, details),
    isUnexpected,
  })
  if (error instanceof AppError || status < 500) {
    return answer(status, given.code ?? 'BAD_REQUEST', given.message ?? '', false, given.details)
  }
  if (NO_ROOM.includes(codeOf(error) ?? '')) return answer(507, 'DISK_FULL', DISK_FULL, true)
  return answer(500, 'INTERNAL_ERROR', 'Internal server error', true)
}

/** Turns what the routes of one plugin throw into answers, and logs what is our fault. */
export function answerErrors(app: FastifyInstance, shape: keyof typeof SHAPES, log: Log): void {
  app.setErrorHandler<FastifyError | AppError | Error>(async (error, request, reply) => {
    const { status, body, isUnexpected } = errorAnswer(shape, error)
    if (isUnexpected) log.error(`${request.method} ${request.url} failed:`, error)
    return reply.code(status).send(body)
  })
}

/** What a route says where the failure doesn't say it better. */
export interface RouteFailure {
  status: number
  code: string
  message: string
  /** Goes along with every failure. */
  details?: { hint?: string; retryable: boolean }
  /** The page knows this route by its one code. */
  hasOneCode?: true
}

/** Lets a route fail in its own words; what isn't meant for people is logged and stays here. */
export function failingAs(
  log: Log,
  { status, code, message, details, hasOneCode }: RouteFailure,
  work: (request: FastifyRequest, reply: FastifyReply) => Promise<unknown>,
) {
  return async (request: FastifyRequest, reply: FastifyReply): Promise<unknown> => {
    try {
      return await work(request, reply)
    } catch (error) {
      if (NO_ROOM.includes(codeOf(error) ?? '')) throw error
      const known = error instanceof AppError ? error : null
      if (!known) log.error(`${message}:`, error)
      throw new AppError(hasOneCode || !known ? code : known.code, known?.message || message, {
        statusCode: known && known.statusCode < 500 ? known.statusCode : status,
        details: { ...details, ...known?.details },
        cause: error,
      })
    }
  }
}
