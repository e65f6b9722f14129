/*
 * Runs the inspection of a master-data asset, and the file reading beneath it, against a real
 * folder on disk. Before each test one package is released into the root, and the shared question
 * matches it. A test then spoils either a file or one part of that question and expects the
 * refusal that fits.
 */
import { mkdirSync, readFileSync, renameSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestPackages, releasePackage } from '../testPackages.ts'
import { inspectMasterDataAsset } from './checkMasterDataAsset.ts'
import { readPackageFile } from './packageFile.ts'

let { env, masterRoot } = {} as ReturnType<typeof createTestPackages>
let released = {} as ReturnType<typeof releasePackage>
beforeEach(() => {
  ;({ env, masterRoot } = createTestPackages())
  released = releasePackage(masterRoot, { data: { roster: { employees: ['secret'] }, rules: {} } })
})
afterEach(() => env.end())

/**
 * The spread comes last, so a test overrides just the part it names, even with null.
 */
const inspect = (question = {}) =>
  inspectMasterDataAsset({
    masterRoot,
    assetId: 'hr:main',
    workspaceId: 'hr',
    ownerId: 'default',
    orgId: 'org-1',
    ...question,
  })

/** Changes a file below the root by hand, as nobody should. */
function edit(path: string, from: string, to: string): void {
  const file = join(masterRoot, path)
  const text = readFileSync(file, 'utf8')
  // Without this check a text that isn't there would leave the file unchanged, and the test would
  // fail later without showing why.
  expect(text).toContain(from)
  writeFileSync(file, text.replace(from, to))
}

test('a sound asset is described by its metadata and by nothing that stands in its files', async () => {
  // The line break in the label must come out as one space. As rules has no label, it appears by
  // its bare id.
  const inspection = await inspect({ datasetLabels: new Map([['roster', '员工\n花名册']]) })
  expect(inspection).toMatchObject({ assetId: 'hr:main', namespace: 'hr-skill' })
  expect(inspection.text).toContain('员工 花名册（roster）、rules')
  expect(inspection.text).not.toContain('secret')
  expect((await inspect()).descriptionHash).toBe(inspection.descriptionHash)
})

// Each row gives the fault and one replacement. "secret" and "public" are equally long, so the
// size of the data file tells nothing and only its hash does.
test.each<[string, RegExp, [path: string, from: string, to: string]]>([
  ['a data file', /hash mismatch.*roster/, ['releases/R1/data/roster.json', 'secret', 'public']],
  [
    'the manifest',
    /hash mismatch.*manifest/,
    ['releases/R1/manifest.json', 'status.json', 'data/rules.json'],
  ],
  ['the status file', /hash mismatch.*status/, ['releases/R1/status.json', 'ready', 'READY']],
  ['the description', /hash mismatch/, ['registry.json', '人事', '销售']],
  ['the skill', /deployments\/hr-main\.json.*schema/, ['deployments/hr-main.json', 'hr-skill/', 'other/']],
  ['the registry’s form', /registry schema/, ['registry.json', 'registry.v1', 'registry.v2']],
])('refuses an asset when somebody has changed %s', async (_, fault, change) => {
  edit(...change)
  await expect(inspect()).rejects.toThrow(fault)
})

// Every object inherits a "constructor", so a plain lookup could find an asset that nobody
// registered.
test.each([
  [/organization mismatch/, { orgId: 'org-2' }],
  [/organization mismatch/, { orgId: null }],
  [/owner mismatch/, { ownerId: '7' }],
  [/workspace mismatch/, { workspaceId: 'sales' }],
  [/not registered/, { assetId: 'constructor' }],
])('%s for %j', async (fault, question) => {
  await expect(inspect(question)).rejects.toThrow(fault)
})

test('only files below the root are read, no links and nothing huge', async () => {
  const read = (path: string) => readPackageFile(masterRoot, path)
  for (const path of ['', '/etc/passwd', '../x', 'a//b', './registry.json', 'releases\\R1', 'releases/']) {
    await expect(read(path)).rejects.toThrow('Invalid master-data path')
  }
  // In words that say nothing of this machine, also where nobody has any master data yet.
  const missing = (path: string) => ({
    code: 'MASTER_DATA_INVALID',
    message: `Master-data file is missing: ${path}`,
  })
  await expect(read('releases/missing.json')).rejects.toMatchObject(missing('releases/missing.json'))
  // Here the root itself is missing, yet the message names only the registry and not the folder.
  const nowhere = join(masterRoot, 'none')
  await expect(inspect({ masterRoot: nowhere })).rejects.toMatchObject(missing('registry.json'))

  const limit = 32 * 1024 * 1024
  writeFileSync(join(masterRoot, 'large'), '')
  truncateSync(join(masterRoot, 'large'), limit)
  expect(await read('large')).toHaveLength(limit)
  // The limit itself is still accepted: 33,554,432 bytes pass and one more is refused.
  truncateSync(join(masterRoot, 'large'), limit + 1)
  await expect(read('large')).rejects.toThrow('Master-data metadata/file exceeds size limit')

  // The release stays below the root and only a link takes its place, so this shows that links are
  // refused wherever they lead. It comes last because it moves the release away.
  mkdirSync(join(masterRoot, 'elsewhere'))
  renameSync(released.folder, join(masterRoot, 'elsewhere/R1'))
  symlinkSync(join(masterRoot, 'elsewhere/R1'), released.folder)
  await expect(inspect()).rejects.toThrow('Master-data symlinks are not allowed')
})
