/*
 * Checks, on real folders, how skills are copied into the pool and from there into a workspace,
 * and when such copies are renewed, refused, replaced or restored. The hooks make a new fixture
 * for each test and end it afterwards, so no test relies on another. Within a test the order
 * matters: later steps work on the folders, markers and snapshots that earlier ones left. Results
 * are read back from disk, since the point is what remains there after a success or a refusal.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSkills, markdown, writeFiles } from '../testSkills.ts'

/**
 * The empty object only gives the variables their types. They are undefined until beforeEach fills
 * them, so nothing at the top level may use them.
 */
let { env, workspace, places, skills, end } = {} as ReturnType<typeof createTestSkills>
beforeEach(() => {
  ;({ env, workspace, places, skills, end } = createTestSkills())
})
afterEach(() => end())

const read = (...path: string[]) => readFileSync(join(...path), 'utf8')

test('what comes from outside brings no marks of ours along, and no links that lead out of it', async () => {
  const source = writeFiles(join(env.root, 'from'), {
    'SKILL.md': '',
    'docs/a.md': 'a',
    '.kavro-cloud.json': '{"locked":true}',
    '.KAVRO-skill-managed.json': '{}',
    'docs/.kavro-notes': 'its own',
  })
  symlinkSync('docs', join(source, 'pages'))
  // A link with no target is left out of the copy without a complaint, which is why "dangling"
  // isn't among the names expected below.
  symlinkSync('nowhere', join(source, 'dangling'))
  await skills.installFolder('tool', source)
  expect(readdirSync(join(places.pool, 'tool')).sort()).toEqual(['SKILL.md', 'docs', 'pages'])
  // The link "pages" has become a folder with files of its own. Marks are dropped only at the top
  // of a skill, so the one inside "docs" stays, under both names.
  expect(readdirSync(join(places.pool, 'tool', 'pages')).sort()).toEqual(['.kavro-notes', 'a.md'])

  // "out" leads to the parent of the source. "ring" leads from docs back to the source itself:
  // that is still inside, so only the walk up through the parent folders in copyFiles finds it,
  // and copying it would never end.
  for (const [name, target] of [
    ['out', env.root],
    ['ring', '..'],
  ] as const) {
    const link = join(source, 'docs', name)
    symlinkSync(target, link)
    const again = skills.installFolder('tool', source, { force: true })
    await expect(again, name).rejects.toMatchObject({ code: 'SKILL_LINK_REFUSED' })
    rmSync(link)
  }
  // The refused copies were made in a staging folder, so the earlier installation is still whole.
  expect(read(places.pool, 'tool', 'docs', 'a.md')).toBe('a')
})

test('no link in a skill shows or copies what only the server may read', async () => {
  const key = join(writeFiles(env.paths.getSorvaneDir(), { key: 'the key' }), 'key')
  const source = writeFiles(join(places.pool, 'report'), { 'SKILL.md': '', '../common/a.md': 'a' })
  // A link to a neighbour in the pool leads out of the skill too, but this skill isn't foreign, so
  // only links to secrets are refused.
  symlinkSync('../common/a.md', join(source, 'a.md'))
  const accounts = join(writeFiles(join(env.root, '..', 'data'), { 'accounts.db': '' }), 'accounts.db')
  // The database lies outside the fixture's root and is known only through this variable.
  env.variables.SORVANE_DB_PATH = accounts
  expect(await skills.readSkillFile('report', 'a.md')).toBe('a')
  for (const secret of [key, accounts]) {
    symlinkSync(secret, join(source, 'b.md'))
    expect(await skills.readSkillFile('report', 'b.md')).toBeNull()
    await expect(skills.mountSkill(workspace, 'report')).rejects.toMatchObject({ code: 'SKILL_LINK_REFUSED' })
    // The name must be free again for the next secret, and the mount after the loop must find no
    // refused link.
    rmSync(join(source, 'b.md'))
  }
  await skills.mountSkill(workspace, 'report')
  expect(read(places.workspace, 'report', 'a.md')).toBe('a')

  // Nor is what holds them all a skill.
  writeFiles(env.root, { 'SKILL.md': '' })
  symlinkSync(env.root, join(places.pool, 'all'))
  // The skill folder is itself the link here, so the key would be an ordinary file inside it, with
  // no further link to notice on the way.
  expect(await skills.readSkillFile('all', '.sorvane/key')).toBeNull()
  await expect(skills.mountSkill(workspace, 'all')).rejects.toMatchObject({ code: 'SKILL_NOT_FOUND' })

  mkdirSync(join(places.workspace, 'other'))
  symlinkSync(key, join(places.workspace, 'other', 'SKILL.md'))
  expect(await skills.getSkill('other', workspace)).toBeNull()

  const register = join(workspace, '.claude', 'workspace-skills.yaml')
  rmSync(register)
  // JSON is valid YAML as well, so the register could be parsed; the refusal has to come from
  // where the link leads.
  writeFileSync(key, '{"password":"secret"}')
  symlinkSync(key, register)
  await expect(skills.getWorkspaceConfig(workspace)).rejects.toThrow('belongs to the system')
})

test('only copies of the platform’s follow their source, and only when it has changed', async () => {
  const source = writeFiles(join(places.pool, 'report'), { 'SKILL.md': 'one', 'a.md': '1' })
  writeFiles(join(places.pool, 'other'), { 'SKILL.md': '' })
  // Returns the counts as a row: scanned, refreshed, skipped, failed. A workspace without the
  // skill isn't scanned, hence four zeros at first, and an unchanged copy counts as skipped.
  const refresh = async (hasChanged = false) => {
    const { scanned, refreshed, skipped, failed } = await skills.refreshManagedWorkspaceSkillCopies(
      'report',
      source,
      { hasChanged },
    )
    return [scanned, refreshed, skipped, failed.length]
  }
  const copy = join(places.workspace, 'report')
  expect(await refresh()).toEqual([0, 0, 0, 0])
  await skills.mountSkill(workspace, 'report')
  expect(await refresh()).toEqual([1, 0, 1, 0])

  writeFiles(copy, { '.kavro-origin.json': '{"playbook":"p"}' })
  // Nothing in the source differs, but hasChanged passes over the comparison of fingerprints and
  // renews the copy anyway.
  expect(await refresh(true)).toEqual([1, 1, 0, 0])
  writeFiles(source, { 'a.md': '2' })
  expect(await refresh()).toEqual([1, 1, 0, 0])
  // An earlier release named the whole path, and the data folder has moved since.
  const earlier = { managedBy: 'kavro-tembry', source: '/elsewhere/.system/skills/report' }
  // This marker has no fingerprint, which alone is enough for a renewal. Its source is recognised
  // by the end of the path, the pool's place within the data folder plus the skill's name.
  writeFiles(copy, { '.kavro-skill-managed.json': JSON.stringify(earlier) })
  writeFiles(source, { 'SKILL.md': 'two' })
  expect(await refresh()).toEqual([1, 1, 0, 0])
  expect([read(copy, 'SKILL.md'), read(copy, 'a.md')]).toEqual(['two', '2'])
  expect(read(copy, '.kavro-origin.json')).toBe('{"playbook":"p"}')
  // The fingerprint still matches, but a copy without its SKILL.md never counts as current.
  rmSync(join(copy, 'SKILL.md'))
  expect(await refresh()).toEqual([1, 1, 0, 0])

  // The user's own, a copy of something else, and a link.
  const marker = { managedBy: 'kavro-tembry', source: join(places.pool, 'other') }
  // The first folder has no marker, the second has one that names another source. Even hasChanged
  // must not overwrite either.
  for (const files of [{ 'SKILL.md': 'x' }, { '.kavro-skill-managed.json': JSON.stringify(marker) }]) {
    rmSync(copy, { recursive: true })
    writeFiles(copy, files)
    expect(await refresh(true)).toEqual([1, 0, 1, 0])
  }
  rmSync(copy, { recursive: true })
  symlinkSync(source, copy)
  expect(await refresh(true)).toEqual([1, 0, 1, 0])
})

test('what somebody else gives under the name of a skill is no new version of it', async () => {
  const copied = () => read(places.workspace, 'report', 'SKILL.md')
  const give = async (text: string, orgId?: string) => {
    const source = writeFiles(join(env.root, 'from'), { 'SKILL.md': text })
    // Without an orgId this is undefined and the spread below adds nothing, so the skill arrives
    // as people's own.
    const delivery = orgId && ({ managedBy: 'kavro-cloud', locked: false, orgId } as const)
    await skills.installFolder('report', source, { force: true, ...(delivery && { delivery }) })
  }
  await give('ours')
  await skills.mountSkill(workspace, 'report')
  await skills.uninstall('report')
  await give('of acme', 'acme')
  // The copy has no cloud manifest and the new source has one, so they come from different givers
  // and the copy outlives its source unchanged.
  expect(copied()).toBe('ours')

  await skills.unmountSkill(workspace, 'report')
  // Mounting anew copies acme's manifest along, and from here on the copy counts as acme's.
  await skills.mountSkill(workspace, 'report')
  await give('of acme, again', 'acme')
  expect(copied()).toBe('of acme, again')
  for (const next of ['other', undefined]) {
    await skills.uninstall('report', { allowCloudManaged: true })
    await give('another one', next)
    expect(copied(), next).toBe('of acme, again')
  }
  // Taken away for a while.
  await skills.uninstall('report')
  await give('of acme, later', 'acme')
  expect(copied()).toBe('of acme, later')
  // Whoever puts their own into its place means all of them.
  await give('ours now')
  // Nothing was uninstalled in between, so this is a successor. By its giver alone it would have
  // been skipped, as the copy has acme's manifest and the new source has none.
  expect(copied()).toBe('ours now')
})

test('a workspace gets a skill of the pool, and back what it had before', async () => {
  writeFiles(places.pool, { 'report/SKILL.md': markdown('version: 2') })
  const place = { projectPath: workspace }
  expect(await skills.installFromGlobalPool('report', place)).toMatchObject({
    version: '2',
    rollbackRef: null,
    mounted: true,
  })
  await skills.uninstall('report', place)
  const own = writeFiles(join(places.workspace, 'report'), { 'SKILL.md': 'mine' })
  // The link shows that a snapshot keeps links as they are; both names have to come back.
  symlinkSync('SKILL.md', join(own, 'link'))
  await expect(skills.installFromGlobalPool('report', place)).rejects.toMatchObject({
    code: 'SKILL_ALREADY_EXISTS',
  })
  const { rollbackRef } = await skills.installFromGlobalPool('report', { ...place, force: true })
  const restored = await skills.restoreInstallation('report', rollbackRef!.snapshotId, place)
  expect([read(own, 'SKILL.md'), readdirSync(own)]).toEqual(['mine', ['SKILL.md', 'link']])
  // Restoring takes a snapshot of what it replaces, so it can be undone in the same way.
  await skills.restoreInstallation('report', restored.rollbackRef!.snapshotId, place)
  expect(read(own, 'SKILL.md')).toBe(markdown('version: 2'))
  expect(skills.readMountedSkillNamesSync(workspace).names).toContain('report')
})

test('a replacement that isn’t meant, or comes too early, touches nothing', async () => {
  writeFiles(places.pool, { 'report/SKILL.md': 'new' })
  writeFiles(places.workspace, { 'report/SKILL.md': 'mine' })
  const place = { projectPath: workspace }
  const force = { ...place, force: true }
  const { rollbackRef } = await skills.installFromGlobalPool('report', force)
  const { snapshotId } = rollbackRef!
  const restore = (id: string, name = 'report') => skills.restoreInstallation(name, id, place)
  // One character short, in the wrong case, and of the right length but leading out of the folder:
  // an id is checked for its form before it becomes part of a path.
  for (const id of [snapshotId.slice(1), snapshotId.toUpperCase(), `../${snapshotId.slice(3)}`]) {
    await expect(restore(id), id).rejects.toThrow('Invalid installation snapshot')
  }
  const backups = join(workspace, '.claude', '.skill-backups')
  // The id is valid and the folder exists, but the manifest was written for "report", so it can't
  // be restored under another name.
  writeFiles(join(backups, 'other', snapshotId), {
    'manifest.json': read(backups, 'report', snapshotId, 'manifest.json'),
  })
  await expect(restore(snapshotId, 'other')).rejects.toThrow('Snapshot target mismatch')

  // The lock is a folder beside the skill. While it exists, somebody else is taken to be changing
  // the place.
  const lock = join(places.workspace, '.report.install-lock')
  mkdirSync(lock)
  await expect(restore(snapshotId)).rejects.toMatchObject({
    code: 'PLAN_STALE',
    message: '安装副本正在变更，请重新预览后重试',
  })
  rmSync(lock, { recursive: true })
  rmSync(join(places.workspace, 'report'), { recursive: true })
  symlinkSync(join(places.pool, 'report'), join(places.workspace, 'report'))
  await expect(skills.installFromGlobalPool('report', force)).rejects.toThrow(
    'Cannot replace a symlink installation',
  )
  // Replacing through the link would have reached the pool's own folder, which must stay as it
  // was.
  expect(read(places.pool, 'report', 'SKILL.md')).toBe('new')
})
