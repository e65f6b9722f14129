import { codeOf, messageOf } from '../../server/base/errors.ts'
import { requestServer } from '../server/requestServer.ts'

const PROBE_TIMEOUT_MS = 3000

/**
 * What the server says about the page's address, for the log. It is the shell that asks: the server's error
 * pages forbid their scripts every request.
 */
export async function probeRendererPageStatus(pageUrl: string, serverBaseUrl: string): Promise<string> {
  const url = URL.parse(pageUrl)
  if (!url) return 'unknown-url'
  if (url.origin !== serverBaseUrl) return `skipped(${url.protocol})`
  try {
    const { status } = await requestServer(Number(url.port), url.pathname + url.search, PROBE_TIMEOUT_MS)
    return String(status ?? 'unknown')
  } catch (error) {
    return `error(${codeOf(error) === 'TIMEOUT' ? 'timeout' : (codeOf(error) ?? messageOf(error))})`
  }
}
