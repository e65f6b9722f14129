import type { Variables } from '../../base/processes/processes.ts'
import { isOfficialEndpoint } from '../models/messagesApi.ts'
import { DEEPSEEK_API_HOST, KAVRO_GATEWAY_DOMAIN } from './providerPresets.ts'

/** The provider that the server's own environment describes: never stored, and never with its token. */
export interface EnvironmentProvider {
  id: 'env_fallback'
  type: string
  label: string
  enabled: boolean
  isDefault: false
  status: 'env'
  baseUrl: string
  authType: 'api_key' | 'bearer'
  model: string
  secretConfigured: boolean
  secretSource: 'env'
  readOnly: true
  capabilities: { anthropicCompatible: true }
  metadata: { remark: string }
}

/** Whose endpoint an address is; the first that fits. */
const RECOGNISED: readonly [part: string, type: string][] = [
  [KAVRO_GATEWAY_DOMAIN, 'kavro-cloud'],
  [DEEPSEEK_API_HOST, 'deepseek'],
  ['bigmodel.cn', 'zhipu-glm'],
  ['volces.com/api/coding', 'volcengine'],
  ['minimaxi.com', 'minimax'],
  ['minimax.io', 'minimax'],
]

/** Null when none of its four variables is set. */
export function getEnvFallbackSnapshot(variables: Variables): EnvironmentProvider | null {
  const baseUrl = read(variables, 'ANTHROPIC_BASE_URL')
  const model = read(variables, 'ANTHROPIC_MODEL')
  const type = RECOGNISED.find(([part]) => baseUrl.includes(part))?.[1] ?? 'env-anthropic-compatible'
  // The vendor's own endpoint refuses a key that comes as a bearer token.
  const isVendorsKey =
    baseUrl !== '' && isOfficialEndpoint(baseUrl) && !read(variables, 'ANTHROPIC_AUTH_TOKEN')
  const authType = type === 'kavro-cloud' || type === 'deepseek' || isVendorsKey ? 'api_key' : 'bearer'
  const token = readEnvironmentToken(variables, authType)
  if (!token && !baseUrl && !model) return null
  return {
    id: 'env_fallback',
    type,
    label: '环境变量配置',
    enabled: token !== '' && baseUrl !== '',
    isDefault: false,
    status: 'env',
    baseUrl,
    authType,
    model,
    secretConfigured: token !== '',
    secretSource: 'env',
    readOnly: true,
    capabilities: { anthropicCompatible: true },
    metadata: { remark: '来自环境变量 / .env 的兼容配置' },
  }
}

/** The token under the name that fits the header style, else under the other one. */
export function readEnvironmentToken(
  variables: Variables,
  authType: EnvironmentProvider['authType'],
): string {
  const key = read(variables, 'ANTHROPIC_API_KEY')
  const bearer = read(variables, 'ANTHROPIC_AUTH_TOKEN')
  return authType === 'api_key' ? key || bearer : bearer || key
}

function read(variables: Variables, name: string): string {
  return (variables[name] ?? '').trim()
}
