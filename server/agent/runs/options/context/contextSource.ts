import { createHash } from 'node:crypto'

const HASH_DIGITS = 16
const CHARS_PER_TOKEN = 4
const TRUNCATION_MARK = '\n[context truncated]'
/** Room for the mark, and the length below which a rest isn't worth one. */
export const TRUNCATION_RESERVE = 32

/** One block of the context that the host gives a run. */
export interface ContextSource {
  id: string
  scope: string
  sourceVersion: string
  /** Lower numbers are kept first. */
  precedence: number
  chars: number
  tokenEstimate: number
  injected: boolean
  truncated: boolean
  /** Who writes this kind of context. */
  writeOwner: string
  trusted: boolean
  text: string
  textHash: string
}

export interface ContextSourceFields
  extends Partial<
    Pick<ContextSource, 'id' | 'scope' | 'sourceVersion' | 'precedence' | 'writeOwner' | 'trusted'>
  > {
  text?: string | null
  /** Characters that the text may have; unlimited without it. */
  budgetChars?: number
}

export function createContextSource({
  id = 'unknown',
  scope = 'session',
  sourceVersion = 'unknown',
  precedence = 0,
  text,
  budgetChars = Number.POSITIVE_INFINITY,
  writeOwner = 'kavro',
  trusted = false,
}: ContextSourceFields): ContextSource {
  const given = text ?? ''
  const kept = cutToBudget(given, budgetChars)
  const facts = { id, scope, sourceVersion, precedence, writeOwner, trusted }
  return { ...facts, truncated: kept !== given, ...measure(kept) }
}

/** The source with another text, counted anew. */
export function withText(source: ContextSource, text: string): ContextSource {
  return { ...source, truncated: true, ...measure(text) }
}

export const getContextSourceText = (source: Partial<ContextSource> | null | undefined): string =>
  source?.text ?? ''

/** Keeps the beginning of a text, where its heading stands, and says that the rest is missing. */
export function cutToBudget(text: string, budgetChars: number): string {
  return text.length <= budgetChars
    ? text
    : `${firstChars(text, budgetChars - TRUNCATION_RESERVE)}${TRUNCATION_MARK}`
}

/** Half a character would make the whole request unreadable to a provider. */
export const firstChars = (text: string, count: number) => text.slice(0, Math.max(0, count)).toWellFormed()

function measure(text: string) {
  return {
    chars: text.length,
    tokenEstimate: Math.ceil(text.length / CHARS_PER_TOKEN),
    injected: text !== '',
    text,
    textHash: createHash('sha256').update(text, 'utf8').digest('hex').slice(0, HASH_DIGITS),
  }
}
