/*
 * Turns a feature's question into a model call whose answer must hold a JSON object, and gives
 * success and failure a common result shape. A run first prepares the question, then sends it,
 * parses the answer and lets the feature accept or reject the value. Failures along this path meet
 * in one function that asks the feature for a fallback. The cached variant puts a store and a map
 * of running requests between preparing and sending; both live in memory and belong to a single
 * generator.
 */
import { createHash } from 'node:crypto'
import { messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { Variables } from '../../base/processes/processes.ts'
import type { CallUser } from './callEnvironment.ts'
import { extractJsonObject } from './jsonAnswer.ts'
import { digestImages, normalizeImages, type PromptImage, toImageBlock } from './messagesApi.ts'
import { DEFAULT_TIMEOUT_MS, type OneShotRequest, type OneShotResult } from './oneShotMessages.ts'

/** A feature's question to a model: how to ask, what counts as an answer, and what serves without one. */
export interface GeneratorSpec<Input, Value, Context = undefined> {
  /** Names the generator in the log. */
  scope: string
  system: string
  /** Null when there is nothing to ask. */
  buildPrompt(input: Input): GeneratorPrompt<Context> | null
  /** The value that the model's JSON object stands for; nothing when the answer doesn't qualify. */
  accept(parsed: Record<string, unknown>, context: Context, input: Input): Value | null | undefined
  /**
   * Also called when the generator is switched off or has nothing to ask. Without it, a failed
   * result has the value null.
   */
  fallback?(reason: string, input: Input): Value | null
  /** An environment variable that switches the generator off. */
  disabledFlag?: string
  timeoutMs?: number
  maxTokens?: number
  /**
   * Without these settings, failures are reused for five minutes and 200 keys are kept.
   */
  cache?: { degradedTtlMs?: number; maxEntries?: number }
}

export interface GeneratorPrompt<Context> {
  prompt: string
  images?: readonly PromptImage[] | null
  /** Handed to `accept`. */
  context?: Context
}

export interface GeneratorContext {
  user?: CallUser | null | undefined
  /** Asked for the flag only, beside the process's own variables. */
  env?: Variables | undefined
  envOverride?: Variables | null | undefined
  model?: string | null | undefined
  logger?: Pick<Log, 'info' | 'warn'> | undefined
  /**
   * Takes the place of the host's transport for this call.
   */
  runOneShot?: RunOneShot | undefined
}

/** `generatedBy` tells callers what to store: only what the model said. */
export type GeneratorResult<Value> = (
  | { ok: true; generatedBy: 'model'; value: Value; reason: null }
  | { ok: false; generatedBy: 'fallback'; value: Value | null; reason: string }
) &
  Facts

interface Facts {
  /** Identifies the prompt; null when none was built. */
  fingerprint: string | null
  latencyMs: number
  usage: Record<string, unknown> | null
  model: string | null
  cached: boolean
}

/** None of its functions ever fails. */
export interface OneShotGenerator<Input, Value> {
  scope: string
  isDisabled(env?: Variables): boolean
  run(input: Input, context?: GeneratorContext): Promise<GeneratorResult<Value>>
  /** Reuses the answer of this key while the prompt stays the same. */
  runCached(
    cacheKey: string | number | null | undefined,
    input: Input,
    context?: GeneratorContext & { now?: () => number },
  ): Promise<GeneratorResult<Value>>
}

/** How much of an answer a warning quotes. */
const QUOTED = 200

type RunOneShot = (request: OneShotRequest) => Promise<OneShotResult>

/** What every generator stands on. */
export interface GeneratorHost {
  variables: Variables
  log: Log
  runOneShotMessages: RunOneShot
}

export function defineOneShotGenerator<Input, Value, Context = undefined>(
  spec: GeneratorSpec<Input, Value, Context>,
  host: GeneratorHost,
): OneShotGenerator<Input, Value> {
  const { scope, system, buildPrompt, accept, disabledFlag, timeoutMs = DEFAULT_TIMEOUT_MS, maxTokens } = spec
  // A faulty spec throws here, when the generator is defined; failures during a run become results
  // instead.
  if (!scope || !system || typeof buildPrompt !== 'function' || typeof accept !== 'function') {
    throw new Error('defineOneShotGenerator 需要 scope、system、buildPrompt 与 accept')
  }
  const { degradedTtlMs = 5 * 60_000, maxEntries = 200 } = spec.cache ?? {}
  // Holds one entry per key. The insertion order doubles as the age, oldest first.
  const cache = new Map<string, { fingerprint: string; result: GeneratorResult<Value>; at: number }>()
  const inFlight = new Map<string, Promise<GeneratorResult<Value>>>()

  // Either source can switch the generator off, and neither can overrule the other: '0' in env
  // doesn't cancel 'true' in the host's variables.
  const isDisabled = (env?: Variables) =>
    disabledFlag !== undefined &&
    [env, host.variables].some((variables) =>
      /^(1|true|yes|on)$/i.test(variables?.[disabledFlag]?.trim() ?? ''),
    )

  async function run(input: Input, context: GeneratorContext = {}): Promise<GeneratorResult<Value>> {
    const question = prepare(input, context)
    // Only finished results carry `generatedBy`, so its presence means that preparation has
    // already ended the run.
    return 'generatedBy' in question ? question : send(question, input, context)
  }

  const runCached: OneShotGenerator<Input, Value>['runCached'] = async (cacheKey, input, context = {}) => {
    // The prompt is built even when an answer is stored, because only the fingerprint shows
    // whether that answer still fits.
    const question = prepare(input, context)
    if ('generatedBy' in question) return question
    const { fingerprint } = question
    // Null, undefined and an empty key share the entry 'default', while the number 0 becomes '0'
    // and keeps its own.
    const key = String(cacheKey ?? '') || 'default'
    const known = cache.get(key)
    if (known?.fingerprint === fingerprint) {
      const age = (context.now ?? Date.now)() - known.at
      // A success stays usable until its prompt changes or it is pushed out. A failure expires, so
      // that the model gets another chance.
      if (known.result.ok || age <= degradedTtlMs) return { ...known.result, cached: true }
    }

    // With the fingerprint in it, a changed prompt under the same key starts its own request
    // instead of receiving the answer to the old one.
    const flight = `${fingerprint} ${key}`
    const running = inFlight.get(flight)
    if (running) return running
    const sent = send(question, input, context).then((result) => {
      inFlight.delete(flight)
      // Deleted first, so that the key becomes the newest.
      cache.delete(key)
      cache.set(key, { fingerprint, result, at: Date.now() })
      // With a limit of 2 and the keys a, b and c, the loop removes a and stops at b.
      for (const oldest of cache.keys()) {
        if (cache.size <= maxEntries) break
        cache.delete(oldest)
      }
      return result
    })
    // Nothing is awaited between the lookup and this line, so two calls made in a row can't both
    // send.
    inFlight.set(flight, sent)
    return sent
  }

  /** The question to send, or the result when there is none. */
  function prepare(input: Input, context: GeneratorContext): Question<Context> | GeneratorResult<Value> {
    // Comes before `buildPrompt`, so a switched off generator runs nothing of the feature but its
    // fallback.
    if (isDisabled(context.env)) return degrade('disabled', input, context)
    let built: GeneratorPrompt<Context> | null
    try {
      built = buildPrompt(input)
    } catch (error) {
      warn(context, 'buildPrompt 抛错', messageOf(error))
      return degrade('build-failed', input, context)
    }
    if (!built?.prompt?.trim()) return degrade('no-material', input, context)
    const { prompt } = built
    const images = normalizeImages(built.images)
    // Null or undefined pictures mean a question in words alone. A list that is empty, or has no
    // usable entry left, means that the material is missing.
    if (built.images != null && images.length === 0) return degrade('no-material', input, context)
    const material = images.length === 0 ? prompt : `${prompt}\0${digestImages(images)}`
    // The NUL keeps the parts apart: without it, system 'ab' with prompt 'c' would hash like 'a'
    // with 'bc'. Of the 64 hex digits the first 24 are kept.
    const fingerprint = createHash('sha256').update(`${system}\0${material}`).digest('hex').slice(0, 24)
    return { prompt, images, context: built.context as Context, fingerprint }
  }

  async function send(
    { prompt, images, context: expected, fingerprint }: Question<Context>,
    input: Input,
    context: GeneratorContext,
  ): Promise<GeneratorResult<Value>> {
    const { runOneShot = host.runOneShotMessages, user, envOverride, model, logger } = context
    // Used only when there are pictures; otherwise the request carries the plain prompt.
    const content = [...images.map(toImageBlock), { type: 'text', text: prompt }]
    let answer: OneShotResult
    try {
      answer = await runOneShot({
        system,
        scope,
        timeoutMs,
        temperature: 0,
        user,
        envOverride,
        model,
        logger,
        ...(images.length > 0 ? { messages: [{ role: 'user', content }] } : { prompt }),
        ...(maxTokens === undefined ? {} : { maxTokens }),
      })
    } catch (error) {
      warn(context, '传输层抛错', messageOf(error))
      return degrade('transport-threw', input, context, { fingerprint })
    }
    // From here on a failure also reports the time, the usage and the model of the call.
    const facts = { fingerprint, latencyMs: answer.latencyMs, usage: answer.usage, model: answer.model }
    if (!answer.ok) return degrade(answer.degraded?.reason || 'degraded', input, context, facts)

    const parsed = extractJsonObject(answer.text)
    if (!parsed) {
      warn(context, '输出无法解析', {
        outputTokens: answer.usage?.output_tokens,
        answer: answer.text.slice(0, QUOTED),
      })
      return degrade('unparsable-output', input, context, facts)
    }
    let value: Value | null | undefined
    try {
      value = accept(parsed, expected, input)
    } catch (error) {
      warn(context, 'accept 抛错', messageOf(error))
      return degrade('accept-failed', input, context, facts)
    }
    // Only null and undefined reject the answer; an empty string, 0 or false from `accept` is a
    // value like others.
    if (value === null || value === undefined) {
      warn(context, '无合格产出', { answer: answer.text.slice(0, QUOTED) })
      return degrade('no-valid-output', input, context, facts)
    }
    return { ok: true, generatedBy: 'model', value, reason: null, ...facts, cached: false }
  }

  // Builds the failed results. An error in the fallback is logged and goes no further, so the
  // caller still learns the first reason.
  function degrade(
    reason: string,
    input: Input,
    context: GeneratorContext,
    facts: Partial<Facts> = {},
  ): GeneratorResult<Value> {
    let value: Value | null = null
    try {
      value = spec.fallback?.(reason, input) ?? null
    } catch (error) {
      warn(context, 'fallback 抛错', messageOf(error))
    }
    const nothing: Facts = { fingerprint: null, latencyMs: 0, usage: null, model: null, cached: false }
    // The order matters: known facts overwrite the empty ones.
    return { ok: false, generatedBy: 'fallback', value, reason, ...nothing, ...facts }
  }

  function warn(context: GeneratorContext, event: string, detail: unknown): void {
    const log = context.logger ?? host.log
    log.warn(`[OneShotGenerator:${scope}] ${event}`, detail)
  }

  return Object.freeze({ scope, isDisabled, run, runCached })
}

/**
 * What `prepare` hands to `send`; the pictures have been normalized by then.
 */
interface Question<Context> {
  prompt: string
  images: PromptImage[]
  context: Context
  fingerprint: string
}
