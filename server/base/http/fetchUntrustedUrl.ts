/*
 * Fetches a web address that somebody else chose and answers its status, headers and whole body.
 * Redirects are followed by hand, one request at a time, so that each new address passes the same
 * protocol check and gets its own filtering agent before anything is sent. The body is read only
 * from the final response, under a byte limit.
 */
import { once } from 'node:events'
import type { IncomingHttpHeaders, IncomingMessage } from 'node:http'
import { AppError, messageOf } from '../errors.ts'

export interface UntrustedAnswer {
  ok: boolean
  status: number
  headers: IncomingHttpHeaders
  body: Buffer
}

interface FetchOptions {
  signal?: AbortSignal
  maxBytes?: number
  /** For tests, which have nothing but this machine. */
  allowPrivateIPAddress?: boolean
}

const MOST_REDIRECTS = 5
const MOST_BYTES = 50 * 1024 * 1024
const LIMIT_MS = 30_000

/**
 * Fetches what an agent, a mail or a page names. Whatever the name resolves to, nothing on this machine or in its
 * network is reached, also not by a redirect, and no key goes along.
 */
export async function fetchUntrustedUrl(
  address: string,
  options: FetchOptions = {},
): Promise<UntrustedAnswer> {
  const { maxBytes = MOST_BYTES, allowPrivateIPAddress = false } = options
  // Made once, before the loop: the 30 seconds cover all redirects and the reading of the body
  // together.
  const limit = AbortSignal.timeout(LIMIT_MS)
  const signal = options.signal ? AbortSignal.any([options.signal, limit]) : limit
  const { useAgent } = await import('request-filtering-agent')
  let url = address
  // Counts from 0 to 5, so at most six requests go out; if the sixth is answered by a redirect
  // too, the loop ends in the refusal below.
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const parsed = URL.parse(url)
    // An address that cannot be parsed gives null, whose protocol is undefined, and is refused
    // here too.
    if (parsed?.protocol !== 'http:' && parsed?.protocol !== 'https:')
      throw refusal('Only web addresses are fetched')
    const { request: open } = await (parsed.protocol === 'http:' ? import('node:http') : import('node:https'))
    const request = open(parsed, { agent: useAgent(url, { allowPrivateIPAddress }), signal })
    request.end()
    const [response] = (await once(request, 'response').catch((cause) => {
      throw refusal(`The address could not be fetched: ${messageOf(cause)}`, cause)
    })) as [IncomingMessage]
    const { statusCode: status = 0, headers } = response
    if (status < 300 || status >= 400 || !headers.location) {
      return { ok: status >= 200 && status < 300, status, headers, body: await read(response, maxBytes) }
    }
    response.destroy()
    // A relative location such as `/end` is resolved against the address that sent it.
    url = new URL(headers.location, parsed).href
  }
  throw refusal('The address leads on and on')
}

async function read(response: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response) {
    size += chunk.length
    // Checked before the chunk is kept; throwing out of the loop also destroys the response, so
    // the rest isn't downloaded.
    if (size > maxBytes) throw refusal('The answer is too large')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

const refusal = (message: string, cause?: unknown) =>
  new AppError('UNTRUSTED_FETCH_REFUSED', message, { statusCode: 502, cause })
