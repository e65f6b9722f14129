/*
 * Checks how the saved records of a dataset become files under materialized/roster: a numbered
 * folder for each revision written, and `current`, which leads to the newest. The tests save
 * records through the datasets, ask for the file, and then look at the disk as well as at the
 * answer. They also cover overlapping runs, disks without links, the pruning of old revisions and
 * writes that fail. The tables at the end need no records, as they only read declarations and the
 * retention setting.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { actor, people, register } from '../../testDatasets.ts'
import { createTestPackages, readFiles } from '../testPackages.ts'
import { readMaterializeDeclaration, resolveRetention } from './datasetFiles.ts'

let { env, datasets, masterRoot } = {} as ReturnType<typeof createTestPackages>
let folder = ''
beforeEach(() => {
  ;({ env, datasets, masterRoot } = createTestPackages())
  folder = join(masterRoot, 'materialized', 'roster')
  register(datasets, 'roster', { materialize: { file: 'roster.json' }, declaredVersion: '3' })
})
afterEach(() => env.end())

const roster = { datasetId: 'roster' }
/**
 * Each call is an import of its own and raises the revision by one, which the revision numbers
 * expected below rely on.
 */
const save = (name: string, ...ids: string[]) =>
  datasets.importRecords({ ...roster, actor, rows: people(name, ...ids) })
const write = () => datasets.materializeDataset(roster)
const readJson = (...path: string[]) => JSON.parse(readFileSync(join(folder, ...path), 'utf8'))

test('the saved records are one file, in the order of their keys, however many there are', async () => {
  // Keys E-000 to E-251 are saved in reverse, so the order in the file can't simply be that of
  // saving.
  const keys = Array.from({ length: 252 }, (_, i) => `E-${String(i).padStart(3, '0')}`)
  save('a', ...keys.toReversed(), 'gone')
  datasets.deleteRecord({ ...roster, actor, businessKey: 'gone' })
  // A proposal is no saved record yet: it is missing from the count and leaves the revision at 2,
  // which the import and the deletion made.
  datasets.proposeRecord({ ...roster, actor, payload: { employee_id: 'proposed' } })
  writeFileSync(join(masterRoot, 'registry.json'), 'not ours')

  // The path follows from the declaration alone, so it is known before anything has been written.
  const path = datasets.resolveMaterializedPath(roster)!
  expect(await write()).toEqual({
    ok: true,
    datasetId: 'roster',
    revision: 2,
    count: 252,
    path,
    revisionPath: join(folder, '2', 'roster.json'),
    pointer: 'symlink',
    enveloped: false,
    pruned: [],
  })
  expect(readFileSync(path, 'utf8')).toBe(`${JSON.stringify(people('a', ...keys), null, 2)}\n`)
  // The link holds the bare folder name and not a full path, so it still leads right when the
  // whole folder is moved.
  expect(readlinkSync(join(folder, 'current'))).toBe('2')
  // Comparing entries instead of the object also fixes the order of the keys in meta.json.
  expect(Object.entries(readJson('2', 'meta.json'))).toEqual([
    ['datasetId', 'roster'],
    ['revision', 2],
    ['count', 252],
    ['generatedAt', expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/)],
    ['schemaVersion', '3'],
    ['file', 'roster.json'],
    ['format', 'json'],
    ['source', { kind: 'records', fingerprint: null }],
  ])
  expect(Object.keys(readFiles(masterRoot)).sort()).toEqual([
    'materialized/roster/2/meta.json',
    'materialized/roster/2/roster.json',
    'materialized/roster/current/meta.json',
    'materialized/roster/current/roster.json',
    'registry.json',
  ])
})

test('whoever is about to read the file gets it as the dataset is now, and it is only written when behind', async () => {
  const read = async () => JSON.parse(readFileSync((await datasets.provideMaterializedFile(roster))!, 'utf8'))
  save('a', 'E-1')
  // This brings only the other user's folder up to date. The file read next must still be written.
  await datasets.materializeDataset({ ...roster, userId: 'somebody else' })
  expect(await read()).toEqual(people('a', 'E-1'))
  // The time is stamped at each write, so the same time after a second read shows that the file
  // was left alone.
  const { generatedAt } = readJson('current', 'meta.json')
  expect(await read()).toEqual(people('a', 'E-1'))
  expect(readJson('current', 'meta.json').generatedAt).toBe(generatedAt)

  save('b', 'E-1')
  expect(await read()).toEqual(people('b', 'E-1'))
  // No record changes here. The file is behind because meta.json, beside it, records another
  // declaration than the dataset now has.
  const envelope = { schema: 'hr/roster.v1', rows: 'employees' }
  register(datasets, 'roster', { materialize: { file: 'roster.json', envelope } })
  expect(await read()).toEqual({ schema: 'hr/roster.v1', employees: people('b', 'E-1') })
  register(datasets, 'roster', { materialize: null })
  expect(await datasets.provideMaterializedFile(roster)).toBeNull()
})

test('of runs that overlap, the newest records win, however long an earlier one takes', async () => {
  // Twenty million characters keep the first run busy while the others are asked for.
  save('long '.repeat(4_000_000), 'E-1')
  const runs = [write()]
  // Gives the first run the time to begin and read revision 1. Without this pause the second save
  // could come before that reading.
  await nextTurn()
  save('short', 'E-1')
  // The first run has already begun, so the second call queues a new one. The third joins that one
  // while it waits, and both answer revision 2.
  runs.push(write(), write())
  expect(await Promise.all(runs)).toMatchObject([{ revision: 1 }, { revision: 2 }, { revision: 2 }])
  expect(readJson('current', 'roster.json')).toEqual(people('short', 'E-1'))
})

test('without links the newest revision is a copy, which says so', async () => {
  save('a', 'E-1')
  // A link can't be renamed over a folder that stands there, which forces the copy just as a disk
  // without links would.
  mkdirSync(join(folder, 'current', 'left over'), { recursive: true })
  expect(await write()).toMatchObject({ pointer: 'copy' })
  save('b', 'E-1')
  expect(await write()).toMatchObject({ pointer: 'copy', revision: 2 })
  expect(lstatSync(join(folder, 'current')).isDirectory()).toBe(true)
  expect(readJson('current', 'roster.json')).toEqual(people('b', 'E-1'))
  expect(readJson('current.json')).toEqual({ datasetId: 'roster', revision: 2, pointer: 'copy' })
  // The copy is prepared under a hidden name beginning with ".current." and then renamed, so
  // nothing with a leading dot may remain.
  expect(Object.keys(readFiles(folder)).filter((path) => path.startsWith('.'))).toEqual([])
})

test('old revisions go, never the one just written', async () => {
  env.variables.KAVRO_MATERIALIZE_RETENTION = '2'
  // Sorted by number, the folders are 10, 9, 7 and the new 1. The first two stay, 7 goes, and 1 is
  // spared as the one just written. Sorted as text, 9 would come before 10. "notes" is no number
  // and doesn't count.
  for (const revision of ['7', '9', '10', 'notes']) mkdirSync(join(folder, revision), { recursive: true })
  save('a', 'E-1')
  // The folders with the higher numbers stand there since before the records were begun anew.
  expect(await write()).toMatchObject({ revision: 1, pruned: ['7'] })
  expect(['1', '7', '9', '10', 'notes'].map((name) => existsSync(join(folder, name)))).toEqual([
    ...[true, false, true, true, true],
  ])
  expect(readJson('current', 'roster.json')).toHaveLength(1)
})

test('a file that can’t be written harms no record', async () => {
  save('a', 'E-1')
  // A plain file where the folder should be makes every write fail.
  writeFileSync(join(masterRoot, 'materialized'), 'in the way')
  expect(await datasets.materializeDatasetQuietly(roster)).toMatchObject({ ok: false })
  expect(env.logged).toEqual([expect.stringMatching(/^warn \[DatasetMaterializer\]/)])
  expect(datasets.getRecord({ ...roster, businessKey: 'E-1' })).not.toBeNull()

  rmSync(join(masterRoot, 'materialized'))
  mkdirSync(folder, { recursive: true })
  // The coming revision is 1, so its folder is already a link that leads elsewhere. The write must
  // be refused before the first byte, or the file would land in that other place.
  symlinkSync(env.root, join(folder, '1'))
  await expect(write()).rejects.toThrow('leads out of the master data')
  expect(existsSync(join(env.root, 'roster.json'))).toBe(false)
})

test('nothing is written for a dataset whose skill hasn’t asked for it', async () => {
  // A path isn't a plain file name, so this declaration can't be followed and counts as none,
  // which is no failure. An unknown dataset is one.
  register(datasets, 'rules', { materialize: { file: '../rules.json' } })
  expect(await datasets.materializeDataset({ datasetId: 'rules' })).toEqual({
    ok: true,
    skipped: 'not_declared',
  })
  expect(await datasets.materializeDataset({ datasetId: 'nowhere' })).toEqual({
    ok: false,
    reason: 'dataset_not_found',
  })
  expect(datasets.resolveMaterializedPath({ datasetId: 'rules' })).toBeNull()
  expect(existsSync(join(masterRoot, 'materialized'))).toBe(false)
})

const json = { file: 'roster.json', format: 'json' }
const envelope = { schema: 'hr/roster.v1', rows: 'employees' }
// Spaces around a name and the case of the format are forgiven, and an envelope of null counts as
// none. The rows can't go under "schema", where they would overwrite the schema's own text, and
// meta.json is taken by the description beside the file.
test.each<[unknown, unknown]>([
  [{ file: ' roster.json ' }, json],
  [{ file: 'roster.json', format: ' JSON' }, json],
  [
    { file: '花名册 2026.json', envelope: null },
    { ...json, file: '花名册 2026.json' },
  ],
  [
    { file: 'roster.json', envelope },
    { ...json, envelope },
  ],
  // Whoever reads the file expects what was declared, so half of it is none.
  [{ file: 'roster.json', envelope: { rows: 'employees' } }, null],
  [{ file: 'roster.json', envelope: { schema: 's', rows: 'schema' } }, null],
  [{ file: 'meta.json' }, null],
  [{ file: '../escape.json' }, null],
  [{ file: 'sub/dir.json' }, null],
  [{ file: 'sub\\dir.json' }, null],
  [{ file: '/abs/path.json' }, null],
  [{ file: '.hidden.json' }, null],
  [{ file: 'roster.csv', format: 'csv' }, null],
  [{}, null],
  [[json], null],
  [null, null],
])('declaration %j', (value, declaration) => {
  expect(readMaterializeDeclaration(value)).toEqual(declaration)
})

// Only plain digits count as a number. Anything else falls back to 10, so a mistyped value can't
// prune more than usual, while 0 switches pruning off.
test.each([
  [undefined, 10],
  ['3', 3],
  ['0', 0],
  ['oops', 10],
  ['-1', 10],
  ['', 10],
])('retention %j keeps %i', (stated, kept) => {
  expect(resolveRetention({ KAVRO_MATERIALIZE_RETENTION: stated })).toBe(kept)
})
