/*
 * Reads a revision in portions small enough to hand to an agent. The request is resolved to a
 * member, whose extension decides between workbook, table and text; without a member the files are
 * listed instead. Text is paged by byte offset, while tables and workbooks give their first rows
 * and ignore the offset. Content that can't be shown comes back as an unreadable page, whereas a
 * missing file or a blob that can't be opened rejects with a DeliveryError.
 */
import type { Readable } from 'node:stream'
import { fileExtension } from '../../../base/fileKinds/fileKinds.ts'
import type { Artifacts } from '../../artifacts/index.ts'
import type { Versions } from '../../versions/index.ts'
import { findMember, type Member } from '../content/memberIndexes.ts'
import { DELIVERY_ERROR_CODES, DeliveryError } from '../deliveryError.ts'
import type { DeliveryStores } from '../store/deliveryStores.ts'
import type { OpenedRevision, RevisionContents } from './revisionContent.ts'

export interface ReadRevisionNeeds {
  versions: Pick<Versions, 'blobPathFor'>
  artifacts: Pick<Artifacts, 'buildWorkbookPreview'>
}

interface ReadRequest {
  projectName: string
  deliveryId: string
  revision: number
  /** One file of a delivered folder; without it the one with which the folder opens. */
  path?: string | null | undefined
  /** As the page before has named it. */
  offset?: number | undefined
}

type Page =
  | { kind: 'text'; text: string; nextOffset: number | null }
  | { kind: 'table'; rows: readonly unknown[]; rowCount: number }
  | { kind: 'workbook'; sheets: Record<string, { rows: readonly object[]; rowCount: number }> }
  | { kind: 'members'; members: Pick<Member, 'path' | 'sizeBytes'>[]; total: number }
  | { kind: 'unreadable'; note: string }

/** One page of a delivered revision, for an agent that has to know what is in it. */
export type ReadDeliveryRevision = (
  request: ReadRequest,
) => Promise<Page & { path: string | null; withdrawn: boolean }>

const PAGE_BYTES = 32 * 1024
const TABLE_ROWS = 50
/**
 * A longer cell is cut here without a mark, and the rest of it is still parsed.
 */
const CELL_CHARACTERS = 1000
const WORKBOOK_SHEETS = 5
const LISTED_MEMBERS = 200
const WORKBOOKS = ['.xlsx', '.xls', '.xlsm']

export function createReadDeliveryRevision(
  needs: ReadRevisionNeeds,
  { existing }: Pick<DeliveryStores, 'existing'>,
  { getDeliveryRevisionContent, openMemberStream }: RevisionContents,
): ReadDeliveryRevision {
  // Callers await this before they start decoding, so a blob that can't be opened rejects and
  // isn't reported as unreadable text.
  async function open(member: Member, range = {}): Promise<Readable> {
    const opened = await openMemberStream(member, range)
    if (opened) return opened.stream
    throw new DeliveryError(DELIVERY_ERROR_CODES.STORAGE_UNAVAILABLE, `成员 ${member.path} 的内容不可读`, {
      path: member.path,
    })
  }

  async function readText(member: Member, offset: number): Promise<Page> {
    if (offset >= member.sizeBytes) return { kind: 'text', text: '', nextOffset: null }
    // Both ends of the range are inclusive, hence the minus one: the first page of a large file is
    // 0 to 32767.
    const end = Math.min(offset + PAGE_BYTES, member.sizeBytes) - 1
    const chunks: Buffer[] = []
    for await (const chunk of await open(member, { start: offset, end })) chunks.push(chunk)
    // The last character may go on in the next page.
    const isLast = end === member.sizeBytes - 1
    const text = decode(Buffer.concat(chunks), isLast)
    if (text === null) return { kind: 'unreadable', note: `${member.path} 不是文本，无法直接读取正文` }
    // The next offset counts the bytes of the decoded text, not those read. If 32768 bytes end
    // with two bytes of a three-byte character, the text covers 32766 and the next page begins
    // with that whole character. An offset inside a character would make the page unreadable.
    return { kind: 'text', text, nextOffset: isLast ? null : offset + Buffer.byteLength(text) }
  }

  async function readWorkbook({ sha256, path }: Member): Promise<Page> {
    // A failure of the preview becomes an unreadable page, so a damaged workbook doesn't reject
    // the whole read.
    try {
      const options = { maxRows: TABLE_ROWS, maxSheets: WORKBOOK_SHEETS }
      const preview = await needs.artifacts.buildWorkbookPreview(needs.versions.blobPathFor(sha256)!, options)
      const sheets = Object.entries(preview.previewSheets).map(([name, { rowsPreview: rows, rowCount }]) => [
        name,
        { rows, rowCount },
      ])
      return { kind: 'workbook', sheets: Object.fromEntries(sheets) }
    } catch {
      return { kind: 'unreadable', note: `${path} 无法预览，请打开成果查看` }
    }
  }

  // Null is returned only when no path was named and the entry isn't in the index; the caller then
  // lists the members. A named path that is missing throws.
  function chooseMember({ revision, index }: OpenedRevision, path: string | null | undefined): Member | null {
    const member = findMember(index, path || (revision.entry ?? ''))
    if (member || !path) return member
    throw new DeliveryError(DELIVERY_ERROR_CODES.NOT_FOUND, '这个文件不在该成果版本里', { path })
  }

  return async ({ projectName, deliveryId, revision: number, path, offset = 0 }) => {
    const opened = await getDeliveryRevisionContent(projectName, deliveryId, number)
    const { delivery, index } = opened
    // A revision can be undone while its delivery is still active, so the delivery's status alone
    // isn't enough.
    const isUndone = existing(projectName)?.listUndoneRevisions(deliveryId).has(number) ?? false
    const withdrawn = delivery.status === 'withdrawn' || isUndone
    const member = chooseMember(opened, path)
    if (!member) {
      const members = index.members.slice(0, LISTED_MEMBERS).map((each) => ({
        path: each.path,
        sizeBytes: each.sizeBytes,
      }))
      return { kind: 'members', members, total: index.members.length, path: null, withdrawn }
    }
    const extension = fileExtension(member.path)
    const separator = { '.csv': ',', '.tsv': '\t' }[extension]
    let page: Page
    if (WORKBOOKS.includes(extension)) page = await readWorkbook(member)
    else if (separator) page = await readTable(await open(member), separator, member.path)
    else page = await readText(member, Math.max(Math.trunc(offset), 0))
    return { ...page, path: member.path, withdrawn }
  }
}

/** Null for what is no UTF-8 text. */
function decode(bytes: Buffer, isLast: boolean): string | null {
  try {
    // With stream set, an unfinished character at the end is held back instead of throwing; on the
    // last page it throws, and the file counts as no text. ignoreBOM keeps a byte order mark in
    // the text, so that its three bytes are counted in the next offset.
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes, { stream: !isLast })
    return text.includes('\0') ? null : text
  } catch {
    return null
  }
}

/** The first rows, and how many there are; a quoted cell may hold separators and line ends. */
async function readTable(stream: Readable, separator: string, path: string): Promise<Page> {
  // One decoder serves the whole stream, since a character may be split between two chunks.
  const decoder = new TextDecoder('utf-8', { fatal: true })
  const rows: string[][] = []
  let row: string[] = []
  let cell = ''
  let rowCount = 0
  let isEmpty = true
  let isQuoted = false
  let previous = ''
  const add = (character: string) => {
    isEmpty = false
    // The other rows are only counted, and a quote that is never closed would take in the whole file.
    if (rows.length < TABLE_ROWS && cell.length < CELL_CHARACTERS) cell += character
  }
  const endCell = () => {
    if (rows.length < TABLE_ROWS) row.push(cell)
    cell = ''
  }
  const endRow = () => {
    // Blank lines are neither kept nor counted. This also makes CRLF one row end: the carriage
    // return closes the row, and the line feed finds it empty.
    if (!isEmpty) {
      endCell()
      rowCount++
      if (rows.length < TABLE_ROWS) rows.push(row)
    }
    // A new array is needed, because the old one may now be in rows.
    row = []
    isEmpty = true
  }
  try {
    for await (const chunk of stream) {
      for (const character of decoder.decode(chunk, { stream: true })) {
        // For "a ""b""" the second quote closes the cell, and the third finds a quote before it,
        // adds one and opens the cell again. Quotes that merely open or close are not added.
        if (character === '"') {
          // Two quotes within a quoted cell end it and begin it again, and mean one.
          if (!isQuoted && previous === '"') add(character)
          isQuoted = !isQuoted
          isEmpty = false
        } else if (isQuoted) add(character)
        else if (character === separator) {
          // A separator makes the row count even if its cells are empty, so a line with just a
          // comma gives two empty cells.
          endCell()
          isEmpty = false
        } else if (character === '\n' || character === '\r') endRow()
        else add(character)
        previous = character
      }
    }
    // The last row may lack a line end; after a final line end this does nothing.
    endRow()
    return { kind: 'table', rows, rowCount }
  } catch {
    return { kind: 'unreadable', note: `${path} 不是 UTF-8 文本，无法直接读取` }
  }
}
