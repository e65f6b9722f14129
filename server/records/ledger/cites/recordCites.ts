import { extractCiteTokens } from '../../../../contracts/conversation/extractCiteTokens.ts'
import { normalizeDatasetId } from '../../datasets/datasetId.ts'
import { textOrNull } from '../facts/normalise.ts'
import { LEDGER_CONSTANTS } from '../vocabulary.ts'
import { buildCiteLink, type CiteLink } from './citeLink.ts'

export interface RecordCitation {
  datasetId: string
  businessKey: string
}

type RecordTarget = { [Member in keyof RecordCitation]: string | null | undefined }

/** Empty when either part can't name anything. */
export function buildRecordCiteHref(target: RecordTarget): string {
  const record = readCitation(target)
  return record ? `record:${encode(record.datasetId)}/${encode(record.businessKey)}` : ''
}

export function buildRecordCite(target: RecordTarget & { label?: string | null | undefined }): CiteLink {
  const label = textOrNull(target.label) ?? textOrNull(target.businessKey) ?? ''
  return buildCiteLink(label, buildRecordCiteHref(target))
}

/** Reads an address as it is written; whether there is such a record is another question. */
export function parseRecordCite(href: string | null | undefined): RecordCitation | null {
  const [, datasetId, businessKey] = /^record:([^/]+)\/(.+)$/is.exec((href ?? '').trim()) ?? []
  if (!datasetId || !businessKey) return null
  try {
    return readCitation({
      datasetId: decodeURIComponent(datasetId),
      businessKey: decodeURIComponent(businessKey),
    })
  } catch {
    return null
  }
}

/** The records that a text cites, each once, in links and in running text. */
export function extractRecordCitations(
  text: string | null | undefined,
  { limit = LEDGER_CONSTANTS.MAX_REFERENCE_IDS }: { limit?: number } = {},
): RecordCitation[] {
  const citations = new Map<string, RecordCitation>()
  const tokens = extractCiteTokens(text).filter((token) => token.kind === 'record')
  for (const { href } of tokens.slice(0, LEDGER_CONSTANTS.MAX_REFERENCE_IDS)) {
    const citation = parseRecordCite(href)
    if (citation) citations.set(`${citation.datasetId}/${citation.businessKey}`, citation)
  }
  return [...citations.values()].slice(0, limit)
}

function readCitation(target: RecordTarget): RecordCitation | null {
  const datasetId = normalizeDatasetId(target.datasetId)
  const businessKey = textOrNull(target.businessKey)
  return datasetId && businessKey ? { datasetId, businessKey } : null
}

/** Also the brackets, which would end a Markdown link early. */
function encode(segment: string): string {
  return encodeURIComponent(segment).replace(/[()]/g, (bracket) => (bracket === '(' ? '%28' : '%29'))
}
