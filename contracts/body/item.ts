import { z } from 'zod'
import { count, itemId, revision, text, time } from './bodyFields.ts'
import { BRAKES } from './bodyProtocol.ts'
import { FILE_KINDS } from './fileKindOf.ts'
import { paperSchema } from './paper.ts'

/** Something that concerns the user: a delegated work, a decision, a turn, an answer or a routine's run. */
export const ITEM_KINDS = Object.freeze(['work', 'decision', 'turn', 'answer', 'routine'] as const)
export type ItemKind = (typeof ITEM_KINDS)[number]

export const PHASES = Object.freeze(['doing', 'waiting', 'closed'] as const)
export type ItemPhase = (typeof PHASES)[number]

/** How a closed item ended; "done_review" asks its user to look it over. */
export const OUTCOMES = Object.freeze(['done', 'done_review', 'failed', 'cancelled', 'expired'] as const)
export type ItemOutcome = (typeof OUTCOMES)[number]

export const ATTENTIONS = Object.freeze(['none', 'needed'] as const)
export type Attention = (typeof ATTENTIONS)[number]

export const WAITING_FOR = Object.freeze(['decision', 'material'] as const)
export type WaitingFor = (typeof WAITING_FOR)[number]

const fields = z.strictObject({
  itemId,
  kind: z.enum(ITEM_KINDS),
  revision,
  /** Grows with every change that a device should fetch. */
  seq: count,
  title: text,
  speaker: z.strictObject({ workspace: text.nullable(), employee: text.nullable() }),
  phase: z.enum(PHASES),
  outcome: z.enum(OUTCOMES).nullable(),
  waitingFor: z.enum(WAITING_FOR).nullable(),
  attention: z.enum(ATTENTIONS),
  /** Has to reach its user. */
  must: z.boolean(),
  gist: text.nullable(),
  /** The assistant's one line about it. */
  ozaLine: text.nullable(),
  brief: z.array(text),
  /** By when the user was told to hear back. */
  promise: z
    .strictObject({
      dueAt: time,
      label: text,
      state: z.enum(['open', 'kept', 'broken', 'revised']),
      late: z.boolean(),
    })
    .nullable(),
  decideBy: z.strictObject({ at: time, ifNot: text }).nullable(),
  page: z.strictObject({ mode: z.enum(['native', 'web', 'none']) }),
  brakes: z.array(z.enum(BRAKES)),
  seen: z.strictObject({ at: time, on: text }).nullable(),
  openedAt: time,
  closedAt: time.nullable(),
  /** Only for a device that may fetch them. */
  files: z.strictObject({ count, kinds: z.array(z.enum(FILE_KINDS)) }).optional(),
})

export const itemSchema = fields.superRefine(refineItem)
export type BodyItem = z.infer<typeof itemSchema>

/** An item with the page that tells all about it. */
export const itemDetailSchema = z
  .strictObject({ ...fields.shape, paper: paperSchema.nullable() })
  .superRefine(refineItem)
export type BodyItemDetail = z.infer<typeof itemDetailSchema>

function refineItem(item: z.infer<typeof fields>, context: z.RefinementCtx): void {
  const refuseIf = (wrong: boolean, field: string, message: string) => {
    if (wrong) context.addIssue({ code: 'custom', path: [field], message })
  }
  refuseIf(!item.itemId.startsWith(`${item.kind}:`), 'itemId', 'itemId 前缀必须是 kind')
  refuseIf(item.phase === 'closed' && !item.closedAt, 'closedAt', '收口的事项必须有 closedAt')
  refuseIf(item.phase !== 'closed' && item.outcome !== null, 'outcome', '未收口的事项没有 outcome')
  refuseIf(item.phase === 'waiting' && !item.waitingFor, 'waitingFor', '等待中的事项必须有 waitingFor')
}
