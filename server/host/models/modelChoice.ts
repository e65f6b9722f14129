import type { Variables } from '../../base/processes/processes.ts'
import { isOfficialEndpoint, toEndpointModel } from './messagesApi.ts'

const BUILT_IN_MODEL = 'claude-haiku-4-5-20251001'

export interface ModelChoice {
  model: string
  source: 'explicit' | 'light' | 'main' | 'gateway' | 'built-in'
  /** True only when nothing was configured or learned. */
  fallback: boolean
}

/** A model name that the gateway has accepted before, or null. */
export type RecallGatewayModel = (baseUrl: string) => string | null

export interface ModelQuestion {
  env: Variables
  model?: string | null | undefined
  baseUrl: string
}

/** The model of a one-shot call: the lightest that is configured, else one that the gateway knows. */
export function resolveOneShotModel(
  { env, model, baseUrl }: ModelQuestion,
  recallGatewayModel: RecallGatewayModel,
): ModelChoice {
  const candidates: [ModelChoice['source'], () => string | null | undefined][] = [
    ['explicit', () => model],
    ['light', () => env.ANTHROPIC_DEFAULT_HAIKU_MODEL],
    ['main', () => env.ANTHROPIC_MODEL],
    ['gateway', () => (isOfficialEndpoint(baseUrl) ? null : recallGatewayModel(baseUrl))],
  ]
  for (const [source, find] of candidates) {
    const found = toEndpointModel(find() ?? '')
    if (found) return { model: found, source, fallback: false }
  }
  return { model: BUILT_IN_MODEL, source: 'built-in', fallback: true }
}

/** The model of a light chat, which talks to a person: a middling one. Null when a gateway's are unknown. */
export function resolveLightChatModel(
  { env, model, baseUrl }: ModelQuestion,
  recallGatewayModel: RecallGatewayModel,
): string | null {
  const configured = [model, env.MIVO_BTW_MODEL, env.ANTHROPIC_DEFAULT_SONNET_MODEL, env.ANTHROPIC_MODEL]
  const found = configured.map((name) => toEndpointModel(name ?? '')).find((name) => name !== '')
  if (found) return found
  return isOfficialEndpoint(baseUrl) ? 'claude-sonnet-4-6' : recallGatewayModel(baseUrl)
}

const SLOT_VARIABLES: Record<string, string> = {
  default: 'ANTHROPIC_MODEL',
  sonnet: 'ANTHROPIC_DEFAULT_SONNET_MODEL',
  opus: 'ANTHROPIC_DEFAULT_OPUS_MODEL',
  haiku: 'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  fable: 'ANTHROPIC_DEFAULT_FABLE_MODEL',
}

/** The model behind a name of the page, which may be a slot such as `opus[1m]`; empty for an unset slot. */
export function resolveProbeModelName(name: string | null | undefined, env: Variables): string {
  const model = toEndpointModel(name ?? '')
  const slot = model.toLowerCase()
  return Object.hasOwn(SLOT_VARIABLES, slot) ? toEndpointModel(env[SLOT_VARIABLES[slot]!] ?? '') : model
}
