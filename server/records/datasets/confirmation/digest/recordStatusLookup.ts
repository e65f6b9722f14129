/*
 * Tells where each of several records stands, whether it was named by a citation or by a business
 * key. Both kinds of input become items with a label and perhaps a token; repetitions are then
 * dropped, the list is cut to the limit, and the rest is described in one call. The sentences are
 * matched back to the items by token key, so the lines keep the order of the request, citations
 * first.
 */
import { type CiteToken, extractCiteTokens } from '../../../../../contracts/conversation/extractCiteTokens.ts'
import { firstCharacters } from '../../../../base/text/clipText.ts'
import { buildRecordCiteHref } from '../../../ledger/cites.ts'
import { valueTextOrNull } from '../../valueText.ts'
import type { RecordsLayer } from '../recordsLayer.ts'
import {
  type CiteStatusOptions,
  citeTokenKey,
  type DescribeCiteTokens,
  MAX_CITE_STATUS,
  NOT_FOUND_SENTENCE,
} from './citeStatus.ts'

interface RecordStatusRequest {
  /** Texts with a citation in them. */
  refs?: readonly string[] | undefined
  /** Business keys as somebody said them, perhaps with the name or the id of the table. */
  records?: readonly { key: string; table?: string | null | undefined }[] | undefined
}

/** Tells of each thing what it is now, in the words in which a quick answer would. */
export type BuildRecordStatusLookup = (
  request: RecordStatusRequest,
  options?: CiteStatusOptions,
) => Promise<{ text: string; found: number; missing: number }>

/**
 * A null token means that nothing citable was found; the label then names the thing in the answer.
 */
interface Item {
  label: string
  token: CiteToken | null
}

const MAX_LABEL_LENGTH = 80

export function createBuildRecordStatusLookup(
  { findRecordRefsByBusinessKey, quietly }: RecordsLayer,
  describeCiteTokens: DescribeCiteTokens,
  resolveOrganisation: (orgId: string | null | undefined) => string | null,
): BuildRecordStatusLookup {
  // Takes only the first citation in a text; further ones in the same text aren't looked up.
  function itemOfRef(ref: string): Item {
    const text = ref.trim()
    const [token = null] = extractCiteTokens(text, { limit: 1 })
    return { label: firstCharacters(text, MAX_LABEL_LENGTH), token }
  }

  // A key may match several records, in one table or in several. Each match becomes an item of its
  // own, so the answer doesn't pick one silently.
  function itemsOfKey(businessKey: string, table: string | null, orgId: string | null): Item[] {
    const label = table ? `${table} · ${businessKey}` : businessKey
    const found = quietly(() => findRecordRefsByBusinessKey({ businessKey, table, orgId }), [])
    if (found.length === 0) return [{ label, token: null }]
    return found.map((record) => ({ label, token: { kind: 'record', href: buildRecordCiteHref(record) } }))
  }

  return async ({ refs = [], records = [] }, options = {}) => {
    const orgId = resolveOrganisation(options.orgId)
    // A key without a usable value yields no item, so it counts neither as found nor as missing.
    const named = records.flatMap(({ key, table }) => {
      const businessKey = valueTextOrNull(key)
      return businessKey ? itemsOfKey(businessKey, valueTextOrNull(table), orgId) : []
    })
    const items = withoutRepetitions([...refs.map(itemOfRef), ...named])
    // Cut after the repetitions are gone, so that duplicates don't use up the limit.
    const checked = items.slice(0, MAX_CITE_STATUS)
    // Items without a token are left out of the call but keep their place in the lines. The
    // resolved orgId comes after the spread so that it replaces the one in the options.
    const sentences = await describeCiteTokens(
      checked.flatMap(({ token }) => token ?? []),
      { ...options, orgId },
    )

    let found = 0
    const lines = checked.map(({ label, token }) => {
      // No token and no sentence for a token end alike, as not found. With 3 items checked and 2
      // sentences, found is 2 and missing is 1.
      const sentence = token && sentences.get(citeTokenKey(token))
      if (!sentence) return `- 「${label}」:${NOT_FOUND_SENTENCE}`
      found++
      return `- ${sentence}`
    })
    // Items over the limit are in neither count; the closing line tells the assistant not to speak
    // of their state.
    const unchecked = items.length - checked.length
    if (unchecked > 0) {
      lines.push(`- 另有 ${unchecked} 条没有核对(一次最多核对 ${MAX_CITE_STATUS} 条),不要说它们的状态`)
    }
    return { text: lines.join('\n'), found, missing: checked.length - found }
  }
}

/**
 * Keeps the first item for each token key. Items without a token all stay, since they have no key
 * to compare. Set.add returns the set, which is truthy, so a new key is noted and kept in one
 * expression.
 */
function withoutRepetitions(items: Item[]): Item[] {
  const seen = new Set<string>()
  return items.filter(({ token }) => {
    if (!token) return true
    const key = citeTokenKey(token)
    return !seen.has(key) && seen.add(key)
  })
}
