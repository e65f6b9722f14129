import { listOf } from '../../../base/data/jsonValues.ts'
import { DIRECTORY_PLACEHOLDER, titleLineOf } from '../governance/adjudication.ts'
import { type ClusterMap, filterEquivalentItems } from '../governance/equivalence.ts'
import { filterAgentEvolutionItems, normalizeMemoryUri } from '../governance/memoryUris.ts'
import { filterSuppressedItems } from '../governance/suppressions.ts'
import { CONTEXT_TYPES, type ContextItem, mergeContextResults } from './contextItem.ts'
import type { OpenVikingServices } from './memoryServices.ts'

export interface MemorySearch {
  query: string
  limit?: number | undefined
  types?: unknown
  signal?: AbortSignal | undefined
}

/** What the house knows and the service doesn't. */
export interface SearchRules {
  suppressed: ReadonlySet<string>
  clusters: ClusterMap
}

export interface FoundMemories {
  items: ContextItem[]
  meta: Record<string, unknown>
  /** Before one was chosen of those that record the same fact. */
  distinct: ContextItem[]
}

/**
 * What the service finds for the words, without what nobody may see and without saying anything twice. Fails when the
 * service does.
 */
export async function searchRelevantMemories(
  { client, config }: Pick<OpenVikingServices, 'client' | 'config'>,
  { suppressed, clusters }: SearchRules,
  { query, limit = config.memory.retrievalLimit, types, signal }: MemorySearch,
): Promise<FoundMemories> {
  if (!config.memory.retrievalEnabled || !client.isConfigured()) return nothing({ disabled: true })
  if (query.trim() === '') return nothing({ skipped: true, reason: 'missing-query' })
  const known = listOf(types).filter((type) => CONTEXT_TYPES.some((each) => each === type))
  const answer = await client.search(
    {
      query: query.trim(),
      limit,
      score_threshold: config.retrieval.scoreThreshold,
      ...(known.length > 0 && { context_type: known }),
    },
    { signal },
  )
  const own = filterAgentEvolutionItems(withoutRepeats(mergeContextResults(answer)))
  // First: otherwise the right one of a pair would make room for the wrong one, and both would be gone.
  const allowed = filterSuppressedItems(own.items, suppressed)
  const single = filterEquivalentItems(allowed.items, clusters)
  const titled = dedupeByTitle(single.items)
  return {
    items: titled.items.slice(0, limit),
    distinct: allowed.items,
    meta: {
      agentEvolutionRemoved: own.removed,
      suppressedRemoved: allowed.removed,
      equivalentRemoved: single.removed,
      duplicateTitleRemoved: titled.removed,
    },
  }
}

const nothing = (meta: Record<string, unknown>): FoundMemories => ({ items: [], distinct: [], meta })

/** Without those that have nothing to show. */
function withoutRepeats(items: readonly ContextItem[]): ContextItem[] {
  const seen = new Set<string>()
  return items.filter(({ uri, id, abstract, overview }) => {
    const address = normalizeMemoryUri(uri ?? id)
    const says = [abstract, overview].some((text) => text !== '' && text !== DIRECTORY_PLACEHOLDER)
    if (!says || seen.has(address)) return false
    seen.add(address)
    return true
  })
}

/** Of those with the same title the first stays; one without a title always does. */
export function dedupeByTitle(items: readonly ContextItem[]): { items: ContextItem[]; removed: number } {
  const seen = new Set<string>()
  const kept = items.filter((item) => {
    const key = titleDedupeKey(item)
    if (key === null) return true
    const isNew = !seen.has(key)
    seen.add(key)
    return isNew
  })
  return { items: kept, removed: items.length - kept.length }
}

const MARKS = /[\s?？。,，.!！:：;；、"“”'‘’「」]/g

function titleDedupeKey({ abstract, contextType }: ContextItem): string | null {
  const title = titleLineOf(abstract).toLowerCase().replace(MARKS, '')
  return title ? `${contextType}:${title}` : null
}
