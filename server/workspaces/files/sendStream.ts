import { once } from 'node:events'
import { createReadStream, ReadStream } from 'node:fs'
import { basename, dirname } from 'node:path'
import type { Readable } from 'node:stream'
import type { FastifyReply } from 'fastify'
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import { type RefusalCode, refusal } from './errors.ts'

interface StreamAnswer {
  headers: Record<string, string | number>
  /** What is told when nothing could be sent. */
  failure: RefusalCode
  log: Log
}

/**
 * Answers with a stream. As long as nothing has been sent, its failure is an answer of its own; after that it
 * breaks the connection, so that nobody takes half a file for a whole one.
 */
export async function sendStream(
  reply: FastifyReply,
  stream: Readable,
  { headers, failure, log }: StreamAnswer,
): Promise<FastifyReply> {
  stream.on('error', (error) => {
    if (reply.raw.headersSent) log.warn('An answer broke off:', reply.request.url, messageOf(error))
  })
  try {
    await once(stream, 'readable')
  } catch (cause) {
    throw refusal(failure, cause)
  }
  return reply.headers(headers).send(stream)
}

/**
 * Answers with the bytes of a regular file, of which the size is known already, or with the part that is asked for: a
 * player looks into a film before it has all of it.
 */
export async function sendFile(
  reply: FastifyReply,
  path: string,
  { size, headers, log }: Omit<StreamAnswer, 'failure'> & { size: number },
): Promise<FastifyReply> {
  const failure = 'FILE_NOT_READABLE'
  // The size of some files is only known at their end.
  if (size === 0) return sendStream(reply, createReadStream(path), { headers, failure, log })
  const { send } = await import('@fastify/send')
  const file = await send(reply.request.raw, encodeURIComponent(basename(path)), {
    root: dirname(path),
    dotfiles: 'allow',
    index: false,
    highWaterMark: 256 * 1024,
    contentType: false,
    cacheControl: false,
  })
  const { stream, statusCode } = file
  if (file.type === 'error') {
    if (statusCode >= 500) throw refusal(failure, file.metadata.error)
    return reply
      .code(statusCode)
      .headers({ ...file.headers, 'content-type': 'application/json; charset=utf-8' })
      .removeHeader('content-length')
      .send({ error: file.metadata.error.message })
  }
  reply.code(statusCode)
  const all = { ...file.headers, 'cache-control': 'private, no-cache', ...headers }
  // There is nothing to send when the client has the file already.
  if (!(stream instanceof ReadStream)) return reply.headers(all).send(stream)
  // A file that has become shorter meanwhile would leave the client waiting for the rest.
  stream.once('close', () => {
    if (stream.bytesRead < Number(file.headers['Content-Length'])) reply.request.raw.socket.destroy()
  })
  return sendStream(reply, stream, { headers: all, failure, log })
}
