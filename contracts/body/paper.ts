import { z } from 'zod'
import { count, prefixedId, text } from './bodyFields.ts'

/** One-time hints under a result page: correct it by voice, share to the assistant, add a widget. */
export const TIP_KINDS = Object.freeze(['amend', 'share', 'widget'] as const)
export type TipKind = (typeof TIP_KINDS)[number]

const block = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('paragraph'), text }),
  z.strictObject({ type: z.literal('bullets'), items: z.array(text) }),
  z.strictObject({
    type: z.literal('file'),
    fileId: prefixedId('fil'),
    name: text,
    mime: text,
    bytes: count,
    preview: z.boolean(),
  }),
])
export type PaperBlock = z.infer<typeof block>

const blocks = z.array(block).max(200)

/** The page of an item. */
export const paperSchema = z.strictObject({
  byline: text,
  title: text,
  gist: text.nullable(),
  blocks,
  /** No page names one yet. */
  source: z.null(),
  followUps: z.array(z.strictObject({ id: text, question: text, blocks, done: z.boolean() })).max(50),
  canAskMore: z.boolean(),
  tip: z.strictObject({ kind: z.enum(TIP_KINDS), text }).optional(),
})
export type Paper = z.infer<typeof paperSchema>
