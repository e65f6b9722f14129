/*
 * Extracts plain text from PDFs, workbooks, Word files and slides, and puts it into a .txt file in
 * the document's own folder. The extension picks the way: the PDF module, the workbook preview, or
 * the XML parts inside the zip archive; other kinds give no text. All ways end in one function,
 * which trims, cuts and writes the text. What fails on the way is logged and comes out as null, so
 * one bad document doesn't stop the work on a mail.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { atFirstUse } from '../../../../base/async/atFirstUse.ts'
import { recordOf, stringOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import { messageOf } from '../../../../base/errors.ts'
import { fileExtension } from '../../../../base/fileKinds/fileKinds.ts'
import { writeFileAtomic } from '../../../../base/files/atomicFile.ts'
import { firstCharacters } from '../../../../base/text/clipText.ts'
import { readEntryData } from '../../../../base/zip/readEntryData.ts'
import { readZipEntries } from '../../../../base/zip/readZipEntries.ts'
import type { Artifacts } from '../../../../records/artifacts/index.ts'
import { freePath } from './senderFolder.ts'

export interface DocumentTextsNeeds {
  artifacts: Pick<Artifacts, 'buildWorkbookPreview'>
}

const LONGEST_TEXT = 1_000_000
const MOST_ROWS = 2000
const LARGEST_ARCHIVE = 30 * 1024 * 1024
const LARGEST_PART = 10 * 1024 * 1024

/** What the agent's own tool for files can't read. */
const TABLES = ['.xlsx', '.xls', '.xlsm']
const TEXTS: Readonly<Record<string, RegExp>> = {
  '.docx': /^word\/document\.xml$/,
  '.pptx': /^ppt\/slides\/slide\d+\.xml$/,
}

/** Lays the text of a document beside it, and answers where; null where there is none to be had. */
export type WriteDocumentText = (workspacePath: string, file: string) => Promise<string | null>

export function createWriteDocumentText(
  env: Pick<Environment, 'log' | 'processes' | 'variables'>,
  needs: DocumentTextsNeeds,
): WriteDocumentText {
  // The PDF module is imported only when a PDF turns up.
  const loadPdf = atFirstUse(async () => {
    const { createPdfDocuments } = await import(
      '../../../../agent/tools/servers/artifacts/pdf/pdfDocuments.ts'
    )
    return createPdfDocuments(env)
  })

  async function read(workspacePath: string, file: string): Promise<string> {
    const extension = fileExtension(file)
    if (extension === '.pdf') {
      const asked = { workspacePath, filePath: file, maxChars: LONGEST_TEXT }
      const { extraction } = recordOf(await (await loadPdf()).extractPdfMarkdown(asked))
      return stringOf(recordOf(extraction).text)
    }
    if (TABLES.includes(extension)) return readTables(file)
    const parts = TEXTS[extension]
    // An extension without a pattern gives an empty text, which the caller turns into null.
    return parts ? readArchive(file, parts) : ''
  }

  async function readTables(file: string): Promise<string> {
    const { previewSheets } = await needs.artifacts.buildWorkbookPreview(file, {
      maxRows: MOST_ROWS,
      maxSheets: 20,
    })
    return Object.entries(previewSheets)
      .map(([name, { columns, rowsPreview, truncated }]) => {
        // Cells follow the order of the columns, and a missing value leaves an empty one, so that
        // the tabs still match the labels.
        const rows = rowsPreview.map((row) => columns.map(({ key }) => row[key] ?? ''))
        const lines = [columns.map(({ label }) => label), ...rows].map((cells) => cells.join('\t'))
        return [`## ${name}`, ...lines, ...(truncated ? ['（其余行省略）'] : [])].join('\n')
      })
      .join('\n\n')
  }

  return async (workspacePath, file) => {
    try {
      const text = (await read(workspacePath, file)).trim()
      if (!text) return null
      // The whole name is kept: report.docx gives report.docx.txt, and a report.pdf beside it gets
      // a text of its own.
      const path = await freePath(dirname(file), `${basename(file)}.txt`)
      await writeFileAtomic(path, `${firstCharacters(text, LONGEST_TEXT)}\n`)
      return path
    } catch (error) {
      env.log.warn('[Mail] A document could not be read:', messageOf(error))
      return null
    }
  }
}

async function readArchive(file: string, parts: RegExp): Promise<string> {
  // Asked before reading, because the whole archive goes into memory.
  if ((await stat(file)).size > LARGEST_ARCHIVE) return ''
  const bytes = await readFile(file)
  // Numeric order puts slide10 after slide2. A part listed with more than 10 MiB is left out,
  // while the others are still read.
  const entries = readZipEntries(bytes)
    .filter(({ name, size }) => parts.test(name) && size <= LARGEST_PART)
    .sort((one, other) => one.name.localeCompare(other.name, 'en', { numeric: true }))
  let text = ''
  for (const entry of entries) {
    // Looked at between parts and not within one, so the text may run past the limit; it is cut to
    // length before it is written.
    if (text.length > LONGEST_TEXT) break
    text += `${textOfXml(Buffer.from(await readEntryData(bytes, entry)).toString())}\n\n`
  }
  return text
}

/**
 * Put back after the tags are gone, so that an escaped angle bracket in the text isn't removed as
 * markup.
 */
const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

/** Paragraphs stand in lines, the rest of the markup says nothing. */
const textOfXml = (xml: string) =>
  xml
    .replace(/<\/[wa]:p>|<[wa]:br\/>/g, '\n')
    .replace(/<w:tab\/>/g, '\t')
    .replace(/<[^<>]*>/g, '')
    .replace(/&(amp|lt|gt|quot|apos);/g, (_, name: string) => ENTITIES[name]!)
