/** A model call that failed at the AI service, and whether waiting can help. */
export interface UpstreamFailure {
  retryable: boolean
  kind: UpstreamFailureKind
  status: number | null
}

export type UpstreamFailureKind = keyof typeof KINDS

const KINDS = {
  rate_limit: { retryable: true, phrase: 'AI 服务请求过于频繁' },
  overloaded: { retryable: true, phrase: 'AI 服务繁忙' },
  server_error: { retryable: true, phrase: 'AI 服务暂时不可用' },
  quota: { retryable: true, phrase: 'AI 服务额度暂时不足' },
  network: { retryable: true, phrase: '连接 AI 服务失败' },
  auth: { retryable: false, phrase: 'AI 服务认证失败' },
  invalid_request: { retryable: false, phrase: 'AI 服务拒绝了这次请求' },
  model_not_found: { retryable: false, phrase: 'AI 服务没有所选的模型' },
} as const

/** The categories by which the agent program names a failed call; its others say nothing about the service. */
const AGENT_CATEGORIES: ReadonlyMap<string, UpstreamFailureKind> = new Map([
  ['rate_limit', 'rate_limit'],
  ['overloaded', 'overloaded'],
  ['server_error', 'server_error'],
  ['billing_error', 'quota'],
  ['authentication_failed', 'auth'],
  ['oauth_org_not_allowed', 'auth'],
  ['account_on_hold', 'auth'],
  ['verification_required', 'auth'],
  ['cloud_credential_error', 'auth'],
  ['invalid_request', 'invalid_request'],
  ['model_not_found', 'model_not_found'],
])

/** The agent program puts the status behind its marker, or in brackets when the service has refused a call. */
const API_ERROR = /\bAPI Error:\s*(?:(\d{3})\b|Request rejected \((\d{3})\))?/
const NO_CONNECTION =
  /connection error|fetch failed|socket hang up|request timed out|unable to connect|\bE(?:CONN\w+|TIMEDOUT|PIPE|NOTFOUND|AI_AGAIN|\w+UNREACH)\b/i
const BARE_NO_CONNECTION = new RegExp(
  `^(?:\\w*Error: )*(?:(?:connect|read|write|getaddrinfo) )?(?:${NO_CONNECTION.source})`,
  'i',
)
const EXHAUSTED =
  /quota|insufficient.{0,20}(?:balance|credit|fund)|credit balance|(?:daily|usage|spending).{0,20}(?:limit|allowance)|额度|余额|配额|欠费/i

/** Classifies what a failed run left behind; null when it doesn't show that a call of the AI service failed. */
export function classifyUpstreamFailure(evidence: {
  status?: number | null | undefined
  /** The agent program's own category. */
  sdkError?: string | null | undefined
  /** The failure's raw text. Ordinary text is no evidence, whatever it speaks of. */
  text?: string | null | undefined
}): UpstreamFailure | null {
  const text = evidence.text ?? ''
  const status = evidence.status ?? apiErrorStatusIn(text)
  const kind = AGENT_CATEGORIES.get(evidence.sdkError ?? '') ?? kindOfStatus(status) ?? kindOfText(text)
  if (!kind) return null
  // Relaying gateways report a used-up allowance as a refused login.
  const isRefusal = !KINDS[kind].retryable && (status === 402 || status === 403)
  const actual = isRefusal && EXHAUSTED.test(text) ? 'quota' : kind
  return { retryable: KINDS[actual].retryable, kind: actual, status }
}

/** What a person reads of a failure, without brands and raw text. */
export function describeUpstreamFailure(failure: { kind?: string | null } | null | undefined): string {
  const kind = failure?.kind ?? ''
  return (Object.hasOwn(KINDS, kind) ? KINDS[kind as UpstreamFailureKind] : KINDS.server_error).phrase
}

/** The status with which the AI service answered, as the agent program's error text tells it. */
export function apiErrorStatusIn(text: string): number | null {
  const [, first, bracketed] = API_ERROR.exec(text) ?? []
  const status = first ?? bracketed
  return status ? Number(status) : null
}

function kindOfStatus(status: number | null): UpstreamFailureKind | null {
  if (status === null || status < 400) return null
  if (status === 401 || status === 403) return 'auth'
  if (status === 402) return 'quota'
  if (status === 404) return 'model_not_found'
  if (status === 408) return 'network'
  if (status === 429) return 'rate_limit'
  if (status === 529) return 'overloaded'
  return status >= 500 ? 'server_error' : 'invalid_request'
}

function kindOfText(text: string): UpstreamFailureKind | null {
  if (!API_ERROR.test(text)) return BARE_NO_CONNECTION.test(text) ? 'network' : null
  if (NO_CONNECTION.test(text)) return 'network'
  return /overloaded/i.test(text) ? 'overloaded' : null
}
