/*
 * Turns citations of files, records and ledger facts into sentences on how the cited things stand.
 * The block builder finds the citations in a text, merges repeated ones and hands at most ten
 * tokens to the describer, which asks a separate source for each kind and gives back a map. Both
 * sides use citeTokenKey for that map, so a sentence stored under another key is lost and its
 * citation is told as not found.
 */
import { type CiteToken, extractCiteTokens } from '../../../../../contracts/conversation/extractCiteTokens.ts'
import { messageOf } from '../../../../base/errors.ts'
import { signerNameOf } from '../../../ledger/actorNames.ts'
import {
  buildFactCite,
  buildFileCite,
  buildFileCiteHref,
  buildRecordCite,
  buildRecordCiteHref,
  parseFileCite,
  parseRecordCite,
} from '../../../ledger/cites.ts'
import type { Ledger, NameOf } from '../../../ledger/index.ts'
import type { RecordReferences } from '../recordReferences.ts'
import type { RecordsLayer } from '../recordsLayer.ts'
import { type FileRefSummary, factStatusLine, fileStatusLine, recordStatusLine } from './statusLines.ts'

export interface CiteStatusNeeds {
  ledger: Pick<Ledger, 'createActorNameResolver' | 'readOrgId' | 'summarizeFacts'>
  versions: {
    resolveFileRefSummaries(request: {
      hrefs: string[]
      orgId: string | null
    }): Promise<{ summaries: Record<string, FileRefSummary> }>
  }
}

export interface CiteStatusOptions {
  /** Null for none; the one to which the installation is bound when it isn't given. */
  orgId?: string | null | undefined
}

/** The sentence about each cited thing by its token's key; null where nothing may be said to exist. */
export type DescribeCiteTokens = (
  tokens: readonly CiteToken[],
  options?: CiteStatusOptions,
) => Promise<Map<string, string | null>>

export const MAX_CITE_STATUS = 10
/**
 * Also stands for things whose source couldn't be read, because a failed read leaves no sentence
 * either.
 */
export const NOT_FOUND_SENTENCE = '查不到这条(可能已不存在,或不属于本组织),不要引用它'

/** The address of what a token cites, the same however it was written. */
export function citeTokenKey(token: CiteToken): string {
  // The version belongs to a file's key, so file:file_a@1 and file:file_a are two things with a
  // line each.
  switch (token.kind) {
    case 'ledger':
      return `ledger:${token.id}`
    case 'file':
      return buildFileCiteHref({ fileId: token.id, version: token.version })
    // Parsing and building anew gives one key to different spellings; an href that can't be parsed
    // stands for itself.
    case 'record': {
      const record = parseRecordCite(token.href)
      return record ? buildRecordCiteHref(record) : token.href
    }
  }
}

export function createCiteStatus(
  needs: CiteStatusNeeds,
  { quietly, log }: RecordsLayer,
  { resolveRecordRefSummaries }: RecordReferences,
) {
  /** What can't be read is told as missing: the assistant must not vouch for it. */
  async function reading<Value>(what: string, read: () => Value | Promise<Value>, fallback: Value) {
    try {
      // Without the await a rejected promise would escape this try, and one failing source would
      // take the answers of the others with it.
      return await read()
    } catch (error) {
      log.warn(`[OrgOutputDigest] ${what} not readable:`, messageOf(error))
      return fallback
    }
  }

  // Null is the caller's choice of no organisation and is kept; only undefined asks the ledger.
  const resolveOrganisation = (orgId: string | null | undefined): string | null =>
    orgId === undefined ? quietly(() => needs.ledger.readOrgId(), null) : orgId

  async function describeFiles(hrefs: string[], orgId: string | null): Promise<[string, string][]> {
    if (hrefs.length === 0) return []
    // The summaries have to come back under the hrefs that were sent, since the sentences are
    // looked up by those.
    const { summaries } = await needs.versions.resolveFileRefSummaries({ hrefs, orgId })
    return Object.entries(summaries).map(([href, file]) => {
      const { cite } = buildFileCite({ fileId: null, ...parseFileCite(href), label: file.name })
      return [href, `「${file.kindLabel ?? '文件'}」${cite}:${fileStatusLine(file)}`]
    })
  }

  function describeRecords(hrefs: string[], orgId: string | null, nameOf: NameOf): [string, string][] {
    const { summaries } = resolveRecordRefSummaries({ hrefs, orgId, nameOf })
    return Object.entries(summaries).map(([href, record]) => [
      href,
      `「${record.datasetLabel}」${buildRecordCite(record).cite}:${recordStatusLine(record)}`,
    ])
  }

  const describeFacts = (ids: string[], nameOf: NameOf): [string, string][] =>
    needs.ledger
      .summarizeFacts(ids)
      .map((fact) => [
        `ledger:${fact.id}`,
        `${buildFactCite(fact).cite}:${factStatusLine(fact, signerNameOf(fact, nameOf))}`,
      ])

  const describeCiteTokens: DescribeCiteTokens = async (tokens, { orgId: given } = {}) => {
    const orgId = resolveOrganisation(given)
    const keysOf = (kind: CiteToken['kind']) =>
      tokens.filter((token) => token.kind === kind).map(citeTokenKey)
    const records = keysOf('record')
    const facts = tokens.flatMap((token) => (token.kind === 'ledger' ? [token.id] : []))
    const sentences = new Map(await reading('files', () => describeFiles(keysOf('file'), orgId), []))
    // Only records and facts need names, so a text that cites just files never asks for the
    // resolver.
    if (records.length + facts.length > 0) {
      const nameOf = await needs.ledger.createActorNameResolver()
      const described = [
        ...(await reading('records', () => describeRecords(records, orgId, nameOf), [])),
        ...(await reading('facts', () => describeFacts(facts, nameOf), [])),
      ]
      for (const [key, sentence] of described) sentences.set(key, sentence)
    }
    // Each token gets an entry, null when no source spoke of it. Tokens with the same key share
    // one, in the place of the first.
    return new Map(tokens.map(citeTokenKey).map((key) => [key, sentences.get(key) ?? null]))
  }

  return { describeCiteTokens, resolveOrganisation }
}

/** One line for each thing that a text cites, numbered as its reader counts them; empty when it cites nothing. */
export type BuildCiteStatusBlock = (
  text: string | null | undefined,
  options?: CiteStatusOptions,
) => Promise<string>

interface Citation {
  token: CiteToken
  /** Which of the citations of the text these are, from 1. */
  ordinals: number[]
  /** The words that the text links. */
  anchor: string | null
}

/**
 * The lookbehind keeps out targets inside a longer path, such as x/ledger:fact_1. matchAll works
 * on a copy of the pattern, so the g flag carries no position from one text to the next.
 */
const TARGET_START = /(?<![\w:./-])(?:ledger|record|file):/gi
const LINK_TEXT = /\[((?:\\.|[^[\]\\])*)\]\($/
/**
 * Counts the brackets too: beside the opening one and the two that close the link text, 61
 * characters of words fit.
 */
const LONGEST_LINK_TEXT = 64

export const createBuildCiteStatusBlock =
  (describeCiteTokens: DescribeCiteTokens): BuildCiteStatusBlock =>
  async (text, options) => {
    const citations = listCitations(text ?? '')
    if (citations.length === 0) return ''
    // The limit counts things, not mentions: twelve citations of eleven things leave ten to check
    // and one for the closing line.
    const checked = citations.slice(0, MAX_CITE_STATUS)
    const sentences = await describeCiteTokens(
      checked.map(({ token }) => token),
      options,
    )
    const lines = checked.map(({ token, ordinals, anchor }) => {
      const label = `- 第 ${ordinals.join('、')} 个引用${ordinals.length > 1 ? '(同一条)' : ''}`
      const sentence = sentences.get(citeTokenKey(token))
      return sentence
        ? `${label}:${sentence}`
        : `${label}${anchor ? `「${anchor}」` : ''}:${NOT_FOUND_SENTENCE}`
    })
    const unchecked = citations.length - checked.length
    if (unchecked > 0) {
      lines.push(`- 另有 ${unchecked} 个引用没有核对(一次最多核对 ${MAX_CITE_STATUS} 个),不要说它们的状态`)
    }
    return lines.join('\n')
  }

/** In the order of their first appearance. */
function listCitations(text: string): Citation[] {
  const citations = new Map<string, Citation>()
  const starts = [...text.matchAll(TARGET_START)].map(({ index }) => index)
  let ordinal = 0
  // Each slice ends at the next start; for the last one that is undefined, which means the end of
  // the text.
  for (const [position, start] of starts.entries()) {
    // Each is read alone, since a text's tokens come without repetitions. The two characters before it tell a link.
    const [token] = extractCiteTokens(text.slice(Math.max(start - 2, 0), starts[position + 1]), { limit: 1 })
    if (!token) continue
    ordinal++
    const [, linked = ''] = LINK_TEXT.exec(text.slice(Math.max(start - LONGEST_LINK_TEXT, 0), start)) ?? []
    // Turns 丙\[旧\] into 丙[旧]. Blank words become null, which leaves room for those of a later
    // link.
    const anchor = linked.replace(/\\([[\]])/g, '$1').trim() || null
    const key = citeTokenKey(token)
    const known = citations.get(key)
    if (known) {
      known.ordinals.push(ordinal)
      // After a bare citation the first link to the same thing supplies the words; once found,
      // they stay.
      known.anchor ??= anchor
    } else {
      citations.set(key, { token, ordinals: [ordinal], anchor })
    }
  }
  return [...citations.values()]
}
