import type { Variables } from '../../../../base/processes/processes.ts'
import type { Models } from '../../../../host/models/index.ts'
import { resolveProbeModelName } from '../../../../host/models/modelChoice.ts'
import type { RunRequest } from '../../request/runRequest.ts'
import type { ModelVisionCapability } from '../../types.ts'
import type { AgentEnvironment } from './agentEnvironment.ts'

export interface RunVisionNeeds {
  models: Pick<Models, 'getProbedVision' | 'probeModelVision'>
}

/** Whether the run's model sees pictures, asked anew each time: a probe may have ended meanwhile. */
export interface RunVision {
  resolveModelVisionNow(): ModelVisionCapability
  /** Asks the model first when nobody knows. */
  probeModelVision(): Promise<ModelVisionCapability>
}

export function createRunVision(
  variables: Variables,
  { models }: RunVisionNeeds,
  { userContext }: Pick<RunRequest, 'userContext'>,
  { env, resolved, model: chosen }: AgentEnvironment,
): RunVision {
  // The page may name a slot, such as `sonnet`. For an empty one the agent program takes a model of the vendor's own.
  const model = resolveProbeModelName(chosen ?? env.ANTHROPIC_MODEL, env)
  const baseUrl = resolved.baseUrl || env.ANTHROPIC_BASE_URL || null
  const resolveModelVisionNow = () =>
    resolveModelSupportsVision({
      model: model || VENDOR_MODEL,
      explicitCapability: resolved.capabilities?.supportsVision,
      baseUrl,
      env: variables,
      probed: models.getProbedVision({ baseUrl, model }),
    })
  return {
    resolveModelVisionNow,
    async probeModelVision() {
      const known = resolveModelVisionNow()
      if (!isModelVisionUnresolved(known)) return known
      await models.probeModelVision({ baseUrl, model, user: userContext ?? null, envOverride: env })
      return resolveModelVisionNow()
    },
  }
}

/** Where a model name of the vendor means the vendor's model; gateways map it onto any other. */
const VENDOR_DOMAIN = 'anthropic.com'
const VENDOR_FAMILY = /claude/i
const VENDOR_MODEL = 'claude'

const SEEING_MODELS = [
  /gpt-4o|gpt-4\.1|gpt-4-turbo|gpt-4v|gpt-5|chatgpt-4o/i,
  /gemini/i,
  /glm-4(?:\.\d+)?v/i,
  /qwen[\w.-]*-vl|qvq|qwen-omni/i,
  /doubao[\w.-]*vision|doubao-seed/i,
  /kimi[\w.-]*(?:-vl|vision)|moonshot[\w.-]*vision/i,
  /minimax[\w.-]*(?:-vl|vision)|abab[\w.-]*vision/i,
  /deepseek-vl/i,
  /\bvl\b|vision/i,
]

const YES = ['1', 'true', 'yes', 'y', 'on', 'enabled']
const NO = ['0', 'false', 'no', 'n', 'off', 'disabled']

export interface ModelVisionQuestion {
  model?: string | null | undefined
  /** What the provider's entry declares. */
  explicitCapability?: unknown
  baseUrl?: string | null | undefined
  env: Variables
  /** What a probe of this model at this address has found. */
  probed?: { supportsVision?: unknown } | null | undefined
}

/**
 * Whether a model sees pictures. In doubt it doesn't: a wrong no costs a step of text recognition, a wrong yes
 * puts a picture into the conversation that makes each later request of such a model fail.
 */
export function resolveModelSupportsVision(question: ModelVisionQuestion): ModelVisionCapability {
  const { explicitCapability, baseUrl, env, probed } = question
  const declared = readFlag(explicitCapability)
  if (declared !== null) return { supportsVision: declared, source: 'provider_setting' }
  const configured = readFlag(env.AGENT_MODEL_SUPPORTS_VISION)
  if (configured !== null) return { supportsVision: configured, source: 'env' }
  if (typeof probed?.supportsVision === 'boolean') {
    return { supportsVision: probed.supportsVision, source: 'probe' }
  }

  const model = question.model?.trim() ?? ''
  if (VENDOR_FAMILY.test(model)) {
    return isVendorAddress(baseUrl)
      ? { supportsVision: true, source: 'heuristic' }
      : { supportsVision: false, source: 'proxy_unknown_default' }
  }
  return SEEING_MODELS.some((pattern) => pattern.test(model))
    ? { supportsVision: true, source: 'heuristic' }
    : { supportsVision: false, source: 'unknown_default' }
}

/** Only then is a probe worth its call. */
export function isModelVisionUnresolved({ source }: Pick<ModelVisionCapability, 'source'>): boolean {
  return source === 'unknown_default' || source === 'proxy_unknown_default'
}

function readFlag(value: unknown): boolean | null {
  if (typeof value === 'boolean') return value
  const word = String(value ?? '')
    .trim()
    .toLowerCase()
  return YES.includes(word) ? true : NO.includes(word) ? false : null
}

function isVendorAddress(baseUrl: string | null | undefined): boolean {
  const address = baseUrl?.trim()
  if (!address) return true
  const host = URL.parse(address)?.hostname ?? ''
  return host === VENDOR_DOMAIN || host.endsWith(`.${VENDOR_DOMAIN}`)
}
