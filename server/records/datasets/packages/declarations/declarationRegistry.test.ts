/*
 * Tests how declarations in skills become datasets in the catalogue, and how the list of each
 * dataset's users is kept. Skills are plain objects with front matter; they go in either through
 * register, which collects and stores them directly, or through scan, which first finds them in
 * stubbed workspaces. Each test starts with fresh packages, and what counts is the stored "roster"
 * dataset, the returned summary and the log.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestPackages } from '../testPackages.ts'
import { collectDatasetDeclarations } from './collectDatasetDeclarations.ts'

/**
 * The empty object only gives the three names their types. They are undefined until beforeEach
 * assigns them, so nothing may use them while the file loads.
 */
let { env, system, datasets } = {} as ReturnType<typeof createTestPackages>
beforeEach(() => {
  ;({ env, system, datasets } = createTestPackages())
})
afterEach(() => env.end())

/**
 * The declaration claims 'org-9', yet a test below expects 'org-1' to be stored: what a skill says
 * about the owning organization must not decide it.
 */
const owner = (name: string, label: string, version = '1') => ({
  name,
  frontmatter: { datasets: [{ id: 'roster', label, version, owner_org_id: 'org-9' }] },
})
const consumer = (name: string, ...used: string[]) => ({
  name,
  frontmatter: { requires: { datasets: used } },
})
/**
 * No declarerOf is passed to the collecting step, so among the skills of one call the first by
 * name wins. Keeping a dataset with its earlier declarer is then up to the registration.
 */
const register = (skills: object[], consumersMode: 'merge' | 'rewrite' = 'merge') =>
  datasets.registerDeclaredDatasets({ ...collectDatasetDeclarations(skills), consumersMode })
const stored = () => datasets.getDataset('roster')

test('users of a dataset that nobody owns create nothing, not even the file', async () => {
  // Given out of order on purpose. Collecting sorts by name, so a-skill comes first and the users
  // of ghost are expected as a-skill, b-skill.
  const skills = [consumer('b-skill', 'roster', 'ghost'), consumer('a-skill', 'ghost')]
  expect(await register(skills)).toEqual({
    registered: 0,
    created: 0,
    conflicts: [],
    unownedUsage: [
      { id: 'ghost', consumers: ['a-skill', 'b-skill'] },
      { id: 'roster', consumers: ['b-skill'] },
    ],
    skipped: 'no_declarations',
  })
  expect(existsSync(system.ledger.getLedgerDbPath())).toBe(false)
  expect(env.logged).toHaveLength(2)

  await register([owner('hr-skill', '花名册')])
  // Now that roster has an owner, ghost alone is left over; toMatchObject also compares the length
  // of a list.
  expect(await register(skills)).toMatchObject({ unownedUsage: [{ id: 'ghost' }] })
  expect(datasets.listDatasets()).toHaveLength(1)
})

test('the first declarer keeps a dataset, whichever skill a later session brings', async () => {
  expect(await register([owner('hr-skill', '花名册')])).toMatchObject({ registered: 1, created: 1 })
  // The rival claim still counts as registered, but creates nothing, and the label stays that of
  // hr-skill.
  expect(await register([owner('a-skill', '别的')])).toMatchObject({ registered: 1, created: 0 })
  expect(stored()).toMatchObject({ label: '花名册', declaredBy: 'hr-skill', ownerOrgId: 'org-1' })
  expect(env.logged).toEqual([expect.stringMatching(/^warn \[DatasetCatalog\] roster belongs to hr-skill/)])
  await register([owner('hr-skill', '花名册', '2')])
  expect(stored()).toMatchObject({ declaredVersion: '2' })
})

test('a session adds users; only whoever sees every skill takes one away', async () => {
  const all = [owner('hr-skill', '花名册'), consumer('a', 'roster'), consumer('b', 'roster')]
  await register(all)
  // Leaves out b. In merge mode a missing user means only that this session didn't see it, so b
  // stays; the same list in rewrite mode removes it.
  await register(all.slice(0, 2))
  expect(stored()?.consumers).toEqual(['a', 'b'])
  await register(all.slice(0, 2), 'rewrite')
  expect(stored()?.consumers).toEqual(['a'])
  await register(all.slice(0, 1), 'rewrite')
  expect(stored()?.consumers).toEqual([])
})

/** Lets the workspaces have these skills; an error stands for a folder that can't be read. */
function install(installed: Record<string, object[] | Error>) {
  const asked: unknown[] = []
  // Replaces the neighbours on the live object. The first project has two paths and skills only
  // under fullPath, so that one must win; the empty project has no folder and isn't counted.
  Object.assign(system, {
    catalogue: { listProjectsMetadata: async () => [{ fullPath: '/one', path: '/x' }, { path: '/two' }, {}] },
    skills: {
      async listInstalledSkills(folder: string, options: object) {
        asked.push(options)
        // A folder that isn't listed reads as one without skills, which differs from an Error: the
        // first lets users be removed, the second must not.
        const skills = installed[folder] ?? []
        if (skills instanceof Error) throw skills
        return skills
      },
    },
  })
  return asked
}
const scan = () => datasets.scanInstanceDatasetDeclarations()

test('the scan takes every skill once, from the first workspace that has it', async () => {
  const asked = install({
    '/one': [owner('hr-skill', '花名册'), consumer('a', 'roster')],
    '/two': [owner('hr-skill', '旧的'), owner('z-skill', '后来的'), consumer('b', 'roster')],
  })
  // Five entries make four skills, because the second hr-skill is dropped. Its label from '/two'
  // must therefore not appear.
  expect(await scan()).toEqual({
    scanned: 2,
    skills: 4,
    registered: 1,
    created: 1,
    conflicts: [expect.objectContaining({ declaredBy: 'hr-skill', rejected: 'z-skill' })],
    unownedUsage: [],
  })
  expect(stored()).toMatchObject({ label: '花名册', consumers: ['a', 'b'] })
  expect(asked[0]).toEqual({ scope: 'all', includeContent: false, userId: 'default' })
})

test('an owner’s new declaration counts, also when a skill with an earlier name claims the dataset', async () => {
  install({ '/one': [owner('hr-skill', '花名册')] })
  await scan()
  // By name a-skill would come first. The scan must know the stored declarer for hr-skill to win
  // and its version 2 to be taken over.
  install({ '/one': [owner('a-skill', '我的'), owner('hr-skill', '员工花名册', '2')] })
  expect(await scan()).toMatchObject({ conflicts: [{ declaredBy: 'hr-skill', rejected: 'a-skill' }] })
  expect(stored()).toMatchObject({ declaredBy: 'hr-skill', label: '员工花名册', declaredVersion: '2' })
})

test('skills that can’t be read for once are still users; skills that are gone aren’t', async () => {
  const skills = [owner('hr-skill', '花名册'), consumer('a', 'roster')]
  install({ '/one': skills, '/two': [consumer('b', 'roster')] })
  await scan()
  install({ '/one': skills, '/two': new Error('disk') })
  // The unreadable folder still counts as scanned, and since b may be in there, b remains a user.
  expect(await scan()).toMatchObject({ scanned: 2, registered: 1 })
  expect(stored()?.consumers).toEqual(['a', 'b'])
  install({ '/one': skills })
  await scan()
  expect(stored()?.consumers).toEqual(['a'])

  const skipped = { scanned: 0, registered: 0, unownedUsage: [] }
  install({ '/one': new Error('disk'), '/two': new Error('disk') })
  // When no folder can be read, the scan stops with a reason instead of taking the empty result
  // for the truth.
  expect(await scan()).toEqual({ ...skipped, skipped: 'skill_registry_unavailable' })
  Object.assign(system, { catalogue: { listProjectsMetadata: () => Promise.reject(new Error('config')) } })
  expect(await scan()).toEqual({ ...skipped, skipped: 'projects_unavailable' })
})

// The table is built while the file loads, before env and system exist, so each way of breaking
// the store is wrapped in a function that runs inside the test.
test.each([
  ['ledger_disabled', () => Object.assign(env.variables, { LEDGER_ENABLED: 'false' })],
  [
    'record_store_unavailable',
    () => writeFileSync(system.ledger.getLedgerDbPath(), 'no database '.repeat(99)),
  ],
])('without a catalogue nothing is registered: %s', async (skipped, breakIt) => {
  breakIt()
  expect(await register([owner('hr-skill', '花名册')])).toMatchObject({ registered: 0, skipped })
  expect(await scan()).toMatchObject({ scanned: 0, skipped })
})
