import { createHash } from 'node:crypto'
import { open, realpath, stat } from 'node:fs/promises'
import { isAbsolute, join, relative, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { listOf, parseJson, recordOf } from '../../../../../base/data/jsonValues.ts'
import type { Environment } from '../../../../../base/environment.ts'
import { fileExtension } from '../../../../../base/fileKinds/fileKinds.ts'
import { sniffFileMimeType } from '../../../../../base/fileKinds/sniffMimeType.ts'
import { writeFileAtomic } from '../../../../../base/files/atomicFile.ts'
import { isPathInside, isRealPathInside } from '../../../../../base/files/pathInside.ts'
import { firstCharacters } from '../../../../../base/text/clipText.ts'
import type { PdfAnswer, PdfClassification, PdfOrder, PdfReading } from './pdfProgram.ts'

interface Asked {
  workspacePath: string
  filePath: string
  /** Counted from 1. */
  pages?: readonly number[] | undefined
  maxChars?: number | undefined
}

interface PdfFile {
  workspaceRoot: string
  absolutePath: string
  file: { path: string; sizeBytes: number; contentKind: string; contentMimeType: string | null }
}

/**
 * Reads the PDF files of a workspace. What an agent has to do otherwise is answered and no error: a picture under the
 * wrong name, a scan, a file that nobody can read.
 */
export interface PdfDocuments {
  inspectPdf(asked: Pick<Asked, 'workspacePath' | 'filePath'>): Promise<object>
  extractPdfText(asked: Asked): Promise<object>
  extractPdfMarkdown(asked: Asked): Promise<object>
}

const PROGRAM = fileURLToPath(new URL('./pdfProgram.ts', import.meta.url))
const MAX_PDF_BYTES = 100 * 1024 * 1024
const LIMIT_MS = 60_000
const MOST_TEXT_BYTES = 64 * 1024 * 1024
const DEFAULT_MAX_CHARS = 40_000
const CACHE_DIR = '.cache/documents'

const OCR_REQUIRED =
  '该 PDF 的部分或全部页面是图片型内容，当前 document 工具不内置 OCR。优先使用已挂载的 OCR MCP 工具；若当前没有可用的 OCR 工具，可把需要的页面渲染为 PNG 后用 Read 查看（当前模型不支持图片输入时宿主会拦截并说明）。不要自行安装 OCR 库；以上都不可行时，告诉用户需要启用 OCR 服务。'

export function createPdfDocuments(
  { processes, variables }: Pick<Environment, 'processes' | 'variables'>,
  { limitMs = LIMIT_MS } = {},
): PdfDocuments {
  /** In a program of its own: a document can be made so that reading it takes for ever. */
  async function read({ absolutePath }: PdfFile, order: PdfOrder): Promise<PdfAnswer> {
    const file = await open(absolutePath)
    try {
      const { stdout, timedOut, truncated } = await processes.run(
        process.execPath,
        [PROGRAM, JSON.stringify(order)],
        {
          stdio: [file.fd, 'pipe', 'pipe'],
          timeoutMs: limitMs,
          maxOutputBytes: MOST_TEXT_BYTES,
          // The desktop application's own executable is a plain Node.js only with it.
          variables: { ELECTRON_RUN_AS_NODE: variables.ELECTRON_RUN_AS_NODE },
        },
      )
      if (timedOut) return { error: `解析超过 ${Math.round(limitMs / 1000)} 秒，已中止` }
      if (truncated) return { error: '文字内容过多' }
      return (parseJson(stdout.toString()) as PdfAnswer | undefined) ?? { error: '解析程序异常退出' }
    } finally {
      await file.close()
    }
  }

  async function extract(format: 'text' | 'markdown', asked: Asked): Promise<object> {
    const operation = `extract_pdf_${format}`
    const pdf = await resolvePdfPath(asked)
    const pages = normalizePageList(asked.pages)
    const startedAt = Date.now()
    const answer = isImage(pdf) ? null : await read(pdf, { want: format, pages })
    if (!answer) return fileIsImage(pdf, operation)
    if ('error' in answer) return invalidPdf(pdf, operation, answer.error)
    const { classification, text, parser } = answer.reading
    const summary = format === 'markdown' ? describeLayout(answer.reading) : describe(classification)
    const needed = selectedOcrPages(classification, pages)
    if (needed.length > 0) {
      return {
        ok: false,
        reason: 'ocr_required',
        message: OCR_REQUIRED,
        file: pdf.file,
        pdf: summary,
        operation,
        ocr: { required: true, pageNumberBase: 1, pagesNeedingOcr: needed.map(toNumber) },
        recommendedCapability: { toolPack: 'ocr', mcpServer: 'external', required: true },
      }
    }
    const shown = firstCharacters(text, asked.maxChars ?? DEFAULT_MAX_CHARS)
    const extraction = {
      format,
      text: shown,
      truncated: shown.length < text.length,
      omittedChars: text.length - shown.length,
      fullLength: text.length,
      cachePath: text === '' ? null : await keepWhole(pdf, format, text),
      pageNumberBase: 1,
      pages: pages ? pages.map(toNumber) : null,
    }
    return { ok: true, file: pdf.file, pdf: summary, parser, extraction, durationMs: Date.now() - startedAt }
  }

  return {
    async inspectPdf(asked) {
      const operation = 'inspect_pdf'
      const pdf = await resolvePdfPath(asked)
      if (isImage(pdf)) return fileIsImage(pdf, operation)
      const startedAt = Date.now()
      const answer = await read(pdf, { want: 'inspect', pages: null })
      if ('error' in answer) return invalidPdf(pdf, operation, answer.error)
      const { classification, parser } = answer.reading
      const { pageCount, pagesNeedingOcr } = classification
      const ocrRequired = pagesNeedingOcr.length > 0
      return {
        ok: true,
        file: pdf.file,
        pdf: describeLayout(answer.reading),
        parser,
        support: {
          nativeTextExtraction: pagesNeedingOcr.length < pageCount,
          ocrRequired,
          unsupportedReason: ocrRequired ? 'ocr_required_for_some_pages' : null,
        },
        durationMs: Date.now() - startedAt,
      }
    },
    extractPdfText: (asked) => extract('text', asked),
    extractPdfMarkdown: (asked) => extract('markdown', asked),
  }
}

/** The file that a path really leads to, which has to lie in the workspace. */
async function resolvePdfPath({
  workspacePath,
  filePath,
}: Pick<Asked, 'workspacePath' | 'filePath'>): Promise<PdfFile> {
  const workspaceRoot = await realpath(workspacePath).catch(() => {
    throw new Error('Workspace path does not exist or cannot be resolved')
  })
  const given = filePath.trim()
  if (given === '') throw new Error('filePath is required')
  const absolutePath = await realpath(isAbsolute(given) ? given : join(workspaceRoot, given)).catch(
    () => null,
  )
  if (absolutePath === null || !isPathInside(workspaceRoot, absolutePath)) {
    throw new Error('PDF file is outside the current workspace or cannot be resolved')
  }
  const status = await stat(absolutePath)
  const { size } = status
  if (!status.isFile()) throw new Error('PDF path is not a file')
  if (size > MAX_PDF_BYTES) throw new Error(`PDF file exceeds max supported size: ${MAX_PDF_BYTES} bytes`)
  const type = await sniffFileMimeType(absolutePath).catch(() => null)
  const contentKind = type === 'application/pdf' ? 'pdf' : type?.startsWith('image/') ? 'image' : 'unknown'
  if (fileExtension(absolutePath) !== '.pdf' && contentKind !== 'pdf') {
    throw new Error('Only PDF files are supported by document PDF tools')
  }
  const path = relative(workspaceRoot, absolutePath).split(sep).join('/')
  const contentMimeType = contentKind === 'unknown' ? null : type
  return { workspaceRoot, absolutePath, file: { path, sizeBytes: size, contentKind, contentMimeType } }
}

const isImage = ({ file }: PdfFile) => file.contentKind === 'image'

const toNumber = (page: number) => page + 1

/** In the order asked for, each once; null for the whole document. */
function normalizePageList(pages: Asked['pages']): number[] | null {
  const numbers = new Set((pages ?? []).filter((page) => Number.isInteger(page) && page > 0))
  return numbers.size > 0 ? [...numbers].map((page) => page - 1) : null
}

const selectedOcrPages = ({ pageCount, pagesNeedingOcr }: PdfClassification, pages: number[] | null) =>
  (pages ?? Array.from({ length: pageCount }, (_, page) => page)).filter((page) =>
    pagesNeedingOcr.includes(page),
  )

const describe = ({ pagesNeedingOcr, ...classification }: PdfClassification) => ({
  ...classification,
  pageNumberBase: 1,
  pagesNeedingOcr: pagesNeedingOcr.map(toNumber),
})

function describeLayout({ classification, detection }: PdfReading): object {
  const { isComplex, isComplexLayout, pagesWithTables, pagesWithColumns, hasEncodingIssues, warning } =
    recordOf(detection)
  return {
    ...describe(classification),
    isComplexLayout: (isComplex ?? isComplexLayout) === true,
    pagesWithTables: listOf(pagesWithTables),
    pagesWithColumns: listOf(pagesWithColumns),
    hasEncodingIssues: hasEncodingIssues === true,
    ...(warning !== undefined && { warning }),
  }
}

/** Where the agent reads on after what it was shown. */
async function keepWhole({ workspaceRoot, file }: PdfFile, format: string, text: string): Promise<string> {
  const name = createHash('sha256').update([file.path, format, text].join('\0')).digest('hex').slice(0, 32)
  const cachePath = `${CACHE_DIR}/${name}.${format === 'markdown' ? 'md' : 'txt'}`
  const target = join(workspaceRoot, cachePath)
  if (!(await isRealPathInside(workspaceRoot, target))) {
    throw new Error(`${CACHE_DIR} leads out of the workspace`)
  }
  await writeFileAtomic(target, text)
  return cachePath
}

function fileIsImage({ file }: PdfFile, operation: string): object {
  const actualMimeType = file.contentMimeType
  return {
    ok: false,
    reason: 'file_is_image',
    message: `该文件实际是图片（检测到 ${actualMimeType}），扩展名被误标为 .pdf。document PDF 工具无法处理图片：请改用具备 OCR 能力的 MCP 工具读取图片内容；若当前模型支持图片输入，也可将图片直接交给模型识别。不要继续对该文件使用 document PDF 工具。`,
    actualMimeType,
    file,
    operation,
    recommendedCapability: { toolPack: 'ocr', mcpServer: 'external', required: false },
  }
}

function invalidPdf({ file }: PdfFile, operation: string, detail: string | null): object {
  return {
    ok: false,
    reason: 'invalid_pdf',
    message: `无法解析该 PDF 文件，文件可能已损坏或不是标准 PDF${detail ? `（${detail}）` : ''}。请先用 file 命令确认文件真实类型：如果实际是图片，请改用 OCR 工具读取；如果确认文件损坏，请提示用户重新提供文件。`,
    detail,
    file,
    operation,
  }
}
