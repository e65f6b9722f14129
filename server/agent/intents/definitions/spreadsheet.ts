/*
 * Work on tables is recognised here in three ways: by an explicit intent name, by a word in the
 * message, or by a file, whether attached or merely named in the text. One keyword pattern serves
 * both the explicit intent and the message, and one list of extensions serves both the files and
 * the names in the text, so a change to either affects two routes. A match brings the Excel tools
 * along with the runtime and artifact intents, and can carry over to a later run.
 */
import { SPREADSHEET_EXTENSIONS } from '../../../base/fileKinds/readableFiles.ts'
import { defineIntent, toolsOf, whenPresent } from '../defineIntent.ts'
import { fileNamePattern, keywordPattern } from '../messagePatterns.ts'

/**
 * The second way to know a file, beside its extension. Plain text tables are listed too, so comma-
 * and tab-separated files lead to the same tools as workbooks.
 */
export const SPREADSHEET_MIME_TYPES = Object.freeze([
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  'application/vnd.ms-excel',
  'application/vnd.ms-excel.sheet.macroenabled.12',
  'text/csv',
  'text/tab-separated-values',
])

/**
 * 清单, 报关, 导入, 导出 and 台账 are no such words: without one of these or a file they are about something else,
 * and 看看台账 is a question to the ledger.
 */
export const DIRECT_SPREADSHEET_INTENT_PATTERN = keywordPattern([
  'excel',
  'xlsx',
  'xlsm',
  'xls',
  'csv',
  'tsv',
  'spreadsheet',
  'workbook',
  'sheet',
  '表格',
  '工作簿',
])

/**
 * The order of the steps matters because writing creates a missing target sheet. Writing to
 * "Orders" straight after creating the workbook would leave two sheets, a blank "Sheet1" and
 * "Orders"; renaming first leaves one, which the data then fills.
 */
const SPREADSHEET_GUIDANCE = Object.freeze([
  'For Excel workbooks, mcp__excel__create_workbook always creates a default sheet named "Sheet1". Never leave that blank default sheet in a delivered file. Do not call mcp__excel__create_worksheet after creating a workbook: mcp__excel__write_data_to_excel creates the target sheet on demand. Preferred flow: create_workbook, then rename_worksheet from "Sheet1" to the real sheet name, then write_data_to_excel into it. If a separate named sheet already holds the data, call mcp__excel__delete_worksheet on the unused "Sheet1" before handing the file over. Before delivering, call mcp__excel__get_workbook_metadata and confirm the first sheet is a real data sheet and no empty sheet remains.',
])

/** Reading and writing workbooks and tables in text files. */
export const spreadsheetIntent = defineIntent({
  key: 'spreadsheet',
  priority: 90,
  exposure: {
    mcpServer: 'excel',
    toolPack: 'spreadsheet',
    tools: toolsOf({ toolPack: 'spreadsheet' }),
    // The office runtime has to be installed first, and the result is often published.
    alsoEnables: ['runtime', 'artifact'],
  },
  sources: {
    explicit: ['spreadsheet', 'excel', 'workbook', 'customs'],
    explicitPatterns: [DIRECT_SPREADSHEET_INTENT_PATTERN],
    files: {
      extensions: SPREADSHEET_EXTENSIONS,
      mimeTypes: SPREADSHEET_MIME_TYPES,
      textPattern: fileNamePattern(SPREADSHEET_EXTENSIONS),
    },
    fast: [DIRECT_SPREADSHEET_INTENT_PATTERN],
  },
  ratchet: { enabled: true },
  guidance: whenPresent(SPREADSHEET_GUIDANCE),
  legacy: {
    matchedByAlias: {
      input_file: 'input_file_extension',
      input_file_mime: 'input_file_mime_type',
      referenced_file: 'referenced_file_extension',
      fast_pattern: 'message_keyword',
    },
    reasons: {
      hint: 'spreadsheet tool pack was recommended by a previous run',
      input_file: 'spreadsheet file found in input files or attachments',
      referenced_file: 'spreadsheet file referenced in user message',
      fast: 'spreadsheet keyword found in user message',
    },
    view: 'files',
    projection: { field: 'view' },
  },
})
