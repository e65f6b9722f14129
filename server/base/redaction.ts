/** Query parameters whose values open something. */
export const SECRET_QUERY_KEYS = [
  'token',
  'access_token',
  'api_key',
  'apiKey',
  'password',
  'secret',
  'code',
  'mediaToken',
] as const

const secretQuery = new RegExp(`(^|[?&])(${SECRET_QUERY_KEYS.join('|')})=[^&#\\s]*`, 'gi')
const previewHandle = /(\/api\/artifact-html-preview\/(?:b\/)?)[A-Za-z0-9_-]{16,}/g
const credentialInText = /\b(Bearer|Basic)\s+[A-Za-z0-9._~+/=-]{8,}/g
const secretName =
  /pass(word|wd|phrase)?$|secret|token$|^authorization$|api[-_]?key|cookie|credential|private[-_]?key/i

/** A URL or path as it may stand in a log: without the values that would let its reader in. */
export function redactUrlSecrets(url = ''): string {
  return url.replace(secretQuery, '$1$2=REDACTED').replace(previewHandle, '$1REDACTED')
}

/** Any value as it may stand in a log: secrets are recognised by the name they are stored under. */
export function redact(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return redactUrlSecrets(value).replace(credentialInText, '$1 REDACTED')
  if (value === null || typeof value !== 'object' || value instanceof Date) return value
  if (depth > 6) return '[…]'
  if (value instanceof Error) {
    return redact(value.stack ?? `${value.name}: ${value.message}`)
  }
  if (value instanceof Uint8Array) return `<${value.byteLength} bytes>`
  if (Array.isArray(value)) return value.map((item) => redact(item, depth + 1))
  const copy: Record<string, unknown> = {}
  for (const [name, member] of Object.entries(value)) {
    const hidden = secretName.test(name) && typeof member === 'string' && member !== ''
    copy[name] = hidden ? '[REDACTED]' : redact(member, depth + 1)
  }
  return copy
}
