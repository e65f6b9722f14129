import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { startLoopbackServer } from './loopbackServer.ts'

// biome-ignore lint/suspicious/noExplicitAny: tests look into messages of every kind
type Fields = Record<string, any>

export interface HubRequest {
  verb: string
  headers: IncomingHttpHeaders
  /** Of the message; empty for a request without one. */
  method: string
  params: Fields
}

/** A remote tool server on loopback that answers as its script says. */
export interface ToolHub {
  url: string
  /** Every request so far, in order. */
  requests: HubRequest[]
  /** What is asked of it by this method. */
  asked(method: string): HubRequest[]
  close(): Promise<void>
}

/** A result, or a function that writes the HTTP answer by itself; nothing for what every such server answers. */
export type HubScript = (request: HubRequest) => Fields | ((response: ServerResponse) => void) | undefined

export async function startToolHub(
  script: HubScript = () => undefined,
  { hasSessions = true } = {},
): Promise<ToolHub> {
  const requests: HubRequest[] = []
  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const text = await readText(incoming)
    const { id, method = '', params = {} } = text ? JSON.parse(text) : {}
    const request = { verb: incoming.method!, headers: incoming.headers, method, params }
    requests.push(request)
    if (request.verb === 'GET') return response.writeHead(405).end()
    if (request.verb === 'DELETE') return response.writeHead(200).end()
    const answer = script(request) ?? answerLikeEverybody(request)
    if (typeof answer === 'function') return answer(response)
    if (id === undefined) return response.writeHead(202).end()
    response.writeHead(200, {
      'content-type': 'application/json',
      ...(method === 'initialize' && hasSessions && { 'mcp-session-id': 'session-1' }),
    })
    return response.end(JSON.stringify({ jsonrpc: '2.0', id, result: answer }))
  }
  const { url, close } = await startLoopbackServer((incoming, response) => void serve(incoming, response))
  return {
    url: `${url}/mcp`,
    requests,
    asked: (method) => requests.filter((request) => request.method === method),
    close,
  }
}

function answerLikeEverybody({ method, params }: HubRequest): Fields {
  if (method === 'initialize') {
    const serverInfo = { name: 'hub', version: '1.0.0' }
    return { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo }
  }
  if (method === 'tools/list') return { tools: [{ name: 'read', inputSchema: { type: 'object' } }] }
  if (method === 'tools/call')
    return { content: [{ type: 'text', text: `read ${JSON.stringify(params.arguments)}` }] }
  return {}
}
