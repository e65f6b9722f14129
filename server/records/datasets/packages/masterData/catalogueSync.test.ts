/*
 * Runs the catalogue sync against package folders on disk and checks the returned report, the
 * stored datasets and the files or log lines left behind. A typical test writes releases below
 * masterRoot, syncs, and reads the state back through the same datasets object. The environment is
 * renewed before each test, so releases and revisions add up within a test but not across tests.
 * Order inside a test therefore matters: a later release of an asset takes over from the earlier
 * one, and expected revisions count from the first import. The table at the end needs no sync; it
 * exercises the parser of package declarations alone.
 */
import { appendFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { actor, people } from '../../testDatasets.ts'
import { createTestPackages, readFiles, releasePackage, rosterDeclaration } from '../testPackages.ts'
import { readPackageDeclaration } from './packageImport.ts'

/**
 * The cast only lends the names their types; the values are undefined until beforeEach fills them.
 * The helpers below are functions so that they look these variables up at call time.
 */
let { env, datasets, binding, masterRoot } = {} as ReturnType<typeof createTestPackages>
beforeEach(() => {
  ;({ env, datasets, binding, masterRoot } = createTestPackages())
})
afterEach(() => env.end())

/**
 * The rows stand under the key employees, which a package declaration names in its rows field.
 */
const roster = (name: string, ...ids: string[]) => ({ employees: people(name, ...ids) })
/**
 * Without more, this is release R1 of hr:main. Another releaseId puts a newer release in its
 * place; another assetId adds a further asset to the registry.
 */
const release = (data: Record<string, unknown>, more = {}) => releasePackage(masterRoot, { data, ...more })
const sync = () => datasets.syncMasterDataCatalog()
/**
 * Deleted records are included so that a test can read the status of a row that a later release
 * dropped.
 */
const find = (businessKey: string) =>
  datasets.getRecord({ datasetId: 'roster', businessKey, includeDeleted: true })

test('a checked package becomes the source of its datasets, also before a skill declares them', async () => {
  // More rows than a tool may hand over at once.
  const keys = Array.from({ length: 2001 }, (_, i) => `E-${i}`)
  // Neither dataset has been declared at this point, so the sync itself has to enter both in the
  // catalogue.
  const { manifestSha256 } = release({ roster: roster('a', ...keys), rules: {} })
  const before = readFiles(masterRoot)
  const notDeclared = (id: string) => ({ id, reason: 'package_not_declared' })
  // synced counts the datasets whose source was set, not those whose rows were imported. That is
  // why it is 2 while imported is empty.
  const result = {
    ok: true,
    synced: 2,
    datasets: ['roster', 'rules'],
    assets: [
      { assetId: 'hr:main', status: 'valid', importSkipped: [notDeclared('roster'), notDeclared('rules')] },
    ],
    errors: [],
    imported: [],
  }
  expect(await sync()).toEqual(result)
  const stored = datasets.listDatasets()
  // Gaining a source leaves the revision at 0; importing rows raises it. The source ref carries
  // the release without its map of files, which setSource takes out.
  expect(stored[0]).toMatchObject({
    id: 'roster',
    label: 'roster',
    ownerOrgId: 'org-1',
    declaredBy: null,
    revision: 0,
    currentSourceKind: 'file_package',
    currentSourceRef: {
      assetId: 'hr:main',
      deploymentId: 'D-R1',
      releaseId: 'R1',
      manifestPath: 'releases/R1/manifest.json',
      manifestSha256,
      releasePath: 'releases/R1',
      validation: 'passed',
    },
  })
  expect(await sync()).toEqual(result)
  // The full comparison also covers the fields that toMatchObject left out above, so a repeated
  // run may not even touch a timestamp.
  expect(datasets.listDatasets()).toEqual(stored)
  expect(readFiles(masterRoot)).toEqual(before)

  datasets.registerDataset(rosterDeclaration)
  // A skipped import is not final. The release is still R1, but now a declaration says where its
  // rows are, so the next sync takes all 2001 of them.
  expect(await sync()).toMatchObject({ imported: [{ revision: 1, counts: { insert: 2001 } }] })
  expect(datasets.getDataset('roster')).toMatchObject({ label: '员工花名册', declaredBy: 'hr-skill' })
})

test('each release replaces the records of the one before, once, and scripts find them as a file', async () => {
  datasets.registerDataset(rosterDeclaration)
  const first = release({ roster: roster('a', 'E-1', 'E-2') })
  expect(await sync()).toMatchObject({
    imported: [
      {
        id: 'roster',
        revision: 1,
        changed: true,
        candidateConflicts: [],
        materialized: true,
        counts: { insert: 2, update: 0, unchanged: 0, delete: 0 },
      },
    ],
  })
  expect(find('E-1')).toMatchObject({
    sourceKind: 'import',
    actorType: 'platform',
    actorId: 'master-data-package',
  })
  const stored = datasets.getDataset('roster')!
  // The manifest hash can stand for the whole release because the manifest lists the hash of each
  // file in it.
  expect(stored.importedSourceFingerprint).toBe(first.manifestSha256)
  const path = datasets.resolveMaterializedPath({ datasetId: 'roster' })!
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    schema: 'hr-skill/roster.v1',
    ...roster('a', 'E-1', 'E-2'),
  })
  // join drops the file name before the two dots, so this is the meta.json beside the materialized
  // file. It is read anew at each call, because later steps rewrite it.
  const readMeta = () => JSON.parse(readFileSync(join(path, '../meta.json'), 'utf8'))
  const source = {
    kind: 'file_package',
    fingerprint: first.manifestSha256,
    releaseId: 'R1',
    assetId: 'hr:main',
  }
  expect(readMeta()).toMatchObject({ envelope: rosterDeclaration.materialize.envelope, source })

  expect(await sync()).toMatchObject({
    imported: [],
    assets: [{ importSkipped: [{ id: 'roster', reason: 'already_imported' }] }],
  })
  expect(datasets.getDataset('roster')).toEqual(stored)

  // A candidate for E-4 now exists before R2 brings a row with the same key.
  datasets.proposeRecord({ datasetId: 'roster', actor, payload: { employee_id: 'E-4', name: 'mine' } })
  release({ roster: roster('b', 'E-2', 'E-3', 'E-4') }, { releaseId: 'R2' })
  expect(await sync()).toMatchObject({ imported: [{ revision: 2, candidateConflicts: ['E-4'] }], errors: [] })
  // R2 holds E-2, E-3 and E-4. E-1 is missing from it and becomes deleted, E-2 and E-3 are saved,
  // and E-4 stays the candidate that the sync reported as a conflict.
  expect(['E-1', 'E-2', 'E-3', 'E-4'].map((key) => find(key)?.status)).toEqual([
    ...['deleted', 'saved', 'saved', 'candidate'],
  ])

  // A release that the skill's own schema refuses: the records, and what the file says of them, stay.
  release({ roster: { employees: [{ employee_id: 'E-9' }] } }, { releaseId: 'R3' })
  // The source is set before the rows are imported, so the dataset still counts as synced and
  // points to R3, although its records remain at revision 2. Rows in the error count from 1.
  expect(await sync()).toMatchObject({
    synced: 1,
    errors: [{ id: 'roster', reason: 'validation_failed', errors: [{ row: 1, field: 'name' }] }],
  })
  expect(datasets.getDataset('roster')).toMatchObject({ revision: 2, currentSourceRef: { releaseId: 'R3' } })
  await datasets.materializeDataset({ datasetId: 'roster' })
  // The records come from R2 while the current source is R3, so the rewritten meta file names no
  // release.
  expect(readMeta().source).toMatchObject({ fingerprint: expect.any(String), releaseId: null })
})

// Each row breaks one precondition of the import. The manifest does not list itself, so it can't
// serve as the data file. The name constructor exists on every plain object by inheritance, and
// must still count as not found. A bare array has no employees key. An empty list is refused
// rather than read as an order to delete all records.
test.each<[string, object, unknown, object]>([
  ['business_key_missing', { businessKey: null }, roster('a', 'E-1'), {}],
  ['schema_missing', { schema: null }, roster('a', 'E-1'), {}],
  ['package_file_not_in_manifest', { package: { file: 'manifest.json', rows: 'files' } }, {}, {}],
  ['rows_not_found', { package: { file: 'data/roster.json', rows: 'constructor' } }, {}, {}],
  ['rows_not_found', {}, [people('a', 'E-1')], {}],
  ['rows_empty', {}, roster('a'), {}],
])('leaves the records alone: %s', async (reason, declaration, contents) => {
  datasets.registerDataset({ ...rosterDeclaration, ...declaration })
  release({ roster: contents })
  // These cases are skips, not errors: the asset stays valid and its package still becomes the
  // source of the dataset.
  expect(await sync()).toMatchObject({
    synced: 1,
    errors: [],
    imported: [],
    assets: [{ status: 'valid', importSkipped: [{ id: 'roster', reason }] }],
  })
  expect(datasets.getDataset('roster')).toMatchObject({ revision: 0, importedSourceFingerprint: null })
})

test('an asset that fails its check changes nothing, and the next one is taken all the same', async () => {
  datasets.registerDataset(rosterDeclaration)
  release({ roster: roster('a', 'E-1') })
  await sync()
  const stored = datasets.getDataset('roster')

  const second = release({ roster: roster('b', 'E-2') }, { releaseId: 'R2' })
  // A trailing space leaves the JSON valid and its data equal, so only a check of the bytes can
  // notice it.
  appendFileSync(join(second.folder, 'data/roster.json'), ' ')
  release({ foreign: {} }, { assetId: 'foreign', orgId: 'org-2', releaseId: 'F1' })
  release({ rules: {} }, { assetId: 'rules', releaseId: 'L1' })
  // The assets come in the order of the registry, and the faults of the first two don't end the
  // loop before the third.
  expect(await sync()).toMatchObject({
    datasets: ['rules'],
    assets: [{ status: 'invalid' }, { status: 'invalid' }, { status: 'valid' }],
    errors: [
      { assetId: 'hr:main', reason: expect.stringContaining('hash mismatch') },
      { assetId: 'foreign', reason: expect.stringContaining('organization mismatch') },
    ],
  })
  // The registry already points to R2, yet the dataset keeps both the records and the source ref
  // of R1.
  expect(datasets.getDataset('roster')).toEqual(stored)
  expect(datasets.getDataset('foreign')).toBeNull()
  expect(env.logged).toEqual([
    expect.stringMatching(/hr:main was not taken over: .*hash mismatch/),
    expect.stringMatching(/foreign was not taken over: .*organization mismatch/),
  ])
})

test('a dataset has one owner and one package', async () => {
  datasets.registerDataset({ ...rosterDeclaration, ownerOrgId: 'org-2' })
  datasets.registerDataset({
    ...rosterDeclaration,
    id: 'staff',
    package: { file: 'data/staff.json', rows: 'employees' },
  })
  release({ roster: roster('a', 'E-1'), staff: roster('a', 'E-1') })
  release({ staff: roster('b', 'E-1') }, { assetId: 'second', releaseId: 'S1' })
  // Revision 1 is expected in both runs. If the second asset ever won staff, its different row
  // would be imported and the revision would rise. The first asset in the registry keeps the
  // dataset.
  for (const revision of [1, 1]) {
    expect(await sync()).toMatchObject({
      errors: [
        { id: 'roster', reason: 'dataset_of_other_organisation' },
        { id: 'staff', reason: 'dataset_in_other_asset' },
      ],
    })
    expect(datasets.getDataset('staff')).toMatchObject({ revision, ownerOrgId: 'org-1' })
  }
  // The owner is compared before the source is updated, so the refused dataset still has the
  // source it was declared with.
  expect(datasets.getDataset('roster')).toMatchObject({ revision: 0, currentSourceKind: 'declared' })
})

// The sync checks ledger, organisation, folder and registry in that order. The test breaks them
// from last to first, so each new reason has to win over those that already apply.
test('without packages or an organisation there is nothing to do', async () => {
  const skipped = (reason: string) => ({ ok: true, synced: 0, skipped: reason })
  expect(await sync()).toEqual(skipped('registry_missing'))
  writeFileSync(join(masterRoot, 'registry.json'), '{')
  // The single brace is not valid JSON, so reading the registry fails; the quiet variant turns
  // that into a result and a warning.
  expect(await datasets.syncMasterDataCatalogQuietly()).toMatchObject({ ok: false, synced: 0 })
  expect(env.logged).toEqual([expect.stringMatching(/^warn \[MasterDataCatalogSync\]/)])
  rmSync(masterRoot, { recursive: true })
  expect(await sync()).toEqual(skipped('master_root_missing'))
  binding.org_id = null
  expect(await sync()).toEqual(skipped('org_unbound'))
  env.variables.LEDGER_ENABLED = 'false'
  expect(await sync()).toEqual(skipped('ledger_disabled'))
})

// Space around rows is trimmed. A declaration that lacks either part, or whose file leads out of
// the release, gives null as a whole, never a half-filled object.
test.each([
  [
    { file: 'data/roster.json', rows: ' employees' },
    { file: 'data/roster.json', rows: 'employees' },
  ],
  [{ file: 'roster.json' }, null],
  [{ file: '../escape.json', rows: 'employees' }, null],
  [{ rows: 'employees' }, null],
  [null, null],
])('package declaration %j', (value, declaration) => {
  expect(readPackageDeclaration(value)).toEqual(declaration)
})
