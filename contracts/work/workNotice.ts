import { z } from 'zod'

export const WORK_NOTICE_TYPES = Object.freeze([
  'claim',
  'revision',
  'pause',
  'location',
  'handoff_confirm',
  'takeover_failed',
] as const)
export type WorkNoticeType = (typeof WORK_NOTICE_TYPES)[number]

/** A card by which the assistant tells, in the conversation concerned, what changed about a delegated work. */
export const workNoticeSchema = z.object({
  version: z.literal(1),
  type: z.enum(WORK_NOTICE_TYPES),
  workId: z.string().nullable(),
  title: z.string().nullable(),
  lines: z.array(z.string()),
  actions: z.array(z.object({ kind: z.string(), label: z.string(), ref: z.string() })).optional(),
  draftId: z.string().optional(),
  /** How a hand-off ended; only in what is shown, for the stored card never changes. */
  settled: z.string().nullish(),
})
export type WorkNotice = z.infer<typeof workNoticeSchema>
