/*
 * Describes each event as a strict zod object and joins them into one union that is told apart by
 * `type`. Small parts are declared first, `event` wraps a subject and data in the common envelope,
 * and the union lists the results. The parts in `sharedParts` are the very schema objects that the
 * events use, which lets the JSON schema builder name them. Strict objects refuse unknown keys, so
 * a sender can't add a field before the receiver's shapes know it.
 */
import { z } from 'zod'
import { id, time, uuid } from './eventFields.ts'

/**
 * The facts that this installation and the organisation's cloud tell each other. The cloud pins the schema made
 * from these shapes: any change here needs a new version of the contract.
 */

/** In this order: consumers address types by their position. */
export const eventTypes = Object.freeze([
  'kavro.playbook.target.changed.v1',
  'kavro.playbook.definition.ready.v1',
  'kavro.playbook.sync.failed.v1',
  'kavro.playbook.application.changed.v1',
  'kavro.routine.run.failed.v1',
  'kavro.routine.run.missed.v1',
  'kavro.playbook.definition.removed.v1',
] as const)
export type EventType = (typeof eventTypes)[number]

export const applicationStates = Object.freeze([
  'APPLYING',
  'AWAITING_CONFIRMATION',
  'BASELINE_REQUIRED',
  'APPLIED',
  'APPLIED_WITH_OVERRIDES',
  'FAILED_PARTIAL',
] as const)
export type ApplicationState = (typeof applicationStates)[number]

/**
 * A positive whole number as text, so its size isn't bound by the precision of a JavaScript
 * number. '1' and '10' pass; '0' and '01' don't.
 */
const sequence = z.string().regex(/^[1-9]\d*$/)
const count = z.int().min(0)
/**
 * One to 80 characters: a capital letter, then up to 79 more.
 */
const errorCode = z.string().regex(/^[A-Z][A-Z0-9_]{0,79}$/)

const releaseName = z.strictObject({
  version: id,
  manifestHash: z.string().regex(/^[0-9a-f]{16}$/),
})
/**
 * Adds the checksum to the short name by spreading its shape. The checksum may use either letter
 * case, the manifest hash only lower case.
 */
const release = z.strictObject({
  ...releaseName.shape,
  checksum: z.string().regex(/^sha256:[0-9a-fA-F]{64}$/),
})

/** What told the installation of its target: the cloud's event, or a snapshot of its list of targets. */
const targetEvidence = z.strictObject({ kind: z.enum(['event', 'snapshot']), id })

/**
 * The two scopes exclude each other: here `localEpoch` must be null and `bindingId` set, in the
 * local scope the reverse. A null key must still be present, as it is nullable and not optional.
 */
const cloudScope = z.strictObject({
  identity: z.strictObject({ companyId: id, orgId: id, employeeId: id, instanceId: id }),
  binding: z.strictObject({ localEpoch: z.null(), bindingId: id }),
})
const localScope = z.strictObject({
  identity: z.strictObject({ companyId: id, orgId: id, sub: id, employeeId: z.null(), instanceId: id }),
  binding: z.strictObject({ localEpoch: uuid, bindingId: z.null() }),
})

const playbookSubject = z.strictObject({ kind: z.literal('playbook'), id, revision: sequence })
/**
 * A run has the one revision '1', whereas a playbook's revision may be any sequence.
 */
const routineRunSubject = z.strictObject({ kind: z.literal('routine-run'), id, revision: z.literal('1') })

const playbook = { catalogId: id, ownerCompanyId: id.nullable(), playbookKey: id }
/**
 * Plain objects of fields and not schemas, so that several events can spread them into their own
 * strict object.
 */
const sync = {
  ...playbook,
  syncRunId: id,
  targetRevision: sequence.nullable(),
  targetEvidence: targetEvidence.nullable(),
  observedConfigVersion: count,
}
const routineRun = { workspaceId: id, routineId: id, routineVersion: z.int(), runId: id }
/**
 * Kept apart from `routineRun` because a missed run has neither a status nor an error code.
 */
const failedRun = { ...routineRun, status: z.enum(['failed', 'timeout']), errorCode }

/** The parts that a generated schema writes once and refers to by name. */
export const sharedParts = {
  uuid,
  id,
  time,
  sequence,
  release,
  releaseName,
  targetEvidence,
  cloudScope,
  localScope,
  playbookSubject,
  routineRunSubject,
}

/** An event of this installation; the one that the cloud sends differs in source and scope. */
function event<Type extends EventType, Subject extends z.ZodType, Data extends z.ZodType>(
  type: Type,
  subject: Subject,
  data: Data,
) {
  // The result stays a plain object schema, so its `shape` can be spread and single fields
  // replaced, as the first event of the union does.
  return z.strictObject({
    eventId: uuid,
    type: z.literal(type),
    schemaVersion: z.literal(1),
    source: z.literal('tembry'),
    occurredAt: time,
    scope: localScope,
    subject,
    correlationId: uuid,
    causationId: uuid.nullable(),
    data,
  })
}

/**
 * In the first member `source` and `scope` must follow the spread, since the later key wins;
 * before it, the local values would return. A failed run is split once more by `failurePhase`:
 * 'attempted' needs at least 1 attempt and 'before_attempt' exactly 0, so 'attempted' with 0 is
 * refused.
 */
export const enterpriseEventSchema = z.discriminatedUnion('type', [
  z.strictObject({
    ...event(
      eventTypes[0],
      playbookSubject,
      z.strictObject({
        ...playbook,
        previous: release.nullable(),
        target: release.nullable(),
        configVersion: count,
        reason: z.string().regex(/^[a-z][a-z0-9_]{0,79}$/),
      }),
    ).shape,
    source: z.literal('cloud'),
    scope: cloudScope,
  }),
  event(eventTypes[1], playbookSubject, z.strictObject({ ...sync, release })),
  event(
    eventTypes[2],
    playbookSubject,
    z.strictObject({ ...sync, attemptedRelease: release, errorCode, retryable: z.boolean() }),
  ),
  event(
    eventTypes[3],
    playbookSubject,
    z.strictObject({
      ...playbook,
      receivedRelease: releaseName,
      appliedRelease: releaseName.nullable(),
      status: z.enum(applicationStates),
      operationId: id.nullable(),
      conflictCount: count,
      overrideCount: count,
    }),
  ),
  event(
    eventTypes[4],
    routineRunSubject,
    z.discriminatedUnion('failurePhase', [
      z.strictObject({ ...failedRun, failurePhase: z.literal('attempted'), attempts: z.int().min(1) }),
      z.strictObject({ ...failedRun, failurePhase: z.literal('before_attempt'), attempts: z.literal(0) }),
    ]),
  ),
  event(
    eventTypes[5],
    routineRunSubject,
    z.strictObject({
      ...routineRun,
      scheduledFor: time,
      timezone: id,
      reason: z.literal('catchup_window_exceeded'),
      coveredFrom: time.nullable(),
      coveredThrough: time,
      coveredCount: count,
      countAccuracy: z.enum(['exact', 'at_least']),
    }),
  ),
  event(eventTypes[6], playbookSubject, z.strictObject({ ...sync, previousRelease: release })),
])
/**
 * Comparing `type` narrows this to one event; for a failed run, `data.failurePhase` then narrows
 * the data.
 */
export type EnterpriseEvent = z.infer<typeof enterpriseEventSchema>
