import { messageOf } from '../../base/errors.ts'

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
  return fetch(url, {
    headers: buildProviderTestHeaders(token, authType),
    redirect: 'manual',
    signal: AbortSignal.timeout(timeoutMs),
  })
}

export function buildProviderTestHeaders(
  token: string,
  authType: unknown = 'bearer',
): Record<string, string> {
  const headers: Record<string, string> = { Accept: 'application/json', 'User-Agent': 'KavroTembry/1.0' }
  if (!token) return headers
  headers['anthropic-version'] = '2023-06-01'
  headers['x-api-key'] = token
  if (authType !== 'api_key') headers.Authorization = `Bearer ${token}`
  return headers
}

/** Why a request failed, in the words of the layer that knows, and never with the token. */
export function requestFailure(error: unknown, token: string): string {
  const { name, cause } = error as { name?: string; cause?: { message?: string; code?: string } }
  if (name === 'TimeoutError' || cause?.code === 'UND_ERR_CONNECT_TIMEOUT') return '连接超时'
  return (cause?.message || cause?.code || messageOf(error)).replaceAll(token, '***')
}
