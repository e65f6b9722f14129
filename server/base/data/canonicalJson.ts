import { createHash } from 'node:crypto'

/**
 * The one text of a value that fingerprints are taken of: keys sorted, no blanks. Stored fingerprints
 * depend on every rule here; changing one makes all of them mismatch.
 */
export function canonicalJson(value: unknown): string {
  return serialise(parseJsonInput(value)) ?? 'null'
}

/** A text that holds JSON as the value it stands for; anything else unchanged. */
export function parseJsonInput(value: unknown): unknown {
  if (typeof value !== 'string') return value
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

/** SHA-256 of the canonical JSON, as 64 lower-case hexadecimal digits. */
export function contentHash(value: unknown): string {
  return createHash('sha256').update(canonicalJson(value), 'utf8').digest('hex')
}

/** The only form in which people see a content hash. */
export function toFingerprint(hash: string | null | undefined): string | null {
  return hash ? hash.slice(0, 12) : null
}

function serialise(value: unknown, key = ''): string | undefined {
  if (value === null) return 'null'
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return JSON.stringify(value)
    case 'number':
      return Number.isFinite(value) ? JSON.stringify(value) : 'null'
    case 'bigint':
      return `"${value}"`
    case 'object':
      return serialiseObject(value, key)
    default:
      return undefined
  }
}

function serialiseObject(value: object, key: string): string | undefined {
  const { toJSON } = value as { toJSON?: (key: string) => unknown }
  if (typeof toJSON === 'function') {
    const converted = toJSON.call(value, key)
    if (converted !== value) return serialise(converted, key)
  }
  if (Array.isArray(value)) {
    return `[${Array.from(value, (item, index) => serialise(item, String(index)) ?? 'null').join(',')}]`
  }
  const members: string[] = []
  // Without a comparison function texts sort by code units, the same in every locale.
  for (const name of Object.keys(value).sort()) {
    const text = serialise((value as Record<string, unknown>)[name], name)
    if (text !== undefined) members.push(`${JSON.stringify(name)}:${text}`)
  }
  return `{${members.join(',')}}`
}
