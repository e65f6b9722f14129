/*
 * Tests the skill registry and the inventory against real folders, links and pipes that a fixture
 * sets up anew for each test. Copies are told apart by their description, which names the place
 * they were put in, so an expected row shows which copy won. The fixture also collects what is
 * logged, and several tests compare that too, since an unreadable skill must leave a trace while a
 * missing file must not.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSkills, markdown, writeFiles } from '../testSkills.ts'
import { estimateTokens } from './skill.ts'

/**
 * These are undefined until the hook below has run, so only code inside a test or helper may use
 * them, not the tables of `test.each`.
 */
let { env, held, workspace, places, skills, end } = {} as ReturnType<typeof createTestSkills>
beforeEach(() => {
  ;({ env, held, workspace, places, skills, end } = createTestSkills())
})
afterEach(() => end())

/** Puts a skill into these places; each copy says where it lies. */
const install = (name: string, ...where: (keyof typeof places)[]) => {
  for (const place of where) {
    writeFiles(join(places[place], name), { 'SKILL.md': markdown(`description: ${place}`) })
  }
}
const list = async (...options: Parameters<typeof skills.listInstalledSkills>) =>
  (await skills.listInstalledSkills(...options)).map(
    ({ name, description, overrides }) => `${name} ${description}${overrides ? ` over ${overrides}` : ''}`,
  )

// The order, nearest first, is workspace, user, pool, legacyPool, legacyWorkspace; the arguments
// of `install` are mixed on purpose of the check that only this order decides.
test('of several copies the nearest counts, and says whose place it takes', async () => {
  install('report', 'legacyWorkspace', 'pool', 'workspace')
  install('mail', 'pool', 'user', 'legacyPool')
  install('old', 'legacyWorkspace', 'legacyPool')
  const listed = await list(workspace)
  expect(listed.sort()).toEqual([
    'mail user over global',
    'old legacyPool over project',
    'report workspace over global',
  ])
  // Without a workspace its two folders drop out, so `old` no longer hides anything and `report`
  // comes from the pool.
  expect((await list()).sort()).toEqual(['mail user over global', 'old legacyPool', 'report pool'])
  expect((await list(workspace, { scope: 'project' })).sort()).toEqual([
    'old legacyWorkspace',
    'report workspace over project',
  ])
  // Only winning copies are counted: `report` and `mail` are of type claude, `old` is of type
  // legacy-pool, and the pool gets 0 although two skills have copies there.
  expect(await skills.getStats(workspace)).toEqual({
    total: 3,
    global: 2,
    project: 1,
    byType: { claude: 2, pool: 0, legacyPool: 1 },
  })

  const find = async (scope: 'resolved' | 'project' | 'global') => {
    const found = await skills.getSkillDetails('report', workspace, { scope })
    return found && [found.description, ...found.allLocations.map(({ type }) => type)]
  }
  // A search by scope ends at its first match, so `project` tells one location, while `global`
  // also tells the workspace's copy that it passed on the way to the pool.
  expect(await find('resolved')).toEqual(['workspace', 'claude', 'pool', 'legacy-project'])
  expect(await find('project')).toEqual(['workspace', 'claude'])
  expect(await find('global')).toEqual(['pool', 'claude', 'pool'])
  expect(await skills.getSkillDetails('mail', workspace, { scope: 'project' })).toBeNull()
})

test('a link to a skill is a skill; what holds none, or can’t be read, is left out', async () => {
  const elsewhere = writeFiles(join(env.root, 'elsewhere'), { 'SKILL.md': '# 周报' })
  mkdirSync(places.workspace, { recursive: true })
  symlinkSync(elsewhere, join(places.workspace, 'linked'))
  // The check for `SKILL.md` follows links, so a dangling one counts as absent and is not logged.
  symlinkSync(join(env.root, 'gone'), join(places.workspace, 'dangling'))
  mkdirSync(join(places.workspace, 'empty'))
  // A folder named `SKILL.md` passes the scan, which only asks whether the name exists, and fails
  // when it is read; that is the single line expected in the log.
  mkdirSync(join(places.workspace, 'folder', 'SKILL.md'), { recursive: true })
  writeFileSync(join(places.workspace, 'file'), '')
  expect(await skills.listInstalledSkills(workspace)).toEqual([
    {
      name: 'linked',
      description: '',
      version: null,
      tags: [],
      scope: 'project',
      type: 'claude',
      resolvedFrom: 'project',
      baseDir: join(places.workspace, 'linked'),
      frontmatter: {},
      hasResources: false,
    },
  ])
  expect(env.logged).toEqual([
    expect.stringContaining(`Error parsing SKILL.md at ${places.workspace}/folder: EISDIR`),
  ])
})

test('a pipe in the place of a file holds nobody up', async () => {
  install('report', 'workspace')
  mkdirSync(join(places.workspace, 'deaf'))
  // Opening a pipe for reading waits until somebody opens it for writing, which nobody does here,
  // so a plain read would hang rather than fail.
  execFileSync('mkfifo', [
    join(places.workspace, 'deaf', 'SKILL.md'),
    join(places.workspace, 'report', '.kavro-cloud.json'),
    join(workspace, '.claude', 'workspace-skills.yaml'),
  ])
  expect((await skills.listInstalledSkills(workspace)).map(({ name }) => name)).toContain('report')
  expect(await skills.getWorkspaceConfig(workspace)).toMatchObject({ skills: { mounted: [] } })
})

test('a skill shows its files, and none beside them', async () => {
  const folder = writeFiles(join(places.pool, 'report'), {
    'SKILL.md': markdown(
      'name: weekly\ntags: [office, 2026]\nrequires: { connectors: crm }',
      '\n中文 word\n',
    ),
    'scripts/deep/run.py': 'print(1)',
    'assets/logo.svg': '<svg/>',
    'notes.txt': 'not listed',
  })
  // The name begins like that of the skill's folder, so comparing paths as mere text by their
  // beginning would count this folder as part of `report`.
  writeFiles(join(places.pool, 'report-private'), { 'key.txt': 'secret' })
  // With no `title` the frontmatter's `name` is shown, the number 2026 becomes text, and the
  // resource folders come in the registry's fixed order, scripts before assets.
  expect(await skills.getSkill('report', workspace)).toMatchObject({
    title: 'weekly',
    tags: ['office', '2026'],
    requiresConnectors: ['crm'],
    body: '中文 word',
    resources: ['SKILL.md', join('scripts', 'deep', 'run.py'), join('assets', 'logo.svg')],
  })
  expect((await skills.listInstalledSkills())[0]).toMatchObject({ name: 'report', hasResources: true })

  const read = (path: string) => skills.readSkillFile('report', path, workspace)
  // The path may climb as long as it ends inside the skill, and a file can be read without being
  // among the listed resources.
  expect(await read('scripts/../notes.txt')).toBe('not listed')
  expect(await read('missing.txt')).toBeNull()
  // Going on below a plain file fails with ENOTDIR, which counts as missing just like ENOENT, so
  // the log is still empty afterwards.
  expect(await read('notes.txt/below')).toBeNull()
  expect(env.logged).toEqual([])
  expect(await read('../report-private/key.txt')).toBeNull()
  expect(env.logged).toEqual(['warn [SkillRegistry] Path traversal attempt detected'])
  for (const name of ['..', '.', '../skills/report', ''])
    expect(await skills.getSkill(name, workspace)).toBeNull()

  rmSync(folder, { recursive: true })
  expect(await skills.getSkill('report', workspace)).toBeNull()
})

test.each([
  ['{"version":"0.4.2","locked":true}', { managedBy: 'cloud', cloudLocked: true, cloudVersion: '0.4.2' }],
  ['{"locked":"true"}', { managedBy: 'cloud', cloudLocked: false, cloudVersion: null }],
  ['[]', null],
  ['{', null],
])('only what the cloud placed carries its badge: %s', async (manifest, badge) => {
  for (const place of [places.pool, places.legacyWorkspace]) {
    // Both copies get the same manifest, so a difference between them can only come from their
    // scope.
    writeFiles(join(place, 'crm'), { 'SKILL.md': '', '.kavro-cloud.json': manifest })
  }
  expect(skills.readCloudBadge(join(places.pool, 'crm'))).toEqual(badge)
  const [shared, own] = await Promise.all(
    (['global', 'project'] as const).map((scope) => skills.getSkill('crm', workspace, { scope })),
  )
  // When `badge` is null the spread adds nothing, and only the absent version is checked.
  expect(shared).toMatchObject({ ...badge, version: badge?.cloudVersion ?? null })
  expect(own).toMatchObject({ scope: 'project', version: null })
  expect(own).not.toHaveProperty('managedBy')
})

test.each([
  ['', 0],
  ['four', 1],
  ['fives', 2],
  ['周报', 2],
  ['周报吧', 2],
])('%j takes about %i tokens', (text, tokens) => {
  // Sums are rounded up: five Latin letters give 1.25 and so 2, two Chinese characters give 1.33
  // and so 2, three give exactly 2.
  expect(estimateTokens(text)).toBe(tokens)
})

test('the inventory has every workspace’s own skills, once for each folder', async () => {
  install('report', 'pool', 'workspace')
  // Neither entry may add a row: `nowhere` has no path at all, and a row from `again` would carry
  // that name, as it has no display name.
  held.workspaces.push({ name: 'again', path: join(workspace, '..', 'sales') }, { name: 'nowhere' })
  const inventory = async (scope?: 'all' | 'global' | 'project') =>
    (await skills.listInstalledSkillInventory({ ...(scope && { scope }) })).map(
      ({ description, workspaceDisplayName }) => [description, workspaceDisplayName],
    )
  expect(await inventory()).toEqual([
    ['pool', undefined],
    ['workspace', '销售'],
  ])
  expect(await inventory('global')).toEqual([['pool', undefined]])
  expect(await inventory('project')).toEqual([['workspace', '销售']])
})
