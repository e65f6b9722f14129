/*
 * Reads one PDF from standard input, with the order as JSON in the first argument, and writes one
 * JSON answer to standard output. The inspector library goes first; whatever it or the checks on
 * its results throw sends the whole order to pdfjs instead. On the way through the inspector the
 * document is classified before the text is taken, and pdfjs also fills in pages that came back
 * empty without being scans. Pages are counted from 0 throughout and turned into numbers from 1
 * only at the calls and marks that need them.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { messageOf } from '../../../../../base/errors.ts'

/** What is read of a document; pages are counted from 0, and null stands for all. */
export interface PdfOrder {
  want: 'inspect' | 'text' | 'markdown'
  pages: readonly number[] | null
}

export interface PdfClassification {
  pdfType: string
  pageCount: number
  /**
   * Counted from 0. When pdfjs has done the reading, only the pages that were asked for can stand
   * here.
   */
  pagesNeedingOcr: number[]
  confidence: number
}

export interface PdfReading {
  classification: PdfClassification
  /** What is known of the layout. */
  detection?: { [field: string]: unknown; warning?: string }
  text: string
  parser: 'pdf-inspector' | 'pdfjs'
}

/**
 * Only failures inside readDocument become an error answer. The bytes and the order are read
 * before it is called, so an order that isn't JSON ends the process without any answer.
 */
export type PdfAnswer = { reading: PdfReading } | { error: string }

type Inspector = typeof import('@firecrawl/pdf-inspector')

// A process for one document: the fast library can't be interrupted, only ended.
const answer = await readDocument(readFileSync(0), JSON.parse(process.argv[2]!)).then(
  (reading): PdfAnswer => ({ reading }),
  (error): PdfAnswer => ({ error: messageOf(error) }),
)
process.stdout.write(JSON.stringify(answer))

async function readDocument(bytes: Buffer, order: PdfOrder): Promise<PdfReading> {
  try {
    // The await matters: a bare return of the promise would let a rejection pass by the catch, and
    // pdfjs would never be tried.
    return await readWithInspector(await import('@firecrawl/pdf-inspector'), bytes, order)
  } catch {
    // It isn't there for every machine, and doesn't know every encoding.
    const { classification, pages } = await readWithPdfjs(bytes, order.pages)
    const text = pages.map(({ page, text }) => (order.want === 'markdown' ? withPageMark(page, text) : text))
    return { classification, text: text.join('\n\n'), parser: 'pdfjs' }
  }
}

async function readWithInspector(
  inspector: Inspector,
  bytes: Buffer,
  { want, pages }: PdfOrder,
): Promise<PdfReading> {
  const classification = await classify(inspector, bytes)
  const common = { classification, parser: 'pdf-inspector' as const }
  if (want === 'inspect') {
    // Caught here, so that a failed layout detection costs neither the classification nor a second
    // reading with pdfjs.
    try {
      // JSON.stringify leaves out fields that are undefined, so the markdown doesn't reach the
      // answer.
      return { ...common, text: '', detection: { ...inspector.detectPdf(bytes), markdown: undefined } }
    } catch (error) {
      return {
        ...common,
        text: '',
        detection: { warning: `PDF layout detection failed: ${messageOf(error)}` },
      }
    }
  }
  const needsOcr = (page: number) => classification.pagesNeedingOcr.includes(page)
  if (want === 'text') {
    // Single pages can be told apart only by the positions, whose pages count from 1; without a
    // choice the plain extraction of the whole document will do.
    const text = pages
      ? textFromPositionItems(inspector.extractTextWithPositions(bytes, pages.map(toNumber)), pages)
      : inspector.extractText(bytes)
    // Of a whole document just the first page is looked at. For pages 0 and 2 with only 0 in need
    // of OCR, page 2 is readable, so an empty text throws and pdfjs takes over; for page 0 alone
    // the empty text is the answer.
    const isReadable = (pages ?? [0]).some((page) => !needsOcr(page))
    if (text.trim() === '' && isReadable) throw new Error('It has found no text where there is some')
    return { ...common, text }
  }
  const { pages: found, ...detection } = inspector.extractPagesMarkdown(bytes, pages && [...pages])
  // Empty though not a scan: these pages alone are read again with pdfjs, and the others keep
  // their markdown.
  const unread = found.filter(({ page, markdown }) => markdown.trim() === '' && !needsOcr(page))
  const others =
    unread.length > 0
      ? (
          await readWithPdfjs(
            bytes,
            unread.map(({ page }) => page),
          )
        ).pages
      : []
  // A page that stays empty in both libraries still gets its mark, so the pages remain countable.
  const text = found.map(({ page, markdown }) =>
    withPageMark(page, markdown.trim() || (others.find((other) => other.page === page)?.text ?? '')),
  )
  return { ...common, detection: { ...detection }, text: text.join('\n\n') }
}

/** The library takes a page with a picture and few words, such as a receipt, for a scan, and one that it can't decode. */
async function classify(inspector: Inspector, bytes: Buffer): Promise<PdfClassification> {
  const { pdfType, pagesNeedingOcr: suspects, ...rest } = inspector.classifyPdf(bytes)
  if (suspects.length === 0) return { ...rest, pdfType, pagesNeedingOcr: [] }
  // Only the suspects are read again; those with enough words in their markdown are no longer
  // taken for scans.
  const { pages } = inspector.extractPagesMarkdown(bytes, suspects)
  const pagesNeedingOcr = pages.filter(({ markdown }) => !hasWords(markdown)).map(({ page }) => page)
  const others = pagesNeedingOcr.length > 0 ? await readWithPdfjs(bytes, pagesNeedingOcr) : null
  // One page with words in pdfjs is enough to distrust the inspector for the whole document; the
  // throw ends in the catch of readDocument.
  if (others?.pages.some(({ text }) => hasWords(text))) throw new Error('It has not found the text of a page')
  // Of suspects 0, 1 and 2, if only 2 is left the type is Mixed, if none is left TextBased, and if
  // all are left the library's own type stands.
  const isSame = pagesNeedingOcr.length === suspects.length
  return {
    ...rest,
    pagesNeedingOcr,
    pdfType: isSame ? pdfType : pagesNeedingOcr.length > 0 ? 'Mixed' : 'TextBased',
  }
}

/** More than a stamp or a page number. */
function hasWords(text: string): boolean {
  // White space doesn't count: "Page 12" has 6 characters and fails, "Total 12.50" has 10 and
  // passes.
  return text.replace(/\s/g, '').length >= 10
}

function toNumber(page: number): number {
  return page + 1
}

function withPageMark(page: number, text: string): string {
  return `<!-- page ${toNumber(page)} -->\n${text}`.trim()
}

function textFromPositionItems(
  items: readonly { text: string; page: number; itemType?: string }[],
  pages: readonly number[],
): string {
  // A Map keeps the order of insertion, so the texts come in the order in which the pages were
  // asked for, and a page named twice comes once.
  const texts = new Map<number, string[]>(pages.map((page) => [page, []]))
  for (const { text, page, itemType = 'Text' } of items) {
    // Items of pages that weren't asked for find no list and are dropped.
    if (itemType === 'Text' && text !== '') texts.get(page - 1)?.push(text)
  }
  return [...texts.values()]
    .map((parts) => parts.join(' ').trim())
    .filter((text) => text !== '')
    .join('\n\n')
}

async function readWithPdfjs(
  bytes: Buffer,
  wanted: readonly number[] | null,
): Promise<{ classification: PdfClassification; pages: { page: number; text: string }[] }> {
  // For drawing, which nobody does here; the library only wants them to be there.
  for (const name of ['DOMMatrix', 'ImageData', 'Path2D']) Object.assign(globalThis, { [name]: class {} })
  // Imported here and not at the top, so that the classes above exist before the module runs.
  const { getDocument, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const folder = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'))
  // The bytes are copied, since the same Buffer may be read once more after classify has thrown.
  const document = await getDocument({
    data: new Uint8Array(bytes),
    disableFontFace: true,
    isEvalSupported: false,
    // Without them a font that isn't embedded has no text.
    cMapUrl: join(folder, 'cmaps/'),
    cMapPacked: true,
    standardFontDataUrl: join(folder, 'standard_fonts/'),
    verbosity: VerbosityLevel.ERRORS,
  }).promise
  const { numPages: pageCount } = document
  const selected = wanted ?? Array.from({ length: pageCount }, (_, page) => page)
  const pages: { page: number; text: string }[] = []
  // Pages past the end are passed over: of 1 and 5 in a document of 3 pages, only 1 is read.
  for (const page of selected.filter((each) => each < pageCount)) {
    const { items } = await (await document.getPage(toNumber(page))).getTextContent()
    // Entries without a str, such as marks of structure, add nothing; hasEOL keeps the line
    // breaks.
    const text = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('')
    pages.push({ page, text: text.trim() })
  }
  const pagesNeedingOcr = pages.filter(({ text }) => text === '').map(({ page }) => page)
  const count = pagesNeedingOcr.length
  const pdfType = count === 0 ? 'TextBased' : count === selected.length ? 'Scanned' : 'Mixed'
  // The confidence is one of two fixed values, not a measurement: lower as soon as one page has no
  // text.
  return { classification: { pdfType, pageCount, pagesNeedingOcr, confidence: count > 0 ? 0.5 : 0.6 }, pages }
}
