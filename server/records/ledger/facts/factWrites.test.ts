/*
 * Tests the writes of the ledger: recording, correcting and voiding facts. Each test starts with a
 * fresh ledger in which `sample.entry` is registered, and looks at three things: the returned
 * fact, the stored rows and the audit trail. Together they show that a write is complete or leaves
 * no fact behind, and that a refused attempt is still on record.
 */
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { codeThrownBy, createTestLedger, HUMAN } from '../testLedger.ts'
import { factContentHash } from './fact.ts'

let it: ReturnType<typeof createTestLedger>
beforeEach(() => {
  it = createTestLedger()
  it.register('sample.entry')
})
afterEach(() => it.end())

const auditOf = (action: string) => it.ledger.listLedgerAudit({ action })
/**
 * Asks for all statuses, so that a fact which is no longer active would be counted too.
 */
const countFacts = () => it.ledger.queryFacts({ status: 'all' }).total

test('a subject has one active fact, however its key is written', () => {
  // The key is folded to normal width and upper case and loses its spaces, inner ones included,
  // which gives `DUP-1`. A blank run becomes null.
  const first = it.stamp(' ｄｕｐ - 1 ', { payload: { amount: 12 }, workspaceId: ' sales ', runId: '' })
  expect(first).toMatchObject({
    subjectKey: 'DUP-1',
    payload: { amount: 12 },
    status: 'active',
    workspaceId: 'sales',
    runId: null,
    supersedesId: null,
  })
  // Same subject, different payload. This is no error: the stored fact comes back unchanged, and
  // the amount of 99 is written nowhere.
  const again = it.ledger.recordFact({
    ...HUMAN,
    factType: 'Sample.Entry',
    subjectKey: 'dup-1',
    payload: { amount: 99 },
    auditContext: { channel: 'ui', sessionActor: { userId: 9 }, secret: 'x' } as object,
  })
  expect(again).toEqual({ ok: true, duplicate: true, id: first.id, fact: first })
  expect(countFacts()).toBe(1)
  // The audit detail is null because this write gave no context, and an empty detail isn't stored.
  expect(auditOf('record')).toMatchObject([{ factId: first.id, actor: '甲', detail: null }])
  expect(auditOf('duplicate')).toMatchObject([
    { factId: first.id, factType: 'sample.entry', detail: { channel: 'ui', sessionActor: { userId: 9 } } },
  ])
})

test('the hash covers what was stamped, and is the same for the row and the fact', () => {
  // The payload is given as text with its keys out of order, and must be hashed as the parsed
  // object. Months count from zero in `Date.UTC`, so this is 5 January.
  const fact = it.stamp('H-1', { payload: ' {"b":1,"a":"123"} ', confirmedAt: Date.UTC(2026, 0, 5) })
  expect(fact.confirmedAt).toBe('2026-01-05T00:00:00.000Z')
  // The raw row has other member names and its payload as text, so it takes the other branch of
  // `factContentHash`.
  const row = it.ledger.prepare<never>('SELECT * FROM facts').get()!
  expect([factContentHash(fact), factContentHash(row)]).toEqual([fact.contentHash, fact.contentHash])
  // Stored hashes depend on every character of this.
  const stamped =
    '{"actor_kind":"human","confirmation_ref":"interaction-1","confirmed_at":"2026-01-05T00:00:00.000Z",' +
    '"confirmed_by":"甲","fact_type":"sample.entry","payload":{"a":"123","b":1},"subject_key":"H-1",' +
    '"supersedes_id":null}'
  // Hashed here independently of the ledger's own function. Comparing row and fact alone would
  // miss a change that alters both in the same way.
  expect(fact.contentHash).toBe(createHash('sha256').update(stamped).digest('hex'))
})

/**
 * An object that contains itself can't be written as JSON.
 */
const cycle: Record<string, unknown> = {}
cycle.self = cycle

test.each([
  ['LEDGER_FACT_TYPE_REQUIRED', { factType: ' ' }],
  ['LEDGER_SUBJECT_KEY_REQUIRED', { subjectKey: ' ' }],
  ['LEDGER_ACTOR_KIND_INVALID', { actorKind: 'robot' }],
  ['LEDGER_CONFIRMED_BY_REQUIRED', { confirmedBy: null }],
  ['LEDGER_CONFIRMATION_REF_REQUIRED', { confirmationRef: ' ', ruleRef: 'rule:1' }],
  ['LEDGER_CONFIRMED_AT_INVALID', { confirmedAt: 'yesterday' }],
  ['LEDGER_PAYLOAD_INVALID', { payload: '{' }],
  ['LEDGER_PAYLOAD_INVALID', { payload: cycle }],
  ['LEDGER_FACT_TYPE_UNREGISTERED', { factType: 'sample.other', declaredFactTypes: [] }],
  ['LEDGER_FACT_TYPE_UNDECLARED', { declaredFactTypes: ['sample.other'] }],
  ['LEDGER_RESERVED_TYPE_WRITE', { factType: 'ledger.sent' }],
  ['LEDGER_RESERVED_TYPE_WRITE', { factType: 'ledger.sent', systemWrite: 'true' as never }],
  [
    'LEDGER_RESERVED_TYPE_WRITE',
    { factType: 'ledger.sent', systemWrite: true, declaredFactTypes: ['ledger.sent'] },
  ],
])('%s refuses %o and is on record', (code, input) => {
  // Registered first, so that the cases for this account fail on the right to write and not on a
  // missing account. `sample.other` stays unregistered, and its case shows that this is reported
  // ahead of the missing declaration. A `systemWrite` of `'true'` as text doesn't count, and even
  // a real one is refused when a skill declares the account.
  it.register('ledger.sent')
  expect(codeThrownBy(() => it.stamp('R-1', input))).toBe(code)
  expect(countFacts()).toBe(0)
  expect(auditOf('reject')).toMatchObject([{ factId: null, detail: { code } }])
})

test('what belongs to a fact is written with it or not at all', () => {
  // Writes a reference before it throws, so that a missing rollback would leave a row to be found.
  const noteAndFail = ({ factId }: { factId: string }) => {
    it.ledger.recordFactReferences({ factIds: factId, sourceKind: 'record', sourceRef: 'record:roster/E-1' })
    throw new Error('the record has moved')
  }
  expect(() => it.stamp('L-1', { linkInTransaction: noteAndFail })).toThrow('the record has moved')
  const first = it.stamp('L-2')
  // Here the rollback has to undo two things: the new fact and the change of status of the old
  // one.
  expect(() => it.correct(first.id, { linkInTransaction: noteAndFail })).toThrow('the record has moved')

  expect(it.ledger.queryFacts({ status: 'all' }).facts).toEqual([first])
  expect(it.ledger.prepare('SELECT * FROM fact_references').all()).toEqual([])
  // The newest come first. Both refusals outlive the rollback of the work they belong to.
  expect(it.ledger.listLedgerAudit().map(({ action }) => action)).toEqual([
    'reject',
    'record',
    'reject',
    'register_type',
  ])
})

test('a correction stands in the place of the fact, which stays as it was', () => {
  const first = it.stamp('C-1', { payload: { a: 1 }, boundRecordHash: 'signed', runId: 'run-1' })
  // An ordinary correction keeps the record hash that was signed, so `other` is ignored. The run
  // is carried over as well.
  const second = it.correct(first.id, { payload: { a: 2 }, reason: '金额录错', boundRecordHash: 'other' })
  expect(it.ledger.getFact(first.id)).toEqual({ ...first, status: 'superseded' })
  expect(second).toMatchObject({ supersedesId: first.id, boundRecordHash: 'signed', runId: 'run-1' })
  // The hash covers `supersedesId`, so it must be taken with the link to the replaced fact in
  // place.
  expect(second.contentHash).toBe(factContentHash(second))
  expect(auditOf('correct')).toMatchObject([{ factId: second.id, detail: { reason: '金额录错' } }])

  // Confirmed again in a newer version of its record.
  const third = it.correct(second.id, { auditAction: 'resign', boundRecordHash: 'newer', workspaceId: 'hr' })
  // Signing again takes the new record hash, unlike the correction above. The run of the earlier
  // facts isn't carried over here.
  expect(third).toMatchObject({ boundRecordHash: 'newer', workspaceId: 'hr', runId: null })
  expect(auditOf('resign')).toHaveLength(1)

  // Only the latest fact of the chain can be corrected; the first has been superseded.
  expect(codeThrownBy(() => it.correct(first.id))).toBe('LEDGER_FACT_NOT_ACTIVE')
  expect(codeThrownBy(() => it.correct('fact_none'))).toBe('LEDGER_FACT_NOT_FOUND')
  expect(codeThrownBy(() => it.correct(' '))).toBe('LEDGER_FACT_ID_REQUIRED')
  expect(it.ledger.findActiveFact({ factType: 'sample.entry', subjectKey: 'c-1' })).toEqual(third)
})

test('a voided fact is withdrawn for good, and its subject can be stamped anew', () => {
  it.register('ledger.sent')
  const fact = it.stamp('V-1', { factType: 'ledger.sent', systemWrite: true })
  // Correcting a system account needs `systemWrite` again, even for a fact that was written with
  // it.
  expect(codeThrownBy(() => it.correct(fact.id))).toBe('LEDGER_RESERVED_TYPE_WRITE')
  const request = { factId: fact.id, voidedBy: '乙', reason: '没发出去' }
  expect(it.ledger.voidFact(request)).toMatchObject({
    alreadyVoided: false,
    fact: { ...fact, status: 'voided' },
  })
  // Voiding twice is no error, and the single audit entry expected below shows that the second
  // call records nothing.
  expect(it.ledger.voidFact(request)).toMatchObject({ alreadyVoided: true })
  expect(auditOf('void')).toMatchObject([
    { factType: 'ledger.sent', actor: '乙', detail: { previousStatus: 'active', reason: '没发出去' } },
  ])
  expect(codeThrownBy(() => it.ledger.voidFact({ ...request, voidedBy: '' }))).toBe(
    'LEDGER_VOIDED_BY_REQUIRED',
  )
  expect(codeThrownBy(() => it.ledger.voidFact({ ...request, factId: 'x' }))).toBe('LEDGER_FACT_NOT_FOUND')
  // A voided fact doesn't count as a duplicate, so the same key gives a new fact with its own id.
  expect(it.stamp('V-1', { factType: 'ledger.sent', systemWrite: true }).id).not.toBe(fact.id)
})

test('a ledger that is switched off says so and touches nothing', async () => {
  // Has a ledger of its own beside the shared one, and must end it itself. The setting is read
  // without regard to case.
  const off = createTestLedger({ LEDGER_ENABLED: 'False' })
  const { ledger } = off
  const disabled = { ok: false, disabled: true, reason: 'LEDGER_ENABLED=false' }
  expect(off.register('sample.entry')).toEqual(disabled)
  // An empty request would be refused if the ledger were on, so the switch is looked at before the
  // input.
  expect(ledger.recordFact({})).toEqual(disabled)
  expect(ledger.correctFact({ factId: 'x' })).toEqual(disabled)
  expect(ledger.voidFact({ factId: 'x', voidedBy: 'y' })).toEqual(disabled)
  expect(ledger.recordFactReferences({ factIds: 'x', sourceKind: '', sourceRef: '' })).toMatchObject(disabled)
  expect(ledger.queryFacts()).toMatchObject({ enabled: false, facts: [], total: 0 })
  expect(ledger.getLedgerSummary()).toMatchObject({ enabled: false, auditCount: 0 })
  expect(ledger.startFingerprintBackfill()).toBe(false)
  // Not even the database has been created by the calls above.
  expect(ledger.ledgerDbExists()).toBe(false)
  await off.end()
})
