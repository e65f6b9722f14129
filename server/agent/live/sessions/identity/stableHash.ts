import { createHash } from 'node:crypto'

/** What can't be put into words equals nothing, itself included: whoever compares takes the careful way. */
export function stableHash(value: unknown): string {
  return createHash('sha256').update(textOf(value), 'utf8').digest('hex').slice(0, 16)
}

function textOf(value: unknown): string {
  try {
    return JSON.stringify(value ?? null) ?? 'null'
  } catch {
    return `unserializable:${Math.random()}`
  }
}
