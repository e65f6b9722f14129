import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Closing } from '../../../base/closing.ts'
import { isJsonObject, parseJson, textOf } from '../../../base/data/jsonValues.ts'
import { codeOf } from '../../../base/errors.ts'
import type { AccessTokens } from './accessTokens.ts'

const MAX_BODY_BYTES = 4096
const REFUSALS = ['revoked', 'no_identity', 'token_too_large']

type Answer = [status: number, body: object]

/**
 * Where the programs that connect an agent to the organisation's tool servers get the present key. Each has a
 * capability for exactly one server, and for the person who works here now.
 */
export function createTokenBroker(
  closing: Closing,
  tokens: Pick<AccessTokens, 'getIdentityFingerprint' | 'getToken' | 'reportRejectedToken'>,
) {
  const capabilities = new Map<string, { resource: string; fingerprint: string }>()
  let started: Promise<string> | undefined

  async function listen(): Promise<string> {
    // Node.js brings a whole client for the web along with it, which no start should wait for.
    const { createServer } = await import('node:http')
    const server = createServer((request, response) => void answer(request, response))
    closing.add('the token broker', () => {
      server.closeAllConnections()
      server.close()
    })
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    // It serves agents, which end before the server does.
    server.unref()
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const body = await readBody(request).catch(() => null)
    if (body === null) return void request.destroy()
    const [status, payload] = await serve(request, body)
    const text = JSON.stringify(payload)
    response.writeHead(status, {
      'content-type': 'application/json',
      'content-length': Buffer.byteLength(text),
      'cache-control': 'no-store',
    })
    response.end(text)
  }

  async function serve({ method, url, headers }: IncomingMessage, text: string): Promise<Answer> {
    const isReport = url === '/v1/token/rejected'
    if (method !== 'POST' || (url !== '/v1/token' && !isReport)) return [404, { error: 'not_found' }]
    const bearer = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1] ?? ''
    const capability = capabilities.get(bearer)
    if (!capability || capability.fingerprint !== tokens.getIdentityFingerprint()) {
      return [401, { error: 'invalid_capability' }]
    }
    const body = parseJson(text)
    const hash = isJsonObject(body) ? textOf(body.rejectedTokenHash) : ''
    const { resource } = capability
    if (isReport) {
      if (!/^[0-9a-f]{64}$/.test(hash)) return [400, { error: 'bad_request' }]
      return [200, { recorded: tokens.reportRejectedToken(resource, hash) }]
    }
    try {
      const { accessToken, expiresAt } = await tokens.getToken(resource, {
        rejectedTokenHash: hash || undefined,
      })
      return [200, { access_token: accessToken, expires_at: expiresAt }]
    } catch (error) {
      const code = codeOf(error) ?? ''
      return REFUSALS.includes(code) ? [403, { error: code }] : [503, { error: 'unavailable' }]
    }
  }

  return {
    /** Its address; it listens from the first use on. */
    start(): Promise<string> {
      started ??= listen().catch((error) => {
        // The next run tries again.
        started = undefined
        throw error
      })
      return started
    },

    /**
     * The same for the same person and server: a process that waits for the next conversation has it in its command
     * line, and would have to be made anew. Null when nobody is known.
     */
    issueCapability(resource: string): string | null {
      const fingerprint = tokens.getIdentityFingerprint()
      if (fingerprint === null) return null
      for (const [capability, issued] of capabilities) {
        if (issued.fingerprint !== fingerprint) capabilities.delete(capability)
        else if (issued.resource === resource) return capability
      }
      const capability = randomBytes(32).toString('base64url')
      capabilities.set(capability, { resource, fingerprint })
      return capability
    },

    revokeAll: (): void => capabilities.clear(),
  }
}

async function readBody(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > MAX_BODY_BYTES) throw new Error('The request is too long')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}
