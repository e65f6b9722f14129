import { textOf } from '../../base/data/jsonValues.ts'
import { messageOf } from '../../base/errors.ts'
import { limitAnswer } from '../../base/http/limitAnswer.ts'
import { baseUrlRequired, tokenRequired } from './errors.ts'
import { presetOfType } from './providerPresets.ts'

const REQUEST_TIMEOUT_MS = 10_000

/** Where and how to reach a provider. */
export interface ProviderDescription {
  type?: unknown
  baseUrl?: unknown
  token?: unknown
  /** "api_key" or "bearer"; anything else counts as "bearer". */
  authType?: unknown
}

export interface RequestOptions {
  timeoutMs?: number
}

/** The address without blanks and trailing slashes. */
export function cleanBaseUrl(baseUrl: unknown): string {
  return typeof baseUrl === 'string' ? baseUrl.trim().replace(/\/+$/, '') : ''
}

/** The agent program adds the version and the rest itself: with two of them every message would fail. */
export const withoutVersion = (baseUrl: string) => baseUrl.replace(/\/v1(\/messages)?\/*$/, '')

/** Whether a key that was entered for the one address may go to the other. */
export const isSameAddress = (one: unknown, other: unknown) =>
  withoutVersion(cleanBaseUrl(one)) === withoutVersion(cleanBaseUrl(other))

/**
 * Asks a provider with its token and answers whatever it says. Redirections are not followed: they could
 * carry the token to another host.
 */
export async function askProvider(
  url: string,
  token: string,
  authType: unknown,
  { timeoutMs = REQUEST_TIMEOUT_MS }: RequestOptions = {},
): Promise<Response> {
  const answer = await fetch(url, {
    headers: buildProviderTestHeaders(token, authType),
    redirect: 'manual',
    signal: AbortSignal.timeout(timeoutMs),
  })
  return limitAnswer(answer)
}

function buildProviderTestHeaders(token: string, authType: unknown = 'bearer'): Record<string, string> {
  const headers: Record<string, string> = { Accept: 'application/json', 'User-Agent': 'KavroTembry/1.0' }
  if (!token) return headers
  headers['anthropic-version'] = '2023-06-01'
  headers['x-api-key'] = token
  if (authType !== 'api_key') headers.Authorization = `Bearer ${token}`
  return headers
}

/** Why a request failed, in the words of the layer that knows, and never with the token. */
function requestFailure(error: unknown, token: string): string {
  const { name, cause } = error as { name?: string; cause?: { message?: string; code?: string } }
  if (name === 'TimeoutError' || cause?.code === 'UND_ERR_CONNECT_TIMEOUT') return '连接超时'
  return (cause?.message || cause?.code || messageOf(error)).replaceAll(token, '***')
}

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
