/*
 * Fits an inline payload to the way it will be drawn and lays it out in the fields of an envelope.
 * coerceDataForPrimitive has to run before contentFor, which takes the shape for granted and
 * checks little itself. A payload that fits neither directly nor after one unwrapping ends in an
 * error with status 400 that names the expected and the received shape.
 */
import { isJsonObject, type JsonRecord, listOf, textOf } from '../../../base/data/jsonValues.ts'
import { AppError } from '../../../base/errors.ts'

const DATA_SHAPE_ERROR_CODE = 'INVALID_DATA_SHAPE'

interface Column extends JsonRecord {
  key: string
  label: string
}

/**
 * These are the types whose payload must be a string. The order of fields is the order of
 * preference: a report with both content and markdown is taken from markdown.
 */
const EXPECTED: Readonly<Record<string, { fields: readonly string[]; words: string }>> = {
  report: { fields: ['markdown', 'content', 'text'], words: 'a Markdown string' },
  html: { fields: ['html'], words: 'a complete self-contained HTML string' },
}

/** The payload as the primitive needs it. One wrapping too many is taken off, and `unwrapped` names it. */
export function coerceDataForPrimitive(type: string, data: unknown): { data: unknown; unwrapped?: string } {
  if (type === 'table') {
    const isTable =
      Array.isArray(data) || (isJsonObject(data) && (Array.isArray(data.rows) || Array.isArray(data.columns)))
    if (isTable) return { data }
    throw dataShapeError(type, '{columns, rows} or an array of row objects', data)
  }
  // Types without an entry pass unchecked, and so does a string for those that have one.
  const expected = EXPECTED[type]
  if (!expected || typeof data === 'string') return { data }
  // The search yields the field's name and not its text, so an empty string is unwrapped as well.
  // For a report, {content: "# Hi", author: "x"} gives "# Hi" with unwrapped "content", and author
  // is dropped.
  const unwrapped = isJsonObject(data) && expected.fields.find((field) => typeof data[field] === 'string')
  if (unwrapped) return { data: (data as JsonRecord)[unwrapped], unwrapped }
  throw dataShapeError(type, expected.words, data)
}

function dataShapeError(primitive: string, expected: string, data: unknown): AppError {
  // The type in details is what the gateway's catch reads for its issue record.
  return new AppError(
    DATA_SHAPE_ERROR_CODE,
    `create_artifact [${DATA_SHAPE_ERROR_CODE}]: preferredPrimitive='${primitive}' needs source.data to be ${expected}, but received ${describeDataShape(data)}. Re-call with the correct shape — do not wrap the payload in another object.`,
    { statusCode: 400, details: { primitive } },
  )
}

function describeDataShape(data: unknown): string {
  // Null and arrays are tested first because typeof calls both "object". For objects the message
  // lists the keys and none of the values.
  if (data === null) return 'null'
  if (Array.isArray(data)) return `an array of ${data.length} items`
  if (isJsonObject(data)) return `object with keys [${Object.keys(data).join(', ')}]`
  return `a ${typeof data}`
}

/** What the envelope holds of a payload, by how it is drawn. */
export function contentFor(type: string, data: unknown): JsonRecord {
  if (type === 'report') return { data: { markdown: data }, preview: { fallbackMarkdown: data } }
  if (type === 'html') return { spec: { html: data } }
  if (type === 'table' || (type === 'spreadsheet' && Array.isArray(data))) {
    // A bare array is treated as the rows. Other keys of an object stay in data, but a rowCount
    // among them is replaced by the real length: [{a: 1}, {a: 2}] gives two rows, one column "a"
    // and rowCount 2.
    const { rows = [], columns = [], ...rest } = (Array.isArray(data) ? { rows: data } : data) as JsonRecord
    const list = listOf(rows)
    return {
      data: { ...rest, rows: list, columns: normalizeTableColumns(list, columns), rowCount: list.length },
    }
  }
  // The envelope's data must be a record, so a bare value is wrapped: 42 becomes {value: 42}.
  return { data: isJsonObject(data) ? data : { value: data } }
}

export function normalizeTableColumns(rows: readonly unknown[], columns: unknown): Column[] {
  // An empty list counts as no columns and falls through to the keys of the first row that is an
  // object; keys that first turn up in later rows get no column. A nameless second column becomes
  // "column_2".
  if (Array.isArray(columns) && columns.length > 0) {
    return columns.map((column: unknown, index) => {
      if (!isJsonObject(column)) return { key: String(column), label: String(column) }
      const key = textOf(column.key) || textOf(column.id) || textOf(column.name) || `column_${index + 1}`
      return { ...column, key, label: textOf(column.label) || textOf(column.title) || key }
    })
  }
  return Object.keys(rows.find(isJsonObject) ?? {}).map((key) => ({ key, label: key }))
}
