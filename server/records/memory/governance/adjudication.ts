/*
 * Turns a list of found items into a numbered prompt, has a model group the numbers, and stores
 * the groups as clusters of URIs. Cheap checks come first, so that the model is asked only when at
 * least two memories are there and one of them is still undecided. The answer is checked as a
 * whole before anything is written. The title helpers supply the text by which the model tells the
 * items apart.
 */
import { isJsonObject, parseJson } from '../../../base/data/jsonValues.ts'
import type { Environment } from '../../../base/environment.ts'
import type { Models, OneShotRequest } from '../../../host/models/index.ts'
import type { ContextItem } from '../service/contextItem.ts'
import type { EquivalenceClusters } from './equivalence.ts'
import { decoded } from './memoryUris.ts'

export interface AdjudicationNeeds {
  models: Pick<Models, 'runOneShotMessages'>
}

type Adjudication =
  { adjudicated: false; reason: string } | { adjudicated: true; groups: number; written: number }

/**
 * Asks a model which of the memories that were found together record the same fact; the next search rests on it. Never
 * fails, and nobody waits for it.
 */
export type AdjudicateMemoryEquivalence = (
  items: readonly ContextItem[],
  asked: Pick<OneShotRequest, 'user'> & { whose: string },
) => Promise<Adjudication>

const SCOPE = 'memory-equivalence'
const MAX_ITEMS = 20
const TIMEOUT_MS = 15_000
const MAX_TOKENS = 400

const SYSTEM_PROMPT = `你是企业记忆库的等价判定器。给你一组记忆条目(编号+类型+标题),
判断哪些条目记录的是**同一件底层事实**(例如"X 的交付日期答复"与"X 的交付时间确认"
是同一事实的两次记录;"X 的交付日期"与"X 的负责人"不是)。
只输出严格 JSON,不要任何解释:{"clusters": [[1,3],[2,5]]}
clusters 里只放**确定等价**的分组(每组 ≥2 个编号,1 起数);拿不准的不要分到一组;
没有任何等价组时输出 {"clusters": []}。`

export function createAdjudication(
  { log, variables }: Pick<Environment, 'log' | 'variables'>,
  needs: AdjudicationNeeds,
  clusters: Pick<EquivalenceClusters, 'hasUnadjudicatedUris' | 'recordEquivalenceClusters'>,
): AdjudicateMemoryEquivalence {
  // Shared by all calls of the function returned below: while one decision runs, further ones are
  // refused, not queued.
  let isUnderWay = false

  async function decide(
    items: (ContextItem & { uri: string })[],
    { user, whose }: Parameters<AdjudicateMemoryEquivalence>[1],
  ): Promise<Adjudication> {
    const listing = items.map((item, at) => `${at + 1}. [${item.contextType}] ${extractItemTitle(item)}`)
    const answer = await needs.models.runOneShotMessages({
      system: SYSTEM_PROMPT,
      prompt: listing.join('\n'),
      maxTokens: MAX_TOKENS,
      temperature: 0,
      timeoutMs: TIMEOUT_MS,
      user,
      scope: SCOPE,
    })
    if (!answer.ok) {
      log.warn('[MemoryEquivalence] 裁决降级,本轮不落簇:', answer.degraded.reason)
      return { adjudicated: false, reason: answer.degraded.reason }
    }
    const groups = parseClusterResponse(answer.text, items.length)
    if (!groups) {
      log.warn('[MemoryEquivalence] 裁决输出无效,本轮不落簇')
      return { adjudicated: false, reason: 'invalid-output' }
    }
    const grouped = new Set(groups.flat())
    // Items in no group are stored as clusters of one, so that they count as decided. With four
    // items and the group [1,3], this gives [[2],[4]]; without them the same search would ask the
    // model again.
    const alone = items.flatMap((_, at) => (grouped.has(at + 1) ? [] : [[at + 1]]))
    // The numbers start at 1, hence the `- 1`. The index can't miss, because the parser has
    // already refused numbers outside the list.
    const written = clusters.recordEquivalenceClusters(
      [...groups, ...alone].map((numbers) => numbers.map((number) => items[number - 1]!.uri)),
      { decidedBy: answer.model ?? SCOPE, whose },
    )
    log.info('[MemoryEquivalence] 裁决落簇', {
      items: items.length,
      groups: groups.length,
      written,
      latencyMs: answer.latencyMs,
    })
    return { adjudicated: true, groups: groups.length, written }
  }

  return async (found, asked) => {
    const refuse = (reason: string): Adjudication => ({ adjudicated: false, reason })
    if (variables.OPENVIKING_MEMORY_EQUIVALENCE_DISABLED?.trim() === 'true') return refuse('disabled')
    // Filtering comes before the cut, so items of other types or without a URI don't use up the 20
    // places.
    const items = found
      .filter(
        (item): item is ContextItem & { uri: string } => Boolean(item.uri) && item.contextType === 'memory',
      )
      .slice(0, MAX_ITEMS)
    if (items.length < 2) return refuse('too-few-items')
    // One undecided URI is enough to send the whole list, including those already decided, since a
    // new memory can only be grouped beside the old ones.
    if (!clusters.hasUnadjudicatedUris(items.map(({ uri }) => uri))) return refuse('all-adjudicated')
    if (isUnderWay) return refuse('in-flight')
    // Nothing is awaited between the check above and this line, so two calls can't both get
    // through.
    isUnderWay = true
    try {
      return await decide(items, asked)
    } finally {
      // Also reached when the decision throws; otherwise every later call would be refused as
      // in-flight.
      isUnderWay = false
    }
  }
}

/** What the service writes for a folder that it has not summarised yet. */
export const DIRECTORY_PLACEHOLDER = 'Directory abstract is not ready'

/** The first line that says something; empty for none. */
export function titleLineOf(abstract: string): string {
  // Heading marks go first, so "## Plan" yields "Plan" and a line of bare marks counts as empty.
  const lines = abstract.split(/\r?\n/).map((line) => line.replace(/^\s*#{1,6}\s*/, '').trim())
  const isTitle = (line: string) =>
    line !== '' && !line.includes(DIRECTORY_PLACEHOLDER) && !line.startsWith('viking://')
  return lines.find(isTitle) ?? ''
}

export function extractItemTitle({ abstract, uri }: Pick<ContextItem, 'abstract' | 'uri'>): string {
  const title = titleLineOf(abstract)
  if (title) return title.slice(0, 120)
  // Without a usable title the last non-empty segment of the URI serves, less its `.md`.
  const name = uri?.split('/').findLast((segment) => segment !== '') ?? ''
  return decoded(name).replace(/\.md$/, '')
}

/** Groups of item numbers. Null when any of it can't be meant: half an answer would merge the wrong ones. */
export function parseClusterResponse(text: string, itemCount: number): number[][] | null {
  const json = text
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/\s*```$/, '')
  const answer = parseJson(json)
  if (!isJsonObject(answer) || !Array.isArray(answer.clusters)) return null
  // Spans all groups: [[1,3],[3,5]] is refused because 3 would belong to two facts.
  const seen = new Set<number>()
  // `Number.isInteger` refuses strings too, so "1" makes the answer invalid.
  const isNew = (number: unknown) =>
    Number.isInteger(number) &&
    Number(number) >= 1 &&
    Number(number) <= itemCount &&
    !seen.has(Number(number))
  for (const group of answer.clusters) {
    if (!Array.isArray(group)) return null
    for (const number of group) {
      if (!isNew(number)) return null
      seen.add(number)
    }
  }
  // A group of one is valid but says nothing about equivalence. An empty list is still an answer,
  // unlike null: the caller then records every item alone.
  return (answer.clusters as number[][]).filter((group) => group.length >= 2)
}
