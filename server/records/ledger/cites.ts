import { extractCiteTokens } from '../../../contracts/conversation/extractCiteTokens.ts'
import { textOrNull } from './facts/normalise.ts'
import { LEDGER_CONSTANTS } from './vocabulary.ts'

interface RecordCitation {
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

/** Takes a fact or its id. The link names the subject unless it is given another label. */
export function buildFactCite(
  fact: { id: string; subjectKey?: string | null } | string | null | undefined,
  label?: string | null,
): CiteLink {
  const { id: given, subjectKey } = typeof fact === 'object' && fact !== null ? fact : { id: fact }
  const id = textOrNull(given)
  if (!id) return { cite: null, citeHref: null }
  return buildCiteLink(
    textOrNull(label) ?? textOrNull(subjectKey) ?? id,
    `${LEDGER_CONSTANTS.CITE_SCHEME}${id}`,
  )
}

/** The ids of the facts that a text cites, each once. */
export function extractLedgerCitations(text: string | null | undefined): string[] {
  return extractCiteTokens(text).flatMap((token) => (token.kind === 'ledger' ? [token.id] : []))
}

/** A file as it is now, or one of its versions. */
interface FileCitation {
  fileId: string
  version: number | null
}

interface FileTarget {
  fileId: string | null | undefined
  version?: number | null | undefined
}

/** Empty for what isn't a file's id. */
export function buildFileCiteHref({ fileId, version }: FileTarget): string {
  const id = textOrNull(fileId)
  if (!id?.startsWith('file_')) return ''
  return isVersion(version) ? `file:${id}@${version}` : `file:${id}`
}

export function buildFileCite(target: FileTarget & { label?: string | null | undefined }): CiteLink {
  return buildCiteLink(textOrNull(target.label) ?? textOrNull(target.fileId) ?? '', buildFileCiteHref(target))
}

/** Null for any other address: a path, a web address, a version that can't be. */
export function parseFileCite(href: string | null | undefined): FileCitation | null {
  const [, fileId, digits] = /^file:(file_[\w-]*)(?:@(\d+))?$/.exec(withSchemeInLowerCase(href)) ?? []
  if (!fileId) return null
  if (digits === undefined) return { fileId, version: null }
  return isVersion(Number(digits)) ? { fileId, version: Number(digits) } : null
}

export function extractFileCitations(text: string | null | undefined): FileCitation[] {
  return extractCiteTokens(text).flatMap((token) =>
    token.kind === 'file' ? [{ fileId: token.id, version: token.version }] : [],
  )
}

const withSchemeInLowerCase = (href: string | null | undefined) =>
  (href ?? '').trim().replace(/^file:/i, 'file:')

function isVersion(version: number | null | undefined): version is number {
  return Number.isSafeInteger(version) && version! >= 1
}

/** What an agent pastes to refer to something: the whole Markdown link, and its target alone. */
export interface CiteLink {
  cite: string | null
  citeHref: string | null
}

function buildCiteLink(label: string, href: string | null): CiteLink {
  if (!href) return { cite: null, citeHref: null }
  // Brackets in a file name such as 季度[报告].docx would end the label early.
  return { cite: `[${label.replace(/[[\]]/g, '\\$&')}](${href})`, citeHref: href }
}

const DATASET_ID = /^[a-z0-9][a-z0-9._-]{0,127}$/

/** The id in the form in which it is stored, or the empty text when it is none. */
export function normalizeDatasetId(value: unknown): string {
  const id =
    typeof value === 'object'
      ? ''
      : String(value ?? '')
          .trim()
          .toLowerCase()
  return DATASET_ID.test(id) ? id : ''
}
