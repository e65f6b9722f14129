import { z } from 'zod'
import { id, time, uuid } from './eventFields.ts'

/** Facts that never leave this installation, and never carry a credential. */

export const MAIL_BINDING_CHANGED = 'tembry.mail.binding.changed.v1'
export const WORK_OUTCOME = 'tembry.work.outcome.v1'
export const WORK_BLOCKED = 'tembry.work.blocked.v1'

export const localEventTypes = Object.freeze([MAIL_BINDING_CHANGED, WORK_OUTCOME, WORK_BLOCKED] as const)
export type LocalEventType = (typeof localEventTypes)[number]

export const mailBindingStates = Object.freeze([
  'not_bound',
  'pending_auth',
  'connected',
  'error',
  'revoked',
] as const)
export type MailBindingState = (typeof mailBindingStates)[number]

export const workOutcomePhases = Object.freeze([
  'succeeded',
  'incomplete',
  'failed',
  'interrupted',
  'canceled',
] as const)
export type WorkOutcomePhase = (typeof workOutcomePhases)[number]

const code = z.string().regex(/^[a-z0-9_]{1,64}$/)

function event<Type extends LocalEventType, Kind extends string, Data extends z.ZodType>(
  type: Type,
  subjectKind: Kind,
  data: Data,
) {
  return z.strictObject({
    eventId: uuid,
    type: z.literal(type),
    schemaVersion: z.literal(1),
    source: z.literal('tembry'),
    occurredAt: time,
    localEpoch: uuid,
    subject: z.strictObject({ kind: z.literal(subjectKind), id }),
    data,
  })
}

const localEventSchema = z.discriminatedUnion('type', [
  event(
    MAIL_BINDING_CHANGED,
    'mail-binding',
    z.strictObject({
      connectorId: id,
      templateKey: id.nullable(),
      address: z.string().max(320).nullable(),
      state: z.enum(mailBindingStates),
      errorCode: code.nullable(),
      /** Routines that deliver through the mailbox, so that a revoked binding can be explained. */
      dependentRoutines: z.array(z.strictObject({ workspace: id, name: id })).max(50),
    }),
  ),
  event(
    WORK_OUTCOME,
    'delegated-work',
    z.strictObject({
      workId: id,
      resultId: id,
      phase: z.enum(workOutcomePhases),
      reason: code.nullable(),
    }),
  ),
  event(
    WORK_BLOCKED,
    'delegated-work',
    z.strictObject({
      workId: id,
      blockerId: id,
      /** A pause is the user's own doing, and nothing to tell them of. */
      kind: z.enum(['missing_input', 'execution_interrupted', 'resource_unavailable']),
    }),
  ),
])
export type LocalEvent = z.infer<typeof localEventSchema>

/** The event, when its shape holds; otherwise it throws. */
export function parseLocalEvent(value: unknown): LocalEvent {
  return localEventSchema.parse(value)
}
