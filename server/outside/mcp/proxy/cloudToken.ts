/*
 * Gets a short-lived access token from a broker on the host and runs an operation against the hub
 * with it. The operation receives headers and a watched fetch, which notes how the hub answered
 * the last POST. From that note a failure is sorted into a rejected token, a closed connector or
 * some other error. A first rejection leads to a second token, and a second one is reported to the
 * broker and ends in a CloudAccessError.
 */
import { createHash } from 'node:crypto'
import type { FetchLike } from '@modelcontextprotocol/client'
import { isJsonObject } from '../../../base/data/jsonValues.ts'
import { messageOf } from '../../../base/errors.ts'

/** What entitles this process to short-lived tokens for one remote server. */
export interface CloudAuth {
  mode: 'cloud-token'
  brokerUrl?: string
  capability?: string
}

const BROKER_TIMEOUT_MS = 20_000

const MESSAGES = {
  invalid_capability: '企业连接器授权已失效：登录身份已变化，请重新发起对话',
  revoked: '企业连接器授权失效：请联系管理员确认授权',
  no_identity: '企业连接器不可用：尚未登录企业员工身份',
  token_too_large: '企业连接器不可用：授权的工具过多，访问令牌超过大小上限，请联系管理员',
  unavailable: '企业连接器暂不可用：暂时无法取得访问令牌，请稍后重试',
  insufficient_scope: '企业连接器不可用：该连接器已关闭企业身份访问（Hub 拒绝，403）',
}

type CloudAccessCode = keyof typeof MESSAGES

/** Why a remote server of the organisation can't be used now, in words for the user. */
export class CloudAccessError extends Error {
  /**
   * The key into MESSAGES, which stays the same even where the constructor is given other words.
   */
  readonly reason: CloudAccessCode

  constructor(reason: CloudAccessCode, message: string = MESSAGES[reason]) {
    super(message)
    this.name = 'CloudAccessError'
    this.reason = reason
  }
}

interface Attempt {
  headers: Record<string, string>
  fetch: FetchLike
}

/**
 * Runs an operation with a token of the organisation. One that the hub calls invalid is renewed once: the hub says so
 * before it passes anything on, so that no tool runs twice.
 */
export async function runWithCloudToken<T>(
  auth: CloudAuth,
  label: string,
  fetchFrom: FetchLike,
  attempt: (options: Attempt) => Promise<T>,
): Promise<T> {
  const first = await fetchConnectionToken(auth)
  try {
    return await attemptWith(first)
  } catch (error) {
    if (!(error instanceof TokenRejected)) throw error
  }
  console.error('hub rejected access token; renewing once', label)
  // The rejected token goes along as a hash, so the broker can tell which one not to hand out
  // again.
  const renewed = await fetchConnectionToken(auth, first)
  try {
    return await attemptWith(renewed)
  } catch (error) {
    if (!(error instanceof TokenRejected)) throw error
    await reportRejectedToken(auth, renewed)
    throw new CloudAccessError('revoked', '企业连接器授权失效：Hub 拒绝了续签后的访问令牌')
  }

  async function attemptWith(token: string): Promise<T> {
    // Made anew for each attempt, so the refusal of the first token can't be taken for one of the
    // second.
    const last = { status: 0, isInvalidToken: false }
    const watched: FetchLike = async (url, init) => {
      const answer = await fetchFrom(url, init)
      // The client may also open a stream with GET. Its answer must not overwrite that of the POST
      // which carried the request.
      if (init?.method === 'POST') {
        const challenge = answer.headers.get('www-authenticate') ?? ''
        last.status = answer.status
        // Matches a challenge such as Bearer realm="hub", error="invalid_token". A 401 without it
        // isn't a rejected token and passes through as the client's own error.
        last.isInvalidToken = /^\s*Bearer\b.*\berror="?invalid_token\b/is.test(challenge)
      }
      return answer
    }
    try {
      return await attempt({ headers: { Authorization: `Bearer ${token}` }, fetch: watched })
    } catch (error) {
      // The connection may also have failed later, or in another way.
      const isRefusal = isHttpRefusal(error, last.status)
      // Both marks are needed, since a renewal runs the whole operation again.
      if (isRefusal && last.status === 401 && last.isInvalidToken) throw new TokenRejected()
      if (isRefusal && last.status === 403) throw new CloudAccessError('insufficient_scope')
      throw error
    }
  }
}

class TokenRejected extends Error {}

function isHttpRefusal(error: unknown, status: number): boolean {
  // An error without a status gives undefined, which doesn't equal the initial 0, so a failure
  // before any POST isn't a refusal.
  const { name, status: told } = error as { name?: string; status?: number }
  return told === status || (name === 'InsufficientScopeError' && status === 403)
}

async function fetchConnectionToken(auth: CloudAuth, rejected?: string): Promise<string> {
  if (!auth.brokerUrl || !auth.capability) throw new CloudAccessError('invalid_capability')
  let answer: Response
  try {
    answer = await askBroker(
      auth,
      '/v1/token',
      rejected ? { rejectedTokenHash: hashAccessToken(rejected) } : {},
    )
  } catch {
    throw new CloudAccessError('unavailable', '企业连接器暂不可用：无法连接宿主令牌服务')
  }
  const body: unknown = await answer.json().catch(() => null)
  const { access_token: token, error } = isJsonObject(body) ? body : {}
  // An empty token, or one in an answer that isn't ok, doesn't count.
  if (answer.ok && typeof token === 'string' && token) return token
  // The insufficient_scope reason is kept for the hub's own 403, so a broker that sends it ends up
  // as unavailable. Object.hasOwn keeps inherited names such as 'toString' out.
  const isKnown =
    typeof error === 'string' && error !== 'insufficient_scope' && Object.hasOwn(MESSAGES, error)
  throw new CloudAccessError(isKnown && !answer.ok ? (error as CloudAccessCode) : 'unavailable')
}

/** The user hears of the refusal either way. */
async function reportRejectedToken(auth: CloudAuth, token: string): Promise<void> {
  try {
    const answer = await askBroker(auth, '/v1/token/rejected', { rejectedTokenHash: hashAccessToken(token) })
    // The body isn't read. Cancelling it lets go of the connection.
    await answer.body?.cancel()
    if (!answer.ok) console.error('host refused rejected-token report', answer.status)
  } catch (error) {
    console.error('failed to report rejected token to host', messageOf(error))
  }
}

function askBroker({ brokerUrl, capability }: CloudAuth, path: string, body: object): Promise<Response> {
  return fetch(brokerUrl!.replace(/\/+$/, '') + path, {
    method: 'POST',
    headers: { authorization: `Bearer ${capability}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    redirect: 'error',
    signal: AbortSignal.timeout(BROKER_TIMEOUT_MS),
  })
}

const hashAccessToken = (token: string) => createHash('sha256').update(token).digest('hex')
