/*
 * Tests the link between a record's row and the fact that confirms it, one level below the gate:
 * here the tests write facts themselves and link or restamp the record in the hook of that same
 * transaction. The row keeps the first fact's id for good and only its confirmed revision moves,
 * so a state is derived from the row together with the head of the chain. Later tests cover the
 * refusals, the order in which states win, and the counts and lists built on the links.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { actor, createTestDatasets, people, register } from '../testDatasets.ts'
import { deriveRecordState, type FactChainHead } from './confirmationLinks.ts'

/**
 * Empty until beforeEach fills them, so nothing may read them while the tests are still being
 * declared.
 */
let { env, ledger, datasets } = {} as ReturnType<typeof createTestDatasets>
beforeEach(() => {
  ;({ env, ledger, datasets } = createTestDatasets())
  for (const type of ['org.entry', 'org.review']) {
    ledger.registerFactType({ type, description: 'd', subjectKeyRule: 'r', origin: 'manual' })
  }
})
afterEach(() => env.end())

/**
 * The reference matters: `i-1` doesn't start with `record-ui:`, so a superseding fact with this
 * stamp reads as a correction and not as a renewed signature.
 */
const stamp = { actorKind: 'human', confirmedBy: 'alice', confirmationRef: 'i-1' }
const save = (name: string, ...ids: string[]) =>
  datasets.importRecords({ datasetId: 'roster', rows: people(name, ...ids), actor })
const ref = (businessKey: string) => ({ datasetId: 'roster', businessKey })
const find = (businessKey: string) => datasets.getRecord(ref(businessKey))

/** Confirms a record as the host does: the fact and the link are one transaction. */
function confirm(businessKey: string, factType = 'org.entry') {
  const written = ledger.recordFact({
    ...stamp,
    factType,
    subjectKey: businessKey,
    linkInTransaction({ factId }) {
      // A refused link is turned into an exception, which is what undoes the fact written just
      // before.
      const linked = datasets.linkRecordFact({ ...ref(businessKey), factId })
      if (!linked.ok) throw new Error(linked.reason)
    },
  })
  if (!written.ok) throw new Error(written.reason)
  return written.id
}

/**
 * Doesn't look for the head itself. Callers pass the newest fact of the chain, since an older one
 * would judge the record by a fact no longer in force.
 */
function stateOf(businessKey: string, factId: string) {
  const { confirmationRef, id, status } = ledger.getFact(factId)!
  return deriveRecordState({ record: find(businessKey), factChainHead: { id, status, confirmationRef } })
}

test('a record is bound to the fact that confirmed it first, through changes and corrections', () => {
  save('a', 'E-1')
  const factId = confirm('E-1')
  expect(datasets.getRecordConfirmation(ref('E-1'))).toMatchObject({
    factId,
    revision: 1,
    confirmedRevision: 1,
  })
  expect(stateOf('E-1', factId)).toBe('confirmed')
  save('b', 'E-1')
  expect(stateOf('E-1', factId)).toBe('confirmed_drifted')

  const signedAgain = ledger.correctFact({
    ...stamp,
    factId,
    auditAction: 'resign',
    confirmationRef: 'record-ui:1',
    // Raises the confirmed revision from 1 to 2 together with the new fact. If only one of them
    // were written, the record would stay drifted beside a signature that covers it.
    linkInTransaction: () => datasets.restampRecordConfirmation({ ...ref('E-1'), revision: 2 }),
  })
  if (!signedAgain.ok) throw new Error()
  expect(find('E-1')).toMatchObject({ factId, confirmedRevision: 2 })
  expect(stateOf('E-1', signedAgain.id)).toBe('confirmed')

  // Same method as the renewal, but with the ordinary reference, so the state becomes `corrected`
  // although the confirmed revision still equals the current one.
  const corrected = ledger.correctFact({ ...stamp, factId: signedAgain.id, payload: { amount: 1 } })
  if (!corrected.ok) throw new Error()
  expect(stateOf('E-1', corrected.id)).toBe('corrected')
  ledger.voidFact({ factId: corrected.id, voidedBy: 'alice' })
  expect(stateOf('E-1', corrected.id)).toBe('voided')
  // After a renewal, a correction and a voiding, the first fact still leads to the record.
  expect(datasets.getRecordByFactId(factId)).toMatchObject({ businessKey: 'E-1' })
})

test('a link that is refused takes the fact back with it', () => {
  save('a', 'E-1', 'E-2')
  datasets.proposeRecord({ datasetId: 'roster', payload: { employee_id: 'E-3' }, actor })
  const factId = confirm('E-1')
  // The refusal names the fact that holds the record, not the one that was offered.
  expect(datasets.linkRecordFact({ ...ref('E-1'), factId: 'fact_other' })).toEqual({
    ok: false,
    reason: 'record_already_confirmed',
    factId,
  })
  expect(() => confirm('E-1', 'org.review')).toThrow('record_already_confirmed')
  expect(() => confirm('E-3')).toThrow('record_not_saved')
  expect(() => confirm('E-4')).toThrow('record_not_found')

  // Somebody changed the record between what the person saw and the signature.
  save('b', 'E-1')
  // The person saw revision 1, but the save made it 2. Restamping throws, so the superseding fact
  // is taken back and the old one stays active.
  const restamp = () => datasets.restampRecordConfirmation({ ...ref('E-1'), revision: 1 })
  expect(() => ledger.correctFact({ ...stamp, factId, linkInTransaction: restamp })).toThrow(
    expect.objectContaining({ code: 'RECORD_CHANGED' }),
  )
  // Three refused confirmations and one refused renewal have left only the first fact.
  expect(ledger.queryFacts({ status: 'all' })).toMatchObject({
    total: 1,
    facts: [{ id: factId, status: 'active' }],
  })
  // Blank, repeated and unknown ids are passed over without an error.
  expect(datasets.listRecordsByFactIds([' ', factId, factId, 'fact_x'])).toMatchObject([
    { businessKey: 'E-1' },
  ])
})

test('a dataset is confirmed by the type of fact that confirms most of it', () => {
  save('a', 'E-1', 'E-2', 'E-3')
  expect(datasets.findDatasetConfirmationFactType('roster')).toBeNull()
  confirm('E-1', 'org.review')
  confirm('E-2')
  // At one fact of each type the tie goes to `org.entry`; E-3 then makes it two to one for
  // `org.review`.
  expect(datasets.findDatasetConfirmationFactType('roster')).toBe('org.entry')
  confirm('E-3', 'org.review')
  expect(datasets.findDatasetConfirmationFactType('roster')).toBe('org.review')
})

/**
 * Revision 5 against a signature on 2: unless a row below overrides something, the record has
 * drifted. That shows which states win over drift.
 */
const saved = { status: 'saved', revision: 5, factId: 'f1', confirmedRevision: 2 } as const
// A deleted record is `deleted` even with an active fact. A voided or corrected head wins over the
// drift, while a head signed on the page leaves the revisions to decide.
test.each<[string | null, Partial<typeof saved> | object | null, FactChainHead | null]>([
  [null, null, null],
  ['candidate', { status: 'candidate' }, null],
  ['deleted', { status: 'deleted' }, { id: 'f1', status: 'active' }],
  ['saved', { factId: null }, null],
  ['voided', {}, { id: 'f2', status: 'voided' }],
  ['corrected', {}, { id: 'f2', status: 'active', confirmationRef: 'i-1' }],
  ['confirmed_drifted', {}, { id: 'f2', status: 'active', confirmationRef: 'record-ui:1' }],
  // Nothing is called corrected or voided when the chain can't be read.
  ['confirmed_drifted', {}, null],
  ['confirmed', { confirmedRevision: 5 }, null],
])('%s: %j with %j', (state, record, factChainHead) => {
  // A null record has to stay null; spread over `saved`, it would turn into a saved one.
  expect(deriveRecordState({ record: record && { ...saved, ...record }, factChainHead })).toBe(state)
})

test('overviews count by period and organisation, and follow a confirmation however often it was renewed', () => {
  register(datasets, 'foreign', { ownerOrgId: 'org-2' })
  datasets.saveRecord({ datasetId: 'foreign', payload: people('a', 'F-1')[0], actor })
  save('a', 'E-1', 'E-2')
  datasets.proposeRecord({ datasetId: 'roster', payload: { employee_id: 'E-3' }, actor })
  expect(datasets.readRecordLayerOverview({ orgId: 'org-1' })).toEqual({
    tables: 1,
    rows: 2,
    pendingCandidates: 1,
  })
  expect(datasets.readRecordLayerOverview()).toMatchObject({ tables: 2, rows: 3 })

  // The period includes its start and excludes its end: records created exactly at `at` count in
  // the first call and not in the second. The candidate E-3 isn't counted as created.
  const at = find('E-1')!.createdAt
  const later = new Date(Date.parse(at) + 60_000).toISOString()
  const count = (from: string, to: string) =>
    datasets.countRecordRevisionsByKind({ from, to, orgId: 'org-1' })
  expect(count(at, later)).toEqual({ create: 2, update: 0, delete: 0, adopt: 0 })
  expect(count('2000', at)).toEqual({ create: 0, update: 0, delete: 0, adopt: 0 })

  let head = ''
  ledger.recordFact({
    ...stamp,
    factType: 'org.entry',
    subjectKey: 'F-1',
    linkInTransaction({ factId }) {
      head = factId
      datasets.linkRecordFact({ datasetId: 'foreign', businessKey: 'F-1', factId })
    },
  })
  // Makes a chain of thirteen facts, each superseding the last, with the record still linked to
  // the first.
  for (let times = 0; times < 12; times++) {
    const next = ledger.correctFact({ ...stamp, factId: head, confirmationRef: 'record-ui:1' })
    if (next.ok) head = next.id
  }
  ledger.recordFact({ ...stamp, factType: 'org.entry', subjectKey: 'alone' })
  const record = { datasetId: 'foreign', businessKey: 'F-1', datasetLabel: '花名册' }
  // Newest first, with one entry for a whole chain. The twelve renewals were signed on the page,
  // so the record isn't called corrected.
  expect(datasets.listLatestConfirmedRecords()).toMatchObject([
    { subjectKey: 'ALONE', record: null, corrected: false },
    { factId: head, record, corrected: false },
  ])
  // The foreign record is left out for this organisation, but a fact without any record is still
  // listed.
  expect(datasets.listLatestConfirmedRecords({ orgId: 'org-1' })).toMatchObject([{ subjectKey: 'ALONE' }])
})
