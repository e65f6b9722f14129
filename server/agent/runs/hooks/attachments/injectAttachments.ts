/*
 * Decides whether the pictures of the current turn go into a tool's input, and into which field.
 * The references are drawn from the attachments first, then the input's own fields and the words
 * known of the tool settle the matter. The result is a new object, so the caller must use the
 * returned input.
 */
import { toToolInput } from '../../../permissions/approval/toolInput.ts'
import {
  extractImageReferenceValue,
  hasReferenceImages,
  MEDIA_ARRAY_FIELDS,
  MEDIA_SINGLE_FIELDS,
} from './imageReferences.ts'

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
/**
 * The s flag lets the match run across line breaks, since a description may have several lines.
 */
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
  // An empty field that the model has already named is filled in preference to adding one. For {
  // image: '' } the first reference goes into image and imageCount is 1; for {} they all go into
  // images.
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
  // A usable picture ends the matter before the field test, which would otherwise overwrite it.
  if (hasReferenceImages(input)) return false
  // A picture field is proof enough, so the words are not consulted.
  if (findMediaField(input)) return true
  const { displayName, title, description, serverName } = tool
  const text = [toolName, displayName, title, description, serverName].filter(Boolean).join(' ').toLowerCase()
  const speaksOf = (hints: readonly string[]) => hints.some((hint) => text.includes(hint))
  // Both kinds of hint are needed: mcp__art__edit_image has image and edit, while a tool that
  // merely lists pictures has no task word.
  if (!speaksOf(GENERATIVE_MEDIA_HINTS) || !speaksOf(REFERENCE_TASK_HINTS)) return false
  const isMcpTool = !!serverName || text.includes('mcp') || text.includes('__')
  return isMcpTool || WORKS_FROM_PICTURES.test(text) || !speaksOf(NON_MEDIA_TOOL_HINTS)
}
