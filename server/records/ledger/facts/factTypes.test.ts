/*
 * Tests how accounts are registered, refused, listed and given labels, against a fresh test ledger
 * for each test. The checks look at the returned account and also at the audit trail, since a
 * refusal must leave an entry there but no account.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { codeThrownBy, createTestLedger } from '../testLedger.ts'

/**
 * The ledger under test, not the `it` function of vitest.
 */
let it: ReturnType<typeof createTestLedger>
beforeEach(() => {
  it = createTestLedger()
})
afterEach(() => it.end())

/**
 * Spelled unevenly so that the tests also cover normalising: the name is stored as `sample.entry`
 * and the origin as `skill`.
 */
const entry = { type: ' Sample.Entry ', description: '样例', subjectKeyRule: '单号', origin: 'Skill' }

test('whoever opens an account keeps it, and others can only describe it anew', () => {
  const { ledger } = it
  const fieldHints = { amount: '金额' }
  const opened = ledger.registerFactType({
    ...entry,
    originRef: 'first',
    fieldHints,
    sensitivity: 'restricted',
  })
  // Leaves out the labels and the sensitivity, which must therefore survive, and names another
  // origin, which must not take over.
  const later = {
    ...entry,
    origin: 'manual',
    originRef: 'second',
    description: '新说明',
    status: 'deprecated',
  }
  expect(ledger.registerFactType(later)).toMatchObject({
    ok: true,
    factType: {
      ...(opened.ok && opened.factType),
      type: 'sample.entry',
      origin: 'skill',
      originRef: 'first',
      fieldHints,
      sensitivity: 'restricted',
      description: '新说明',
      status: 'deprecated',
    },
  })
  expect(codeThrownBy(() => it.stamp('A'))).toBe('LEDGER_FACT_TYPE_DEPRECATED')
  expect(ledger.listFactTypes({ includeDeprecated: false })).toEqual([])
  // Registering again with a status is also the way to reopen a deprecated account.
  ledger.registerFactType({ ...entry, status: 'active' })
  expect(it.stamp('A').factType).toBe('sample.entry')
  expect(ledger.listFactTypes({ origin: 'SKILL' })).toEqual([ledger.getFactType('SAMPLE.entry')])
})

test.each([
  ['LEDGER_RESERVED_TYPE_PREFIX', { type: 'ledger.period_close' }],
  ['LEDGER_FACT_TYPE_INVALID', { type: 'sample entry' }],
  ['LEDGER_FACT_TYPE_DESCRIPTION_REQUIRED', { description: ' ' }],
  ['LEDGER_SUBJECT_KEY_RULE_REQUIRED', { subjectKeyRule: '' }],
  ['LEDGER_FACT_TYPE_ORIGIN_INVALID', { origin: 'cloud' }],
  ['LEDGER_SENSITIVITY_INVALID', { sensitivity: 'secret' }],
  ['LEDGER_FACT_TYPE_STATUS_INVALID', { status: 'gone' }],
])('%s refuses an account with %o', (code, input) => {
  expect(codeThrownBy(() => it.ledger.registerFactType({ ...entry, ...input }))).toBe(code)
  expect(it.ledger.listFactTypes()).toEqual([])
  // The array has to match in length too, so exactly one entry is expected.
  expect(it.ledger.listLedgerAudit()).toMatchObject([{ action: 'reject', detail: { code } }])
})

test('labels are filled in once, and only what is one', () => {
  const { ledger } = it
  ledger.registerFactType(entry)
  const fill = (fieldHints: unknown) =>
    ledger.backfillFactTypeFieldHints({ type: 'sample.entry', fieldHints, actor: 'emp-1' })
  // A blank name and a label that isn't text both drop out. Nothing is left to fill in, so the
  // account isn't even looked up and comes back as null.
  expect(fill({ ' ': '空', amount: 3 })).toEqual({ ok: true, backfilled: false, factType: null })
  expect(fill({ ' amount ': '金额', date: ' ' })).toMatchObject({ backfilled: true })
  expect(fill({ amount: '另一个' })).toMatchObject({
    backfilled: false,
    factType: { fieldHints: { amount: '金额' } },
  })
  // Three calls but one entry: only the call that changed the row is on record, with the trimmed
  // field name.
  expect(ledger.listLedgerAudit({ action: 'backfill_field_hints' })).toMatchObject([
    { factType: 'sample.entry', actor: 'emp-1', detail: { keys: ['amount'] } },
  ])
})
