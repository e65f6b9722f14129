import { z } from 'zod'
import { recordOf } from '../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../base/environment.ts'
import type { MakeTools } from '../../../runs/index.ts'
import { createDeclareTool, createToolCallLog } from '../frame/toolCallLog.ts'
import { createPdfDocuments } from './pdf/pdfDocuments.ts'

const SERVER = 'document'

const filePath = z.string()
const extraction = {
  filePath,
  pages: z.array(z.number().int().min(1)).optional(),
  maxChars: z.number().int().min(1000).max(200_000).optional(),
}

const IMAGE_OR_BROKEN =
  'Returns file_is_image if the file is actually an image mislabeled as .pdf (use OCR instead), and invalid_pdf if the PDF cannot be parsed.'

/** Lets an agent read the PDF files of its workspace. */
export function createDocumentServer(env: Pick<Environment, 'log' | 'processes' | 'variables'>): MakeTools {
  const documents = createPdfDocuments(env)
  return (run) => {
    const { workspacePath } = run.scope
    const declare = createDeclareTool(SERVER, createToolCallLog(env.log, SERVER, run), {
      input: ({ filePath: path = null, pages, maxChars = null }) => ({
        filePath: path,
        pages: Array.isArray(pages) ? pages : null,
        maxChars,
      }),
      end: ({ extraction: found, pdf }) => ({
        resultSize: (recordOf(found).fullLength ?? recordOf(pdf).pageCount ?? null) as number | null,
      }),
    })
    return [
      declare(
        'inspect_pdf',
        `Inspect a PDF file in the current workspace. Returns page count, PDF type, layout signals, and whether OCR is required. Does not return PDF bytes or perform OCR. ${IMAGE_OR_BROKEN}`,
        { filePath },
        (input) => documents.inspectPdf({ ...input, workspacePath }),
      ),
      declare(
        'extract_pdf_text',
        `Extract bounded plain text from a text-based PDF file in the current workspace. If OCR is required, returns ocr_required and recommends an external OCR MCP service. ${IMAGE_OR_BROKEN}`,
        extraction,
        (input) => documents.extractPdfText({ ...input, workspacePath }),
      ),
      declare(
        'extract_pdf_markdown',
        `Extract bounded Markdown from a text-based PDF file in the current workspace, preserving page markers and basic structure where possible. If OCR is required, returns ocr_required and recommends an external OCR MCP service. ${IMAGE_OR_BROKEN}`,
        extraction,
        (input) => documents.extractPdfMarkdown({ ...input, workspacePath }),
      ),
    ]
  }
}
