import type { Environment } from '../../base/environment.ts'
import type { Variables } from '../../base/processes.ts'
import { createBoundedSet } from './boundedSet.ts'
import { type CallIdentity, resolveCallEnvironment } from './callEnvironment.ts'
import { createEventSplitter } from './eventStream.ts'
import { excerptWithout, explain } from './excerpt.ts'
import type { ModelsNeeds } from './index.ts'
import { findShortcoming, type LightChatAnswer, takeEvent } from './lightChatAnswer.ts'
import { buildAuthHeaders, type ChatMessage, messagesEndpoint, postMessages } from './messagesApi.ts'
import { type RecallGatewayModel, resolveLightChatModel } from './modelChoice.ts'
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
  resetLightChatEffortMemo(): void
}

export function createLightChat(
  env: Environment,
  needs: ModelsNeeds,
  recallGatewayModel: RecallGatewayModel,
): LightChat {
  /** Endpoints and models that don't know the effort parameter. */
  const effortRefused = createBoundedSet(EFFORT_MEMO_MAX)

  async function runLightChatStream(request: LightChatRequest): Promise<LightChatResult> {
    const startedAt = performance.now()
    const elapsed = () => Math.round(performance.now() - startedAt)
    const answer: LightChatAnswer = {
      ...{ text: '', reasoningContent: '', usage: {}, model: null, stopReason: null, ended: false },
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

  return { runLightChatStream, resetLightChatEffortMemo: effortRefused.clear }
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
