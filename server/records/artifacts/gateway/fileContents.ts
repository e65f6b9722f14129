import { createReadStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { lookup } from 'mime-types'
import type { JsonRecord } from '../../../base/data/jsonValues.ts'
import { fileExtension } from '../../../base/fileKinds/fileKinds.ts'
import { inferPrimitiveFromExtension } from '../../deliveries/reads/envelopes.ts'

/** Shown as what they are also when a plain file card is asked for: nobody wants a picture's name. */
const FILE_PRIMITIVE_UPGRADES = ['image', 'pdf-preview', 'spreadsheet', 'html']

export function inferPrimitiveFromFile(path: string, preferred: string): string {
  const own = inferPrimitiveFromExtension(path)
  if (preferred === 'file') return FILE_PRIMITIVE_UPGRADES.includes(own) ? own : 'file'
  return preferred === 'auto' ? own : preferred
}

export const inferMimeType = (path: string): string =>
  fileExtension(path) === '.xlsm'
    ? 'application/vnd.ms-excel.sheet.macroEnabled.12'
    : lookup(path) || 'application/octet-stream'

/** The beginning of a text file. */
export async function readFilePreview(path: string, maxBytes: number): Promise<string> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(maxBytes), 0, maxBytes, 0)
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}

/** The lines of a text file, also of one too large to be read at once. */
export async function countTextRows(path: string): Promise<number> {
  let rows = 0
  let last = 0x0a
  for await (const chunk of createReadStream(path) as AsyncIterable<Buffer>) {
    for (const byte of chunk) if (byte === 0x0a) rows++
    last = chunk.at(-1) ?? last
  }
  return last === 0x0a ? rows : rows + 1
}

/** The cells of one line; two quotes within a quoted one mean one. */
export function splitDelimitedLine(line: string, delimiter: string): string[] {
  const cells = ['']
  let isQuoted = false
  for (let at = 0; at < line.length; at++) {
    const character = line[at]!
    if (character === '"') {
      if (isQuoted && line[at + 1] === '"') {
        cells[cells.length - 1] += '"'
        at++
      } else isQuoted = !isQuoted
    } else if (character === delimiter && !isQuoted) cells.push('')
    else cells[cells.length - 1] += character
  }
  return cells
}

/** The first rows of a table in text form, by the names in its first line. */
export function parseDelimitedPreview(
  text: string,
  delimiter: string,
  maxRows: number,
): { columns: { key: string; label: string }[]; rows: JsonRecord[] } {
  const lines = text.split(/\r?\n/).filter((line) => line.trim() !== '')
  const [first, ...rest] = lines
  if (first === undefined) return { columns: [], rows: [] }
  const headers = splitDelimitedLine(first.replace(/^\uFEFF/, ''), delimiter).map(
    (header, index) => header.trim() || `column_${index + 1}`,
  )
  return {
    columns: headers.map((key) => ({ key, label: key })),
    rows: rest.slice(0, maxRows).map((line) => {
      const cells = splitDelimitedLine(line, delimiter)
      return Object.fromEntries(headers.map((header, index) => [header, cells[index] ?? '']))
    }),
  }
}
