import { once } from 'node:events'
import { createReadStream } from 'node:fs'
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

/** Answers with the bytes of a regular file, of which the size is known already. */
export function sendFile(
  reply: FastifyReply,
  path: string,
  { size, headers, log }: Omit<StreamAnswer, 'failure'> & { size: number },
): Promise<FastifyReply> {
  const failure = 'FILE_NOT_READABLE'
  // The size of some files is only known at their end.
  if (size === 0) return sendStream(reply, createReadStream(path), { headers, failure, log })
  const stream = createReadStream(path, { end: size - 1, highWaterMark: 256 * 1024 })
  // A file that has become shorter meanwhile would leave the client waiting for the rest.
  stream.once('end', () => {
    if (stream.bytesRead < size) reply.raw.destroy()
  })
  return sendStream(reply, stream, { headers: { ...headers, 'content-length': size }, failure, log })
}
