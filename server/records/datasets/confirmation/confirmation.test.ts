/*
 * Takes records through confirmation, change, renewed signature, correction, voiding and deletion,
 * with datasets and ledger working together. Each test starts from a new setup in which E-1 is
 * saved at revision 1 and unconfirmed. `it.confirm` signs as the employee route does and
 * `it.confirmOnPage` as the page does. Most expectations then compare the record's row, which
 * keeps the fact it was linked to, with the fact now at the head of that chain, since the state
 * shown to people depends on both.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { codeThrownBy } from '../../ledger/testLedger.ts'
import { actor, register } from '../testDatasets.ts'
import { parseRecordSourceRef } from './confirmationGate.ts'
import { createTestConfirmation } from './testConfirmation.ts'

let it: ReturnType<typeof createTestConfirmation>
beforeEach(() => {
  it = createTestConfirmation()
  it.save('a', 'E-1')
})
afterEach(() => it.end())

/**
 * Superseded facts are counted too, so an unchanged total shows that a refused attempt wrote
 * nothing.
 */
const countFacts = () => it.ledger.queryFacts({ status: 'all' }).total
const countActions = (action: string) => it.ledger.listLedgerAudit({ action }).length

async function describe(businessKey: string, datasetId = 'roster') {
  const nameOf = await it.ledger.createActorNameResolver()
  const record = it.find(businessKey, datasetId)
  const view = it.datasets.buildRecordView({ datasetId, businessKey, orgId: 'org-1', nameOf })
  // A refused view throws with its reason, so that no test goes on to compare the fields of a
  // refusal.
  if (!view.ok) throw new Error(view.reason)
  const receipt = it.datasets.describeRecordForReceipt(record, it.datasets.getDataset(datasetId), { nameOf })
  return { ...view, receipt }
}

test('a fact and the record that it confirms are written at once, or not at all', () => {
  const { contentHash } = it.find('E-1')
  const factId = it.confirm('E-1')
  expect(it.find('E-1')).toMatchObject({ factId, confirmedRevision: 1 })
  expect(it.ledger.getFact(factId)).toMatchObject({ boundRecordHash: contentHash })
  const { confirmedAt } = it.find('E-1')
  // The reference takes its time from the linked record, so both sides show the same moment of
  // confirmation.
  expect(it.ledger.listFactReferences(factId)).toMatchObject([
    { sourceKind: 'record', sourceRef: 'record:roster/E-1', citedAt: confirmedAt },
  ])

  // Called on its own, the attachment returns its refusal as a value.
  const attach = { ...it.ref('E-1'), factId }
  expect(it.datasets.attachRecordToFact(attach)).toEqual({ ok: false, reason: 'record_already_confirmed' })
  it.save('a', 'E-2')
  // While E-2 is being confirmed, the hook tries to attach E-1, which already has a fact. With
  // `inTransaction` the refusal is thrown instead of returned, and that takes back the fact just
  // written for E-2: the total stays 1.
  const linkInTransaction = () => it.datasets.attachRecordToFact({ ...attach, inTransaction: true })
  expect(() => it.confirm('E-2', { linkInTransaction })).toThrow('记录绑定失败：record_already_confirmed')
  expect(countFacts()).toBe(1)
  expect(it.find('E-2').factId).toBeNull()
})

// A blank key fails first, then come the refusals about the dataset, and last those about the
// record in the order the gate checks them: missing, not saved, already confirmed.
test.each([
  ['LEDGER_RECORD_REF_INVALID', { datasetId: 'roster', businessKey: ' ' }],
  ['RECORDS_DATASET_NOT_FOUND', { datasetId: 'nowhere', businessKey: 'E-1' }],
  ['RECORDS_DATASET_NOT_ACTIVE', { datasetId: 'old', businessKey: 'E-1' }],
  ['RECORDS_DATASET_FOREIGN', { datasetId: 'foreign', businessKey: 'F-1' }],
  ['LEDGER_RECORD_NOT_FOUND', { datasetId: 'roster', businessKey: 'E-9' }],
  ['LEDGER_RECORD_NOT_SAVED', { datasetId: 'roster', businessKey: 'C-1' }],
  ['LEDGER_RECORD_ALREADY_CONFIRMED', { datasetId: 'roster', businessKey: 'E-1' }],
])('%s is said before anything is written', (code, recordRef) => {
  register(it.datasets, 'old')
  it.datasets.setDatasetStatus('old', 'deprecated')
  // A proposed record is a candidate until it is adopted, so its status isn't 'saved' yet.
  it.datasets.proposeRecord({ datasetId: 'roster', payload: { employee_id: 'C-1' }, actor })
  const factId = it.confirm('E-1')
  const refusal = it.datasets.prepareRecordConfirmation({ recordRef, orgId: 'org-1' })
  expect(refusal).toMatchObject({ ok: false, code })
  // Refusals about the dataset end in this sentence as well, because the gate hands it to the
  // access check as its note.
  expect(refusal).toHaveProperty('message', expect.stringMatching(/本次未确认，台账里也没有记账。$/))
  // This refusal also says which fact holds the record, so that the caller can cite it instead of
  // signing again.
  if (code === 'LEDGER_RECORD_ALREADY_CONFIRMED') {
    const cite = `[E-1](ledger:${factId})`
    expect(refusal).toMatchObject({ record: { factId, cite, confirmedRevision: 1 } })
  }
})

test('a record is confirmed, changed, confirmed again, corrected and voided', async () => {
  expect(await describe('E-1')).toMatchObject({
    record: { state: 'saved', responsible: { kind: 'none', role: 'recorded', name: '小林' } },
    confirmation: null,
    confirmOffer: { available: true },
    receipt: { usableAsConclusion: false, confirmation: null },
  })

  const first = it.confirm('E-1')
  expect(await describe('E-1')).toMatchObject({
    record: { state: 'confirmed', responsible: { kind: 'human', role: 'confirmed', name: '周宁' } },
    confirmation: { factId: first, headFactId: first, confirmedBy: '周宁', matchesCurrent: true },
    confirmOffer: { available: false },
    receipt: { usableAsConclusion: true, cite: '[E-1](record:roster/E-1)' },
  })

  // A second save makes revision 2 while the signature still covers revision 1. The record
  // therefore counts as drifted, can't be used as a conclusion, and is offered for confirmation
  // again.
  it.save('b', 'E-1')
  expect(await describe('E-1')).toMatchObject({
    record: { state: 'confirmed_drifted', revision: 2 },
    confirmOffer: { available: true },
    history: [
      { revision: 2, changeKind: 'update', actor: '小林' },
      { revision: 1, changeKind: 'create' },
    ],
    receipt: {
      usableAsConclusion: false,
      confirmation: { drifted: true, confirmedRevision: 1, matchesCurrent: false },
      inUserWords: { status: '已确认（确认之后有修改）', drift: expect.stringContaining('第 2 版') },
    },
  })

  // The page signs revision 2 with a new fact that supersedes the first. The row keeps `first` as
  // its `factId`, and only the head of the chain and the confirmed revision move on.
  const again = it.confirmOnPage('E-1')
  expect(again).toMatchObject({ alreadyConfirmed: false, cite: '[E-1](record:roster/E-1)' })
  // Repeating the click writes no further fact: the same answer comes back with the flag set, and
  // the audit still counts one `resign`.
  expect(it.confirmOnPage('E-1')).toEqual({ ...again, alreadyConfirmed: true })
  expect([countActions('resign'), countActions('correct')]).toEqual([1, 0])
  expect(await describe('E-1')).toMatchObject({
    record: { state: 'confirmed', responsible: { role: 'confirmed', name: '李娜' } },
    confirmation: { factId: first, headFactId: again.factId, confirmedBy: '李娜', confirmedRevision: 2 },
  })

  // '9' is who signs the correction and resolves to 周宁. Where the argument is left out, as in the
  // next test, the correction is in the name of 李娜.
  const corrected = it.correct(again.factId, '9')
  expect(await describe('E-1')).toMatchObject({
    record: {
      state: 'corrected',
      responsible: {
        role: 'corrected',
        name: '周宁',
        current: { factId: corrected },
        // Who confirmed it first did so in another version than the last one that was confirmed.
        original: { name: '周宁', revision: null },
      },
    },
    // What the first fact signed is gone, but the one in force took over the later signature.
    confirmation: { factId: first, headFactId: corrected, matchesCurrent: false },
    receipt: { usableAsConclusion: true, confirmation: { coversCurrent: true } },
  })

  // Voiding the head is enough to void the whole confirmation, although the fact that the row
  // links to is an earlier one.
  it.ledger.voidFact({ factId: corrected, voidedBy: '8', reason: '录错了' })
  expect(await describe('E-1')).toMatchObject({
    record: { state: 'voided', responsible: { role: 'voided', name: '李娜', reason: '录错了' } },
    confirmOffer: { available: false, reason: expect.stringContaining('已作废') },
    receipt: { usableAsConclusion: false },
  })
  // The page itself refuses too, so hiding the button isn't what keeps a voided record from being
  // signed there.
  expect(codeThrownBy(() => it.confirmOnPage('E-1'))).toBe('RECORD_CONFIRM_UNAVAILABLE')

  // What the page says then: an employee can confirm it anew.
  const anew = it.confirm('E-1')
  // The gate lets a record through when the head of its chain is voided. The new fact starts a
  // chain of its own, which is why `factId` and `headFactId` are the same again.
  expect(await describe('E-1')).toMatchObject({
    record: { state: 'confirmed', responsible: { role: 'confirmed', name: '周宁' } },
    confirmation: { factId: anew, headFactId: anew, confirmedRevision: 2 },
  })
  // With an active head in place, the employee route is closed once more.
  expect(() => it.confirm('E-1')).toThrow('LEDGER_RECORD_ALREADY_CONFIRMED')
})

test('a correction covers the version that was signed, and no later one', async () => {
  const factId = it.confirm('E-1')
  it.save('b', 'E-1')
  // Revision 2 exists by now, but the correction takes over the signature on revision 1 and
  // doesn't extend it. The citation therefore leads to the corrected fact in the ledger, not to
  // the record, whose current version nobody signed.
  const head = it.correct(factId)
  const { receipt, record } = await describe('E-1')
  expect(record.responsible).toMatchObject({ name: '李娜', original: { name: '周宁', revision: 1 } })
  expect(receipt).toMatchObject({
    usableAsConclusion: false,
    confirmation: { factId, cite: `[E-1](ledger:${head})`, coversCurrent: false },
    inUserWords: { conclusion: expect.stringContaining('当前第 2 版还没有人确认') },
  })
})

// Twelve rounds after the first confirmation give revision 1 + 12 = 13 and a chain of thirteen
// facts. Finding the head from the first fact, and the record from the head, must not stop after a
// fixed number of steps below that.
test('a record can be confirmed again however often that was done', () => {
  const first = it.confirm('E-1')
  for (let time = 0; time < 12; time++) {
    it.save(`v${time}`, 'E-1')
    it.confirmOnPage('E-1')
  }
  expect(it.datasets.describeRecordConfirmation(it.find('E-1')).state).toBe('confirmed')
  const head = it.datasets.resolveFactChainHead(first)!
  expect(it.datasets.buildFactRecordBlock(head.id)).toMatchObject({ businessKey: 'E-1', currentRevision: 13 })
  expect(it.datasets.buildFactRecordBlock('fact_none')).toBeNull()
  // Asked for several facts at once, the answer holds only the one that the row links to. The
  // single form above also finds the record from the head.
  expect([...it.datasets.buildFactRecordBlocks([first, head.id]).keys()]).toEqual([first])
})

// Deleting the record leaves its fact active in the ledger. The record saved in its place starts
// again at revision 1, without a link.
test('a confirmation that a deleted record left behind goes over to the one in its place', () => {
  const left = it.confirm('E-1')
  it.datasets.deleteRecord({ ...it.ref('E-1'), actor })
  it.save('b', 'E-1')
  const { factId, alreadyConfirmed } = it.confirmOnPage('E-1')
  expect(alreadyConfirmed).toBe(false)
  expect(it.find('E-1')).toMatchObject({ factId, confirmedRevision: 1 })
  // The new signature supersedes the fact left behind, so two active facts don't stand for one
  // subject, and it carries the hash of the new content.
  expect(it.ledger.getFact(factId)).toMatchObject({
    supersedesId: left,
    status: 'active',
    confirmedBy: '李娜',
    boundRecordHash: it.find('E-1').contentHash,
  })
  // The fact has a predecessor, yet the record isn't called corrected: its row links to the new
  // fact itself.
  expect(it.datasets.describeRecordConfirmation(it.find('E-1')).state).toBe('confirmed')

  // To the ledger these keys are the same, but here they are other records.
  it.save('c', 'e-1')
  // The plain subject E-1 belongs to the other record, so this fact goes under the key with the
  // dataset in front.
  expect(it.ledger.getFact(it.confirmOnPage('e-1').factId)).toMatchObject({ subjectKey: 'ROSTER/E-1' })
  expect(it.find('E-1')).toMatchObject({ factId })
  // Both forms of the subject are now held by other records. A third spelling is refused, as
  // signing it would supersede a confirmation that isn't its own.
  it.save('d', 'e -1')
  expect(codeThrownBy(() => it.confirmOnPage('e -1'))).toBe('RECORD_CONFIRM_UNAVAILABLE')
  expect(it.find('e -1').factId).toBeNull()
  // The fact left behind, its successor and the one for e-1.
  expect(countFacts()).toBe(3)
})

test('only what the person has in front of them is confirmed', () => {
  it.confirm('E-1')
  it.save('a', 'E-2')
  it.save('b', 'E-2')
  // E-2 is at revision 2. A missing revision is refused like an outdated one and never taken to
  // mean the current version; the error names the current revision.
  const attempts = { stale: { revision: 1 }, missing: { revision: undefined } }
  for (const attempt of Object.values(attempts)) {
    expect(() => it.confirmOnPage('E-2', attempt)).toThrow(
      expect.objectContaining({ code: 'RECORD_CHANGED', details: { currentRevision: 2 } }),
    )
  }
  it.save('a', 'F-1', 'foreign')
  // The revision is right here, so that the refusal can only be about who owns the dataset.
  const foreign = { ...it.ref('F-1', 'foreign'), revision: 1 }
  expect(codeThrownBy(() => it.confirmOnPage('F-1', foreign))).toBe('RECORDS_DATASET_FOREIGN')
  expect(codeThrownBy(() => it.confirmOnPage('E-9'))).toBe('RECORDS_RECORD_NOT_FOUND')
  expect(countFacts()).toBe(1)

  const { factId } = it.confirmOnPage('E-2')
  // The fact gets the type that already confirmed E-1 in this table. Its reference starts with
  // `record-ui:`, by which a later signature on the page is told from a correction.
  expect(it.ledger.getFact(factId)).toMatchObject({
    factType: 'roster.entry',
    subjectKey: 'E-2',
    payload: it.find('E-2').payload,
    actorKind: 'human',
    confirmationRef: expect.stringMatching(/^record-ui:[\w-]{36}$/),
  })
  expect(it.ledger.listLedgerAudit({ factId })).toMatchObject([
    { action: 'record', detail: { channel: 'ui', sessionActor: { userId: 8 } } },
  ])
})

test('the first record of a table is confirmed on the page like any other', async () => {
  const { factId } = it.confirmOnPage('E-1')
  expect(it.ledger.getFact(factId)).toMatchObject({ factType: 'record.confirmed', subjectKey: 'E-1' })
  expect(await describe('E-1')).toMatchObject({ record: { state: 'confirmed' }, confirmation: { factId } })
  // Another table may have a record of the same number.
  register(it.datasets, 'guests', { ownerOrgId: 'org-1' })
  it.save('b', 'E-1', 'guests')
  const guest = it.confirmOnPage('E-1', { datasetId: 'guests', revision: 1 })
  // The two tables share the number E-1 but not a subject. Had the guest been filed under plain
  // E-1, it would have clashed with the roster's fact, which has to stay active.
  expect(it.ledger.getFact(guest.factId)).toMatchObject({ subjectKey: 'GUESTS/E-1', status: 'active' })
  expect(it.ledger.getFact(factId)).toMatchObject({ status: 'active' })
})

test('of two who confirm a record at once, the second is told to look again', () => {
  it.confirm('E-1')
  it.save('a', 'E-2')
  /** Lets somebody else act right after the call, as another process could. */
  function after(name: 'findActiveFact' | 'getFactChainHead', act: () => void) {
    const call = it.ledger[name] as (asked: never) => never
    it.ledger[name] = (asked: unknown) => {
      const answer = call(asked as never)
      // The original goes back before `act` runs. An `act` that confirms on the page calls the
      // same method, and would otherwise enter this wrapper again without end.
      it.ledger[name] = call
      act()
      return answer
    }
  }
  // The employee's confirmation lands between the page's look for an active fact and its own
  // write, so the page's attempt must give way.
  after('findActiveFact', () => it.confirm('E-2'))
  expect(codeThrownBy(() => it.confirmOnPage('E-2'))).toBe('RECORD_CHANGED')
  it.save('b', 'E-2')
  // Now E-2 is drifted and two people renew it at once. The inner call succeeds, and the outer one
  // finds that the chain has moved on.
  after('getFactChainHead', () => it.confirmOnPage('E-2'))
  expect(codeThrownBy(() => it.confirmOnPage('E-2'))).toBe('RECORD_CHANGED')
  // The hook is set before E-3 exists but fires within the confirmation: 'a' is revision 1, and
  // 'b' becomes revision 2 while revision 1 is being signed.
  after('findActiveFact', () => it.save('b', 'E-3'))
  it.save('a', 'E-3')
  expect(codeThrownBy(() => it.confirmOnPage('E-3'))).toBe('RECORD_CHANGED')
  expect(it.find('E-3')).toMatchObject({ revision: 2, factId: null })
  // One fact for E-1 and two for E-2, its first and its renewal; the three refused attempts added
  // none.
  expect(countFacts()).toBe(3)
})

test('texts cite records, and through them the facts in force', async () => {
  const factId = it.confirm('E-1')
  it.save('a', 'E-2')
  it.save('a', 'F-1', 'foreign')
  const head = it.correct(factId)
  const nameOf = await it.ledger.createActorNameResolver()
  // The capital in `Roster` doesn't matter for finding the record, but the summary is filed under
  // the link as it was written. A foreign record, a missing one and a link of another kind all end
  // up in `missing` alike.
  const [known, ...unknown] = ['record:Roster/E-1', 'record:foreign/F-1', 'record:roster/E-9', 'ledger:x']
  const request = { hrefs: [known!, ...unknown], orgId: 'org-1', nameOf }
  expect(it.datasets.resolveRecordRefSummaries(request)).toMatchObject({
    summaries: { [known!]: { datasetLabel: '花名册', label: 'E-1', state: 'corrected' } },
    missing: unknown,
  })
  expect(() => it.datasets.resolveRecordRefSummaries({ ...request, nameOf: null as never })).toThrow(
    'nameOf is required',
  )
  const cited = [it.ref('E-1'), it.ref('E-2'), it.ref('E-1')]
  // E-1 is cited twice and yields its head once; E-2 has no fact and adds nothing.
  expect(it.datasets.resolveRecordCitationFactIds(cited)).toEqual([head])
  it.ledger.voidFact({ factId: head, voidedBy: '8' })
  expect(it.datasets.resolveRecordCitationFactIds(cited)).toEqual([])
})

test('where the facts can’t be read, a record still shows, and nothing is called corrected', async () => {
  it.correct(it.confirm('E-1'))
  // Renaming the table makes reads of facts fail. The row still knows its link and its confirmed
  // revision, so the record stays confirmed, but without a name or a head.
  it.ledger.getLedgerDb().exec('ALTER TABLE facts RENAME TO damaged')
  const { record, confirmation } = await describe('E-1')
  expect(record).toMatchObject({ state: 'confirmed', responsible: { role: 'confirmed', name: null } })
  expect(confirmation).toMatchObject({ headFactId: null, matchesCurrent: null })
  expect(it.env.logged.join()).toContain('[RecordFactLink]')
})

test('a record names where it came from, but no path', async () => {
  const ref = { releaseId: ' R1 ', manifestPath: '/data/releases/R1/manifest.json' }
  it.datasets.updateDatasetSource('roster', { kind: 'file_package', ref })
  it.datasets.importRecords({
    datasetId: 'roster',
    rows: [{ employee_id: 'P-1', name: 'p' }],
    actor: { type: 'platform', id: 'master-data-package' },
    sourceKind: 'import',
  })
  const view = await describe('P-1')
  expect(view.record).toMatchObject({
    source: { kind: 'package', actorId: null, importedFrom: 'R1', actorName: null },
    responsible: { role: 'recorded', name: null, importedFrom: 'R1' },
  })
  expect(view.history).toMatchObject([{ actor: '平台' }])
  // The whole view is searched, so neither the path nor the id of the importing actor can slip
  // through in a field that isn't compared above.
  expect(JSON.stringify(view)).not.toMatch(/manifest|master-data/)
  // The package is named only for what was imported from it; E-1 was saved by a person and keeps
  // its own source.
  expect((await describe('E-1')).record.source).toMatchObject({ kind: 'tool', actorName: '小林' })
})

// Only the first slash separates, so a key may contain more of them: `a/b` comes back whole. What
// isn't a string gives null instead of throwing.
test.each([
  [' record:Roster/a/b ', { datasetId: 'roster', businessKey: 'a/b' }],
  ['record:roster/', null],
  ['record:/E-1', null],
  ['ledger:fact_x', null],
  [7, null],
])('%s as the source of a reference', (text, record) => expect(parseRecordSourceRef(text)).toEqual(record))
