import { createHash } from 'node:crypto'
import { contentHash } from '../../../base/data/canonicalJson.ts'

export const CONTEXT_MANIFEST_VERSION = 1

/** In characters. Whoever writes a kind of context keeps to its own limit; here only the total is enforced. */
export const CONTEXT_BUDGETS = Object.freeze({
  employeeDirective: 8000,
  workspaceCapability: 8000,
  runtimeProjection: 6000,
  memory: 12_000,
  triageInteraction: 4000,
  attachments: 4000,
  total: 42_000,
})
export type ContextBudgets = { -readonly [Name in keyof typeof CONTEXT_BUDGETS]: number }

/** A source as the manifest lists it: never with its text. */
export type ListedContextSource = Omit<ContextSource, 'text'>

export interface ContextMemoryPolicy {
  retrievalEnabled: boolean
  sdkAutoMemoryEnabled: boolean
  archiveEnabled: boolean
  primaryWriteOwner: string
}

/** An account of the context that a run was given; equal contexts have equal hashes. */
export interface ContextManifest {
  manifestVersion: number
  workspaceId: string | null
  conversationId: string | null
  providerConversationRef: string | null
  sources: ListedContextSource[]
  budgets: ContextBudgets & {
    totalPromptChars: number
    totalTokenEstimate: number
    reservedForUserMessage: number
    reservedForToolInstructions: number
  }
  memoryPolicy: ContextMemoryPolicy
  contextHash: string
}

type Maybe<T> = T | null | undefined

export interface ContextManifestFields {
  workspaceId?: Maybe<string>
  conversationId?: Maybe<string>
  providerConversationRef?: Maybe<string>
  sources?: readonly Maybe<ContextSource>[]
  budgets?: Partial<ContextManifest['budgets']>
  memoryPolicy?: Partial<ContextMemoryPolicy>
}

export function createContextManifest(fields: ContextManifestFields): ContextManifest {
  const budgets = { ...CONTEXT_BUDGETS, ...fields.budgets }
  const sources = fitContextSources(fields.sources ?? [], budgets.total).map(withoutText)
  const { memoryPolicy = {} } = fields
  return seal({
    manifestVersion: CONTEXT_MANIFEST_VERSION,
    workspaceId: fields.workspaceId ?? null,
    conversationId: fields.conversationId ?? null,
    providerConversationRef: fields.providerConversationRef ?? null,
    sources,
    budgets: {
      reservedForUserMessage: 0,
      reservedForToolInstructions: 0,
      ...budgets,
      ...totalsOf(sources),
    },
    memoryPolicy: {
      retrievalEnabled: memoryPolicy.retrievalEnabled !== false,
      sdkAutoMemoryEnabled: memoryPolicy.sdkAutoMemoryEnabled === true,
      archiveEnabled: memoryPolicy.archiveEnabled !== false,
      primaryWriteOwner: memoryPolicy.primaryWriteOwner ?? 'openviking',
    },
  })
}

/** The sources in their order, the least important cut until all of them fit. No limit without a total. */
export function fitContextSources(sources: readonly Maybe<ContextSource>[], total: number): ContextSource[] {
  const ordered = sources.filter((source) => !!source).sort(byPrecedence)
  let excess = total > 0 ? totalsOf(ordered).totalPromptChars - total : 0
  return ordered
    .reverse()
    .map((source) => {
      if (excess <= 0 || source.chars === 0) return source
      const room = Math.max(0, source.chars - excess)
      const text = room < TRUNCATION_RESERVE ? firstChars(source.text, room) : cutToBudget(source.text, room)
      excess -= source.chars - text.length
      return withText(source, text)
    })
    .reverse()
}

const byPrecedence = (a: ListedContextSource, b: ListedContextSource) =>
  a.precedence - b.precedence || a.id.localeCompare(b.id)

const withoutText = ({ text: _, ...listed }: ContextSource): ListedContextSource => listed

function totalsOf(sources: readonly ListedContextSource[]) {
  return {
    totalPromptChars: sources.reduce((sum, { chars }) => sum + chars, 0),
    totalTokenEstimate: sources.reduce((sum, { tokenEstimate }) => sum + tokenEstimate, 0),
  }
}

/**
 * The agent's own id of the conversation is left out, so that a resumed conversation with the same context has
 * the same hash.
 */
function seal(manifest: Omit<ContextManifest, 'contextHash'>): ContextManifest {
  const { manifestVersion, workspaceId, conversationId, memoryPolicy } = manifest
  const sources = manifest.sources.map(({ trusted: _, ...counted }) => counted)
  const hashed = { manifestVersion, workspaceId, conversationId, sources, memoryPolicy }
  return { ...manifest, contextHash: contentHash(hashed) }
}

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
