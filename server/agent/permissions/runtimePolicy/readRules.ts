/*
 * Decides whether a file read may go ahead and builds the refusal when it may not. judgeRead tests
 * for a PDF first and then for an image; null means that nothing speaks against the read. Both
 * refusals go through makeDecision with alwaysDeny set, so they deny even where the mode is
 * `warn`. pdfDecision also serves the shell rules, which hand it a whole command where judgeRead
 * hands it a path.
 */
import { classifyFileKind, fileExtension } from '../../../base/fileKinds/fileKinds.ts'
import type { PolicyMode } from './policyMode.ts'
import { INSPECT_DOCUMENT_TOOL, makeDecision, type PolicyHit } from './policyResult.ts'

export interface PolicyCircumstances {
  policyMode: PolicyMode
  spreadsheetMcpAvailable: boolean
  documentMcpAvailable: boolean
  /** Null as long as nobody knows, which never blocks anything. */
  modelSupportsVision: boolean | null
  ocrServerNames: readonly string[]
}

/**
 * Trimmed first, so `a.PDF ` with a trailing space counts, while `a.pdf.txt` does not.
 */
export const isPdfPath = (path: string) => /\.pdf$/i.test(path.trim())

/** Text in the form of an image is no image to a model. */
const isImagePath = (path: string) => classifyFileKind(path) === 'image' && fileExtension(path) !== '.svg'

export function judgeRead(path: string, given: PolicyCircumstances): PolicyHit | null {
  if (isPdfPath(path)) {
    const reason = 'Read is trying to load a PDF directly. Use document MCP PDF extraction instead.'
    return given.policyMode === 'off' ? null : pdfDecision(path, reason, given)
  }
  // The mode is not asked here: a model known to see no images is refused one even under `off`.
  return given.modelSupportsVision === false && isImagePath(path) ? imageDecision(path, given) : null
}

export function pdfDecision(command: string, reason: string, given: PolicyCircumstances): PolicyHit {
  const { documentMcpAvailable, policyMode } = given
  // The promise for the next turn rests on the rule id below, whose `pdf_` prefix
  // runtimeHintsFromPolicyResult turns into a hint for the document tools.
  const documentGuidance = documentMcpAvailable
    ? '请先用 mcp__document__inspect_pdf 检查 PDF，再用 mcp__document__extract_pdf_text 或 mcp__document__extract_pdf_markdown 提取内容。'
    : '本轮没有挂载 document 工具，下一轮会自动提供。本轮需要内容时，请用脚本把 PDF 转成文本后再读取，不要直接读取 PDF 原始字节。'
  return makeDecision(policyMode, {
    decision: 'deny',
    alwaysDeny: true,
    guardType: 'hard_guard',
    ruleId: 'pdf_direct_read',
    reason,
    guidance: `${documentGuidance}如果 document 工具已返回 file_is_image（文件实际是图片），请改用 OCR 工具读取；仅当 OCR 不可用且当前模型支持图片输入时，可先将文件复制为对应图片扩展名（如 .png）再用 Read 读取。`,
    recommendedTool: INSPECT_DOCUMENT_TOOL,
    command,
    documentMcpAvailable,
  })
}

/** An image stays in the history, where it makes every later request of such a model fail. */
function imageDecision(path: string, { ocrServerNames, policyMode }: PolicyCircumstances): PolicyHit {
  // With servers `ocr` and `scan` the advice names both, while recommendedTool takes the first, as
  // `mcp__ocr__*`.
  const advice =
    ocrServerNames.length > 0
      ? `请改用 OCR MCP（${ocrServerNames.join('、')}）的工具读取图片中的文字内容。`
      : '当前系统中未发现可用的 OCR MCP。请告知用户：需要安装/启用具备 OCR 能力的 MCP 服务，或在设置中切换支持视觉的模型后重试；不要尝试其他方式读取图片。'
  return makeDecision(policyMode, {
    decision: 'deny',
    alwaysDeny: true,
    guardType: 'hard_guard',
    ruleId: 'image_read_non_vision_model',
    reason: 'Read is trying to load an image, but the current model does not support image input.',
    guidance: `当前模型不支持图片输入，Read 图片会污染会话历史，导致本会话后续请求持续失败。${advice}`,
    recommendedTool: ocrServerNames[0] ? `mcp__${ocrServerNames[0]}__*` : 'OCR MCP',
    command: path,
    severity: 'high',
  })
}
