import { z } from 'zod'
import { count, itemId, prefixedId, revision, text } from './bodyFields.ts'
import { ATTENTIONS } from './item.ts'

/** What wakes a device on its way through outside services: which item to fetch, and nothing of its content. */
export const envelopeSchema = z.strictObject({
  deliveryId: prefixedId('dlv'),
  bodyId: z.string().min(1).max(100),
  itemId,
  revision,
  attention: z.enum(ATTENTIONS),
  badge: count,
  /** Notices with the same key replace one another. */
  collapseKey: itemId,
})
export type WakeEnvelope = z.infer<typeof envelopeSchema>

export const ENVELOPE_KEYS = Object.freeze(envelopeSchema.keyof().options)

/** The words of a notice, which the woken device fetches from the instance itself. */
export const displaySchema = z.strictObject({
  itemId,
  revision,
  /** False when the matter was dealt with before the notice arrived. */
  current: z.boolean(),
  title: text,
  body: text,
  subtitle: text.nullable(),
  category: z.enum(['needs_you', 'handed_back', 'info']),
  threadId: itemId,
})
export type NoticeDisplay = z.infer<typeof displaySchema>
