/*
 * Checks the mounting of skills on real folders: each test writes a pool and a workspace to disk,
 * calls the `skills` object, then looks at the register file, the folder of placed skills, or
 * both. The helpers from `createTestSkills` are shared variables that are filled anew before each
 * test and ended after it, so nothing carries over. The cases run from single mounts and templates
 * to the older register file, the reconciliation at a start and the recommended skills. Several
 * write the register by hand to set up states that normal calls wouldn't leave.
 */
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSkills, markdown, writeFiles } from '../testSkills.ts'

/**
 * Empty until `beforeEach` has run; the cast only gives the names their types, so nothing outside
 * a test or hook may use their values.
 */
let { env, held, workspace, places, skills, end } = {} as ReturnType<typeof createTestSkills>
beforeEach(() => {
  ;({ env, held, workspace, places, skills, end } = createTestSkills())
})
afterEach(() => end())

const FILE = '.claude/workspace-skills.yaml'
/**
 * Writes the file directly, past the code under test, so a test can also put broken or
 * contradictory content there.
 */
const register = (text: string) => writeFiles(workspace, { [FILE]: text })
/**
 * Spreads the set in its insertion order, so the `toEqual` checks below also pin the order of the
 * register.
 */
const registered = () => [...skills.readMountedSkillNamesSync(workspace).names]

test('a mounted link is never one that a backpack could take away', async () => {
  // Has to be exactly this string; with any other value `mountSkill` makes a copy instead of a
  // link.
  env.variables.SKILLS_PREFER_SYMLINKS = 'true'
  writeFiles(places.pool, { 'report/SKILL.md': '', 'audit/SKILL.md': '' })
  await skills.mountSkill(workspace, 'report')
  expect(lstatSync(join(places.workspace, 'report')).isSymbolicLink()).toBe(true)
  expect(existsSync(join(places.workspace, 'report', 'SKILL.md'))).toBe(true)

  // A folder without SKILL.md that is neither a link nor a managed copy holds somebody's files, so
  // the mount must refuse and leave the register as it was.
  writeFiles(places.workspace, { 'audit/notes.txt': 'mine' })
  await expect(skills.mountSkill(workspace, 'audit')).rejects.toThrow('不是技能，请先移走它')
  expect(registered()).toEqual(['report'])
  // Unmounting takes away the link alone: the user's `audit` folder stays, and so does the skill
  // in the pool that the link pointed to.
  await skills.unmountSkill(workspace, 'report')
  expect(readdirSync(places.workspace)).toEqual(['audit'])
  expect(existsSync(join(places.pool, 'report', 'SKILL.md'))).toBe(true)
  // An unknown name, one that would climb out of the folder and one that isn't even a string all
  // end in the same message.
  for (const name of ['missing', '../report', 7]) {
    await expect(skills.mountSkill(workspace, name)).rejects.toThrow(
      `技能 "${name}" 不存在于全局技能池或当前工作空间技能目录中`,
    )
  }
})

test('a skill of a user’s own is mounted from the pool that it is a link to', async () => {
  const source = writeFiles(join(places.pool, 'report'), { 'SKILL.md': 'one' })
  await skills.ensureClaudePersonalSkill('report', source, '7')
  const skill = await skills.mountSkill(workspace, 'report', '7')
  // The user's own entry is the one found, although the pool has a skill of the same name.
  expect(skill.type).toBe('claude')
  writeFiles(source, { 'SKILL.md': 'two' })
  // The refresh is told the pool's folder, so it reaches the workspace copy only if that copy was
  // made with the pool as its source and not the user's link.
  await skills.refreshManagedWorkspaceSkillCopies('report', source)
  expect(readFileSync(join(places.workspace, 'report', 'SKILL.md'), 'utf8')).toBe('two')
})

test('mounting tells which connectors the skills name', async () => {
  held.connectors = { crm: { activation: 'on_demand', policy: 'required' } }
  writeFiles(places.pool, { 'crm/SKILL.md': markdown('requires: { connectors: crm }'), 'a/SKILL.md': '' })
  // `a` declares no connector, so the property must be missing altogether, not be there and empty.
  expect(await skills.mountSkill(workspace, 'a')).not.toHaveProperty('connectorDependencies')
  expect(await skills.mountSkill(workspace, 'crm')).toMatchObject({
    connectorDependencies: { activated: [{ key: 'crm', skills: ['crm'] }] },
  })
})

test('a template takes the place of what was mounted, or changes nothing', async () => {
  // In the order of the template, since `registered()` is compared with this list as it stands.
  const names = ['devops-docker', 'devops-kubernetes', 'security-checklist', 'monitoring-logging']
  register('skills: { mounted: [code-review] }\nteam: a\n')
  // The pool is still empty, so the lookup already fails at the first skill of the template.
  await expect(skills.applyTemplate(workspace, 'devops')).rejects.toThrow(
    '技能 "devops-docker" 未安装，无法应用模板',
  )
  // Every object inherits `toString`, so a plain property lookup would find something here; only
  // the template table's own keys may count.
  await expect(skills.applyTemplate(workspace, 'toString')).rejects.toThrow('模板 "toString" 不存在')
  expect(readFileSync(join(workspace, FILE), 'utf8')).toBe('skills: { mounted: [code-review] }\nteam: a\n')

  for (const name of names) writeFiles(places.pool, { [`${name}/SKILL.md`]: '' })
  // Blocks the third of four skills. The two before it have been prepared by then, yet neither may
  // show up in the folder or in the register.
  writeFiles(places.workspace, { 'security-checklist/notes.txt': 'mine' })
  await expect(skills.applyTemplate(workspace, 'devops')).rejects.toThrow('不是技能，请先移走它')
  expect([registered(), readdirSync(places.workspace)]).toEqual([['code-review'], ['security-checklist']])

  rmSync(join(places.workspace, 'security-checklist'), { recursive: true })
  await skills.applyTemplate(workspace, 'devops')
  expect(registered()).toEqual(names)
  expect(readdirSync(places.workspace).sort()).toEqual([...names].sort())
  // The type is new, while `team`, which the template knows nothing about, has survived the
  // rewrite.
  expect(await skills.getWorkspaceConfig(workspace)).toMatchObject({
    workspace: { type: 'devops' },
    team: 'a',
  })
})

test('the older file counts until there is a newer one, and stays', async () => {
  expect(await skills.getWorkspaceConfig(workspace)).toMatchObject({
    skills: { mounted: [], auto_mount: { enabled: true, rules: [] }, excluded: [] },
    injection: { mode: 'index', max_skills: 5 },
  })
  // Asking for the configuration of a workspace that has none answers with defaults and must not
  // create the file.
  expect(existsSync(join(workspace, FILE))).toBe(false)
  const old = 'skills: { mounted: [old], auto_mount: { enabled: false } }'
  writeFiles(workspace, { '.agent/workspace.yaml': old })
  const config = await skills.getWorkspaceConfig(workspace)
  expect(config.skills).toMatchObject({ mounted: ['old'], auto_mount: { enabled: false, rules: [] } })
  // With the older file emptied, `old` can only come from what was kept elsewhere when the
  // configuration was read.
  writeFiles(workspace, { '.agent/workspace.yaml': '' })
  expect(registered()).toEqual(['old'])
})

test('a start mounts what was put into a workspace without a word, and nothing else', async () => {
  writeFiles(places.pool, { 'linked/SKILL.md': '', 'own/SKILL.md': '' })
  // Only `copied` and `from-playbook` are to be mounted. `carried` has an employee's marker,
  // `no-skill` lacks SKILL.md, `linked` is a link, and `own` is unmounted on purpose further down.
  writeFiles(places.workspace, {
    'copied/SKILL.md': '',
    'from-playbook/SKILL.md': '',
    'from-playbook/.kavro-origin.json': '{}',
    'carried/SKILL.md': '',
    'carried/.kavro-employee-skill.json': '{}',
    'no-skill/README.md': '',
    'own/SKILL.md': 'mine',
  })
  symlinkSync(join(places.pool, 'linked'), join(places.workspace, 'linked'))
  await skills.mountSkill(workspace, 'own')
  // The folder is the user's, so it stays, and the name goes on the unmounted list. Without that
  // entry the next start would mount it again.
  await skills.unmountSkill(workspace, 'own')
  const before = readdirSync(places.workspace)
  expect(await skills.reconcileAllWorkspaceSkillMounts()).toEqual({ workspaces: 1, repaired: 2, failed: 0 })
  expect(registered()).toEqual(['copied', 'from-playbook'])
  // A second run finds nothing left to do, which shows that the first one entered its repairs.
  expect(await skills.reconcileAllWorkspaceSkillMounts()).toMatchObject({ repaired: 0 })
  expect(readdirSync(places.workspace)).toEqual(before)

  // As a kill leaves them: the one in the register and not in the folder, the other the other way round.
  writeFiles(places.pool, { 'lost/SKILL.md': '', 'left/SKILL.md': '' })
  await skills.mountSkill(workspace, 'left')
  // `lost` is in the pool and gets its copy back, `gone` is in no pool and is passed over without
  // counting as failed, and the managed copy of `left` is removed.
  register('skills: { mounted: [copied, from-playbook, lost, gone], unmounted: [own, left] }')
  expect(await skills.reconcileAllWorkspaceSkillMounts()).toMatchObject({ repaired: 1, failed: 0 })
  expect(readdirSync(places.workspace).sort()).toEqual([...before, 'lost'].sort())
  // `left` drops off the list once its copy is gone; `own` must stay on it, because its folder is
  // still there.
  expect([...skills.readMountedSkillNamesSync(workspace).unmounted]).toEqual(['own'])

  await skills.mountSkill(workspace, 'own')
  expect((await skills.getWorkspaceConfig(workspace)).skills).not.toHaveProperty('unmounted')
  // Broken YAML: nobody can tell what is mounted, so `later` must be left alone, and the workspace
  // counts neither as repaired nor as failed.
  register('skills: [')
  writeFiles(places.workspace, { 'later/SKILL.md': '' })
  expect(await skills.reconcileAllWorkspaceSkillMounts()).toMatchObject({ repaired: 0, failed: 0 })
})

test('recommended skills fill the places that mounted ones leave', async () => {
  writeFiles(workspace, {
    'package.json': '{"dependencies":{"react":"19"}}',
    'tsconfig.json': '{}',
    'docs/a.md': '',
    'docs/deep/b.md': '',
    'node_modules/x/c.md': '',
    '../outside.md': '',
  })
  // Each value names its rule in the result. Two texts count, `docs/a.md` and `docs/deep/b.md`,
  // since `node_modules` is skipped: 2 is more than 1 but not more than 2.
  const rules = {
    'docs exists': 'docs-there',
    '../outside.md exists': 'out-there',
    'package.json contains react': 'react-there',
    'package.json contains vue': 'vue-there',
    '**/*.{md,txt} files > 1': 'two-texts',
    '**/*.md files > 2': 'three-texts',
    '../* files > 0': 'files-outside',
    '* files > many': 'no-number',
    whatever: 'no-rule',
  }
  const asYaml = Object.entries(rules).map(([detect, mount]) => ({ detect, mount }))
  // `b` stands twice in the register, to show that it takes only one of the five places.
  const config = (more: object, auto_mount: object = { enabled: true, rules: asYaml }) =>
    skills.saveConfig(workspace, { skills: { mounted: ['b', 'a', 'b'], auto_mount, ...more } })
  await config({ excluded: ['typescript-style'] })
  const found = ['react-best-practices', 'docs-there', 'react-there', 'two-texts']
  expect(await skills.detectRecommendedSkills(workspace)).toEqual(found)
  // Five places less the two mounted leave three, so `two-texts`, the fourth of those found, falls
  // out.
  expect(await skills.getEffectiveSkills(workspace)).toEqual(['b', 'a', ...found.slice(0, 3)])
  await config({ excluded: ['b'] }, { enabled: false, rules: asYaml })
  expect(await skills.getEffectiveSkills(workspace)).toEqual(['a'])
  // With auto-mounting off the workspace's own rules are silent, but the detectors still answer;
  // the effective skills above took none of their finds.
  expect(await skills.detectRecommendedSkills(workspace)).toEqual([
    'react-best-practices',
    'typescript-style',
  ])
  // Lies beside the workspace and not in it, so it is removed by hand.
  rmSync(join(env.root, 'outside.md'))
})
