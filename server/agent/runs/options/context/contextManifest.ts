import { contentHash } from '../../../../base/canonicalJson.ts'
import { type ContextSource, cutToBudget, firstChars, TRUNCATION_RESERVE, withText } from './contextSource.ts'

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

/** What came after the others, the memory of a conversation for instance; the total isn't enforced again. */
export function appendContextManifestSource(
  manifest: ContextManifest,
  source: ContextSource,
): ContextManifest {
  const sources = [...manifest.sources, withoutText(source)].sort(byPrecedence)
  return seal({ ...manifest, sources, budgets: { ...manifest.budgets, ...totalsOf(sources) } })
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
