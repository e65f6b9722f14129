/*
 * Runs the reading of sub-agent definitions, and their reconciliation with a workspace, on files
 * that are set up again before each test. Skills are laid out in the workspace, a reconciliation
 * carries their sub-agents over to `.claude/agents`, and the returned report is compared with what
 * then lies on disk. The steps within a test build on each other, because a reconciliation starts
 * from the files that the one before it left behind.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSkills, markdown, writeFiles } from '../testSkills.ts'
import {
  parseAgentMarkdown,
  SKILL_AGENT_MARKER_KEY,
  validateSkillAgentDefinitions,
} from './agentDefinitions.ts'
import { reconcileWorkspaceSkillAgentsSync } from './workspaceAgents.ts'

/**
 * The empty object only lends its type to the variables; they hold nothing until `beforeEach` has
 * run.
 */
let { workspace, places, end } = {} as ReturnType<typeof createTestSkills>
let agents = ''
beforeEach(() => {
  ;({ workspace, places, end } = createTestSkills())
  agents = join(workspace, '.claude', 'agents')
})
afterEach(() => end())

/**
 * `more` follows the description directly, so further keys must begin with a line break of their
 * own.
 */
const agent = (name: string, more = '') =>
  markdown(`name: ${name}\ndescription: Checks it.${more}`, 'Check.\n\n')
/**
 * The empty `SKILL.md` is what makes the folder count as a skill; without one, reconciliation
 * passes it over.
 */
const addSkill = (name: string, files: Record<string, string>) =>
  writeFiles(join(places.workspace, name), { 'SKILL.md': '', ...files })
/**
 * Empty lists are dropped from the report, so `{}` means that nothing was changed, refused or
 * failed.
 */
const reconcile = () =>
  Object.fromEntries(
    Object.entries(reconcileWorkspaceSkillAgentsSync(workspace)).filter(([, found]) => found.length > 0),
  )

test('a skill’s sub-agents are read one by one, each with all that is wrong with it', () => {
  // Names are compared after trimming: " checker " in `a.md` already takes the name that `b.md`
  // asks for. The entry `h.md/x` makes `h.md` a folder, which is passed over without an error, as
  // is the `.txt` file.
  const folder = addSkill('audit', {
    'agents/a.md': agent(' checker ', '\nmodel: fast\neffort: High'),
    'agents/b.md': agent('checker', `\n${SKILL_AGENT_MARKER_KEY}: audit`),
    'agents/c.md': 'Just text',
    'agents/d.md': markdown('', ''),
    'agents/e.md': markdown('name: a_b\ndescription: " "\neffort: 3'),
    'agents/f.md': markdown('- list'),
    'agents/g.txt': 'no sub-agent',
    'agents/h.md/x': 'no file',
  })
  const { agents: usable, errors } = validateSkillAgentDefinitions(folder)
  expect(usable).toMatchObject([{ file: 'agents/a.md', name: 'checker', effort: 'high', model: 'fast' }])
  expect(errors).toEqual([
    `agents/b.md: ${SKILL_AGENT_MARKER_KEY} 是平台保留键，不得在技能包里出现`,
    'agents/b.md: 子代理名 "checker" 与 agents/a.md 重复',
    'agents/c.md: 缺少 YAML frontmatter',
    'agents/d.md: name 必填',
    'agents/d.md: description 必填（模型靠它决定何时调用这个子代理）',
    'agents/e.md: name 只接受字母、数字、连字符且不超过 64 字符，收到 "a_b"',
    'agents/e.md: description 必填（模型靠它决定何时调用这个子代理）',
    'agents/e.md: effort 只接受 low / medium / high / xhigh / max，收到 3',
    'agents/f.md: frontmatter 必须是键值映射',
  ])
})

test('a workspace has the sub-agents of its skills, and loses them with the skill', () => {
  // The alias makes two keys share one list, which must be written out twice in the result. The
  // note holds `---` inside a line, which must not end the frontmatter.
  const instructions = '\ntools: &tools [Read, Grep]\nhooks: { before: *tools }\nnote: "--- a: b"'
  addSkill('audit', { 'agents/a.md': agent('checker', instructions) })
  // This file has proper frontmatter but no marker key, so it is the user's and has to outlast the
  // skill.
  mkdirSync(agents, { recursive: true })
  writeFileSync(join(agents, 'mine.md'), agent('mine'))
  expect(reconcile()).toEqual({ added: ['checker'] })

  const path = join(agents, 'checker.md')
  const written = readFileSync(path, 'utf8')
  expect(written).toMatch(/^---\nname: checker\n[\s\S]+\n---\nCheck\.\n$/)
  expect(parseAgentMarkdown(written).frontmatter).toEqual({
    name: 'checker',
    description: 'Checks it.',
    tools: ['Read', 'Grep'],
    hooks: { before: ['Read', 'Grep'] },
    note: '--- a: b',
    [SKILL_AGENT_MARKER_KEY]: 'audit',
  })

  // Sets the file's time to one second after the epoch. A rewrite would move it, so the 1000 ms
  // below prove that equal content isn't written again.
  utimesSync(path, 1, 1)
  expect(reconcile()).toEqual({})
  expect(statSync(path).mtimeMs).toBe(1000)
  addSkill('audit', { 'agents/a.md': agent('checker') })
  expect(reconcile()).toEqual({ refreshed: ['checker'] })
  rmSync(join(places.workspace, 'audit'), { recursive: true })
  expect(reconcile()).toEqual({ removed: ['checker'] })
  expect(readdirSync(agents)).toEqual(['mine.md'])
})

test('a name belongs to the user first, then to the first skill', () => {
  // `b-skill` is created first and still loses `shared`, because skills are taken in the order of
  // their names. Its broken `z.md` doesn't keep its other sub-agents from taking part.
  addSkill('b-skill', { 'agents/x.md': agent('shared'), 'agents/y.md': agent('mine'), 'agents/z.md': '' })
  addSkill('a-skill', { 'agents/x.md': agent('shared') })
  writeFiles(agents, { 'mine.md': 'My own' })
  expect(reconcile()).toEqual({
    added: ['shared'],
    conflicts: [
      { name: 'shared', skill: 'b-skill', reason: 'duplicate-across-skills', winner: 'a-skill' },
      { name: 'mine', skill: 'b-skill', reason: 'unmanaged-file-exists' },
    ],
    invalid: [{ skill: 'b-skill', errors: ['agents/z.md: 缺少 YAML frontmatter'] }],
  })
  expect(readFileSync(join(agents, 'mine.md'), 'utf8')).toBe('My own')
})

test('a sub-agent that can’t be written is reported', () => {
  addSkill('audit', { 'agents/a.md': agent('checker') })
  // The path of `checker.md` now leads through a plain file, and the error must end up in the
  // report instead of being thrown.
  writeFileSync(agents, 'a file where the folder should be')
  expect(reconcile()).toEqual({ failed: [{ name: 'checker', error: expect.stringContaining('ENOTDIR') }] })
  expect(reconcileWorkspaceSkillAgentsSync(null)).toMatchObject({ added: [], failed: [] })
})
