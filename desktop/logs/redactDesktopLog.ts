const REDACTED = '[REDACTED]'

const SENSITIVE_QUERY_KEYS = [
  'access_token',
  'authorization',
  'code',
  'id_token',
  'jwt',
  'refresh_token',
  'token',
  'ws_token',
]
const allKeys = SENSITIVE_QUERY_KEYS.join('|')
/** An exit code that is logged as code=1 has to stay readable. */
const keysOfPairs = SENSITIVE_QUERY_KEYS.filter((key) => key !== 'code').join('|')

const url = /\b(?:https?|wss?):\/\/[^\s"'<>]*/gi
const authorizationHeader = /(Authorization\s*:\s*Bearer\s+)[^\s,;]+/gi
const bearerValue = /(\bBearer\s+)[\w.~+/=-]{12,}/gi
const keyValuePair = new RegExp(`((?:^|[?&#\\s])(?:${keysOfPairs})=)(?!\\[REDACTED])[^&\\s,;]*`, 'gim')
const quotedKey = new RegExp(`((["'])(?:${allKeys})\\2\\s*:\\s*["'])[^"']*`, 'gi')
const signedToken = /\beyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}/g

const pairInFragment = new RegExp(`([#&](?:${allKeys})=)[^&\\s]*`, 'gi')

/** The text of any value, without what would let a reader of the log in. */
export function redactDesktopLog(message: unknown): string {
  return String(message ?? '')
    .replace(url, redactUrl)
    .replace(authorizationHeader, `$1${REDACTED}`)
    .replace(bearerValue, `$1${REDACTED}`)
    .replace(keyValuePair, `$1${REDACTED}`)
    .replace(quotedKey, `$1${REDACTED}`)
    .replace(signedToken, REDACTED)
}

function redactUrl(candidate: string): string {
  // The sentence around an address ends right behind it.
  const end = /[),.;]*$/.exec(candidate)![0]
  const parsed = URL.parse(candidate.slice(0, candidate.length - end.length))
  if (!parsed) return candidate
  for (const name of new Set(parsed.searchParams.keys())) {
    if (SENSITIVE_QUERY_KEYS.includes(name.toLowerCase())) parsed.searchParams.set(name, REDACTED)
  }
  if (/(?:token|code|authorization)=/i.test(parsed.hash)) {
    parsed.hash = parsed.hash.replace(pairInFragment, `$1${REDACTED}`)
  }
  return parsed.href.replaceAll('%5BREDACTED%5D', REDACTED) + end
}
