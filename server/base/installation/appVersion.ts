import { readFileSync } from 'node:fs'
import type { Variables } from '../processes/processes.ts'

/** The cloud's receipts take at most this many characters. */
const LONGEST_VERSION = 64

export function normalizeAppVersion(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const version = value.trim()
  return version === '' || version.length > LONGEST_VERSION ? null : version
}

/** The version in our own package manifest, or the start command's when there is none to read. */
export function readAppVersion(variables: Variables): string | null {
  try {
    const manifest = readFileSync(new URL('../../../package.json', import.meta.url), 'utf8')
    return normalizeAppVersion((JSON.parse(manifest) as { version?: unknown }).version)
  } catch {
    return normalizeAppVersion(variables.npm_package_version)
  }
}
