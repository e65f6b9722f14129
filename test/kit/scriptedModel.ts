import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { isAbsolute, join } from 'node:path'
import { text as readText } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { startLoopbackServer } from './loopbackServer.ts'
import {
  type Block,
  countTokens,
  type MessagesBody,
  type ModelReply,
  toEvents,
  toMessage,
} from './modelReply.ts'

export interface ModelRequest {
  method: string
  /** Without the query. */
  path: string
  headers: IncomingHttpHeaders
  body: MessagesBody
  /** What the person said last, without the reminders that the agent program adds. */
  said: string
  /** What the tools answered to the calls of the reply before. */
  toolResults: { id: string; text: string; failed: boolean }[]
}

/** A text is a reply of that text; a function writes the HTTP answer by itself. */
export type Scripted = string | ModelReply | ((response: ServerResponse) => void | Promise<void>)
export type Script = (request: ModelRequest) => Scripted | Promise<Scripted>

/** A model endpoint on loopback that answers as its script says. */
export interface ScriptedModel {
  url: string
  /** Every request so far, in order. */
  requests: ModelRequest[]
  /** Queues replies, one for each of the next message requests; the script answers when none is left. */
  say(...replies: Scripted[]): void
  close(): Promise<void>
}

export async function startScriptedModel(script: Script = simpleConversation): Promise<ScriptedModel> {
  const requests: ModelRequest[] = []
  const queue: Scripted[] = []
  const closing = new AbortController()

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = await readRequest(incoming)
    const isEmpty = request.path === '/v1/messages' && request.body.messages.length === 0
    // The server only tries out the address: no test has to reckon with that.
    if (isEmpty) return refuse(response, { status: 400, message: 'messages: at least one is required' })
    requests.push(request)
    if (!request.headers['x-api-key'] && !request.headers.authorization) {
      return refuse(response, { status: 401, message: 'A key is missing' })
    }
    switch (`${request.method} ${request.path}`) {
      case 'POST /v1/messages': {
        const scripted = queue.shift() ?? (await script(request))
        if (typeof scripted === 'function') return scripted(response)
        const reply = typeof scripted === 'string' ? { text: scripted } : scripted
        return sendReply(response, request.body, reply, closing.signal)
      }
      case 'POST /v1/messages/count_tokens':
        return sendJson(response, 200, { input_tokens: countTokens(request.body) })
      case 'GET /v1/models':
        return sendJson(response, 200, modelList())
      default:
        return refuse(response, { status: 404, message: `${request.path} does not exist` })
    }
  }

  const server = await startLoopbackServer((incoming, response) => {
    answer(incoming, response).catch((error) => {
      if (closing.signal.aborted || response.headersSent) return response.destroy()
      // A faulty script shows up in the test, not as a client that waits.
      refuse(response, { status: 400, message: `The script failed: ${error}` })
    })
  })
  return {
    url: server.url,
    requests,
    say: (...replies) => void queue.push(...replies),
    close() {
      closing.abort()
      return server.close()
    },
  }
}

/** Writes a file when asked to, tells what the tools answered, and repeats anything else. */
export const simpleConversation: Script = ({ body, said, toolResults }) => {
  if (toolResults.length > 0) {
    const failed = toolResults.some((result) => result.failed)
    return `${failed ? 'That did not work' : 'Done'}: ${toolResults.map((result) => result.text).join('\n')}`
  }
  // Looked for only where a word begins: a pasted picture is one word of megabytes.
  const file = /(?<![\w./-])[\w./-]*\w\.[a-z]\w{0,4}\b/i.exec(said)?.[0]
  const canWrite = body.tools?.some((tool) => tool.name === 'Write')
  if (file && canWrite && /\b(write|create|save|make)\b|写|创建|保存|生成/i.test(said)) {
    const content = /["“'「](.+?)["”'」]/s.exec(said)?.[1] ?? 'Written by the scripted model.'
    const folder = /Primary working directory: (.+?)(?:\\n|\n|"|$)/.exec(JSON.stringify(body))?.[1] ?? '/'
    return {
      text: `I write ${file}.`,
      toolCalls: [
        { name: 'Write', input: { file_path: isAbsolute(file) ? file : join(folder, file), content } },
      ],
    }
  }
  return `You said: ${said}`
}

async function sendReply(
  response: ServerResponse,
  body: MessagesBody,
  reply: ModelReply,
  closing: AbortSignal,
): Promise<void> {
  if (reply.delayMs) await wait(reply.delayMs, undefined, { signal: closing })
  for (const [name, value] of Object.entries(reply.headers ?? {})) response.setHeader(name, value)
  if (reply.error) return refuse(response, reply.error)
  if (!body.stream) {
    const text = JSON.stringify(toMessage(reply, body))
    response.setHeader('content-type', 'application/json')
    if (!reply.breakOff) return void response.end(text)
    response.setHeader('content-length', Buffer.byteLength(text))
    return void response.write(text.slice(0, -10), () => response.destroy())
  }
  const { contents, end } = toEvents(reply, body)
  response.setHeader('content-type', 'text/event-stream')
  for (const event of contents) {
    if (response.destroyed) return
    response.write(event)
    if (reply.pauseMs) await wait(reply.pauseMs, undefined, { signal: closing })
  }
  if (reply.breakOff) response.write('', () => response.destroy())
  else response.end(end.join(''))
}

async function readRequest(incoming: IncomingMessage): Promise<ModelRequest> {
  const text = await readText(incoming)
  const body: MessagesBody = { model: '', messages: [], ...(text ? JSON.parse(text) : {}) }
  // The agent program puts messages of its own, with the role "system", behind the person's.
  const content = body.messages.findLast((message) => message.role === 'user')?.content ?? []
  const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : content
  return {
    method: incoming.method ?? '',
    path: (incoming.url ?? '').split('?')[0]!,
    headers: incoming.headers,
    body,
    said: textOf(blocks.map((block) => ({ ...block, text: withoutReminder(block.text) }))).trim(),
    toolResults: blocks
      .filter((block) => block.type === 'tool_result')
      .map((block) => ({
        id: block.tool_use_id,
        text: typeof block.content === 'string' ? block.content : textOf(block.content ?? []),
        failed: block.is_error === true,
      })),
  }
}

/** What a hook of the host says comes in the same form, and the agent answers it. */
function withoutReminder(text = ''): string {
  if (!text.startsWith('<system-reminder>')) return text
  return /hook feedback:\n(.*)<\/system-reminder>/s.exec(text)?.[1] ?? ''
}

function textOf(blocks: Block[]): string {
  return blocks.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n')
}

function refuse(response: ServerResponse, error: NonNullable<ModelReply['error']>): void {
  const { status, type = ERROR_TYPES[status] ?? 'api_error', message = 'Refused by the script' } = error
  sendJson(response, status, { type: 'error', error: { type, message } })
}

const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  403: 'permission_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))
}

function modelList() {
  const data = ['scripted-large', 'scripted-small'].map((id) => ({
    type: 'model',
    id,
    display_name: id,
    created_at: '2026-01-01T00:00:00Z',
  }))
  return { data, has_more: false, first_id: data[0]!.id, last_id: data.at(-1)!.id }
}
