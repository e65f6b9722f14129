/*
 * Lists the built-in providers with their addresses and default models, and holds the constants by
 * which other code recognises them. Ids identify stored entries, while a description from a
 * request is matched by its type through `presetOfType`. The two host constants are built into
 * preset addresses and searched for again when `buildProviderEnv` decides which variable takes the
 * token, so both uses change together.
 */
import { textOf } from '../../base/data/jsonValues.ts'

/** The providers that every installation offers. Their ids stand in stored settings and never change. */
export const KAVRO_CLOUD_PROVIDER_ID = 'provider_kavro_cloud'
export const ZHIPU_PROVIDER_ID = 'provider_zhipu_glm'
export const VOLCENGINE_PROVIDER_ID = 'provider_volcengine'
export const MINIMAX_PROVIDER_ID = 'provider_minimax'
export const DEEPSEEK_PROVIDER_ID = 'provider_deepseek'

/** Parts of an address that tell whose endpoint it is. */
export const KAVRO_GATEWAY_DOMAIN = 'ai.kavro.example'
export const DEEPSEEK_API_HOST = 'api.deepseek.com'

export interface ProviderPreset {
  providerId: string
  providerType: string
  label: string
  baseUrl: string
  /**
   * `askProvider` sends an `api_key` token in `x-api-key` alone; with `bearer` it adds an
   * `Authorization` header that carries the same token.
   */
  authType: 'api_key' | 'bearer'
  /** Empty where the endpoint maps the agent program's own model names. */
  defaultModel: string
  status: 'active' | 'inactive'
  remark: string
}

export const PROVIDER_PRESETS: readonly ProviderPreset[] = [
  {
    providerId: KAVRO_CLOUD_PROVIDER_ID,
    providerType: 'kavro-cloud',
    label: 'Kavro Cloud',
    baseUrl: `https://${KAVRO_GATEWAY_DOMAIN}/anthropic`,
    authType: 'api_key',
    defaultModel: '',
    status: 'active',
    remark: '已预置 Kavro Cloud AI 网关的兼容接入地址，填写 API Key 即可启用',
  },
  {
    providerId: ZHIPU_PROVIDER_ID,
    providerType: 'zhipu-glm',
    label: '智谱 GLM',
    baseUrl: 'https://open.bigmodel.cn/api/anthropic',
    authType: 'bearer',
    defaultModel: '',
    status: 'inactive',
    remark: '',
  },
  {
    providerId: VOLCENGINE_PROVIDER_ID,
    providerType: 'volcengine',
    label: '火山引擎',
    baseUrl: 'https://ark.cn-beijing.volces.com/api/coding',
    authType: 'bearer',
    defaultModel: 'ark-code-latest',
    status: 'active',
    remark: '方舟 Coding Plan 使用兼容地址 /api/coding，推荐模型 ark-code-latest',
  },
  {
    providerId: MINIMAX_PROVIDER_ID,
    providerType: 'minimax',
    label: 'MiniMax',
    baseUrl: 'https://api.minimaxi.com/anthropic',
    authType: 'bearer',
    defaultModel: 'MiniMax-M2.7',
    status: 'active',
    remark: '推荐模型 MiniMax-M2.7；国际区使用 api.minimax.io，中国大陆使用 api.minimaxi.com',
  },
  {
    providerId: DEEPSEEK_PROVIDER_ID,
    providerType: 'deepseek',
    label: 'DeepSeek',
    baseUrl: `https://${DEEPSEEK_API_HOST}/anthropic`,
    authType: 'api_key',
    defaultModel: 'deepseek-v4-pro',
    status: 'active',
    remark: 'DeepSeek 官方兼容接口，默认模型 deepseek-v4-pro',
  },
]

/**
 * The comparison is exact, and a type without a preset gives null. `defaultBaseUrl` turns that
 * into an empty address, so `custom` without an address of its own is refused instead of getting
 * another vendor's.
 */
export function presetOfType(type: unknown): ProviderPreset | null {
  const wanted = textOf(type)
  return PROVIDER_PRESETS.find((preset) => preset.providerType === wanted) ?? null
}
