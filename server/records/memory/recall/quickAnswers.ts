/*
 * Looks up memories for one question and reports either what was found or why there is nothing,
 * with the time it took. Blank text and a user who doesn't own the memory end the look before any
 * service is fetched. What comes back is a plain result: nothing is marked or recorded on the way.
 */
import type { MemoryAccess } from '../service/memoryAccess.ts'
import type { MemoryServices } from '../service/memoryServices.ts'
import type { BuildMemoryBlock, MemoryBlock } from './memoryBlock.ts'

/** What is remembered about a question that somebody asks beside a conversation. */
export interface QuickAnswerMemories {
  text: string
  /**
   * Items without a uri are left out, so this can be shorter than the count in items.
   */
  uris: string[]
  outcome: 'circuit_open' | 'disabled' | 'empty' | 'error' | 'hit' | 'skipped'
  items: number
  ms: number
}

const MOST_ITEMS = 3
const MOST_CHARS = 600

/** The conversation itself gets its own memories; these count for the one answer. */
export function createReadQuickAnswerMemories({
  isOfMemoryOwner,
  getOpenVikingServices,
  buildMemoryBlock,
}: Pick<MemoryAccess, 'isOfMemoryOwner'> &
  Pick<MemoryServices, 'getOpenVikingServices'> & { buildMemoryBlock: BuildMemoryBlock }) {
  return async (question: { userId: string | null; text: string }): Promise<QuickAnswerMemories> => {
    const startedAt = performance.now()
    const answer = (outcome: QuickAnswerMemories['outcome'], block?: MemoryBlock) => ({
      text: block?.text ?? '',
      uris: block?.items.flatMap(({ uri }) => uri ?? []) ?? [],
      outcome,
      items: block?.items.length ?? 0,
      ms: Math.round(performance.now() - startedAt),
    })
    if (question.text.trim() === '') return answer('skipped')
    if (!isOfMemoryOwner(question.userId)) return answer('disabled')
    const request = { query: question.text, maxItems: MOST_ITEMS, maxChars: MOST_CHARS }
    // Nothing is caught here: a rejection reaches the caller, and the outcome "error" stands only
    // for what meta reports.
    const block = await buildMemoryBlock(getOpenVikingServices(), request)
    // Text decides before the flags do, so a block with text is a hit whatever its meta says.
    if (block.text) return answer('hit', block)
    const { disabled, circuitOpen, error } = block.meta
    if (disabled) return answer('disabled')
    if (circuitOpen) return answer('circuit_open')
    return answer(error ? 'error' : 'empty')
  }
}
