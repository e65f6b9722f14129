/*
 * Checks what readers of the datasets get back after imports, saves, proposals, adoptions and
 * deletions. The datasets are built anew before each test and their environment is ended after it,
 * so no test sees the records of another. Each test first writes and then reads, mostly through
 * two helpers: one throws on a refusal, the other reduces a page to its business keys, so that one
 * comparison covers both which records came and in what order.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { actor, createTestDatasets, people } from '../testDatasets.ts'
import type { RecordQuery } from './queryRecords.ts'

/**
 * Empty until `beforeEach` fills it; the cast spares every test a check for undefined.
 */
let { env, datasets } = {} as ReturnType<typeof createTestDatasets>
beforeEach(() => {
  ;({ env, datasets } = createTestDatasets())
})
afterEach(() => env.end())

const roster = { datasetId: 'roster', actor }

/**
 * A refusal throws with its reason, which also narrows the answer to a page for the callers.
 */
function query(options: Partial<RecordQuery> = {}) {
  const answer = datasets.queryRecords({ datasetId: 'roster', ...options })
  if (!answer.ok) throw new Error(answer.reason)
  return answer
}
const keys = (options?: Partial<RecordQuery>) => query(options).records.map((record) => record.businessKey)

test('every revision of a dataset can be read as it was', () => {
  const names = () =>
    Object.fromEntries(query().records.map(({ businessKey, payload }) => [businessKey, payload.name]))
  // The index is the revision: `states[0]` is the dataset before anything was written.
  const states = [names()]
  const steps = [
    () => datasets.importRecords({ ...roster, rows: people('a', 'E-1', 'E-2', 'E-3') }),
    () => datasets.saveRecord({ ...roster, payload: people('b', 'E-2')[0] }),
    () => datasets.deleteRecord({ ...roster, businessKey: 'E-1' }),
    () => datasets.saveRecord({ ...roster, payload: people('c', 'E-1')[0] }),
    () => {
      // Neither the two proposals nor the discard may raise the dataset revision; only the
      // adoption does, from 4 to 5.
      datasets.proposeRecord({ ...roster, payload: people('d', 'E-4')[0] })
      datasets.proposeRecord({ ...roster, payload: people('d', 'E-5')[0] })
      datasets.discardRecord({ ...roster, businessKey: 'E-5' })
      return datasets.adoptRecord({ ...roster, businessKey: 'E-4' })
    },
    () => datasets.importRecords({ ...roster, rows: people('e', 'E-2', 'E-6'), mode: 'replace' }),
  ]
  for (const step of steps) {
    // The length is read before the push, so the six steps have to answer with revisions 1 to 6 in
    // turn.
    expect(step()).toMatchObject({ ok: true, revision: states.length })
    states.push(names())
  }
  // A replacing import drops what it doesn't list: E-1, E-3 and E-4 are gone.
  expect(states.at(-1)).toEqual({ 'E-2': 'e-E-2', 'E-6': 'e-E-6' })

  for (const [revision, state] of states.entries()) {
    const snapshot = query({ atRevision: revision })
    expect(snapshot).toMatchObject({ datasetRevision: revision, atRevision: revision })
    // Comparing lists of entries instead of objects checks the order as well.
    expect(snapshot.records.map(({ businessKey, payload }) => [businessKey, payload.name])).toEqual(
      Object.entries(state),
    )
  }
  // A number that is still to come would mean something else tomorrow.
  expect(query({ atRevision: 99 })).toMatchObject({ datasetRevision: 6, atRevision: 6, total: 2 })
  expect(query({ atRevision: '' })).toMatchObject({ datasetRevision: 6, atRevision: null })
})

test('filters, order and pages', () => {
  const rows: object[] = [
    { employee_id: 'a', name: 'Ann', level: 10 },
    { employee_id: 'B', name: 'joANNa', level: '9' },
    { employee_id: 'c', name: 'Cid' },
    { employee_id: '7', name: 'Dee', level: 9, tags: ['x', 'y'] },
    { employee_id: 42, name: 'Eve', level: 1, toString: 'odd' },
  ]
  datasets.importRecords({ ...roster, rows })
  // Keys are ordered as text, so 42 comes before 7, and B stands between a and c despite its case.
  expect(keys()).toEqual(['42', '7', 'a', 'B', 'c'])
  // The record without a level has no number and is compared as text, which puts it first. The
  // text "9" counts as the number 9, so it comes before 10.
  expect(keys({ sort: 'level' })).toEqual(['c', '42', '7', 'B', 'a'])
  // 7 and B tie at 9 and keep their order even when the direction is turned round.
  expect(keys({ sort: '-level' })).toEqual(['a', '7', 'B', '42', 'c'])
  expect(keys({ filters: [{ field: ' name ', op: 'Contains', value: 'ann' }] })).toEqual(['a', 'B'])
  // Equality goes by text, so the number 9 and the text "9" both match.
  expect(keys({ filters: { level: 9 } })).toEqual(['7', 'B'])
  // Null finds the record that lacks the field.
  expect(keys({ filters: { level: null } })).toEqual(['c'])
  expect(keys({ filters: { tags: ['x', 'y'] } })).toEqual(['7'])
  expect(keys({ filters: { constructor: '' } })).toHaveLength(5)
  // By the key, which an index finds, also when it is no text.
  expect(keys({ filters: { employee_id: '42' } })).toEqual(['42'])
  // The key is compared as text and not as a number, so "42.0" isn't "42".
  expect(keys({ filters: { employee_id: '42.0' } })).toEqual([])

  expect(query({ sort: 'employee_id', limit: 2, offset: 1 })).toMatchObject({ total: 5, limit: 2, offset: 1 })
  // The offset is cut to 3, which leaves the fourth and fifth keys.
  expect(keys({ limit: 2, offset: 3.7 })).toEqual(['B', 'c'])
  expect(query({ limit: 0, offset: -3 })).toMatchObject({ limit: 1, offset: 0 })
  expect(query({ limit: 'all' })).toMatchObject({ limit: 200 })
})

test('candidates and deleted records are only shown to who asks for them', () => {
  datasets.importRecords({ ...roster, rows: people('a', 'E-1', 'E-2'), originInstanceId: 'instance-7' })
  datasets.deleteRecord({ ...roster, businessKey: 'E-2' })
  datasets.proposeRecord({ ...roster, payload: { employee_id: 'E-3' } })
  expect(keys()).toEqual(['E-1'])
  // An unknown status falls back to saved records.
  expect(keys({ status: 'everything' })).toEqual(['E-1'])
  expect(keys({ status: 'candidate' })).toEqual(['E-3'])
  expect(keys({ status: ' all ' })).toEqual(['E-1', 'E-3'])
  // This lifts the status condition altogether, so the candidate E-3 shows up too, without being
  // asked for.
  expect(keys({ includeDeleted: true })).toEqual(['E-1', 'E-2', 'E-3'])
  // The instance that an import came from must not reach the reader.
  expect(JSON.stringify(query({ includeDeleted: true }))).not.toContain('instance-7')
})

test('a large dataset is paged without a gap, and listed whole for the host', () => {
  const ids = Array.from({ length: 2500 }, (_, index) => `E-${index}`)
  datasets.importRecords({ ...roster, rows: people('a', ...ids), unbounded: true })
  const paged: string[] = []
  // The step has to equal the default page size of 200; the thirteenth page, from 2400, holds the
  // last 100.
  for (let offset = 0; offset < 2500; offset += 200) paged.push(...keys({ offset }))
  expect(new Set(paged)).toEqual(new Set(ids))
  // The set shows that no key is missing, the length that none came twice.
  expect(paged).toHaveLength(2500)
  expect(datasets.listActiveRecords('roster')).toMatchObject({
    total: 2500,
    truncated: false,
    datasetRevision: 1,
  })
  const capped = datasets.listActiveRecords('roster', { limit: 3 })
  // The total still counts all records, while the three empty objects demand exactly three in the
  // list.
  expect(capped).toMatchObject({ total: 2500, truncated: true, records: [{}, {}, {}] })
})

test('a key that somebody typed is found in the tables that they may see', () => {
  for (const id of ['assets', 'foreign']) {
    // Both tables bear the same label, so only the owner tells them apart.
    datasets.registerDataset({
      id,
      label: '资产',
      ownerOrgId: id === 'foreign' ? 'org-2' : 'org-1',
      businessKey: 'no',
    })
    datasets.saveRecord({ datasetId: id, payload: { no: 'E-1' }, actor })
  }
  datasets.saveRecord({ ...roster, payload: people('a', 'E-1')[0] })
  // The only E-1 of the roster is now a deleted one, and the search still has to find it.
  datasets.deleteRecord({ ...roster, businessKey: 'E-1' })
  const found = (search: object) =>
    datasets
      .findRecordRefsByBusinessKey({ businessKey: ' E-1 ', orgId: 'org-1', ...search })
      .map((ref) => ref.datasetId)
  expect(found({})).toEqual(['assets', 'roster'])
  expect(found({ table: 'ROSTER' })).toEqual(['roster'])
  expect(found({ table: ' 资产 ' })).toEqual(['assets'])
  // A label has to match as a whole; its beginning isn't enough.
  expect(found({ table: '资' })).toEqual([])
  // Without an organisation the foreign table is listed too, and the limit then cuts off the
  // roster, which is last by id.
  expect(found({ orgId: null, limit: 2 })).toEqual(['assets', 'foreign'])
})
