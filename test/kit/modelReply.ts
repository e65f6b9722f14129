// biome-ignore lint/suspicious/noExplicitAny: scripts and tests look into blocks of every type
export type Block = Record<string, any>

/** What a client of the Messages API sends, as far as scripts care. */
export interface MessagesBody {
  model: string
  max_tokens?: number
  stream?: boolean
  system?: string | Block[]
  messages: { role: string; content: string | Block[] }[]
  tools?: Block[]
  [other: string]: unknown
}

/** What a script lets the model answer, in short. */
export interface ModelReply {
  thinking?: string
  text?: string
  toolCalls?: { name: string; input: Record<string, unknown>; id?: string }[]
  stopReason?: string
  /** Added to the counted tokens. */
  usage?: Record<string, unknown>
  /** Refuses the request; everything above is ignored. */
  error?: { status: number; type?: string; message?: string }
  headers?: Record<string, string>
  /** How long nothing at all is sent. */
  delayMs?: number
  /** How long each streamed piece waits for the next. */
  pauseMs?: number
  /** Breaks the connection after the last piece of the contents, before the message has ended. */
  breakOff?: boolean
}

/** The reply as the events of a stream, each with the blank line that ends it. */
export function toEvents(reply: ModelReply, body: MessagesBody = { model: 'scripted', messages: [] }) {
  const message = toMessage(reply, body)
  const event = (type: string, members: object) =>
    `event: ${type}\ndata: ${JSON.stringify({ type, ...members })}\n\n`
  const start = { ...message, content: [], stop_reason: null, usage: { ...message.usage, output_tokens: 1 } }
  const contents = message.content.flatMap((block, index) => {
    const { empty, deltas } = inPieces(block)
    return [
      event('content_block_start', { index, content_block: empty }),
      ...deltas.map((delta) => event('content_block_delta', { index, delta })),
      event('content_block_stop', { index }),
    ]
  })
  return {
    contents: [event('message_start', { message: start }), event('ping', {}), ...contents],
    end: [
      event('message_delta', {
        delta: { stop_reason: message.stop_reason, stop_sequence: null },
        usage: { ...reply.usage, output_tokens: message.usage.output_tokens },
      }),
      event('message_stop', {}),
    ],
  }
}

/** The reply in one piece. */
export function toMessage(reply: ModelReply, body: MessagesBody) {
  const content: Block[] = []
  if (reply.thinking) content.push({ type: 'thinking', thinking: reply.thinking, signature: 'c2lnbmVk' })
  if (reply.text) content.push({ type: 'text', text: reply.text })
  for (const { name, input, id = newId('toolu') } of reply.toolCalls ?? []) {
    content.push({ type: 'tool_use', id, name, input })
  }
  return {
    id: newId('msg'),
    type: 'message',
    role: 'assistant',
    model: body.model,
    content,
    stop_reason: reply.stopReason ?? (reply.toolCalls?.length ? 'tool_use' : 'end_turn'),
    stop_sequence: null,
    usage: { input_tokens: countTokens(body), output_tokens: countTokens(content), ...reply.usage },
  }
}

/** A block as a stream begins it, and the pieces that fill it. */
function inPieces(block: Block): { empty: Block; deltas: Block[] } {
  const pieces = (text: string) => text.match(/.{1,24}/gsu) ?? []
  switch (block.type) {
    case 'thinking':
      return {
        empty: { type: 'thinking', thinking: '', signature: '' },
        deltas: [
          ...pieces(block.thinking).map((thinking) => ({ type: 'thinking_delta', thinking })),
          { type: 'signature_delta', signature: block.signature },
        ],
      }
    case 'text':
      return {
        empty: { type: 'text', text: '' },
        deltas: pieces(block.text).map((text) => ({ type: 'text_delta', text })),
      }
    default:
      return {
        empty: { ...block, input: {} },
        deltas: pieces(JSON.stringify(block.input)).map((partial_json) => ({
          type: 'input_json_delta',
          partial_json,
        })),
      }
  }
}

/** Near enough: a token is about four characters. */
export function countTokens(value: unknown): number {
  return Math.ceil(JSON.stringify(value).length / 4)
}

function newId(kind: string): string {
  return `${kind}_${crypto.randomUUID().replaceAll('-', '')}`
}
