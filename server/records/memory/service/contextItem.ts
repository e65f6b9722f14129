import { isJsonObject, type JsonRecord, listOf, stringOf, textOf } from '../../../base/data/jsonValues.ts'

export const CONTEXT_TYPES = ['memory', 'resource', 'skill'] as const

/** Something that the memory service has found. */
export interface ContextItem {
  id: string
  uri: string | null
  contextType: string
  score: number
  abstract: string
  overview: string
  level: unknown
  matchReason: unknown
  /** As the service has sent it. */
  raw: JsonRecord
}

export function normalizeContextItem(item: JsonRecord, index: number, fallbackType: string): ContextItem {
  const uri = stringOf(item.uri) || null
  const score = Number(item.score ?? 0)
  return {
    id: uri ?? (stringOf(item.id) || `${fallbackType}_${index}`),
    uri,
    contextType: stringOf(item.context_type) || stringOf(item.contextType) || fallbackType,
    score: Number.isFinite(score) ? score : 0,
    abstract: textOf(item.abstract),
    overview: textOf(item.overview),
    level: item.level ?? null,
    matchReason: item.match_reason ?? item.matchReason ?? null,
    raw: item,
  }
}

export const itemsOf = (list: unknown, type: string): ContextItem[] =>
  listOf(list)
    .filter(isJsonObject)
    .map((item, index) => normalizeContextItem(item, index, type))

/** The three lists of a search as one, the best first. */
export const mergeContextResults = (found: JsonRecord): ContextItem[] =>
  [
    ...itemsOf(found.memories, 'memory'),
    ...itemsOf(found.resources, 'resource'),
    ...itemsOf(found.skills, 'skill'),
  ].sort((one, other) => other.score - one.score)
