/*
 * Checks who may change a dataset's declaration, what counts as a change, and how lists and
 * refusals behave, along with the record calls that depend on the catalogue. Each test starts from
 * new datasets in which "roster" is already registered. The later tests replace the database file
 * itself: they close the ledger first, and the next call that needs the database opens it again.
 */
import { existsSync, rmSync } from 'node:fs'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { actor, createTestDatasets, people, register } from '../testDatasets.ts'

let { env, ledger, datasets } = {} as ReturnType<typeof createTestDatasets>
beforeEach(() => {
  ;({ env, ledger, datasets } = createTestDatasets())
})
afterEach(() => env.end())

/**
 * The id is untidy on purpose: it is stored and found as "rules".
 */
const declaration = { id: ' Rules ', label: '规则', declaredBy: 'a-skill', businessKey: 'code' }

test('only the skill that declared a dataset first can change the declaration', () => {
  expect(datasets.registerDataset(declaration)).toMatchObject({ created: true, mutable: true })
  const first = datasets.getDataset('rules')!
  expect(first).toMatchObject({ id: 'rules', currentSourceKind: 'declared', revision: 0, ownerOrgId: null })

  // The owner was still open, so it is taken from whoever knows it; the rest of the other skill's words isn't.
  const taken = {
    ...declaration,
    label: '我的',
    declaredBy: 'b-skill',
    businessKey: 'x',
    ownerOrgId: 'org-1',
  }
  // `changed` and `mutable` are independent: filling the empty owner is a change, although b-skill
  // has no say in the declaration.
  expect(datasets.registerDataset(taken)).toMatchObject({ created: false, changed: true, mutable: false })
  // An owner that is set stays, so org-2 finds nothing left to fill.
  expect(datasets.registerDataset({ ...taken, ownerOrgId: 'org-2' })).toMatchObject({ changed: false })
  expect(datasets.getDataset('rules')).toEqual({
    ...first,
    ownerOrgId: 'org-1',
    updatedAt: expect.any(String),
  })

  const next = { ...declaration, declaredVersion: '2', schema: { fields: [] } }
  expect(datasets.registerDataset(next)).toMatchObject({ changed: true, mutable: true })
  // The declaration is compared column by column with the stored row, so repeating it writes
  // nothing.
  expect(datasets.registerDataset(next)).toMatchObject({ changed: false, mutable: true })
  expect(datasets.getDataset('rules')).toMatchObject({ declaredVersion: '2', schema: { fields: [] } })
})

test('records keep their key when a new version of the skill names another', () => {
  const save = (name: string) =>
    datasets.saveRecord({ datasetId: 'roster', payload: people(name, 'E-1')[0], actor })
  save('n')
  // One record that isn't deleted is enough to hold the key. The new version still gets in, and
  // the key it asked for is noted as refused.
  register(datasets, 'roster', { businessKey: 'name', declaredVersion: '2' })
  const kept = { businessKey: 'employee_id', refusedBusinessKey: 'name', declaredVersion: '2' }
  expect(datasets.getDataset('roster')).toMatchObject(kept)
  // Had the key moved to `name`, the changed name would have made this an insert of a second
  // record.
  expect(save('m')).toMatchObject({ counts: { insert: 0, update: 1 }, businessKey: 'E-1' })

  datasets.deleteRecord({ datasetId: 'roster', businessKey: 'E-1', actor })
  // The same declaration now has an effect, because the check for records skips deleted ones.
  register(datasets, 'roster', { businessKey: 'name', declaredVersion: '2' })
  expect(datasets.getDataset('roster')).toMatchObject({ businessKey: 'name', refusedBusinessKey: null })
})

test('a dataset that nobody declared is claimed by the first skill that does', () => {
  // Without `declaredBy` the dataset is created with no declarer, which leaves the claim open to
  // the next skill that names itself.
  datasets.registerDataset({ id: 'rules', label: '平台标签' })
  expect(datasets.registerDataset(declaration)).toMatchObject({ changed: true, mutable: true })
  expect(datasets.registerDataset({ id: 'rules', label: '平台标签' })).toMatchObject({ mutable: false })
  expect(datasets.getDataset('rules')).toMatchObject({ label: '规则', declaredBy: 'a-skill' })
})

test('the same source fetched again is no change', () => {
  const ref = { manifestSha256: 'a', syncedAt: 'monday' }
  expect(datasets.updateDatasetSource('roster', { kind: 'file_package', ref })).toMatchObject({
    changed: true,
  })
  const stored = datasets.getDataset('roster')!
  const again = { syncedAt: 'tuesday', manifestSha256: 'a' }
  // Only `syncedAt` differs, and it is left out of the fingerprint. The stored reference therefore
  // keeps "monday", and even `updatedAt` stays as it was.
  expect(datasets.updateDatasetSource('roster', { kind: 'file_package', ref: again })).toEqual({
    ok: true,
    changed: false,
    dataset: stored,
  })
  const other = datasets.updateDatasetSource('roster', {
    kind: 'file_package',
    ref: { ...ref, manifestSha256: 'b' },
  })
  // A new source alone doesn't raise the revision; that takes a batch that changes records.
  expect(other).toMatchObject({ changed: true, dataset: { revision: 0 } })
  expect(datasets.getDataset('roster')?.sourceFingerprint).not.toBe(stored.sourceFingerprint)
})

test('what can’t be done is answered with its reason', () => {
  expect(datasets.registerDataset({ id: 'has space' })).toEqual({ ok: false, reason: 'invalid_dataset_id' })
  // The row is looked up before the kind is checked, so an unknown dataset is reported first.
  expect(datasets.updateDatasetSource('nowhere', { kind: 'x' })).toMatchObject({
    reason: 'dataset_not_found',
  })
  expect(datasets.updateDatasetSource('roster', { kind: 'x' })).toMatchObject({
    reason: 'invalid_source_kind',
  })
  // Here it is the other way round: the status is checked before the dataset is looked up, so of
  // two mistakes this one is named.
  expect(datasets.setDatasetStatus('nowhere', 'x')).toMatchObject({ reason: 'invalid_status' })

  // The switch takes effect on a store already in use. Writes are then refused with a reason,
  // while reads answer as if there were nothing.
  env.variables.LEDGER_ENABLED = 'false'
  expect(datasets.setDatasetConsumers('roster', [])).toEqual({ ok: false, reason: 'ledger_disabled' })
  expect(datasets.getDataset('roster')).toBeNull()
  expect(datasets.getRecordStoreSummary()).toEqual({ enabled: false, count: 0, ids: [] })
})

test('lists are in the order of the ids and never wider than what was asked for', () => {
  register(datasets, 'assets', { ownerOrgId: 'org-1' })
  datasets.setDatasetStatus('roster', ' Deprecated ')
  const list = (filter?: object) => datasets.listDatasets(filter).map(({ id }) => id)
  expect(list()).toEqual(['assets', 'roster'])
  expect(list({ status: 'deprecated' })).toEqual(['roster'])
  // An unknown word matches no status instead of being ignored, which would list everything.
  expect(list({ status: '不存在的状态' })).toEqual([])
  // The owner filter wants an exact match, so roster, which isn't org-1's, is left out.
  expect(list({ status: 'all', ownerOrgId: 'org-1' })).toEqual(['assets'])
  // A limit of 0 is raised to one row; it means neither "none" nor "the usual number".
  expect(list({ limit: 0 })).toEqual(['assets'])
  expect(datasets.setDatasetConsumers('assets', [' b ', 'a', 'b', ''])).toMatchObject({
    consumers: ['a', 'b'],
  })
  // Names are sorted before they are compared as text, so another order gives the same
  // `["a","b"]`.
  expect(datasets.setDatasetConsumers('assets', ['b', 'a'])).toMatchObject({ changed: false })
})

test('looking from outside creates nothing; a deleted file comes back empty at the next use', () => {
  ledger.closeLedgerDb()
  rmSync(ledger.getLedgerDbPath())
  expect(datasets.getRecordStoreSummary()).toEqual({ enabled: true, count: 0, ids: [] })
  // Null says that there was nothing to read, unlike a map without entries.
  expect(datasets.readDatasetLabels()).toBeNull()
  expect(datasets.readRecordLayerOverview()).toEqual({ tables: 0, rows: 0, pendingCandidates: 0 })
  expect(datasets.listLatestConfirmedRecords()).toEqual([])
  expect(existsSync(ledger.getLedgerDbPath())).toBe(false)

  // This read goes through the ordinary connection, which creates the file again with empty
  // tables.
  expect(datasets.listDatasets()).toEqual([])
  register(datasets, 'roster')
  expect(datasets.readDatasetLabels()).toEqual(new Map([['roster', '花名册']]))
})

test('a file of an earlier release keeps its rows and gains what it lacks', () => {
  // The open connection has to go first, so that the next use opens the path set below.
  ledger.closeLedgerDb()
  env.variables.KAVRO_LEDGER_DB_PATH = `${env.root}/older.db`
  const older = new Sqlite(env.variables.KAVRO_LEDGER_DB_PATH)
  // These tables lack columns that the catalogue reads and writes, such as the owner, the schema
  // and the consumers. The empty status has to be read as "active".
  older.exec(`
    CREATE TABLE datasets (id TEXT PRIMARY KEY, label TEXT, business_key TEXT, revision INTEGER, status TEXT,
      created_at TEXT, updated_at TEXT);
    CREATE TABLE records (id TEXT PRIMARY KEY, dataset_id TEXT NOT NULL, business_key TEXT NOT NULL,
      payload_json TEXT NOT NULL, status TEXT NOT NULL, revision INTEGER NOT NULL, created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL);
    INSERT INTO datasets VALUES ('roster', '旧', 'employee_id', 4, '', 'then', 'then');
    INSERT INTO records VALUES ('r1', 'roster', 'E-1', '{"employee_id":"E-1","name":"n-E-1"}', 'saved', 2, 'then', 'then');
  `)
  older.close()

  expect(datasets.getDataset('roster')).toMatchObject({ label: '旧', revision: 4, status: 'active' })
  const same = datasets.saveRecord({ datasetId: 'roster', payload: people('n', 'E-1')[0], actor })
  // The old row carries no content hash, yet saving the same payload is still recognised as no
  // change.
  expect(same).toMatchObject({ counts: { unchanged: 1 }, changed: false })
  const update = datasets.saveRecord({ datasetId: 'roster', payload: people('m', 'E-1')[0], actor })
  // The counts go on from the old rows: the dataset from 4 to 5, the record from 2 to 3.
  expect(update).toMatchObject({ revision: 5, record: { id: 'r1', revision: 3, createdAt: 'then' } })
})

test('the name of a key field stays a name, whatever it holds', () => {
  // With its quote, bracket and spaces this name fails the check for plain names, so no index is
  // built on it and it never becomes part of a statement there.
  const businessKey = "id') ; DROP TABLE records; --"
  register(datasets, 'odd', { businessKey, schema: null })
  const saved = datasets.saveRecord({ datasetId: 'odd', payload: { [businessKey]: "o'k" }, actor })
  expect(saved).toMatchObject({ ok: true, businessKey: "o'k" })
  const filters = [{ field: businessKey, value: "o'k" }]
  // The filter on such a key has no index condition to narrow it, and must find the record all the
  // same.
  expect(datasets.queryRecords({ datasetId: 'odd', filters })).toMatchObject({ total: 1 })
})
