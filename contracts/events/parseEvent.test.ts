/*
 * Checks parseEvent in two layers: whether an event's shape holds, and whether its fields agree
 * with one another. The fixtures at the top are valid payloads that the cases spread and then
 * alter in one place. Accepted events must come back equal to the input, and refusals by the
 * cross-field rules are matched by message, so that a case can't pass because some other check
 * threw first.
 */
import { expect, test } from 'vitest'
import { eventTypes } from './enterpriseEvents.ts'
import { parseEvent } from './parseEvent.ts'

/**
 * Repeats one digit to give ids that are easy to tell apart: uuid('4') starts with 44444444. The
 * version digit is zero, so such ids need a check as loose as z.guid().
 */
const uuid = (digit: string) => `${digit.repeat(8)}-0000-0000-0000-000000000000`
const release = { version: '1.2.0', manifestHash: '0123456789abcdef', checksum: `sha256:${'a'.repeat(64)}` }
const next = { ...release, version: '1.3.0' }

const playbook = { catalogId: 'cat-1', ownerCompanyId: 'acme', playbookKey: 'weekly' }
const sync = {
  ...playbook,
  syncRunId: 's1',
  targetRevision: null,
  targetEvidence: null,
  observedConfigVersion: 0,
}
const run = { workspaceId: 'ws', routineId: 'r1', routineVersion: 1, runId: 'run-1' }
const missed = {
  ...run,
  scheduledFor: '2026-09-13T01:00:00.000Z',
  timezone: 'Asia/Shanghai',
  reason: 'catchup_window_exceeded',
  coveredFrom: '2026-09-12T01:00:00.000Z',
  coveredThrough: '2026-09-13T01:00:00.000Z',
  coveredCount: 2,
  countAccuracy: 'exact',
}

const fields = {
  eventId: uuid('1'),
  schemaVersion: 1,
  source: 'tembry',
  occurredAt: '2026-09-14T00:00:00.000Z',
  scope: {
    identity: { companyId: 'acme', orgId: 'o1', sub: 'u1', employeeId: null, instanceId: 'i1' },
    binding: { localEpoch: uuid('2'), bindingId: null },
  },
  correlationId: uuid('3'),
  causationId: null,
}
/**
 * The type is taken by its place in eventTypes, so reordering that list would pair these payloads
 * with the wrong types. Position 1 has to stay the type that carries a sync payload with a
 * release, and position 5, used with ofRun, the one for missed runs.
 */
const ofPlaybook = (position: number, data: object) => ({
  ...fields,
  type: eventTypes[position],
  subject: { kind: 'playbook', id: 'cat-1', revision: '3' },
  data,
})
const ofRun = (position: number, data: object) => ({
  ...fields,
  type: eventTypes[position],
  subject: { kind: 'routine-run', id: 'run-1', revision: '1' },
  data,
})

/**
 * Source and scope come after the spread and replace the local ones whole. Nothing is merged, so
 * the new identity has no sub and the binding has an id in place of a local epoch.
 */
const targetChanged = {
  ...ofPlaybook(0, {
    ...playbook,
    previous: release,
    target: next,
    configVersion: 4,
    reason: 'target_policy_changed',
  }),
  source: 'cloud',
  scope: {
    identity: { companyId: 'acme', orgId: 'o1', employeeId: 'e1', instanceId: 'i1' },
    binding: { localEpoch: null, bindingId: 'b1' },
  },
}
const ready = ofPlaybook(1, { ...sync, release })
const applied = ofPlaybook(3, {
  ...playbook,
  receivedRelease: { version: '1.2.0', manifestHash: release.manifestHash },
  appliedRelease: null,
  status: 'APPLYING',
  operationId: null,
  conflictCount: 0,
  overrideCount: 0,
})
const failed = ofRun(4, {
  ...run,
  status: 'timeout',
  failurePhase: 'attempted',
  attempts: 2,
  errorCode: 'RUN_TIMEOUT',
})

test.each([
  targetChanged,
  ready,
  ofPlaybook(2, { ...sync, attemptedRelease: release, errorCode: 'SYNC_FAILED', retryable: true }),
  applied,
  failed,
  ofRun(5, missed),
  ofPlaybook(6, { ...sync, previousRelease: release }),
])('$type is taken as it is', (event) => {
  expect(parseEvent(event)).toEqual(event)
})

// No message is checked here: these events need only be refused. The last one keeps two attempts
// from the failed run while claiming that it failed before an attempt was made.
test.each([
  ['an unknown field', { ...ready, note: 'x' }],
  ['an unknown field in the payload', ofPlaybook(1, { ...sync, release: { ...release, size: 1 } })],
  ['a later version', { ...ready, schemaVersion: 2 }],
  ['another type’s source', { ...ready, source: 'cloud' }],
  ['the local scope on an event of the cloud', { ...targetChanged, scope: fields.scope }],
  ['a second revision of a run', { ...failed, subject: { ...failed.subject, revision: '2' } }],
  ['an attempt before the first', ofRun(4, { ...failed.data, failurePhase: 'before_attempt' })],
])('%s is refused', (_name, event) => {
  expect(() => parseEvent(event)).toThrow()
})

const evidence = (kind: string, id: string) => ({ targetRevision: '2', targetEvidence: { kind, id } })

// toThrow with a string looks for it within the error's message. The copied release shows that
// releases are compared by their fields and not by reference, and the pair of nulls counts as
// unchanged too. For coverage, the run was due on 13 September at 01:00 and the event occurred on
// the 14th at 00:00, so an end on the 15th is too late and one on the 12th too early.
test.each([
  ['Subject and data identity mismatch', { ...ready, subject: { ...ready.subject, id: 'cat-2' } }],
  ['Subject and data identity mismatch', { ...failed, subject: { ...failed.subject, id: 'run-2' } }],
  ['Owner is outside company', ofPlaybook(1, { ...sync, release, ownerCompanyId: 'other' })],
  ['Target has not changed', { ...targetChanged, data: { ...targetChanged.data, target: { ...release } } }],
  [
    'Target has not changed',
    { ...targetChanged, data: { ...targetChanged.data, previous: null, target: null } },
  ],
  ['Target revision requires matching evidence', ofPlaybook(1, { ...sync, release, targetRevision: '2' })],
  [
    'Target event must match direct cause',
    ofPlaybook(1, { ...sync, release, ...evidence('event', uuid('4')) }),
  ],
  ['Invalid coverage end', ofRun(5, { ...missed, coveredThrough: '2026-09-15T00:00:00.000Z' })],
  ['Invalid coverage end', ofRun(5, { ...missed, coveredThrough: missed.coveredFrom })],
  ['Invalid coverage start', ofRun(5, { ...missed, coveredFrom: '2026-09-13T02:00:00.000Z' })],
  ['Exact count requires a known start', ofRun(5, { ...missed, coveredFrom: null })],
  ['Unknown time zone', ofRun(5, { ...missed, timezone: 'Asia/Nowhere' })],
])('%s', (message, event) => {
  expect(() => parseEvent(event)).toThrow(message)
})

test('what the rules leave open passes', () => {
  const data = { ...sync, release, ownerCompanyId: null }
  // Evidence of kind snapshot needs no cause, while evidence of kind event passes once causationId
  // holds the same id. In the last case 09:00 at +08:00 is 01:00 UTC, exactly the scheduled
  // moment, and an end equal to it is allowed.
  for (const event of [
    ofPlaybook(1, { ...data, ...evidence('snapshot', 'snap-1') }),
    { ...ofPlaybook(1, { ...data, ...evidence('event', uuid('4')) }), causationId: uuid('4') },
    ofRun(5, { ...missed, coveredFrom: null, countAccuracy: 'at_least' }),
    // Compared as moments, not as text.
    ofRun(5, { ...missed, coveredThrough: '2026-09-13T09:00:00+08:00' }),
  ]) {
    expect(parseEvent(event)).toEqual(event)
  }
})
