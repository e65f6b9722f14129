/*
 * Gives a run the tools for reading PDF files. An explicit request, an input file, a file name in
 * the message or the word pdf each leads to the same exposure, which also brings the runtime pack
 * along. One list of extensions serves the file check, the name pattern and the keyword, so these
 * agree on what a document is. Guidance and reasons speak of PDF alone and would need new wording
 * if that list grew.
 */
import { DOCUMENT_EXTENSIONS } from '../../../base/fileKinds/readableFiles.ts'
import { defineIntent, toolsOf, whenPresent } from '../defineIntent.ts'
import { fileNamePattern, keywordPattern } from '../messagePatterns.ts'

/**
 * Finds a PDF by its declared type, even when the file name has no telling extension.
 */
export const DOCUMENT_MIME_TYPES = Object.freeze(['application/pdf'])

/**
 * Tool names and result codes such as ocr_required are plain text here, so renaming them in the
 * tools means changing this text too.
 */
const DOCUMENT_GUIDANCE = Object.freeze([
  'For PDF files, document MCP is available in this run. Use mcp__document__inspect_pdf first when PDF type is unknown, then mcp__document__extract_pdf_text or mcp__document__extract_pdf_markdown for bounded structured text. Do not use Read/cat/less/head/tail on PDF files, and do not install PDF parsing libraries as the first step. Do not switch to OCR just because raw PDF reading is blocked; switch to external OCR when document tools return ocr_required or file_is_image. If they return invalid_pdf, verify the real file type before choosing another approach.',
])

/** Reading PDF files. */
export const documentIntent = defineIntent({
  key: 'document',
  priority: 80,
  exposure: {
    mcpServer: 'document',
    toolPack: 'document',
    tools: toolsOf({ toolPack: 'document' }),
    // Has the tool that installs what reading may lack.
    alsoEnables: ['runtime'],
  },
  sources: {
    explicit: ['document', 'documents', 'pdf'],
    files: {
      extensions: DOCUMENT_EXTENSIONS,
      mimeTypes: DOCUMENT_MIME_TYPES,
      textPattern: fileNamePattern(DOCUMENT_EXTENSIONS),
    },
    fast: [
      {
        pattern: keywordPattern(['pdf']),
        matchedBy: 'message_pdf_keyword',
        reason: 'PDF file type mentioned in user message',
        extensions: DOCUMENT_EXTENSIONS,
      },
    ],
  },
  ratchet: { enabled: true },
  guidance: whenPresent(DOCUMENT_GUIDANCE),
  legacy: {
    matchedByAlias: {
      input_file: 'input_file_extension',
      input_file_mime: 'input_file_mime_type',
      referenced_file: 'referenced_file_extension',
    },
    reasons: {
      hint: 'document tool pack was recommended by a previous run',
      input_file: 'PDF file found in input files or attachments',
      input_file_mime: 'PDF file found in input files or attachments by MIME type',
      referenced_file: 'PDF file referenced in user message',
    },
    view: 'files',
    projection: { field: 'view' },
  },
})
