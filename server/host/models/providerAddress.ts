import { AppError, messageOf } from '../../base/errors.ts'
import type { Log } from '../../base/log.ts'
import type { Variables } from '../../base/processes/processes.ts'
import { buildAuthHeaders, isOfficialEndpoint, messagesEndpoint } from './messagesApi.ts'

const CHECK_LIMIT_MS = 5000
const TRUSTED_FOR_MS = 60 * 60 * 1000
/** A provider that answers slowly shouldn't hold up every message. */
const NOT_ASKED_AGAIN_FOR_MS = 60 * 1000

export interface ProviderAddress {
  /**
   * Fails when the provider in these variables sends its callers elsewhere: the agent program would follow, and hand
   * the key to strangers. An address that can't be reached now is left to the program, which says why.
   */
  assertNoRedirect(env: Variables | undefined): Promise<void>
}

export function createProviderAddress(log: Log): ProviderAddress {
  const trustedUntil = new Map<string, number>()

  /** To which address an empty question is sent on; null when the provider answers it itself. */
  async function askForRedirect(endpoint: string, auth: Record<string, string>): Promise<string | null> {
    const answer = await fetch(endpoint, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'anthropic-version': '2023-06-01', ...auth },
      body: '{}',
      redirect: 'manual',
      signal: AbortSignal.timeout(CHECK_LIMIT_MS),
    })
    await answer.body?.cancel()
    if (answer.status < 300 || answer.status >= 400) return null
    const { origin, pathname } = new URL(answer.headers.get('location') ?? '', endpoint)
    return `${origin}${pathname}`.replace(/(?:\/v1\/messages)?\/*$/, '')
  }

  return {
    async assertNoRedirect(env = {}) {
      const baseUrl = env.ANTHROPIC_BASE_URL ?? ''
      const auth = buildAuthHeaders(env)
      if (!auth || isOfficialEndpoint(baseUrl)) return
      const endpoint = messagesEndpoint(baseUrl)
      if ((trustedUntil.get(endpoint) ?? 0) > Date.now()) return
      let trustedFor = TRUSTED_FOR_MS
      const elsewhere = await askForRedirect(endpoint, auth).catch((error) => {
        log.info('[Models] The provider could not be asked for redirects:', messageOf(error))
        trustedFor = NOT_ASKED_AGAIN_FOR_MS
        return null
      })
      if (elsewhere !== null) {
        const message = `AI 服务的地址把请求转到了 ${elsewhere}。为了不把密钥交给别处，这条消息没有发送。请在设置中直接填写最终的地址。`
        throw new AppError('PROVIDER_REDIRECTS', message, { statusCode: 409 })
      }
      trustedUntil.set(endpoint, Date.now() + trustedFor)
    },
  }
}
