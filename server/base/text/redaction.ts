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

/** Services put a name of their own before theirs. */
const similarKeys = 'key|sig|signature|[\\w-]{1,40}(?:api[-_]?key|password|secret|token)'
const secretQuery = new RegExp(`(^|[?&])(${SECRET_QUERY_KEYS.join('|')}|${similarKeys})=[^&#\\s]*`, 'gi')
const previewHandle = /(\/api\/artifact-html-preview\/(?:b\/)?)[A-Za-z0-9_-]{16,}/g
/** A password may hold the sign that ends it. */
const credentialInAddress = /:\/\/[^\s/]+@/g
const credentialInText = /\b(Bearer|Basic)\s+[A-Za-z0-9._~+/=-]{8,}/g
const memberInText = /"([\w-]+)"(\s*:\s*)("[^"\\]*(?:\\.[^"\\]*)*"|-?\d[\d.eE+-]*)/g
/** As connection strings call a password; elsewhere it is a folder. */
const passwordInConnection = /(;\s*pwd=)[^\s;'"]+/gi
/** As programs print their environment. */
const assignmentInText = /(?<![\w-])([\w-]{1,60})=("[^"\n]*"|'[^'\n]*'|[^\s&,;'"]+)/g
const secretName =
  /pass(word|wd|phrase)?$|secret|token$|^authorization$|api[-_]?key|cookie|credential|private[-_]?key/i

/** Whether a value is a secret, by the name that it is stored under. */
export const isSecretName = (name: string): boolean => secretName.test(name)

/** Passwords may be numbers, too; a number of tokens is none. */
const isSecretNumber = (name: string) => isSecretName(name) && !/token$/i.test(name)

/** A URL or path as it may stand in a log: without the values that would let its reader in. */
export function redactUrlSecrets(url = ''): string {
  // Every line of a log passes here, and few have anything to hide.
  if (!/[=@]|preview/.test(url)) return url
  return url
    .replace(secretQuery, '$1$2=REDACTED')
    .replace(previewHandle, '$1REDACTED')
    .replace(credentialInAddress, '://REDACTED@')
}

/** Any value as it may stand in a log: secrets are recognised by the name they are stored under. */
export function redact(value: unknown, depth = 0, copies = new Map<object, unknown>()): unknown {
  if (typeof value === 'string') return redactText(value)
  if (value === null || typeof value !== 'object' || value instanceof Date) return value
  if (depth > 6) return '[…]'
  if (value instanceof Error) {
    const text = redactText(value.stack ?? `${value.name}: ${value.message}`)
    return value.cause instanceof Error ? `${text}\ncaused by ${redact(value.cause, depth + 1)}` : text
  }
  if (value instanceof Uint8Array) return `<${value.byteLength} bytes>`
  // Objects that point at one another are copied once; their number of paths grows without end.
  const known = copies.get(value)
  if (known) return known
  if (Array.isArray(value)) {
    const items: unknown[] = []
    copies.set(value, items)
    for (const item of value) items.push(redact(item, depth + 1, copies))
    return items
  }
  const copy: Record<string, unknown> = {}
  copies.set(value, copy)
  for (const [name, member] of Object.entries(value)) {
    const hidden =
      typeof member === 'number' || typeof member === 'bigint'
        ? isSecretNumber(name)
        : member && typeof member !== 'boolean' && isSecretName(name)
    copy[name] = hidden ? '[REDACTED]' : redact(member, depth + 1, copies)
  }
  return copy
}

/** Texts too: an answer that is quoted in an error message may hold the very token that it granted. */
function redactText(text: string): string {
  return redactUrlSecrets(text)
    .replace(credentialInText, '$1 REDACTED')
    .replace(passwordInConnection, '$1REDACTED')
    .replace(memberInText, (member, name: string, colon: string, value: string) =>
      (value.startsWith('"') ? isSecretName(name) : isSecretNumber(name))
        ? `"${name}"${colon}"[REDACTED]"`
        : member,
    )
    .replace(assignmentInText, (assignment, name: string) =>
      isSecretName(name) ? `${name}=REDACTED` : assignment,
    )
}
