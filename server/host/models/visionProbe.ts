import { z } from 'zod'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import { buildProbePrompt, judgeProbeAnswer, pickColors } from './colorQuestion.ts'
import { createLearnedTable } from './learnedTable.ts'
import { hostOf, toEndpointModel } from './messagesApi.ts'
import {
  defineOneShotGenerator,
  type GeneratorContext,
  type GeneratorHost,
  type GeneratorResult,
} from './oneShotGenerator.ts'

const DAY_MS = 24 * 60 * 60_000
/** A gateway may put another model behind the same name. Asking a blind one again each day is cheap. */
const LIFETIME_MS = { seeing: 30 * DAY_MS, blind: DAY_MS }
const COOLDOWN_MS = 5 * 60_000
/** With these statuses endpoints refuse the picture itself; any other refusal says nothing about it. */
const IMAGE_REFUSALS = new Set(['http-400', 'http-415', 'http-422'])
/** A model that sees doesn't fail so simple a question. */
const USELESS_ANSWERS = new Set(['unparsable-output', 'no-valid-output'])

export interface VisionVerdict {
  supportsVision: boolean
  reason: string | null
  /** Milliseconds since the epoch. */
  probedAt: number
}

interface VisionTarget {
  baseUrl?: string | null | undefined
  model?: string | null | undefined
  now?: (() => number) | undefined
}

/** The base URL only names the target: the question goes where the call's own environment leads. */
export type VisionProbeRequest = VisionTarget & Omit<GeneratorContext, 'model' | 'env'>

export interface VisionProbe {
  /** What an earlier probe found, unless it is too old. */
  getProbedVision(target: VisionTarget): VisionVerdict | null
  /** Finds out whether the model sees pictures. Never fails; null when it can't be told now. */
  probeModelVision(request: VisionProbeRequest): Promise<VisionVerdict | null>
}

const verdictSchema = z.object({
  supportsVision: z.boolean(),
  reason: z.string().nullable().catch(null),
  probedAt: z.number(),
})

export function createVisionProbe(env: Environment, host: GeneratorHost): VisionProbe {
  const verdicts = createLearnedTable<VisionVerdict>(env, 'model-vision.json', verdictSchema)
  const inFlight = new Map<string, Promise<VisionVerdict | null>>()
  const coolsUntil = new Map<string, number>()
  const question = defineOneShotGenerator(
    {
      scope: 'model-vision-probe',
      system: 'You are asked whether an image reaches you. Answer with one JSON object and nothing else.',
      buildPrompt: buildProbePrompt,
      accept: judgeProbeAnswer,
      timeoutMs: 20_000,
    },
    host,
  )

  function recall(target: string, now: number): VisionVerdict | null {
    const verdict = verdicts.get(target)
    if (!verdict) return null
    const lifetime = verdict.supportsVision ? LIFETIME_MS.seeing : LIFETIME_MS.blind
    return now - verdict.probedAt > lifetime ? null : verdict
  }

  async function probeModelVision(request: VisionProbeRequest): Promise<VisionVerdict | null> {
    const { now = Date.now, logger = env.log } = request
    try {
      const target = toTarget(request)
      if (!target) return null
      const known = recall(target, now())
      if (known) return known
      if (now() < (coolsUntil.get(target) ?? 0)) return null
      const running = inFlight.get(target)
      if (running) return await running
      const probe = ask(target, request).finally(() => inFlight.delete(target))
      inFlight.set(target, probe)
      return await probe
    } catch (error) {
      logger.warn('[ModelVisionProbe] 探测异常', messageOf(error))
      return null
    }
  }

  async function ask(target: string, request: VisionProbeRequest): Promise<VisionVerdict | null> {
    const { now = Date.now, logger = env.log, user, envOverride, runOneShot } = request
    const model = toEndpointModel(request.model ?? '')
    const context = { model, user, envOverride, logger, runOneShot }
    const result = await question.run(pickColors(target), context)
    const finding = interpret(result)
    if (!finding) {
      coolsUntil.set(target, now() + COOLDOWN_MS)
      logger.info('[ModelVisionProbe] 探测未得出结论,稍后重试', { target, reason: result.reason })
      return null
    }
    const verdict: VisionVerdict = { ...finding, probedAt: now() }
    await verdicts.set(target, verdict).catch((error) => {
      logger.warn('[ModelVisionProbe] 结果落盘失败', messageOf(error))
    })
    logger.info('[ModelVisionProbe] 探测完成', { target, ...finding, latencyMs: result.latencyMs })
    return verdict
  }

  return {
    getProbedVision(request) {
      const target = toTarget(request)
      return target ? recall(target, (request.now ?? Date.now)()) : null
    },
    probeModelVision,
  }
}

type Finding = Pick<VisionVerdict, 'supportsVision' | 'reason'>

/** Null when the result says nothing about pictures: time-outs and refused keys do not. */
function interpret(result: GeneratorResult<Finding>): Finding | null {
  if (result.ok) return result.value
  if (IMAGE_REFUSALS.has(result.reason)) {
    return { supportsVision: false, reason: `image-rejected-${result.reason}` }
  }
  return USELESS_ANSWERS.has(result.reason)
    ? { supportsVision: false, reason: `answer-${result.reason}` }
    : null
}

/** One gateway and one model; null without a model. */
function toTarget({ baseUrl, model }: VisionTarget): string | null {
  const name = toEndpointModel(model ?? '')
  return name ? `${hostOf(baseUrl ?? '')}|${name}` : null
}
