/*
 * Checks that parseLocalEvent returns well-formed local events unchanged and throws on malformed
 * ones. The builders wrap a valid payload for one of the three types in a shared envelope, so a
 * refused case departs from a valid event in one respect. The schema's objects are strict, so an
 * extra key fails just as a wrong value does.
 */
import { expect, test } from 'vitest'
import { MAIL_BINDING_CHANGED, parseLocalEvent, WORK_BLOCKED, WORK_OUTCOME } from './localEvents.ts'

const event = (type: string, kind: string, data: object) => ({
  eventId: '11111111-0000-0000-0000-000000000000',
  type,
  schemaVersion: 1,
  source: 'tembry',
  occurredAt: '2026-09-14T00:00:00.000Z',
  localEpoch: '22222222-0000-0000-0000-000000000000',
  subject: { kind, id: 's1' },
  data,
})

const binding = {
  connectorId: 'c1',
  templateKey: null,
  address: 'a@example.com',
  state: 'error',
  errorCode: 'auth_failed',
  dependentRoutines: [{ workspace: 'ws', name: '周报' }],
}
const outcome = { workId: 'cw_1', resultId: 'out_1', phase: 'incomplete', reason: null }
const blocked = { workId: 'cw_1', blockerId: 'b1', kind: 'missing_input' }

/**
 * The change is spread last, so it can replace a valid field or add an unknown one. ofMail({
 * password: 'x' }) keeps the whole binding valid and fails for the extra key alone.
 */
const ofMail = (change: object) => event(MAIL_BINDING_CHANGED, 'mail-binding', { ...binding, ...change })
const ofOutcome = (change: object) => event(WORK_OUTCOME, 'delegated-work', { ...outcome, ...change })
const ofBlocked = (change: object) => event(WORK_BLOCKED, 'delegated-work', { ...blocked, ...change })

test('a fact is taken as it is', () => {
  // Fifty is the largest list the schema takes; the refused table tries 51, so the two tests hold
  // the limit from both sides.
  const routines = Array(50).fill(binding.dependentRoutines[0])
  for (const fact of [ofMail({}), ofMail({ dependentRoutines: routines }), ofOutcome({}), ofBlocked({})]) {
    expect(parseLocalEvent(fact)).toEqual(fact)
  }
})

test.each([
  ['a password', ofMail({ password: 'x' })],
  ['too many routines', ofMail({ dependentRoutines: Array(51).fill(binding.dependentRoutines[0]) })],
  ['an error code in capitals', ofMail({ errorCode: 'AUTH_FAILED' })],
  ['an error code that is too long', ofMail({ errorCode: 'a'.repeat(65) })],
  ['a summary', ofOutcome({ summary: 'x' })],
  ['a work that goes on', ofOutcome({ phase: 'running' })],
  ['a pause', ofBlocked({ kind: 'paused' })],
  ['another subject', event(WORK_BLOCKED, 'mail-binding', blocked)],
  ['a revision', { ...ofBlocked({}), subject: { kind: 'delegated-work', id: 's1', revision: '1' } }],
  ['another source', { ...ofBlocked({}), source: 'cloud' }],
])('%s is refused', (_name, fact) => {
  expect(() => parseLocalEvent(fact)).toThrow()
})
