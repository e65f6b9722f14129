import { z } from 'zod'
import { count, itemId, text, time } from './bodyFields.ts'

/** What saying something can lead to. */
export const SAY_ROUTES = Object.freeze(['task', 'answer', 'note'] as const)

/** The user's state at this moment, as a device or the workbench shows it. */
export const nowSchema = z.strictObject({
  protocol: z.int().min(1),
  asOf: time,
  /** Seconds for which it may be shown. */
  ttlSec: z.int().min(1),
  tier: z.enum(['needs_you', 'handled', 'working', 'quiet']),
  /** What the assistant's figure shows. */
  workState: z.enum(['error', 'waiting_you', 'happy', 'idle', 'thinking', 'quiet']),
  /** The figure looks at its user: something that needs them is still unseen. */
  gaze: z.boolean(),
  counts: z.strictObject({ needsYou: count, doing: count, handedBack: count, notes: count }),
  quietHours: z.boolean(),
  speakerNameShown: z.boolean(),
  line1: text,
  line2: text.nullable(),
  line2Target: z
    .discriminatedUnion('type', [
      z.strictObject({ type: z.literal('item'), itemId }),
      z.strictObject({ type: z.literal('stack') }),
      z.strictObject({ type: z.literal('notes') }),
    ])
    .nullable(),
  /** Only on the workbench: how its user can be reached away from it. */
  reach: z.enum(['body', 'mail', 'none']).optional(),
  /** Only on the workbench: the invitation to the phone app is due. */
  invite: z.literal(true).optional(),
  /** Only on devices: their user has never handed anything off. */
  newcomer: z.literal(true).optional(),
  starters: z
    .array(z.strictObject({ id: text, text, route: z.enum(SAY_ROUTES) }))
    .min(1)
    .max(3)
    .optional(),
})
export type Now = z.infer<typeof nowSchema>

/**
 * All that a device in a public place may read: what its figure does, and for how long. Nobody beside the user
 * learns from it what there is to do.
 */
export const publicNowSchema = nowSchema.pick({
  protocol: true,
  asOf: true,
  ttlSec: true,
  workState: true,
  gaze: true,
})
export type PublicNow = z.infer<typeof publicNowSchema>

export const PUBLIC_NOW_KEYS = Object.freeze(publicNowSchema.keyof().options)
