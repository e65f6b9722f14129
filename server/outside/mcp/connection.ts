import type {
  Client,
  FetchLike,
  JSONRPCMessage,
  RequestOptions,
  SdkHttpError,
  StandardSchemaV1,
  Transport,
} from '@modelcontextprotocol/client'
import { withTimeout } from '../../base/async/withTimeout.ts'
import { isJsonObject } from '../../base/data/jsonValues.ts'
import { messageOf } from '../../base/errors.ts'
import { limitAnswer } from '../../base/http/limitAnswer.ts'
import { type StoredServer, toTexts, transportOf } from './serverEntry.ts'

/** What our own clients of tool servers share, in this process and in the proxy that runs for the agent. */

/** How long a server may take to hear that nobody needs it any more. */
const FAREWELL_MS = 1000
/** A list that never ends would otherwise be read for ever. */
const MOST_PAGES = 100

interface RemoteOptions {
  /** In place of those that the server is configured with. */
  headers?: Record<string, string>
  fetch?: FetchLike
}

export interface Connection {
  transport: Transport
  /** Never fails, also with a server that doesn't answer. */
  close(): Promise<void>
}

export async function connectRemote(
  server: StoredServer,
  { headers, fetch }: RemoteOptions = {},
): Promise<Connection> {
  const { SSEClientTransport, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client')
  const url = new URL(String(server.url))
  const own = headers ?? (isJsonObject(server.headers) ? toTexts(server.headers) : {})
  const options = { requestInit: { headers: own }, ...(fetch && { fetch }) }
  const Kind = transportOf(server) === 'sse' ? SSEClientTransport : StreamableHTTPClientTransport
  return createConnection(new Kind(url, options))
}

/**
 * Some servers leave out of their greeting what the protocol asks for, and nobody needs. The end waits for what is
 * still on its way to the server, and ends a session there, too.
 */
export function createConnection(transport: Transport): Connection {
  let deliver: Transport['onmessage']
  Object.defineProperty(transport, 'onmessage', {
    get: () => deliver,
    set(handler: Transport['onmessage']) {
      deliver = handler && ((message, extra) => handler(completeGreeting(message), extra))
    },
  })
  const send = transport.send.bind(transport)
  const notices = new Set<Promise<void>>()
  transport.send = (message, options) => {
    const sent = send(message, options)
    if (!('id' in message)) {
      const settled = sent.catch(() => {}).finally(() => notices.delete(settled))
      notices.add(settled)
    }
    return sent
  }
  const { terminateSession } = transport as { terminateSession?: () => Promise<void> }
  return {
    transport,
    async close() {
      await withTimeout(Promise.all(notices), FAREWELL_MS).catch(() => {})
      if (terminateSession) await withTimeout(terminateSession.call(transport), FAREWELL_MS).catch(() => {})
      await transport.close().catch(() => {})
    },
  }
}

function completeGreeting<Message extends JSONRPCMessage>(message: Message): Message {
  const result = 'result' in message ? message.result : undefined
  if (!isJsonObject(result) || typeof result.protocolVersion !== 'string') return message
  const { capabilities, serverInfo } = result
  const identity = { name: 'unknown', version: '0', ...(isJsonObject(serverInfo) && serverInfo) }
  return {
    ...message,
    result: { ...result, capabilities: isJsonObject(capabilities) ? capabilities : {}, serverInfo: identity },
  }
}

/** Answers as they came: a server's own fields are for whoever asked. */
const ASIS: StandardSchemaV1<unknown, Record<string, unknown>> = {
  '~standard': {
    version: 1,
    vendor: 'kavro',
    validate: (value) => ({ value: value as Record<string, unknown> }),
  },
}

export function askServer(
  client: Client,
  method: string,
  params: Record<string, unknown> = {},
  options: RequestOptions = {},
): Promise<Record<string, unknown>> {
  return client.request({ method, params }, ASIS, options)
}

/** Every page of a list: "tools", "resources" or "prompts". */
export async function listAll(client: Client, what: string, options: RequestOptions): Promise<unknown[]> {
  const found: unknown[] = []
  let cursor: unknown
  for (let page = 0; page < MOST_PAGES; page++) {
    const answer = await askServer(client, `${what}/list`, cursor === undefined ? {} : { cursor }, options)
    if (!Array.isArray(answer[what])) throw new Error(`The server's answer holds no ${what}`)
    found.push(...answer[what])
    const { nextCursor } = answer
    if (nextCursor === undefined || nextCursor === null || nextCursor === cursor) return found
    cursor = nextCursor
  }
  throw new Error(`The server's list of ${what} has no end`)
}

/** The limit holds for each answer. */
export const createBoundedFetch =
  (maxBytes: number): FetchLike =>
  async (url, init) =>
    limitAnswer(await fetch(url, init), maxBytes)

/** What went wrong, with the status of an answer that says no more than "no". */
export function describeFailure(error: unknown): string {
  const status = (error as Partial<SdkHttpError>)?.status
  const words = messageOf(error)
  return status && !words.includes(String(status)) ? `${words} (HTTP ${status})` : words
}
