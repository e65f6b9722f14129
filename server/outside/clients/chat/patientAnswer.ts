import type { FastifyReply } from 'fastify'
import { errorAnswer } from '../../../base/http/errorAnswers.ts'

const PATIENCE_MS = 60_000
const BETWEEN_SIGNS_MS = 15_000

/** An answer for which a program may wait longer than connections are kept that say nothing. */
interface PatientAnswer {
  end(body: unknown): void
  /** Fails the request, also where its status is out already. */
  fail(error: unknown): void
}

function takeOver(reply: FastifyReply, headers: Record<string, string>): void {
  reply.hijack()
  const set = Object.entries({ ...reply.getHeaders(), ...headers })
  reply.raw.writeHead(200, Object.fromEntries(set.filter(([, value]) => value !== undefined)))
}

/** JSON that begins with blanks when it takes long, so that nobody hangs up. */
export function answerPatiently(reply: FastifyReply): PatientAnswer {
  const { raw } = reply
  let signs: NodeJS.Timeout | undefined
  const patience = setTimeout(() => {
    takeOver(reply, { 'content-type': 'application/json; charset=utf-8' })
    raw.write(' ')
    signs = setInterval(() => raw.write(' '), BETWEEN_SIGNS_MS)
  }, PATIENCE_MS)
  const settle = () => {
    clearTimeout(patience)
    clearInterval(signs)
    return signs !== undefined
  }
  return {
    end: (body) => void (settle() ? raw.end(JSON.stringify(body)) : reply.send(body)),
    fail(error) {
      // Broken off, since a whole answer with this status would count as one.
      if (settle()) raw.write(JSON.stringify(errorAnswer('client', error).body), () => raw.destroy())
      else reply.send(error)
    },
  }
}

/** Events of which each is one line of JSON, with comments between them where nothing happens for long. */
export function openEventStream(reply: FastifyReply) {
  const { raw } = reply
  takeOver(reply, {
    'content-type': 'text/event-stream; charset=utf-8',
    'cache-control': 'no-cache',
    connection: 'keep-alive',
  })
  raw.flushHeaders()
  const signs = setInterval(() => raw.write(': ping\n\n'), 20_000)
  raw.once('close', () => clearInterval(signs))
  return {
    send: (data: unknown, event?: string) =>
      void raw.write(`${event ? `event: ${event}\n` : ''}data: ${JSON.stringify(data)}\n\n`),
    end(last = '') {
      clearInterval(signs)
      raw.end(last)
    },
  }
}
