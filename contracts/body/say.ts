import { z } from 'zod'
import { itemId, text } from './bodyFields.ts'
import { SAY_LIMITS } from './bodyProtocol.ts'
import { SAY_ROUTES } from './now.ts'

/** Why the assistant can't answer at the moment. */
export const SAY_REASONS = Object.freeze([
  'login_expired',
  'ai_config_missing',
  'ai_config_invalid',
  'ai_auth_failed',
] as const)
export type SayReason = (typeof SAY_REASONS)[number]

const requestId = z.string().regex(/^[A-Za-z0-9_-]{8,64}$/)
const uploadId = z.string().regex(/^[A-Za-z0-9_-]{1,64}$/)

/** Something said to the assistant on a device; the id makes a repeated request the same one. */
export const sayRequestSchema = z
  .strictObject({
    requestId,
    text: z.string().max(SAY_LIMITS.textMax).default(''),
    attachments: z.array(uploadId).max(SAY_LIMITS.attachmentsMax).default([]),
    voice: z.strictObject({ uploadId }).nullable().default(null),
    /** The item that its user was looking at. */
    context: z.strictObject({ itemId }).nullable().default(null),
    /** One of the examples that "now" offered. */
    starter: z.string().min(1).max(100).optional(),
    via: z.literal('share').optional(),
  })
  .refine(({ text, attachments, voice, starter }) => text.trim() || attachments.length || voice || starter, {
    error: '什么都没有说',
  })
export type SayRequest = z.infer<typeof sayRequestSchema>

/** What became of it, in two lines. While it is pending nothing has been decided for good. */
export const sayResultSchema = z.strictObject({
  requestId,
  route: z.enum([...SAY_ROUTES, 'refused']).nullable(),
  itemId: itemId.nullable(),
  line1: text.nullable(),
  line2: text.nullable(),
  pending: z.boolean(),
  reason: z.enum(SAY_REASONS).optional(),
})
export type SayResult = z.infer<typeof sayResultSchema>
