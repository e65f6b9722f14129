import { isJsonObject, stringOf } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import { codeOf, messageOf } from '../../../base/errors.ts'
import { clipText } from '../../../base/text/clipText.ts'
import type { SessionState } from '../../../workspaces/sessions/index.ts'
import type { AdjudicateMemoryEquivalence } from '../governance/adjudication.ts'
import type { EquivalenceClusters } from '../governance/equivalence.ts'
import { filterAgentEvolutionItems } from '../governance/memoryUris.ts'
import { filterSuppressedItems, type Suppressions } from '../governance/suppressions.ts'
import { type ContextItem, itemsOf } from '../service/contextItem.ts'
import type { OpenVikingServices } from '../service/memoryServices.ts'
import { isOpenVikingTimeout } from '../service/openVikingErrors.ts'
import { searchRelevantMemories } from '../service/searchMemories.ts'
import { buildTextWithinBudget, HEADER } from './blockText.ts'

/** Memories as a prompt gets them. */
export interface MemoryBlock {
  /** Empty when nothing was found. */
  text: string
  /** Those of which the text is made. */
  items: ContextItem[]
  meta: Record<string, unknown>
  /** Whose memories they are, for a block that is kept. */
  owner: string
}

export interface BlockRequest {
  query: string
  /** Where the block is kept for the conversation, and found again; without one it is made anew. */
  conversationId?: string | null | undefined
  maxItems?: number
  maxChars?: number
  /** For whom a model compares the memories; the person to whom the installation belongs without one. */
  user?: object | null | undefined
  signal?: AbortSignal
}

export interface BlockNeeds {
  sessions: Pick<
    SessionState,
    'deleteConversationMemorySnapshot' | 'getConversationMemorySnapshot' | 'setConversationMemorySnapshot'
  >
}

/** Finds what is remembered about some words. A service that fails or hangs gives an empty block. */
export type BuildMemoryBlock = (services: OpenVikingServices, request: BlockRequest) => Promise<MemoryBlock>

interface Parts {
  suppressions: Pick<Suppressions, 'getActiveSuppressedUriSet'>
  clusters: Pick<EquivalenceClusters, 'getEquivalenceClusterMap'>
  adjudicateMemoryEquivalence: AdjudicateMemoryEquivalence
}

export function createBuildMemoryBlock(
  { log }: Pick<Environment, 'log'>,
  needs: BlockNeeds,
  { suppressions, clusters, adjudicateMemoryEquivalence }: Parts,
): BuildMemoryBlock {
  /** The service writes that text whole, so that nothing can be taken out of it. */
  async function recall(
    { client, config, breaker }: OpenVikingServices,
    { query, signal }: BlockRequest,
    budget: number,
  ): Promise<Omit<MemoryBlock, 'owner'> | null> {
    const { scoreThreshold } = config.retrieval
    try {
      const body = {
        query,
        max_chars: Math.min(budget, config.memory.blockMaxChars),
        quotas: config.memory.recallQuotas,
        ...(scoreThreshold > 0 && { min_score: scoreThreshold }),
      }
      const answer = await client.recall(body, { signal })
      breaker.recordRetrievalSuccess()
      const rendered = stringOf(answer.rendered).trim()
      if (rendered === '') return null
      const items = itemsOf(answer.entries, 'memory')
      if (filterAgentEvolutionItems(items).removed > 0) {
        log.warn('[OpenViking] recall 混入例行进化条目,回退 search')
        return null
      }
      const header = /^#{1,6}\s/.test(rendered) ? '' : HEADER
      const text = clipText(rendered, Math.max(1, budget - header.length))
      const counts = { includedCount: items.length, totalCandidates: items.length }
      const meta = { source: 'openviking', truncated: text !== rendered, ...counts }
      return { text: header + text, items, meta }
    } catch (error) {
      // A second wait of the same length would be the turn's.
      if (signal?.aborted || isOpenVikingTimeout(error)) throw error
      log.warn('[OpenViking] memory recall failed, 回退 search:', {
        message: messageOf(error),
        code: codeOf(error),
        latencyMs: client.getLastCall()?.latencyMs ?? null,
        queryLength: query.length,
      })
      return null
    }
  }

  async function search(
    services: OpenVikingServices,
    request: BlockRequest,
    suppressed: ReadonlySet<string>,
    budget: number,
  ): Promise<Omit<MemoryBlock, 'owner'>> {
    const { query, maxItems: limit, user, signal } = request
    const rules = { suppressed, clusters: clusters.getEquivalenceClusterMap() }
    const found = await searchRelevantMemories(services, rules, { query, limit, signal })
    services.breaker.recordRetrievalSuccess()
    void adjudicateMemoryEquivalence(found.distinct, { user, whose: services.config.owner }).catch((error) =>
      log.warn('[MemoryEquivalence] 裁决降级,本轮不落簇:', messageOf(error)),
    )
    const { text, includedCount, truncated } = buildTextWithinBudget(found.items, budget)
    return {
      text,
      items: found.items.slice(0, includedCount),
      meta: { ...found.meta, truncated, includedCount, totalCandidates: found.items.length },
    }
  }

  async function findKept(
    { config }: OpenVikingServices,
    { conversationId }: BlockRequest,
  ): Promise<MemoryBlock | null> {
    if (!conversationId || !config.memory.cacheEnabled) return null
    const kept = await needs.sessions.getConversationMemorySnapshot(conversationId)
    return isMemoryBlock(kept) && kept.owner === config.owner ? kept : null
  }

  return async (services, request) => {
    const { config, client, breaker } = services
    const { conversationId, signal, maxChars: budget = config.memory.blockMaxChars } = request
    const { owner } = config
    const nothing = (meta: Record<string, unknown>): MemoryBlock => ({ text: '', items: [], meta, owner })
    if (!config.memory.retrievalEnabled || !client.isConfigured()) return nothing({ disabled: true })
    const query = request.query.trim()
    if (query === '') return nothing({ skipped: true, reason: 'missing-query' })
    const suppressed = suppressions.getActiveSuppressedUriSet()
    const kept = await findKept(services, request)
    if (kept) return withoutSuppressed(kept, suppressed, budget)
    if (breaker.isRetrievalCircuitOpen()) {
      return nothing({ error: 'retrieval circuit open', circuitOpen: true })
    }
    try {
      const mayRecall = config.memory.recallEnabled && suppressed.size === 0
      // One request has a limit of its own; this is for what is tried twice.
      const limit = AbortSignal.timeout(config.timeoutMs + RETRY_MS)
      const asked = { ...request, query, signal: signal ? AbortSignal.any([signal, limit]) : limit }
      const found =
        (mayRecall && (await recall(services, asked, budget))) ||
        (await search(services, asked, suppressed, budget))
      const block = { ...found, owner }
      const isKept = conversationId && config.memory.cacheEnabled && block.text !== ''
      if (isKept) await needs.sessions.setConversationMemorySnapshot(conversationId, block)
      return block
    } catch (error) {
      signal?.throwIfAborted()
      breaker.recordRetrievalFailure()
      return nothing({ error: messageOf(error) })
    }
  }
}

const RETRY_MS = 300

/** A block that has waited, without what was stopped meanwhile. */
export function withoutSuppressed(
  block: MemoryBlock,
  suppressed: ReadonlySet<string>,
  budget = block.text.length,
): MemoryBlock {
  const allowed = filterSuppressedItems(block.items, suppressed)
  const own = filterAgentEvolutionItems(allowed.items)
  if (allowed.removed + own.removed === 0) return block
  const { text, includedCount, truncated } = buildTextWithinBudget(own.items, budget)
  const removed = { suppressedRemoved: allowed.removed, agentEvolutionRemoved: own.removed }
  const meta = { ...block.meta, truncated, includedCount, ...removed }
  return { ...block, text, items: own.items.slice(0, includedCount), meta }
}

/**
 * A conversation gets its lasting id after its first prompt. What is kept for it is looked for under that one, and
 * deleted under that one.
 */
export async function moveKeptBlock({ sessions }: BlockNeeds, fromId: string, toId: string): Promise<void> {
  const kept = fromId === toId ? null : await sessions.getConversationMemorySnapshot(fromId)
  if (!kept) return
  await sessions.setConversationMemorySnapshot(toId, kept)
  await sessions.deleteConversationMemorySnapshot(fromId)
}

const isMemoryBlock = (value: unknown): value is MemoryBlock =>
  isJsonObject(value) && typeof value.text === 'string' && Array.isArray(value.items)
