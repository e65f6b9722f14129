import type { AgentRuntimeSettings } from './globalSettings.ts'
import type { ProviderEntry } from './providerEntry.ts'
import type { ProviderEnvironment } from './providerEnvironment.ts'

/** Whose configuration is asked for. Only the member `auth_mode` marks a user of the organisation's cloud. */
export interface AiUser {
  auth_mode?: string | null
  kavro_org_id?: string | null
}

/** Which endpoint a user's runs and model calls go to, with which token, under which model names. */
export interface ResolvedAiConfig {
  /** The organisation's provider, the active entry of the settings, the server's environment, or nothing. */
  source: 'kavro' | 'settings' | 'env' | 'default'
  providerId: string | null
  providerType: string | null
  orgId?: string
  baseUrl: string
  maskedToken: string
  quota?: number | null
  capabilities?: ProviderEntry['capabilities'] | null
  runtime: Partial<AgentRuntimeSettings> & { defaultModel: string }
  /** Managed by the organisation: nothing on this machine changes it. */
  locked: boolean
  /** Empty when there is no provider. */
  env: ProviderEnvironment
}

/** Enough of a token to recognise it by. */
export function maskToken(token: string): string {
  if (token === '') return ''
  return token.length <= 8 ? '********' : `${token.slice(0, 4)}***${token.slice(-4)}`
}
