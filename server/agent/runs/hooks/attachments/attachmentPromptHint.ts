import { buildInjectedPromptSuffix } from '../../../../../contracts/conversation/injectedPromptContext.ts'
import { fieldsOf } from '../../request/fieldsOf.ts'
import { extractImageReferenceValue } from './imageReferences.ts'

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
