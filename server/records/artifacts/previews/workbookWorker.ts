/*
 * Runs as a worker thread's entry: it takes one order from workerData and posts back one message,
 * with either a result or the text of an error. The file's size is checked before it is read, and
 * a zip's unpacked size before it is unpacked. The library then parses just the rows and sheets
 * that the preview needs, and previewSheet turns each into columns and keyed rows.
 */
import { readFileSync, statSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { CFB, type ParsingOptions, read, utils, type WorkBook, type WorkSheet } from '@e965/xlsx'
import { messageOf } from '../../../base/errors.ts'
import type { WorkerMessage } from '../../../base/processes/runWorker.ts'
import { readEntryData } from '../../../base/zip/readEntryData.ts'
import { readZipEntries } from '../../../base/zip/readZipEntries.ts'
import type { SheetPreview, WorkbookOrder, WorkbookPreview } from './workbookPreview.ts'

const LARGEST_FILE = 100 * 1024 * 1024
const MOST_UNPACKED = 300 * 1024 * 1024
/** Rows above the headings, which some put a title into. */
const EMPTY_ROWS = 10

const answer = (message: WorkerMessage<WorkbookPreview>) => parentPort!.postMessage(message)

// The call runs at once up to its first await, so the constants above have to be set before it. A
// throw inside, as from statSync for a file that is gone, becomes a rejection and is answered as
// text.
buildWorkbookPreview(workerData as WorkbookOrder).then(
  (result) => answer({ result }),
  (error) => answer({ error: messageOf(error) }),
)

async function buildWorkbookPreview({
  filePath,
  maxRows,
  maxSheets,
}: WorkbookOrder): Promise<WorkbookPreview> {
  if (statSync(filePath).size > LARGEST_FILE) throw new Error('工作簿过大，无法预览')
  // For 100 rows this makes 111: those asked for, one with the headings and ten that may stand
  // empty above it.
  const sheetRows = maxRows + 1 + EMPTY_ROWS
  const { SheetNames: sheetNames, Sheets } = await readWorkbook(readFileSync(filePath), {
    sheetRows,
    sheets: Array.from({ length: maxSheets }, (_, index) => index),
    cellHTML: false,
    cellFormula: false,
  })
  const previewedSheetNames = sheetNames.slice(0, maxSheets).filter((name) => Sheets[name])
  const previews = previewedSheetNames.map((name) => [name, previewSheet(Sheets[name]!, maxRows)])
  return { sheetNames, previewedSheetNames, previewSheets: Object.fromEntries(previews) }
}

/** A small archive can hold a very large one, so its parts are unpacked here, each no further than it says. */
async function readWorkbook(bytes: Buffer, options: ParsingOptions): Promise<WorkBook> {
  if (bytes.readUInt16BE(0) !== 0x504b) return read(bytes, { ...options, type: 'buffer' })
  // Pictures are left out: the cells do not need them, and they would count towards the limit
  // below.
  const entries = readZipEntries(bytes).filter(
    ({ name, isDirectory }) => !isDirectory && !/\/media\//.test(name),
  )
  if (entries.reduce((total, { size }) => total + size, 0) > MOST_UNPACKED) {
    throw new Error('工作簿解压后过大，无法预览')
  }
  const parts = CFB.utils.cfb_new()
  for (const entry of entries) CFB.utils.cfb_add(parts, entry.name, await readEntryData(bytes, entry))
  return read(CFB.write(parts, { type: 'buffer', fileType: 'zip', compression: false }), {
    ...options,
    type: 'buffer',
  })
}

function previewSheet(sheet: WorkSheet, maxRows: number): SheetPreview {
  // Empty rows are kept so that an index here is the distance from the first row of the range;
  // rowCount relies on it.
  const rows = utils.sheet_to_json<string[]>(sheet, { header: 1, raw: false, defval: '', blankrows: true })
  const first = rows.findIndex((row) => row.some((cell) => String(cell).trim() !== ''))
  if (first < 0) return { columns: [], rowsPreview: [], rowCount: 0, truncated: false }
  const columns = columnsOf(rows[first]!)
  const rowsPreview = rows
    .slice(first + 1, first + 1 + maxRows)
    .map((row) => Object.fromEntries(columns.map(({ key }, index) => [key, row[index] ?? ''])))
  // Where sheetRows cut the sheet short, '!ref' spans what was read and '!fullref' the whole. For
  // A1:C501 with the headings in its third row, first is 2 and the count is 500 - 0 - 2 = 498.
  const { s, e } = utils.decode_range(sheet['!fullref'] ?? sheet['!ref'] ?? 'A1')
  const rowCount = Math.max(0, e.r - s.r - first)
  return { columns, rowsPreview, rowCount, truncated: rowCount > rowsPreview.length }
}

/** Named by their headings; a key stands for one column alone. */
function columnsOf(headings: readonly unknown[]): SheetPreview['columns'] {
  const taken = new Set<string>()
  return headings.map((heading, index) => {
    const label = String(heading ?? '').trim() || `column_${index + 1}`
    // The headings "Name", "" and "Name" get the keys Name, column_2 and Name_3; the third keeps
    // the label Name.
    const key = taken.has(label) ? `${label}_${index + 1}` : label
    taken.add(key)
    return { key, label }
  })
}
