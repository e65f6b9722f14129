/*
 * Checks how records get written: batches, single saves, deletions, calls to listeners, parallel
 * writers and batches checked in turns. The datasets are made afresh before each test, so the
 * expected revisions count from zero. Requests spread the shared roster request and override what
 * the case needs; results are read back by key, by history or by the dataset's revision. The plain
 * writes are synchronous, so a test awaits only for listeners, child processes or batches in
 * turns.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { actor, createTestDatasets, people, register } from '../testDatasets.ts'

let { env, ledger, datasets } = {} as ReturnType<typeof createTestDatasets>
beforeEach(() => {
  ;({ env, ledger, datasets } = createTestDatasets())
})
afterEach(() => env.end())

const roster = { datasetId: 'roster', actor }
const revisionOf = (id = 'roster') => datasets.getDataset(id)!.revision
const find = (businessKey: string) => datasets.getRecord({ datasetId: 'roster', businessKey })
const save = (payload: unknown) => datasets.saveRecord({ ...roster, payload })
const historyOf = (id: string) => datasets.listRecordRevisions(id)

test('a batch is one revision; the same again is none', () => {
  const rows = people('a', 'E-1', 'E-2', 'E-3')
  const preview = datasets.importRecords({ ...roster, rows, dryRun: true })
  expect(preview).toMatchObject({ executed: false, revision: 0, counts: { insert: 3 } })
  expect(datasets.importRecords({ ...roster, rows, dryRun: true })).toEqual(preview)
  expect(datasets.importRecords({ ...roster, rows })).toMatchObject({ executed: true, revision: 1 })

  // Swapping the fields must not change the content hash, or all three rows would count as
  // updates. Unchanged is 3 staged + 0 repeated - 0 touched = 3.
  const reordered = rows.map(({ employee_id, name }) => ({ name, employee_id }))
  expect(datasets.importRecords({ ...roster, rows: reordered })).toMatchObject({
    changed: false,
    revision: 1,
    counts: { insert: 0, update: 0, unchanged: 3, delete: 0 },
    records: [],
  })
  expect(find('E-1')).toMatchObject({
    revision: 1,
    datasetRevision: 1,
    sourceKind: 'import',
    status: 'saved',
  })
})

test('an update keeps the record and its history, with who did what', () => {
  const note = { actor_id: 'boss', owner_org_id: 'x' }
  const first = datasets.importRecords({ ...roster, rows: people('a', 'E-1'), occurredAt: '2026-01-02' })
  // The blank before E-1 is trimmed from the key, so this updates the imported record instead of
  // creating a second one. It brings no occurredAt of its own, so the stored 2026-01-02 stays.
  const saved = save({ employee_id: ' E-1', name: 'b', ...note })
  expect(saved).toMatchObject({
    sourceKind: 'tool',
    businessKey: 'E-1',
    record: {
      revision: 2,
      datasetRevision: 2,
      actorId: 'employee-1',
      payload: note,
      occurredAt: '2026-01-02',
    },
  })
  const record = find('E-1')!
  expect(first).toMatchObject({ records: [{ id: record.id }] })
  expect(historyOf(record.id)).toMatchObject([
    {
      revision: 2,
      datasetRevision: 2,
      changeKind: 'update',
      sourceKind: 'tool',
      contentHash: record.contentHash,
    },
    { revision: 1, datasetRevision: 1, changeKind: 'create', sourceKind: 'import' },
  ])
  expect(datasets.getRecordRevisionRef(record.id, 2)).toEqual({
    datasetId: 'roster',
    contentHash: record.contentHash,
  })
})

test('a deleted record can still be shown, and its key is free for a new one', () => {
  save(people('a', 'E-1')[0])
  const old = find('E-1')!
  const request = { ...roster, businessKey: 'E-1' }
  expect(datasets.deleteRecord({ ...request, dryRun: true })).toMatchObject({ executed: false, revision: 1 })
  expect(datasets.deleteRecord(request)).toMatchObject({ executed: true, changed: true, revision: 2 })
  expect(datasets.deleteRecord(request)).toMatchObject({ reason: 'record_not_found' })
  expect(find('E-1')).toBeNull()
  // Deletion raises the record's revision from 1 to 2 but leaves its payload alone, so the hash
  // stays the same.
  const deleted = { id: old.id, status: 'deleted', revision: 2, contentHash: old.contentHash }
  expect(datasets.getRecordForDisplay(request)).toMatchObject(deleted)
  expect(historyOf(old.id)[0]).toMatchObject({
    changeKind: 'delete',
    revision: 2,
    contentHash: old.contentHash,
  })

  // Only a live record holds its key, so this creates a record at revision 1 instead of carrying
  // the deleted one on to 3.
  save(people('b', 'E-1')[0])
  expect(find('E-1')).toMatchObject({ revision: 1, payload: { name: 'b-E-1' } })
  expect(datasets.getRecord({ ...request, includeDeleted: true })).toMatchObject(deleted)
  // For display the live record wins over the deleted one of the same key, and E-2, which has no
  // record, gets no entry.
  expect(datasets.listRecordsForDisplay([request, { ...request, businessKey: 'E-2' }])).toEqual(
    new Map([['roster/E-1', find('E-1')]]),
  )
})

test('a replacing batch takes away what it doesn’t carry, but no candidate', () => {
  datasets.importRecords({ ...roster, rows: people('a', 'E-1', 'E-2') })
  datasets.proposeRecord({ ...roster, payload: { employee_id: 'E-4' } })
  datasets.proposeRecord({ ...roster, payload: { employee_id: 'E-5' } })
  // Against saved E-1 and E-2 and candidates E-4 and E-5, the batch leaves E-2 as it is, adds E-3,
  // drops E-1 and collides at E-4, its third row.
  const batch = { ...roster, rows: people('a', 'E-2', 'E-3', 'E-4'), mode: 'replace' } as const

  expect(datasets.importRecords(batch)).toMatchObject({
    reason: 'candidate_conflict',
    errors: [{ row: 3, field: 'employee_id' }],
  })
  expect(revisionOf()).toBe(1)
  // Unchanged is 3 staged - 1 inserted - 1 in conflict = 1. E-5 isn't in the batch either, yet it
  // survives, because a replacement deletes only saved records.
  expect(datasets.importRecords({ ...batch, onCandidateConflict: 'keep' })).toMatchObject({
    counts: { insert: 1, update: 0, unchanged: 1, delete: 1 },
    candidateConflicts: ['E-4'],
  })
  expect(datasets.importRecords({ ...batch, onCandidateConflict: 'keep' })).toMatchObject({ changed: false })
  expect(datasets.getDatasetRecordSummary('roster')).toMatchObject({
    total: 2,
    candidates: 2,
    statuses: { saved: 2, candidate: 2, deleted: 1 },
  })
})

test('a batch with anything wrong in it writes nothing and names all of it', () => {
  const rows = [
    ...people('a', 'E-1', 'E-2'),
    { name: 'n', level: 'x' },
    ...people('b', 'E-2'),
    ...people('a', 'E-1'),
  ]
  expect(datasets.importRecords({ ...roster, rows })).toEqual({
    ok: false,
    reason: 'validation_failed',
    droppedFields: [],
    errors: [
      { row: 3, field: 'employee_id', reason: '必填字段缺失或为空' },
      { row: 3, field: 'level', reason: '应为整数' },
      { row: 3, field: 'employee_id', reason: expect.stringContaining('业务键缺失') },
      // Whichever row were taken, the other one would be lost; the last row says the same as the first.
      { row: 4, field: 'employee_id', reason: '业务键与第 2 行重复，但内容不同' },
    ],
  })
  expect(revisionOf()).toBe(0)
  expect(find('E-1')).toBeNull()
})

test('a failure in the middle takes the whole batch back', () => {
  const rows = people('a', 'E-1')
  datasets.importRecords({ ...roster, rows })
  // The trigger fires on the insert into the history, which runs after the records themselves were
  // updated for E-1 and inserted for E-2 and E-3. Only a transaction around the whole write can
  // undo those.
  ledger.getLedgerDb().exec(
    `CREATE TRIGGER full BEFORE INSERT ON record_revisions WHEN new.business_key = 'E-3'
     BEGIN SELECT RAISE(ABORT, 'disk full'); END`,
  )
  const batch = [...people('b', 'E-1'), ...people('a', 'E-2', 'E-3')]
  expect(() => datasets.importRecords({ ...roster, rows: batch })).toThrow('disk full')
  expect(revisionOf()).toBe(1)
  expect(find('E-1')).toMatchObject({ revision: 1, payload: rows[0] })
  expect(find('E-2')).toBeNull()
})

// Each case gives what it overrides in an otherwise valid request, and the exact refusal. 2001
// rows is one more than a caller may hand over.
test.each<[string, object, object]>([
  ['no id', { datasetId: 'NOT AN ID' }, { reason: 'invalid_dataset_id' }],
  ['one of the ledger', { datasetId: 'ledger.file_sent' }, { reason: 'reserved_dataset_id' }],
  ['unknown', { datasetId: 'nowhere' }, { reason: 'dataset_not_found' }],
  ['deprecated', { datasetId: 'old' }, { reason: 'dataset_not_active' }],
  ['without a key', { datasetId: 'keyless' }, { reason: 'dataset_business_key_missing' }],
  ['no list', { rows: 'E-1' }, { reason: 'rows_required' }],
  ['an empty list', { rows: [] }, { reason: 'rows_empty' }],
  ['too many', { rows: Array(2001).fill({}) }, { reason: 'rows_too_many', limit: 2000 }],
])('refuses a batch: %s', (_, request, refusal) => {
  register(datasets, 'old')
  datasets.setDatasetStatus('old', 'deprecated')
  register(datasets, 'keyless', { businessKey: ' ' })
  expect(datasets.importRecords({ ...roster, rows: people('a', 'E-1'), ...request })).toEqual({
    ok: false,
    ...refusal,
  })
})

test('listeners hear of each revision after it was written, and can’t harm the write', async () => {
  const heard: [string, number][] = []
  datasets.onDatasetRevisionChanged(() => Promise.reject(new Error('late')))
  const stop = datasets.onDatasetRevisionChanged((id) => heard.push([id, revisionOf(id)]))
  save(people('a', 'E-1')[0])
  // The same payload makes no new revision, so nothing is announced and a single call is expected
  // below.
  save(people('a', 'E-1')[0])
  expect(heard).toEqual([])
  // Announcements wait in setImmediate. This turn is queued after them, so the listeners have been
  // called once it resolves.
  await nextTurn()
  expect(heard).toEqual([['roster', 1]])
  expect(env.logged).toEqual(['warn [RecordStore] revision listener failed late'])
  stop()
  datasets.deleteRecord({ ...roster, businessKey: 'E-1' })
  await nextTurn()
  expect(heard).toHaveLength(1)
})

test('two processes that write at once lose nothing', async () => {
  const modules = [
    new URL('../testDatasets.ts', import.meta.url).href,
    new URL('../../../base/environment.ts', import.meta.url).href,
  ]
  // The names differ by writer and turn, so each batch updates "shared" and adds a record of its
  // own. An answer without a change is therefore an error.
  const write = (writer: string) => `
    const { actor, people, openDatasets } = await import('${modules[0]}')
    const { createEnvironment } = await import('${modules[1]}')
    const env = createEnvironment()
    const datasets = openDatasets(env).datasets
    for (let turn = 1; turn <= 40; turn++) {
      const rows = people('${writer}' + turn, 'shared', '${writer}' + turn)
      const answer = datasets.importRecords({ datasetId: 'roster', actor, rows })
      if (!answer.ok || !answer.changed) throw new Error(JSON.stringify(answer))
    }
    await env.closing.closeAll()`
  const variables = { WORKSPACE_PATH: env.root }
  const results = await Promise.all(
    ['x', 'y'].map((writer) =>
      env.processes.run(process.execPath, ['--input-type=module', '-e', write(writer)], { variables }),
    ),
  )
  expect(results.map(({ code, stderr }) => [code, String(stderr)])).toEqual([
    [0, ''],
    [0, ''],
  ])
  // 2 writers with 40 turns each make 80. Had two batches built on the same revision, they would
  // share a number and the total would fall short.
  expect(revisionOf()).toBe(80)
  const shared = find('shared')!
  expect(shared.revision).toBe(80)
  expect(historyOf(shared.id).map(({ revision }) => revision)).toEqual(
    Array.from({ length: 80 }, (_, i) => 80 - i),
  )
  // 40 records of each writer's own, plus the shared one.
  expect(datasets.listActiveRecords('roster')).toMatchObject({ total: 81 })
})

test('a large batch leaves others their turn, and counts with what they do meanwhile', async () => {
  const rows = Array.from({ length: 5000 }, (_, index) => people('a', `E-${index}`)[0]!)
  const batch = { ...roster, rows, unbounded: true, mode: 'replace' } as const

  // Not awaited yet, so that the saves below land while the rows are still being checked.
  const first = datasets.importRecordsInTurns(batch)
  await nextTurn()
  save(people('b', 'E-7')[0])
  save(people('b', 'X-1')[0])
  // The two saves made revisions 1 and 2. The write compares with the records as they are by then:
  // E-7 differs and is updated, X-1 isn't in the batch and is deleted, and the other 4999 rows are
  // new.
  expect(await first).toMatchObject({ counts: { insert: 4999, update: 1, delete: 1 }, revision: 3 })

  const second = datasets.importRecordsInTurns({ ...batch, rows: rows.slice(1) })
  await nextTurn()
  // The new declaration outdates the check that is under way, so the rows are checked again. None
  // of them has a level, and the batch is refused.
  register(datasets, 'roster', { schema: { fields: [{ name: 'level', required: true }] } })
  expect(await second).toMatchObject({ reason: 'validation_failed' })
  // E-0 is missing from the second batch but stays, since a refused batch deletes nothing.
  expect(datasets.getDatasetRecordSummary('roster')).toMatchObject({ total: 5000, revision: 3 })
  // Staged rows must go after a refusal too, and after the pass that had to be repeated.
  expect(ledger.getLedgerDb().prepare('SELECT COUNT(*) FROM staged_rows').pluck().get()).toBe(0)
})
