/*
 * Checks the skills that employees carry, on real files in a temporary installation. One half
 * covers the backpack itself: granting, revoking and changes at the same time. The other covers
 * what becomes of it in a workspace, where skills from the pool are laid into .claude/skills and
 * taken away again. Every test gets a fresh installation, and the two helpers below speak to its
 * one workspace.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { writeFiles } from '../../skills/testSkills.ts'
import { createTestEmployees } from '../testEmployees.ts'

/**
 * Set anew before each test, so the helpers must read them when called and not when defined.
 */
let it: ReturnType<typeof createTestEmployees>
let pool: string
let folder: string
beforeEach(() => {
  it = createTestEmployees()
  pool = it.env.paths.getSystemSkillsDir()
  folder = join(it.workspace, '.claude', 'skills')
})
afterEach(() => it.end())

/**
 * Answers only the actions, in the order of the names.
 */
const project = async (...skillNames: string[]) => {
  const request = { workspacePath: it.workspace, skillNames }
  return (await it.employees.ensureEmployeeSkillProjections(request)).map(({ action }) => action)
}
const prune = (...keepNames: string[]) =>
  it.employees.pruneEmployeeSkillProjections({ workspacePath: it.workspace, keepNames })

test('skills are given and taken back by where they came from', async () => {
  const { employees } = it
  const id = await it.hire()
  await employees.grantSkills(id, ['report'])
  const cloud = { origin: 'cloud' }
  // "report" is already held from the local grant: it is skipped and stays local. The spaces
  // around it don't count, and "quotes", named twice, is granted once.
  expect(await employees.grantSkills(id, [' report ', 'quotes', 'quotes'], cloud)).toEqual({
    granted: ['quotes'],
    skipped: ['report'],
  })
  expect(await employees.revokeSkills(id, ['report', 'quotes'], { onlyOrigin: 'cloud' })).toEqual({
    revoked: ['quotes'],
  })
  // One bad name refuses the whole grant, so "fine" isn't in the backpack below either. The
  // message is only matched in part: three of the 65 x are enough.
  await expect(employees.grantSkills(id, ['fine', 'a b', 'x'.repeat(65)])).rejects.toThrow(
    '技能名非法：a b、xxx',
  )
  expect(await employees.getBackpack(id)).toMatchObject([{ name: 'report', origin: 'local' }])

  await employees.assignEmployee({ employeeId: id, workspaceId: 'sales' })
  expect(await employees.getWorkspaceBackpackUnion('sales')).toEqual(['report'])
  await employees.retireEmployee(id)
  // The retired employee no longer counts in the workspace but still has the backpack, so the next
  // line can take "report" out of it.
  expect(await employees.getWorkspaceBackpackUnion('sales')).toEqual([])
  expect(await employees.revokeSkills(id, ['report'])).toEqual({ revoked: ['report'] })
})

test('changes of one employee at the same time all count', async () => {
  const { employees } = it
  const id = await it.hire()
  const names = Array.from({ length: 8 }, (_, index) => `skill-${index}`)
  // All sixteen changes start together. Were they not done in turn, each would write back the
  // profile it had read and lose the others' entries.
  await Promise.all([
    ...names.map((name) => employees.grantSkills(id, [name])),
    ...names.map((name) => employees.updateDirectives(id, [{ op: 'add', id: name, content: name }])),
  ])
  expect((await employees.getBackpack(id)).map(({ name }) => name)).toEqual(names)
  expect((await employees.readDirectiveEntries(id)).map((entry) => entry.id)).toEqual(names)
  // Eight changes of the directives lead to 9; the eight grants don't count, or it would be 17.
  expect(await employees.getEmployee(id)).toMatchObject({ version: 9, profile: { version: 9 } })
})

test('a skill lies in the workspace while somebody there carries it', async () => {
  writeFiles(pool, {
    'report/SKILL.md': '# 周报',
    'quotes/SKILL.md': '',
    'mounted/SKILL.md': '',
    'own/SKILL.md': '',
    'away/SKILL.md': '',
  })
  // Three things to tell apart: a skill the workspace mounts itself, a folder of the user's
  // without a marker, and a marked copy whose skill isn't in the pool.
  writeFiles(it.workspace, {
    '.claude/workspace-skills.yaml': 'skills: {mounted: [mounted]}',
    '.claude/skills/own/SKILL.md': 'mine',
    '.claude/skills/copied/.kavro-employee-skill.json': '{}',
  })
  symlinkSync(join(pool, 'mounted'), join(folder, 'mounted'))
  // The user's own, on a disk that isn't there now.
  symlinkSync('/media/none/away', join(folder, 'away'))
  // The second "report" finds the first one's work and answers "existed". "own" and "away" are in
  // the pool too, but the user's entries hold their places.
  expect(
    await project('report', 'quotes', 'report', 'mounted', 'own', 'away', 'copied', 'missing', 'a b', ' '),
  ).toEqual([
    ...['projected', 'projected', 'existed', 'mounted', 'conflict', 'conflict', 'skipped', 'skipped'],
  ])
  expect(readFileSync(join(folder, 'report', 'SKILL.md'), 'utf8')).toBe('# 周报')

  // What has left the pool goes although somebody still carries it, and what the workspace has mounted stays.
  for (const name of ['quotes', 'mounted']) rmSync(join(pool, name), { recursive: true })
  // "copied" goes because nobody asked to keep it. The link of "mounted" leads nowhere now, yet
  // the workspace's list still names it.
  expect(prune('report', 'quotes').sort()).toEqual(['copied', 'quotes'])
  expect(prune()).toEqual(['report'])
  expect(readdirSync(folder).sort()).toEqual(['away', 'mounted', 'own'])
  expect(readlinkSync(join(folder, 'away'))).toBe('/media/none/away')
  // Taking a skill out of the workspace must not reach through the link into the pool.
  expect(existsSync(join(pool, 'report', 'SKILL.md'))).toBe(true)
})

test('where there are no links, a copy follows its skill', async () => {
  writeFiles(pool, { 'report/SKILL.md': 'same', 'report/run.sh': 'new' })
  // SKILL.md is the same in both places and only run.sh differs, so a look at SKILL.md alone would
  // miss that the copy is old.
  writeFiles(folder, {
    'report/SKILL.md': 'same',
    'report/run.sh': 'old',
    'report/.kavro-employee-skill.json': '{}',
  })
  expect([await project('report'), await project('report')]).toEqual([['projected'], ['existed']])
  expect(readFileSync(join(folder, 'report', 'run.sh'), 'utf8')).toBe('new')
})

test('nothing is taken away while nobody knows what the workspace has mounted', async () => {
  writeFiles(pool, { 'report/SKILL.md': '' })
  await project('report')
  // This is no valid YAML. "report" would otherwise go, since the call below keeps nothing.
  writeFileSync(join(it.workspace, '.claude', 'workspace-skills.yaml'), 'skills: [')
  expect(prune()).toEqual([])
  expect(readdirSync(folder)).toEqual(['report'])
})

test('a skill is found where the workspace is reached through a link', async () => {
  writeFiles(pool, { 'report/SKILL.md': '' })
  // Lies at another depth than the workspace did, so a relative link reckoned from the workspace's
  // apparent path would miss the pool.
  const elsewhere = join(it.env.root, '..', 'a', 'disk', 'elsewhere')
  // Only the parent is made: the rename itself puts the workspace there.
  mkdirSync(join(elsewhere, '..'), { recursive: true })
  renameSync(it.workspace, elsewhere)
  symlinkSync(elsewhere, it.workspace)
  expect(await project('report', 'report')).toEqual(['projected', 'existed'])
  // existsSync follows links, so this fails if the skill's link leads nowhere.
  expect(existsSync(join(folder, 'report', 'SKILL.md'))).toBe(true)
  expect(prune()).toEqual(['report'])
})
