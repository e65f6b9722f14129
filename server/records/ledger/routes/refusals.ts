import type { FastifyError, FastifyInstance, FastifyRequest } from 'fastify'
import { AppError } from '../../../base/errors.ts'
import type { Log } from '../../../base/log.ts'
import { commaSeparated } from '../../../base/text/commaSeparated.ts'

declare module 'fastify' {
  interface FastifyContextConfig {
    /** What the log calls a failure of the route. */
    failure?: string
  }
}

interface Router {
  /** Stands in front of its log lines. */
  tag: string
  /** What is told of a failure of ours. Its own text may name paths and SQL, and stays in the log. */
  internal: { code: string; message: string }
}

/** Answers what the handlers of a router raise: refusals as they are, anything else in fixed words. */
export function answerRefusals(app: FastifyInstance, { tag, internal }: Router, log: Log): void {
  app.setErrorHandler<FastifyError | Error>(async (error, request, reply) => {
    const status = 'statusCode' in error ? (error.statusCode ?? 500) : 500
    if (isRefusal(error)) {
      const { code, message, details } = error
      const revision = details?.currentRevision
      const currentRevision = Number.isInteger(revision) ? { currentRevision: revision } : {}
      return reply.code(status).send({ ok: false, code, message, ...currentRevision })
    }
    // The framework refuses a body that it can't read.
    if (status < 500 && 'code' in error) {
      return reply.code(status).send({ ok: false, code: error.code, message: error.message })
    }
    log.error(`${tag} ${request.routeOptions.config.failure ?? 'request failed'}:`, error)
    return reply.code(500).send({ ok: false, ...internal })
  })
}

const isRefusal = (error: Error): error is AppError =>
  error instanceof AppError && /^(?:FILES?|LEDGER|RECORDS?)_/.test(error.code)

export const refusal = (statusCode: number, code: string, message: string) =>
  new AppError(code, message, { statusCode })

/** The name under which whoever is signed in stamps; no request can state another. */
export const signerOf = (request: FastifyRequest): string | null => request.user.username.trim() || null

/** The parts of a list such as "a,b", each once. */
export function splitList(text: string | undefined): string[] {
  return [...new Set(commaSeparated(String(text ?? '')))]
}

export const tooMany = (code: string, most: number, received: number) =>
  refusal(400, code, `一次最多解析 ${most} 个引用，收到 ${received} 个。分批请求。`)
