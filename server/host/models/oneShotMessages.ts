import { z } from 'zod'
import type { Environment } from '../../base/environment.ts'
import type { Log } from '../../base/log.ts'
import { createBoundedSet } from './boundedSet.ts'
import { type CallIdentity, resolveCallEnvironment } from './callEnvironment.ts'
import { excerptWithout, explain } from './excerpt.ts'
import type { GatewayModels } from './gatewayModels.ts'
import type { ModelsNeeds } from './index.ts'
import {
  buildAuthHeaders,
  type ChatMessage,
  isOfficialEndpoint,
  messagesEndpoint,
  postMessages,
} from './messagesApi.ts'
import { type ModelChoice, resolveOneShotModel } from './modelChoice.ts'
import { createStoppableCall, Degradation } from './stoppableCall.ts'

/** Reasoning counts toward the limit: asked for a sentence, a reasoning model would use up less than this. */
export const MIN_MAX_TOKENS = 1024
export const DEFAULT_TIMEOUT_MS = 30_000

export interface OneShotRequest extends CallIdentity {
  system?: string | undefined
  prompt?: string | undefined
  /** Goes before `prompt`. */
  messages?: readonly ChatMessage[] | undefined
  model?: string | null | undefined
  maxTokens?: number | undefined
  temperature?: number | undefined
  /** One limit for everything, from finding the provider to the last byte of the answer. */
  timeoutMs?: number | undefined
  /** True unless said otherwise. */
  disableThinking?: boolean | undefined
  /** Names the caller in the log. */
  scope?: string | undefined
  logger?: Pick<Log, 'info' | 'warn'> | undefined
  fetchImpl?: typeof fetch | undefined
}

export type OneShotResult = (
  | { ok: true; text: string; usage: Usage | null; stopReason: string | null; degraded: null }
  | {
      ok: false
      text: null
      usage: null
      stopReason: null
      degraded: { reason: string; stopReason?: string }
    }
) & {
  latencyMs: number
  /** The model that was asked; null when it didn't come to that. */
  model: string | null
}

type Usage = Record<string, unknown>

export interface OneShotMessages {
  /** One question, one short answer. Never fails: `degraded` tells why there is no text. */
  runOneShotMessages(request: OneShotRequest): Promise<OneShotResult>
}

const answerSchema = z.object({
  content: z.array(z.object({ type: z.string().catch(''), text: z.string().catch('') })).catch([]),
  usage: z.record(z.string(), z.unknown()).nullable().catch(null),
  stop_reason: z.string().nullable().catch(null),
})

export function createOneShotMessages(
  env: Environment,
  needs: ModelsNeeds,
  { recallGatewayModel, forgetGatewayModel }: GatewayModels,
): OneShotMessages {
  /** Endpoints and models that refuse to have the thinking switched off. */
  const thinkingRefused = createBoundedSet(64)
  const lightModelNotices = createBoundedSet(256)

  async function runOneShotMessages(request: OneShotRequest): Promise<OneShotResult> {
    const startedAt = performance.now()
    const { scope, logger = env.log, timeoutMs = DEFAULT_TIMEOUT_MS } = request
    const call = createStoppableCall()
    const timer = setTimeout(() => call.stop('timeout'), timeoutMs)
    const found: Findings = { model: null, auth: null }
    const latency = () => Math.round(performance.now() - startedAt)

    const step: Step = async (reason, take) => {
      // A busy process runs its timers late.
      if (performance.now() - startedAt >= timeoutMs) call.stop('timeout')
      try {
        return await call.during(() => take(call.signal))
      } catch (error) {
        if (error instanceof Degradation) throw error
        throw new Degradation(reason, { error: excerpt(request, found, explain(error)) })
      }
    }

    try {
      const answer = await ask({ ...request, logger }, found, step)
      const { model } = found
      logger.info('[OneShotLLM]', { scope, model, usage: answer.usage, latencyMs: latency() })
      return { ok: true, ...answer, degraded: null, latencyMs: latency(), model }
    } catch (error) {
      const { model } = found
      const { reason, details } = error instanceof Degradation ? error : new Degradation('unexpected-error')
      logger.warn('[OneShotLLM] No answer', { scope, reason, model, ...details })
      const stopReason = typeof details.stopReason === 'string' ? { stopReason: details.stopReason } : {}
      const degraded = { reason, ...stopReason }
      return { ok: false, text: null, usage: null, stopReason: null, degraded, latencyMs: latency(), model }
    } finally {
      clearTimeout(timer)
    }
  }

  async function ask(request: OneShotRequest & { logger: Logger }, found: Findings, step: Step) {
    const { scope, logger, fetchImpl = fetch } = request
    const variables = await step('configuration-failed', () => resolveCallEnvironment(request, needs, logger))
    const auth = buildAuthHeaders(variables)
    if (!auth) throw new Degradation('no-credentials')
    found.auth = auth
    const prompt = request.prompt?.trim()
    const messages = request.messages?.length
      ? request.messages
      : prompt && [{ role: 'user', content: prompt }]
    if (!messages) throw new Degradation('no-prompt')

    const baseUrl = variables.ANTHROPIC_BASE_URL ?? ''
    const choice = resolveOneShotModel({ env: variables, model: request.model, baseUrl }, recallGatewayModel)
    const { model } = choice
    found.model = model
    noticeMissingLightModel(choice, baseUrl, scope, logger)

    const endpoint = messagesEndpoint(baseUrl)
    const body = {
      model,
      max_tokens: atLeastMinimum(request.maxTokens),
      system: request.system,
      messages,
      temperature: request.temperature,
    }
    const send = async (more: object) => {
      const response = await step('network-error', (signal) =>
        postMessages(fetchImpl, endpoint, auth, { ...body, ...more }, signal),
      )
      // The status tells enough when the text of a refusal breaks off.
      const refusal = response.ok ? '' : await step('network-error', () => response.text().catch(() => ''))
      return { response, refusal }
    }

    const target = `${endpoint}\n${model}`
    const switchesOff = request.disableThinking !== false && !thinkingRefused.has(target)
    let { response, refusal } = await send(switchesOff ? { thinking: { type: 'disabled' } } : {})
    // Some models have the word in their name.
    if (switchesOff && response.status === 400 && /thinking/i.test(refusal.replaceAll(model, ''))) {
      thinkingRefused.add(target)
      logger.info('[OneShotLLM] The endpoint refuses disabled thinking, asking again without it', {
        scope,
        model,
      })
      ;({ response, refusal } = await send({}))
    }
    if (response.status === 404) forgetGatewayModel(baseUrl, model)
    if (!response.ok) {
      throw new Degradation(`http-${response.status}`, { answer: excerpt(request, found, refusal) })
    }

    const answer = await step('invalid-response', async () => answerSchema.parse(await response.json()))
    const text = answer.content.map((block) => (block.type === 'text' ? block.text : '')).join('')
    const stopReason = answer.stop_reason
    if (text.trim() === '') {
      const blocks = answer.content.map((block) => block.type)
      throw new Degradation('empty-response', { stopReason, blocks })
    }
    return { text, usage: answer.usage, stopReason }
  }

  /** Without a light model everything still works, only slower and dearer: told once, and not as a warning. */
  function noticeMissingLightModel(
    { model, source }: ModelChoice,
    baseUrl: string,
    scope: string | undefined,
    logger: Logger,
  ): void {
    if (source === 'explicit' || source === 'light' || isOfficialEndpoint(baseUrl)) return
    const key = `${baseUrl}\n${source}`
    if (lightModelNotices.has(key)) return
    lightModelNotices.add(key)
    const hint = '在 Kavro Cloud「AI 配置 → 轻量模型」填写网关认的小模型 ID(意图判断、标题、进展句等都用它)'
    logger.info('[OneShotLLM] 未配置轻量模型,单发任务使用其他模型', { scope, model, source, baseUrl, hint })
  }

  return { runOneShotMessages }
}

type Logger = Pick<Log, 'info' | 'warn'>

/** Takes one step of the call; a failure that has no reason of its own gets this one. */
type Step = <T>(reason: string, take: (signal: AbortSignal) => T | Promise<T>) => Promise<T>

/** What was found out on the way, as far as results and log lines tell it. */
interface Findings {
  model: string | null
  auth: Record<string, string> | null
}

function atLeastMinimum(maxTokens: number | undefined): number {
  return typeof maxTokens === 'number' && maxTokens >= MIN_MAX_TOKENS && Number.isFinite(maxTokens)
    ? Math.floor(maxTokens)
    : MIN_MAX_TOKENS
}

function excerpt({ system, prompt, messages }: OneShotRequest, { auth }: Findings, text: string): string {
  return excerptWithout([system, prompt, messages, auth], text)
}
