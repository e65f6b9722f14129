import { firstCharacters } from '../../base/text/clipText.ts'

const LONGEST_NAME = 32

/** It stands in prompts, where it must open no line of its own. */
export function sanitizePreferredName(name: unknown): string {
  const text = String(name ?? '')
    .replace(/[\x00-\x1f\x7f]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  return firstCharacters(text, LONGEST_NAME)
}

export interface NameSuggestion {
  given: string
  full: string
  /** What there is to choose from. */
  candidates: string[]
}

const HAN = /^[\u4e00-\u9fff]+$/
const LATIN = /^[A-Za-z][A-Za-z'’-]*(?: [A-Za-z][A-Za-z'’-]*)*$/

/**
 * How somebody may want to be called, by the name that the organisation knows. Null where that is no person's name: then
 * the page asks.
 */
export function suggestNames(
  displayName: string | null | undefined,
  email?: string | null,
): NameSuggestion | null {
  const name = (displayName ?? '').replace(/\s+/g, ' ').trim()
  if (name === '' || name.length > LONGEST_NAME || isLoginName(name, email)) return null
  const joined = name.replaceAll(' ', '')
  if (HAN.test(joined)) {
    // The family name comes first.
    if (joined.length === 1) return null
    return toSuggestion(joined.slice(-2), joined)
  }
  return LATIN.test(name) ? toSuggestion(name.split(' ')[0]!, name) : null
}

const toSuggestion = (given: string, full: string): NameSuggestion => ({
  given,
  full,
  candidates: [...new Set([given, full])],
})

function isLoginName(name: string, email: string | null | undefined): boolean {
  const address = (email ?? '').trim().toLowerCase()
  const at = address.indexOf('@')
  return /^[a-z0-9._-]+$/.test(name) && at > 0 && name === address.slice(0, at)
}
