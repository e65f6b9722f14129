import { type JsonRecord, textOf } from '../../base/data/jsonValues.ts'
import {
  DEEPSEEK_API_HOST,
  DEEPSEEK_PROVIDER_ID,
  KAVRO_CLOUD_PROVIDER_ID,
  KAVRO_GATEWAY_DOMAIN,
} from './providerPresets.ts'
import { withoutVersion } from './providerRequest.ts'

/**
 * The variables by which the agent program finds its provider. An undefined one is to be removed from the
 * child's environment: an empty text would be taken for the name of a model.
 */
export type ProviderEnvironment = Record<string, string | undefined>

export interface EndpointDescription {
  id?: string
  type?: string
  baseUrl: string
  authType?: string
  model?: string
  /** Model names by slot: default, small_fast, sonnet, opus, haiku, fable. */
  modelSlots?: JsonRecord
}

/** Each model variable with the slots that may fill it; the provider's single model fills the rest. */
const MODEL_VARIABLES: Readonly<Record<string, readonly string[]>> = {
  ANTHROPIC_MODEL: ['default'],
  ANTHROPIC_SMALL_FAST_MODEL: ['small_fast', 'haiku'],
  ANTHROPIC_DEFAULT_SONNET_MODEL: ['sonnet'],
  ANTHROPIC_DEFAULT_OPUS_MODEL: ['opus'],
  ANTHROPIC_DEFAULT_HAIKU_MODEL: ['haiku', 'small_fast'],
  ANTHROPIC_DEFAULT_FABLE_MODEL: ['fable'],
}

export function buildProviderEnv(provider: EndpointDescription, token: string): ProviderEnvironment {
  const usesApiKey = providerUsesApiKey(provider)
  const env: ProviderEnvironment = {
    ANTHROPIC_BASE_URL: withoutVersion(provider.baseUrl),
    ANTHROPIC_API_KEY: usesApiKey ? token : undefined,
    ANTHROPIC_AUTH_TOKEN: usesApiKey ? undefined : token,
  }
  for (const [variable, slots] of Object.entries(MODEL_VARIABLES)) {
    const models = slots.map((slot) => textOf(provider.modelSlots?.[slot]))
    env[variable] = models.find(Boolean) || textOf(provider.model) || undefined
  }
  return env
}

/** Whether the token goes into `x-api-key`; an entry that doesn't say is judged by whose endpoint it is. */
function providerUsesApiKey({ authType, type = '', id = '', baseUrl }: EndpointDescription): boolean {
  if (authType === 'api_key') return true
  if (authType === 'auth_token' || authType === 'bearer') return false
  return (
    ['deepseek', 'gaccode', 'kavro-cloud'].includes(type) ||
    [DEEPSEEK_PROVIDER_ID, KAVRO_CLOUD_PROVIDER_ID].includes(id) ||
    baseUrl.includes(DEEPSEEK_API_HOST) ||
    baseUrl.includes(KAVRO_GATEWAY_DOMAIN)
  )
}
