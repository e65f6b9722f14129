import { textOf } from '../../base/jsonValues.ts'
import { baseUrlRequired, tokenRequired } from './errors.ts'
import { presetOfType } from './providerPresets.ts'
import {
  askProvider,
  cleanBaseUrl,
  type ProviderDescription,
  type RequestOptions,
  requestFailure,
} from './providerRequest.ts'

export interface ConnectionTestResult {
  success: boolean
  /** Null when no answer came. */
  status: number | null
  latencyMs: number
  message: string
}

/** Tells whether an endpoint answers at all; it neither checks the token nor asks a model. */
export async function testProviderConnection(
  provider: ProviderDescription,
  options: RequestOptions = {},
): Promise<ConnectionTestResult> {
  const baseUrl = cleanBaseUrl(provider.baseUrl || defaultBaseUrl(provider.type))
  const token = textOf(provider.token)
  if (!baseUrl) throw baseUrlRequired()
  if (!token) throw tokenRequired()
  const startedAt = performance.now()
  const latencyMs = () => Math.round(performance.now() - startedAt)
  try {
    const answer = await askProvider(baseUrl, token, provider.authType, options)
    const result = { status: answer.status, latencyMs: latencyMs() }
    await answer.body?.cancel()
    return answer.status < 500
      ? { success: true, ...result, message: '端点可达，基础连通性测试成功' }
      : { success: false, ...result, message: '端点返回服务端错误' }
  } catch (error) {
    return { success: false, status: null, latencyMs: latencyMs(), message: requestFailure(error, token) }
  }
}

/** A token goes to the vendor of its own type; only a description without a type means the first vendor. */
function defaultBaseUrl(type: unknown): string {
  return presetOfType(textOf(type) || 'zhipu-glm')?.baseUrl ?? ''
}
