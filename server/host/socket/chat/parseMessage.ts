import { z } from 'zod'
import { AppError } from '../../../base/errors.ts'

/** What a page sends is taken apart once, here; the page is told what doesn't fit. */
export function parseMessage<Schema extends z.ZodType>(schema: Schema, message: unknown): z.infer<Schema> {
  const parsed = schema.safeParse(message ?? {})
  if (parsed.success) return parsed.data
  const details = { problems: z.prettifyError(parsed.error) }
  const fields = [...new Set(parsed.error.issues.map(({ path }) => path.join('.')))].filter(Boolean)
  const text = `收到的消息不完整或格式不对：${fields.join('、') || '内容'}`
  throw new AppError('INVALID_MESSAGE', text, { statusCode: 400, details })
}
