/*
 * Follows a proposed record through its life: it waits as a candidate beside the dataset's data,
 * then is either adopted as a saved record or discarded. Each test gets new datasets from the
 * setup and counts on "roster" being there with its revision at 0. Two revisions appear in the
 * answers: the outer one belongs to the dataset, the one inside `record` to the record itself.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { actor, createTestDatasets, people, register } from '../testDatasets.ts'

let { env, datasets } = {} as ReturnType<typeof createTestDatasets>
beforeEach(() => {
  ;({ env, datasets } = createTestDatasets())
})
afterEach(() => env.end())

const roster = { datasetId: 'roster', actor }
const candidate = { ...roster, businessKey: 'E-1' }
/**
 * `options` is spread last, so a test can also propose into another dataset by passing its own
 * `datasetId`.
 */
const propose = (payload: unknown, options = {}) => datasets.proposeRecord({ ...roster, payload, ...options })
const find = (businessKey = 'E-1') => datasets.getRecord({ datasetId: 'roster', businessKey })
const changeKinds = (id: string) => datasets.listRecordRevisions(id).map(({ changeKind }) => changeKind)

test('a proposal is no data yet, and the first one of a key stays', async () => {
  const heard: string[] = []
  datasets.onDatasetRevisionChanged((id) => heard.push(id))
  // The missing name is no obstacle yet. The reason is trimmed before it is cut: cutting " " plus
  // 600 characters to 500 first would leave only 499 after the trim.
  expect(propose({ employee_id: 'E-1' }, { reason: ` ${'因'.repeat(600)}` })).toMatchObject({
    duplicate: false,
    revision: 0,
    record: {
      status: 'candidate',
      revision: 1,
      proposedReason: '因'.repeat(500),
      fingerprint: expect.stringMatching(/^\w{12}$/),
    },
  })
  const first = find()!
  // The padded key counts as E-1, and the name given this time is not merged into the waiting
  // record.
  expect(propose({ employee_id: ' E-1 ', name: 'n' })).toMatchObject({ duplicate: true, record: first })
  // A proposal may lack fields, but a value that is there must still fit the schema.
  expect(propose({ employee_id: 'E-2', level: 'x' })).toMatchObject({
    reason: 'validation_failed',
    errors: [{ row: 1, field: 'level' }],
  })
  expect(datasets.saveRecord({ ...roster, payload: people('a', 'E-1')[0] })).toMatchObject({
    reason: 'candidate_conflict',
  })
  expect(find()).toEqual(first)
  expect(find('E-2')).toBeNull()
  expect(changeKinds(first.id)).toEqual([])
  // Gives a deferred notification the chance to arrive; without the wait, the empty list would
  // prove little.
  await nextTurn()
  expect(heard).toEqual([])

  datasets.saveRecord({ ...roster, payload: people('a', 'E-3')[0] })
  expect(propose({ employee_id: 'E-3' })).toMatchObject({ reason: 'business_key_taken', record: find('E-3') })
})

test('a candidate is taken over when nothing required is missing any more', async () => {
  const heard: string[] = []
  datasets.onDatasetRevisionChanged((id) => heard.push(id))
  propose({ employee_id: 'E-1' })
  const proposed = find()!
  // Without a payload of its own, the adoption checks what was proposed, and that has no name.
  expect(datasets.adoptRecord(candidate)).toMatchObject({
    reason: 'validation_failed',
    errors: [{ field: 'name' }],
  })
  const [payload, other] = people('a', 'E-1', 'E-2')
  expect(datasets.adoptRecord({ ...candidate, payload: other })).toMatchObject({
    reason: 'business_key_mismatch',
  })
  expect(datasets.adoptRecord({ ...candidate, payload, dryRun: true })).toMatchObject({
    executed: false,
    revision: 0,
    counts: { adopt: 1 },
  })
  expect(find()).toEqual(proposed)

  // The record keeps its id and stays at revision 1, while the dataset goes from 0 to 1.
  expect(datasets.adoptRecord({ ...candidate, payload })).toMatchObject({ changed: true, revision: 1 })
  const record = find()!
  expect(record).toMatchObject({ id: proposed.id, status: 'saved', revision: 1, datasetRevision: 1, payload })
  expect(datasets.listRecordRevisions(record.id)).toMatchObject([
    { changeKind: 'adopt', revision: 1, datasetRevision: 1, contentHash: record.contentHash },
  ])
  expect(record.contentHash).toBe(
    datasets.recordContentHash({ datasetId: 'roster', businessKey: 'E-1', payload }),
  )
  await nextTurn()
  // One entry for the whole test, so the proposal, the refusals and the dry run told the listener
  // nothing.
  expect(heard).toEqual(['roster'])
  expect(datasets.adoptRecord(candidate)).toMatchObject({ reason: 'candidate_not_found' })
})

test('a discarded candidate leaves a trace and the dataset as it was', () => {
  propose({ employee_id: 'E-1' })
  const { id } = find()!
  expect(datasets.discardRecord({ ...candidate, dryRun: true })).toMatchObject({
    executed: false,
    revision: 0,
  })
  expect(datasets.discardRecord({ ...candidate, reason: ' 重复 ' })).toMatchObject({
    executed: true,
    revision: 0,
    discardReason: '重复',
  })
  // The trace is a revision of the record; the dataset's own revision stays at 0.
  expect(changeKinds(id)).toEqual(['delete'])
  expect(datasets.getRecordForDisplay(candidate)).toMatchObject({ id, status: 'deleted', revision: 1 })
  expect(datasets.discardRecord(candidate)).toEqual({ ok: false, reason: 'candidate_not_found' })
  expect(datasets.discardRecord({ ...candidate, businessKey: ' ' })).toMatchObject({
    reason: 'business_key_required',
  })
})

test('what waits is listed by table and by conversation', () => {
  register(datasets, 'assets', { label: '' })
  propose({ employee_id: 'E-1' }, { conversationId: 'c-1', reason: '缺姓名' })
  propose({ employee_id: 'E-2' }, { conversationId: 'c-2' })
  propose({ employee_id: 'A-1' }, { datasetId: 'assets', conversationId: 'c-1' })
  propose({ employee_id: 'E-3' }, { conversationId: 'c-1' })
  // E-3 drops out of every list below, which leaves E-1 and E-2 in roster and A-1 in assets: 3 in
  // total.
  datasets.discardRecord({ ...roster, businessKey: 'E-3' })

  const { datasets: waiting, total } = datasets.getCandidateSummary()
  expect(total).toBe(3)
  expect(waiting.map(({ datasetId, datasetLabel, count }) => [datasetId, datasetLabel, count])).toEqual([
    ['roster', '花名册', 2],
    ['assets', 'assets', 1],
  ])
  // The total covers just the datasets that are listed: with a limit of 1 that is roster with its
  // 2.
  expect(datasets.getCandidateSummary({ limit: '1' })).toMatchObject({ total: 2 })
  const listed = datasets.listCandidateRecords({ datasetId: 'roster' })
  // The later proposal comes first here, whereas the conversation's list below starts with the
  // earlier one.
  expect(listed).toMatchObject({ total: 2, records: [{ businessKey: 'E-2' }, { businessKey: 'E-1' }] })
  expect(datasets.listCandidatesByConversation('c-1')).toEqual([
    { datasetId: 'roster', datasetLabel: '花名册', businessKey: 'E-1', reason: '缺姓名' },
    { datasetId: 'assets', datasetLabel: 'assets', businessKey: 'A-1', reason: null },
  ])
})
