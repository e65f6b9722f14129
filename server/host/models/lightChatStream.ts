import { z } from 'zod'
import type { Environment } from '../../base/environment.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { createBoundedSet } from './boundedSet.ts'
import { type CallIdentity, resolveCallEnvironment } from './callEnvironment.ts'
import { excerptWithout, explain } from './excerpt.ts'
import type { GatewayModels } from './gatewayModels.ts'
import type { ModelsNeeds } from './index.ts'
import { buildAuthHeaders, type ChatMessage, messagesEndpoint, postMessages } from './messagesApi.ts'
import { resolveLightChatModel } from './modelChoice.ts'
import { createStoppableCall, Degradation, type StoppableCall } from './stoppableCall.ts'

const EFFORT_MEMO_MAX = 64
/** The same as the limit of a room's answer, which is what a light chat usually is. */
const TOTAL_TIMEOUT_MS = 90_000
const FIRST_TOKEN_TIMEOUT_MS = 20_000

export interface LightChatRequest extends CallIdentity {
  system: string
  messages: readonly ChatMessage[]
  model?: string | null | undefined
  /** Thinking and visible text share it. */
  maxTokens?: number | undefined
  firstTokenTimeoutMs?: number | undefined
  totalTimeoutMs?: number | undefined
  effort?: string | null | undefined
  onDelta?: ((text: string) => void) | undefined
  onReasoningDelta?: ((text: string) => void) | undefined
  signal?: AbortSignal | undefined
  fetchImpl?: typeof fetch | undefined
}

export interface LightChatResult extends Omit<LightChatAnswer, 'ended'> {
  ok: boolean
  latencyMs: number
  /** When the first visible text came; null when there was none. */
  firstTokenMs: number | null
  degraded: { reason: string } | null
}

export interface LightChat {
  /** A streamed answer without tools. Never fails: what has arrived comes back, with the reason it ended. */
  runLightChatStream(request: LightChatRequest): Promise<LightChatResult>
}

export function createLightChat(
  env: Environment,
  needs: ModelsNeeds,
  { recallGatewayModel, forgetGatewayModel }: GatewayModels,
): LightChat {
  /** Endpoints and models that don't know the effort parameter. */
  const effortRefused = createBoundedSet(EFFORT_MEMO_MAX)

  async function runLightChatStream(request: LightChatRequest): Promise<LightChatResult> {
    const startedAt = performance.now()
    const elapsed = () => Math.round(performance.now() - startedAt)
    const answer: LightChatAnswer = {
      text: '',
      reasoningContent: '',
      usage: {},
      model: null,
      stopReason: null,
      ended: false,
    }
    let firstTokenMs: number | null = null
    const finish = (reason: string | null): LightChatResult => {
      const { ended: _, ...arrived } = answer
      const degraded = reason === null ? null : { reason }
      return { ok: reason === null, ...arrived, latencyMs: elapsed(), firstTokenMs, degraded }
    }
    const { system, messages, signal } = request
    if (signal?.aborted) return finish('cancelled')
    if (!system || !messages?.length) return finish('invalid-request')

    const call = createStoppableCall()
    const cancel = () => call.stop('cancelled')
    signal?.addEventListener('abort', cancel, { once: true })
    const totalTimer = setTimeout(
      () => call.stop('total-timeout'),
      request.totalTimeoutMs ?? TOTAL_TIMEOUT_MS,
    )
    let firstTokenTimer: NodeJS.Timeout | undefined
    let auth: Record<string, string> | null = null
    let body: ReadableStreamDefaultReader<Uint8Array> | undefined
    try {
      const variables = await call.during(() => resolveCallEnvironment(request, needs, env.log))
      auth = buildAuthHeaders(variables)
      if (!auth) throw new Degradation('no-credentials')
      const baseUrl = variables.ANTHROPIC_BASE_URL ?? ''
      answer.model = chooseModel(variables, request.model, baseUrl)
      if (!answer.model) throw new Degradation('no-model')

      const firstTokenTimeoutMs = request.firstTokenTimeoutMs ?? FIRST_TOKEN_TIMEOUT_MS
      firstTokenTimer = setTimeout(() => call.stop('first-token-timeout'), firstTokenTimeoutMs)
      const response = await send(call, request, answer.model, messagesEndpoint(baseUrl), auth)
      if (response.status === 404) forgetGatewayModel(baseUrl, answer.model)
      if (!response.ok) throw new Degradation(`http-${response.status}`)
      if (!response.body) throw new Degradation('invalid-response')

      body = response.body.getReader()
      for await (const data of readEvents(call, body)) {
        call.signal.throwIfAborted()
        const { text, thinking } = takeEvent(answer, data)
        if (text || thinking) clearTimeout(firstTokenTimer)
        if (thinking) request.onReasoningDelta?.(thinking)
        if (text) {
          firstTokenMs ??= elapsed()
          request.onDelta?.(text)
        }
        // The connection may stay open for long after the last event.
        if (answer.ended) break
      }
      call.signal.throwIfAborted()
      return finish(findShortcoming(answer))
    } catch (error) {
      const cause = call.signal.aborted ? call.signal.reason : error
      if (cause instanceof Degradation) return finish(cause.reason)
      const reason = answer.text || answer.reasoningContent ? 'incomplete-stream' : 'network-error'
      const details = {
        reason,
        model: answer.model,
        error: excerptWithout([system, messages, auth], explain(cause)),
      }
      env.log.warn('[LightChat] The answer broke off', details)
      return finish(reason)
    } finally {
      clearTimeout(totalTimer)
      clearTimeout(firstTokenTimer)
      signal?.removeEventListener('abort', cancel)
      call.stop('finished')
      body?.cancel().catch(() => {})
    }
  }

  function chooseModel(variables: Variables, model: string | null | undefined, baseUrl: string) {
    const ours = env.variables.MIVO_BTW_MODEL?.trim()
    const withOurs = ours ? { ...variables, MIVO_BTW_MODEL: ours } : variables
    return resolveLightChatModel({ env: withOurs, model, baseUrl }, recallGatewayModel)
  }

  /** Sends the request, and once more without the effort when the endpoint doesn't know that parameter. */
  async function send(
    call: StoppableCall,
    { system, messages, maxTokens = 8192, effort, fetchImpl = fetch }: LightChatRequest,
    model: string,
    endpoint: string,
    auth: Record<string, string>,
  ): Promise<Response> {
    const target = `${endpoint.toLowerCase()}\n${model}`
    const post = (more: object) => {
      const body = { model, max_tokens: maxTokens, ...more, system, messages, stream: true }
      return call.during(() => postMessages(fetchImpl, endpoint, auth, body, call.signal))
    }
    if (!effort || effortRefused.has(target)) return post({})
    const response = await post({ output_config: { effort } })
    if (response.status !== 400) return response
    const refusal = await call.during(() => response.text().catch(() => ''))
    if (!/effort|output_config/i.test(refusal.slice(0, 200))) throw new Degradation('http-400')
    effortRefused.add(target)
    return post({})
  }

  return { runLightChatStream }
}

async function* readEvents(
  call: StoppableCall,
  body: ReadableStreamDefaultReader<Uint8Array>,
): AsyncGenerator<string> {
  const events = createEventSplitter()
  for (;;) {
    const { done, value } = await call.during(() => body.read())
    if (done) return yield* events.end()
    yield* events.push(value)
  }
}

const MAX_TEXT = 100_000

/** What has arrived of a streamed answer. */
interface LightChatAnswer {
  text: string
  reasoningContent: string
  usage: Record<string, unknown>
  model: string | null
  stopReason: string | null
  /** The model said that it has finished. */
  ended: boolean
}

const text = z.string().optional().catch(undefined)
const usage = z.record(z.string(), z.unknown()).optional().catch(undefined)
const block = z.object({ type: text, text, thinking: text, stop_reason: text }).optional().catch(undefined)
const eventSchema = z.object({
  type: text,
  message: z.object({ model: text, usage }).optional().catch(undefined),
  usage,
  delta: block,
  content_block: block,
})

/** Takes one event into the answer and tells which text or thinking it has brought. */
function takeEvent(answer: LightChatAnswer, data: string): { text?: string; thinking?: string } {
  const event = parseEvent(data)
  switch (event.type) {
    case 'error':
      throw new Degradation('upstream-error')
    case 'message_start':
      answer.usage = { ...answer.usage, ...event.message?.usage }
      answer.model = event.message?.model || answer.model
      return {}
    case 'message_delta':
      answer.usage = { ...answer.usage, ...event.usage }
      answer.stopReason = event.delta?.stop_reason ?? answer.stopReason
      return {}
    case 'message_stop':
      answer.ended = true
      return {}
    case 'content_block_start':
    case 'content_block_delta':
      return takeContents(answer, event.delta ?? event.content_block)
    default:
      return {}
  }
}

/** Why an answer whose stream has ended is not a complete one; null when it is. */
function findShortcoming({ ended, stopReason, text }: LightChatAnswer): string | null {
  if (!ended) return 'incomplete-stream'
  if (stopReason === 'max_tokens') return 'max-tokens'
  if (stopReason === 'model_context_window_exceeded') return 'context-limit'
  if (stopReason !== null && stopReason !== 'end_turn' && stopReason !== 'stop_sequence') {
    return 'incomplete-response'
  }
  return text.trim() === '' ? 'empty-response' : null
}

function takeContents(answer: LightChatAnswer, piece: z.infer<typeof block>) {
  if (piece?.type === 'thinking' || piece?.type === 'thinking_delta') {
    const thinking = (piece.thinking ?? '').slice(0, MAX_TEXT - answer.reasoningContent.length)
    answer.reasoningContent += thinking
    return { thinking }
  }
  if (piece?.type === 'text' || piece?.type === 'text_delta') {
    const text = piece.text ?? ''
    if (answer.text.length + text.length > MAX_TEXT) throw new Degradation('output-limit')
    answer.text += text
    return { text }
  }
  return {}
}

function parseEvent(data: string): z.infer<typeof eventSchema> {
  try {
    return eventSchema.parse(JSON.parse(data))
  } catch {
    throw new Degradation('invalid-response')
  }
}

/** More than any event needs; a stream that never ends one is broken. */
const MAX_PENDING = 1_000_000

/**
 * Cuts a stream of server-sent events into the data of each event, wherever the network has cut it:
 * inside a character, inside a line end, or between the two line ends that close an event.
 */
function createEventSplitter() {
  const decoder = new TextDecoder()
  let pending = ''
  return {
    /** The data of every event that these bytes complete. */
    *push(bytes: Uint8Array): Generator<string> {
      // A lone CR at the end stays pending, and its LF completes the pair here next time.
      const blocks = (pending + decoder.decode(bytes, { stream: true }))
        .replaceAll('\r\n', '\n')
        .split('\n\n')
      pending = blocks.pop()!
      yield* blocks.flatMap(dataOf)
      if (pending.length > MAX_PENDING) throw new Degradation('invalid-response')
    },
    /** The last event, when the stream ended without closing it. */
    end: (): string[] => dataOf(pending + decoder.decode()),
  }
}

function dataOf(block: string): string[] {
  const lines = block.split(/\r?\n/).filter((line) => line.startsWith('data:'))
  const data = lines.map((line) => line.slice('data:'.length).trimStart()).join('\n')
  return data.trim() === '' || data.trim() === '[DONE]' ? [] : [data]
}
