import { isJsonObject, type JsonRecord, recordOf, textOf } from '../../base/data/jsonValues.ts'
import type { Environment } from '../../base/environment.ts'
import { messageOf } from '../../base/errors.ts'
import type { Cloud } from '../../outside/cloud/index.ts'
import type { KavroDb, OrgRow } from '../identity/index.ts'
import { type AiUser, maskToken, type ResolvedAiConfig } from './aiConfiguration.ts'
import { KavroAiConfigurationError } from './errors.ts'
import { buildProviderEnv } from './providerEnvironment.ts'

/** What the cloud has stored of an organisation's provider; the key is enciphered. */
export interface OrganisationProviderNeeds {
  identity: { kavroDb: Pick<KavroDb, 'getOrg'> }
  cloud: Pick<Cloud, 'decryptKavroSecret'>
}

export interface KavroAiStatus {
  configured: boolean
  status: 'configured' | 'pending' | 'invalid'
  code: string | null
  message: string
}

/** The provider that an organisation gives its members; nothing on this machine ever takes its place. */
export function createOrganisationProvider(
  { variables, log }: Pick<Environment, 'variables' | 'log'>,
  needs: OrganisationProviderNeeds,
) {
  /** Null when there is none; throws when the stored key can't be deciphered. */
  function resolveKavroAiConfig(user: AiUser): ResolvedAiConfig | null {
    if (user.auth_mode !== 'kavro-cloud' || !user.kavro_org_id) return null
    const org = needs.identity.kavroDb.getOrg(user.kavro_org_id)
    if (!org?.ai_api_key) return null
    const token = needs.cloud.decryptKavroSecret(org.ai_api_key).trim()
    const baseUrl = textOf(org.ai_base_url) || textOf(variables.KAVRO_AI_BASE_URL)
    if (!token || !baseUrl) return null
    const model = textOf(org.ai_model) || textOf(variables.KAVRO_AI_MODEL)
    const provider = {
      id: 'kavro-cloud-managed',
      type: 'kavro-cloud',
      baseUrl,
      authType: textOf(org.ai_auth_style).toLowerCase() === 'bearer' ? 'bearer' : 'api_key',
      model,
      modelSlots: modelSlotsOf(org),
    }
    return {
      source: 'kavro',
      providerId: provider.id,
      providerType: provider.type,
      orgId: org.org_id,
      baseUrl,
      maskedToken: maskToken(token),
      quota: org.ai_quota ?? null,
      runtime: { defaultModel: model },
      locked: true,
      env: buildProviderEnv(provider, token),
    }
  }

  /** A table that can't be read gives no slots at all: the single model then serves everywhere. */
  function modelSlotsOf(org: OrgRow): JsonRecord {
    const policy: unknown = org.ai_model_policy
    if (!policy) return {}
    try {
      return recordOf(recordOf(isJsonObject(policy) ? policy : JSON.parse(String(policy))).slots)
    } catch (error) {
      const table = `The model table of organisation ${org.org_id}`
      log.warn(`[configResolver] ${table} can't be read, its single model is used:`, messageOf(error))
      return {}
    }
  }

  function requireKavroAiConfig(user: AiUser): ResolvedAiConfig {
    let config: ResolvedAiConfig | null
    try {
      config = resolveKavroAiConfig(user)
    } catch (error) {
      log.warn("[configResolver] The organisation's AI configuration can't be read:", messageOf(error))
      throw new KavroAiConfigurationError('KAVRO_AI_CONFIG_INVALID')
    }
    if (!config) throw new KavroAiConfigurationError('KAVRO_AI_CONFIG_MISSING')
    return config
  }

  return {
    resolveKavroAiConfig,
    requireKavroAiConfig,

    /** Whether the organisation's provider is ready; asks no model and tells no key. */
    getKavroAiStatus(user: AiUser): KavroAiStatus {
      try {
        requireKavroAiConfig(user)
        return { configured: true, status: 'configured', code: null, message: '企业 AI 配置已就绪' }
      } catch (error) {
        const { code, clientMessage } = error as KavroAiConfigurationError
        const status = code === 'KAVRO_AI_CONFIG_INVALID' ? 'invalid' : 'pending'
        return { configured: false, status, code, message: clientMessage }
      }
    },
  }
}
