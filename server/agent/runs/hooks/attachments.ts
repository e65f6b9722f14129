import { buildInjectedPromptSuffix } from '../../../../contracts/conversation/injectedPromptContext.ts'
import { isRecord } from '../../../../contracts/isRecord.ts'
import { textOf } from '../../../base/data/jsonValues.ts'
import { toToolInput } from '../../permissions/approval/toolInput.ts'
import { fieldsOf } from '../request/fieldsOf.ts'

/** What is known of a tool beside its name. */
export interface ToolDescription {
  displayName?: string
  title?: string
  description?: string
  serverName?: string
}

export interface Injection {
  input: Record<string, unknown>
  injected: boolean
  imageCount: number
  field: string | null
}

const GENERATIVE_MEDIA_HINTS = [
  ...['image', 'images', 'img', 'photo', 'picture', 'media', 'video'],
  ...['图像', '图片', '照片', '视频', '媒体'],
]

const REFERENCE_TASK_HINTS = [
  ...['reference', 'references', 'image-to-image', 'image_to_image', 'img2img', 'i2i'],
  ...['edit', 'variation', 'transform', 'compose', 'blend', 'style transfer', 'inpaint', 'outpaint'],
  ...['to-video', 'image-to-video', 'image_to_video'],
  ...['参考', '图生图', '图生视频', '改图', '编辑', '变体', '融合', '重绘'],
]

const NON_MEDIA_TOOL_HINTS = [
  ...['read', 'write', 'file', 'shell', 'bash', 'terminal', 'database', 'query', 'search'],
  ...['读取', '写入', '文件', '终端', '数据库', '搜索'],
]

const PICTURE = 'image|img|photo|picture|video'
const WORKS_FROM_PICTURES = new RegExp(
  `(${PICTURE}).*(to|2|edit|variation|reference)|(reference|edit|variation).*(${PICTURE})`,
  's',
)

/**
 * Gives a tool that makes or changes pictures the ones that the user has just uploaded: models often call it
 * without them. An input that names a usable picture itself stays as it is.
 */
export function injectMediaAttachmentsIntoToolInput({
  toolName,
  input: given,
  toolOptions = {},
  attachments,
}: {
  toolName: string
  input: unknown
  toolOptions?: ToolDescription
  /** Those of the current turn. */
  attachments: unknown
}): Injection {
  const input = toToolInput(given)
  const references = Array.isArray(attachments)
    ? attachments.map(extractImageReferenceValue).filter(Boolean)
    : []
  if (references.length === 0 || !shouldInject(toolName, input, toolOptions)) {
    return { input, injected: false, imageCount: 0, field: null }
  }
  const field = findMediaField(input) ?? 'images'
  const isSingle = MEDIA_SINGLE_FIELDS.includes(field)
  return {
    input: { ...input, [field]: isSingle ? references[0] : references },
    injected: true,
    imageCount: isSingle ? 1 : references.length,
    field,
  }
}

const findMediaField = (input: object) =>
  [...MEDIA_ARRAY_FIELDS, ...MEDIA_SINGLE_FIELDS].find((field) => Object.hasOwn(input, field))

function shouldInject(toolName: string, input: Record<string, unknown>, tool: ToolDescription): boolean {
  if (hasReferenceImages(input)) return false
  if (findMediaField(input)) return true
  const { displayName, title, description, serverName } = tool
  const text = [toolName, displayName, title, description, serverName].filter(Boolean).join(' ').toLowerCase()
  const speaksOf = (hints: readonly string[]) => hints.some((hint) => text.includes(hint))
  if (!speaksOf(GENERATIVE_MEDIA_HINTS) || !speaksOf(REFERENCE_TASK_HINTS)) return false
  const isMcpTool = !!serverName || text.includes('mcp') || text.includes('__')
  return isMcpTool || WORKS_FROM_PICTURES.test(text) || !speaksOf(NON_MEDIA_TOOL_HINTS)
}

/**
 * Tells the model which pictures came with the user's words. Those in the workspace are named by their paths; the
 * others apart from them, or the model would look for files that don't exist.
 */
export function appendMediaAttachmentPromptHint(prompt: string, attachments: unknown): string {
  const saved: string[] = []
  const referenceOnly: string[] = []
  for (const [index, attachment] of (Array.isArray(attachments) ? attachments : []).entries()) {
    if (!extractImageReferenceValue(attachment)) continue
    const { path, name } = fieldsOf(attachment)
    if (isText(path)) saved.push(path.trim())
    else referenceOnly.push(isText(name) ? name.trim() : `参考图 ${index + 1}`)
  }
  const count = saved.length + referenceOnly.length
  if (count === 0) return prompt

  const lines = ['---', `本轮用户上传了 ${count} 张图片。`]
  if (saved.length > 0) {
    const paths = saved.map((path) => `\`${path}\``).join('、')
    lines.push(
      `其中 ${saved.length} 张已保存到工作区：${paths}（路径相对工作区根目录）。`,
      '需要读取图片里的文字或内容时，直接按这些路径处理；当前模型不支持图片输入时，改用 OCR 工具读取该路径。',
    )
  }
  if (referenceOnly.length > 0) {
    const names = referenceOnly.join('、')
    lines.push(
      `另有 ${referenceOnly.length} 张仅作为参考图传入（${names}），工作区内没有对应文件，不要按名称在文件系统中查找。`,
    )
  }
  lines.push(
    '如果调用任何 MCP 图片/视频生成、编辑、图生图或图生视频工具，请按照该工具 schema 使用这些图片作为参考图；如果工具调用缺少常见图片参数，系统会尽量自动注入。',
  )
  return prompt.trim() + buildInjectedPromptSuffix(lines.join('\n'))
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** Where a record that stands for a picture may say where it is, the bytes themselves first. */
const REFERENCE_FIELDS = [
  ...['data', 'url', 'href', 'src', 'imageUrl', 'image_url'],
  ...['localPath', 'path'],
]

/** The fields in which tools take their pictures, each way in the order in which they are looked for. */
export const MEDIA_ARRAY_FIELDS: readonly string[] = Object.freeze([
  ...['images', 'referenceImages', 'reference_images', 'inputImages', 'input_images'],
  ...['sourceImages', 'source_images', 'imageUrls', 'image_urls', 'mediaUrls', 'media_urls'],
])
export const MEDIA_SINGLE_FIELDS: readonly string[] = Object.freeze([
  ...['image', 'referenceImage', 'reference_image', 'inputImage', 'input_image'],
  ...['sourceImage', 'source_image', 'imageUrl', 'image_url', 'initImage', 'init_image'],
])

const DATA_URL = /^data:[^,;]+(;base64)?,/i
const ADDRESS = /^(https?|file):\/\//i

/** Empty for anything that names no picture. */
export function extractImageReferenceValue(attachment: unknown): string {
  const texts = isRecord(attachment) ? REFERENCE_FIELDS.map((field) => attachment[field]) : [attachment]
  return texts.map(textOf).find(Boolean) ?? ''
}

/** The name of a file alone finds nothing. */
export function isUsableImageReference(reference: string): boolean {
  return DATA_URL.test(reference) || ADDRESS.test(reference) || /[\\/]/.test(reference)
}

/** Whether a tool's input already carries a picture to work from. */
export function hasReferenceImages(input: Readonly<Record<string, unknown>>): boolean {
  const given = [...MEDIA_ARRAY_FIELDS, ...MEDIA_SINGLE_FIELDS].flatMap((field) => input[field])
  return given.some((image) => isUsableImageReference(extractImageReferenceValue(image)))
}
