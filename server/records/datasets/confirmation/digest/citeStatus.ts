import type { CiteToken } from '../../../../../contracts/conversation/extractCiteTokens.ts'
import { messageOf } from '../../../../base/errors.ts'
import { type ActorNames, type NameOf, signerNameOf } from '../../../ledger/actorNames.ts'
import type { BoundOrganisation } from '../../../ledger/boundOrganisation.ts'
import { buildFactCite } from '../../../ledger/cites/factCites.ts'
import { buildFileCite, buildFileCiteHref, parseFileCite } from '../../../ledger/cites/fileCites.ts'
import { buildRecordCite, buildRecordCiteHref, parseRecordCite } from '../../../ledger/cites/recordCites.ts'
import type { FactChains } from '../../../ledger/reads/factChains.ts'
import type { RecordReferences } from '../recordReferences.ts'
import type { RecordsLayer } from '../recordsLayer.ts'
import { type FileRefSummary, factStatusLine, fileStatusLine, recordStatusLine } from './statusLines.ts'

export interface CiteStatusNeeds {
  ledger: Pick<ActorNames, 'createActorNameResolver'> &
    Pick<BoundOrganisation, 'readOrgId'> &
    Pick<FactChains, 'summarizeFacts'>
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
export const NOT_FOUND_SENTENCE = '查不到这条(可能已不存在,或不属于本组织),不要引用它'

/** The address of what a token cites, the same however it was written. */
export function citeTokenKey(token: CiteToken): string {
  switch (token.kind) {
    case 'ledger':
      return `ledger:${token.id}`
    case 'file':
      return buildFileCiteHref({ fileId: token.id, version: token.version })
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
      return await read()
    } catch (error) {
      log.warn(`[OrgOutputDigest] ${what} not readable:`, messageOf(error))
      return fallback
    }
  }

  const resolveOrganisation = (orgId: string | null | undefined): string | null =>
    orgId === undefined ? quietly(() => needs.ledger.readOrgId(), null) : orgId

  async function describeFiles(hrefs: string[], orgId: string | null): Promise<[string, string][]> {
    if (hrefs.length === 0) return []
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
    if (records.length + facts.length > 0) {
      const nameOf = await needs.ledger.createActorNameResolver()
      const described = [
        ...(await reading('records', () => describeRecords(records, orgId, nameOf), [])),
        ...(await reading('facts', () => describeFacts(facts, nameOf), [])),
      ]
      for (const [key, sentence] of described) sentences.set(key, sentence)
    }
    return new Map(tokens.map(citeTokenKey).map((key) => [key, sentences.get(key) ?? null]))
  }

  return { describeCiteTokens, resolveOrganisation }
}
