/*
 * Answers a request for one member with its bytes as an HTTP reply. The range is parsed and
 * checked before the blob is opened, so an unsatisfiable one ends in 416 without touching storage.
 * Status and headers are set before the stream is asked for, which is why a failed opening has to
 * replace them.
 */
import { Readable } from 'node:stream'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Member } from '../content/memberIndexes.ts'
import type { RevisionContents } from '../reads/revisionContent.ts'

const TEXTUAL = /^(?:text\/|image\/svg\+xml$|application\/(?:json|xml|javascript|.+\+(?:json|xml))$)/

/** Answers with the bytes of one sealed file, or with the part of them that is asked for. */
export async function sendMember(
  { openMemberStream }: Pick<RevisionContents, 'openMemberStream'>,
  request: FastifyRequest,
  reply: FastifyReply,
  member: Member,
): Promise<FastifyReply> {
  const { sizeBytes, mediaType, sha256 } = member
  const range = rangeOf(request.headers.range, sizeBytes)
  if (range && (range.start > range.end || range.start >= sizeBytes)) {
    return reply.code(416).header('content-range', `bytes */${sizeBytes}`).send()
  }
  const { start, end } = range ?? { start: 0, end: sizeBytes - 1 }
  reply.code(range ? 206 : 200).headers({
    'content-type': TEXTUAL.test(mediaType) ? `${mediaType}; charset=utf-8` : mediaType,
    'accept-ranges': 'bytes',
    'content-length': end - start + 1,
    etag: `"${sha256}"`,
    ...(range && { 'content-range': `bytes ${start}-${end}/${sizeBytes}` }),
  })
  // An empty file gets start 0 and end -1, so its length is 0 and there is no byte to open.
  if (request.method === 'HEAD' || sizeBytes === 0) return reply.send(Readable.from([]))
  const opened = await openMemberStream(member, range ?? {})
  if (opened) return reply.send(opened.stream)
  reply.removeHeader('content-length')
  return reply.code(410).type('text/plain; charset=utf-8').send('内容暂不可读')
}

/** Null for the whole file, also when more than one part is asked for. */
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | null {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (size === 0 || (first === '' && last === '')) return null
  // A suffix range counts from the end: bytes=-500 of 1200 bytes gives 700 to 1199, and one longer
  // than the file begins at 0.
  if (first === '') return { start: Math.max(size - Number(last), 0), end: size - 1 }
  return { start: Number(first), end: last === '' ? size - 1 : Math.min(Number(last), size - 1) }
}
