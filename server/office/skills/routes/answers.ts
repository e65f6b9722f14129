import type { FastifyError, FastifyReply, FastifyRequest } from 'fastify'
import { AppError, codeOf, messageOf } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'

type Failure = FastifyError | AppError | Error

export const success = (data: unknown) => ({ success: true, data })

/**
 * The options of a route of the skill centre: its failures are told in the words of whoever failed, which are about
 * the user's own folders, and what nobody has foreseen is logged. `statuses` names those of codes, `otherwise` that
 * of every other refusal which brings none.
 */
export function tellingCodes(
  log: Log,
  words: string,
  {
    statuses = {},
    otherwise = 500,
    fallbackCode,
  }: { statuses?: Record<string, number>; otherwise?: number; fallbackCode?: string } = {},
) {
  return {
    errorHandler(error: Failure, _request: FastifyRequest, reply: FastifyReply) {
      const code = (codeOf(error) ?? fallbackCode) || undefined
      const own = logged(log, `[Skills API] ${words}:`, error)
      const hint = error instanceof AppError ? error.details?.hint : undefined
      const isRefusal = error instanceof AppError && own === 500
      return reply
        .code(statuses[code ?? ''] ?? (isRefusal ? otherwise : own))
        .send({ success: false, error: messageOf(error), code, hint })
    },
  }
}

/** The same for routes that only tell the text. */
export function tellingTexts(log: Log, words: string) {
  return {
    errorHandler(error: Failure, _request: FastifyRequest, reply: FastifyReply) {
      return reply.code(logged(log, `${words}:`, error)).send({ error: messageOf(error) })
    },
  }
}

/** Whatever goes wrong in the work is answered with this code and status. */
export async function failingAs<T>(code: string, statusCode: number, work: Promise<T>): Promise<T> {
  return work.catch((cause) => {
    throw new AppError(code, messageOf(cause), { statusCode, cause })
  })
}

function logged(log: Log, words: string, error: Failure): number {
  const status = 'statusCode' in error ? (error.statusCode ?? 500) : 500
  if (status === 500) log.error(words, messageOf(error))
  return status
}
