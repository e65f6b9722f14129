/*
 * Runs picking, preparing, sub-agents and the conversation check against skill folders written to
 * disk, with connectors, servers and sessions held in plain test data. Each test starts from a
 * fresh environment that is torn down afterwards. Most helpers first list the skills to get
 * current revisions, then send these back as the page would. A test that needs an outdated
 * reference must therefore take it before it changes the files.
 */
import { appendFileSync, mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { reconcileWorkspaceSkillAgentsSync } from '../agents/workspaceAgents.ts'
import { createTestSkills, markdown, writeFiles } from '../testSkills.ts'
import { toSkillMention } from './invocableSkills.ts'

/**
 * The empty object only gives the names something to be taken from; they are undefined until
 * beforeEach fills them.
 */
let { env, held, workspace, places, skills, end } = {} as ReturnType<typeof createTestSkills>
beforeEach(() => {
  ;({ env, held, workspace, places, skills, end } = createTestSkills())
})
afterEach(() => end())

/**
 * Puts the skill in the shared pool, not the workspace, and returns its folder for later changes.
 */
const addSkill = (name: string, frontmatter: string, files: Record<string, string> = {}) =>
  writeFiles(join(places.pool, name), { 'SKILL.md': markdown(frontmatter), ...files })
const offered = async () =>
  new Map(
    (await skills.listInvocableSkills({ workspacePath: workspace })).map((skill) => [skill.name, skill]),
  )
/** References to skills as the page has them now. */
const refsTo = async (...names: string[]) => {
  // One listing serves all the names. A name that isn't offered fails here, before the call under
  // test.
  const skillsByName = await offered()
  return names.map((name) => ({ name, revision: skillsByName.get(name)!.revision }))
}
const pick = async (skillRefs: unknown) =>
  (await skills.resolveSkillInvocations({ workspacePath: workspace, skillRefs })).map(({ name }) => name)

test('a skill is offered under the name that people know', async () => {
  // Each folder reaches its name by another way: in `a` the blank displayName gives way to
  // display_name, in `b` the title counts and repeats 周报, in `c_c` neither `## no` nor `#no` is a
  // first-level heading, and `d-d` has only its folder name left.
  writeFiles(places.pool, {
    'a/SKILL.md': markdown('displayName: " "\ndisplay_name: 周报\nsummary: 短\ndescription: 写周报'),
    'b/SKILL.md': markdown('title: 周报\nmetadata: { summary: 长 }'),
    'b/.kavro-cloud.json': '{}',
    'c_c/SKILL.md': markdown('name: c_c', '## no\n#no\n#  月  报 \n# later'),
    'd-d/SKILL.md': markdown('name: d-d'),
  })
  // 130 characters go in and 120 are expected back.
  writeFiles(places.workspace, { 'e/SKILL.md': markdown(`name: ${'长'.repeat(130)}`) })
  const mentions = [...(await offered()).values()].map(toSkillMention)
  const shown = mentions.map(({ displayName, summary, sourceLabel }) => [displayName, summary, sourceLabel])
  expect(shown.sort()).toEqual(
    [
      ['周报', '短', '个人技能'],
      ['周报（2）', '长', '企业技能'],
      ['月 报', '', '个人技能'],
      ['d d', '', '个人技能'],
      ['长'.repeat(120), '', '当前工作空间'],
    ].sort(),
  )
})

test('what has changed since it was offered must be chosen again', async () => {
  const folder = addSkill('report', 'title: 周报', { 'agents/a.md': 'draft', 'scripts/run.py': '' })
  addSkill('audit', 'title: 审核')
  // `report` is named twice on purpose: the result must hold it once, and in order of name rather
  // than of picking.
  const refs = await refsTo('report', 'audit', 'report')
  writeFiles(folder, { 'scripts/run.py': 'print(1)' })
  expect(await pick(refs)).toEqual(['audit', 'report'])

  for (const file of ['agents/a.md', 'SKILL.md']) {
    // A new reference for each pass, because the edit of the pass before has made the older one
    // invalid.
    const [ref] = await refsTo('report')
    writeFiles(folder, { [file]: `---\nname: x\n---\n${file}` })
    // The message carries the name that the skill has now: still 周报 after the sub-agent's edit,
    // but x once SKILL.md is rewritten.
    await expect(pick([ref]), file).rejects.toThrow(/^「(周报|x)」已更新，请重新选择后发送。$/)
  }
  const again = await refsTo('report')
  rmSync(folder, { recursive: true })
  await expect(pick(again)).rejects.toMatchObject({
    message: '所选技能已不可用，请重新选择。',
    statusCode: 409,
    code: 'SKILL_INVOCATION_NOT_READY',
  })
})

test('a link shows where the skill really is', async () => {
  // The skill goes by the link's name, while its baseDir is the link's target.
  const real = writeFiles(join(env.root, 'elsewhere'), { 'SKILL.md': '' })
  mkdirSync(places.workspace, { recursive: true })
  symlinkSync(real, join(places.workspace, 'linked'))
  expect((await offered()).get('linked')).toMatchObject({ baseDir: real })
})

test('a message takes at most eight skills, and no more text than fits', async () => {
  const folder = addSkill('report', '')
  const [ref] = await refsTo('report')
  expect(await pick([])).toEqual([])
  // Nine copies of one reference fail although they would come down to a single skill; a bare
  // string fails for not being an array.
  for (const tooMuch of [Array(9).fill(ref), 'report']) {
    await expect(pick(tooMuch)).rejects.toMatchObject({ message: '一次最多选择 8 项技能。', statusCode: 400 })
  }
  await expect(pick([null])).rejects.toThrow('所选技能已不可用')
  appendFileSync(join(folder, 'SKILL.md'), 'x'.repeat(250_000))
  // The references are taken after the text has grown, so it is the length that is refused and not
  // an outdated revision.
  await expect(pick(await refsTo('report'))).rejects.toMatchObject({
    message: '所选技能内容过多，请减少本次选择的技能。',
    statusCode: 400,
  })
})

/**
 * Boils the answer down to the ready flag, followed by one "key status" text for each connector.
 */
const prepare = async (names: string[], more: object = {}) => {
  const { ready, dependencies } = await skills.prepareSkillInvocation({
    workspacePath: workspace,
    skillRefs: await refsTo(...names),
    ...more,
  })
  return [ready, ...dependencies.map(({ key, status }) => `${key} ${status}`)]
}

test('connectors are switched on only when the message can be sent', async () => {
  addSkill('report', 'requires: { connectors: [crm, erp] }')
  addSkill('audit', 'requires: { connectors: erp }')
  addSkill('plain', '')
  expect(await prepare(['plain'], { commit: true })).toEqual([true])

  // `crm` is offered but has no server, `erp` isn't offered at all, so even a commit can switch on
  // nothing.
  held.connectors = { crm: { activation: 'on_demand', policy: 'required' } }
  expect(await prepare(['report'], { commit: true })).toEqual([false, 'crm unconfigured', 'erp unavailable'])
  held.connectors.erp = { activation: 'on_demand', policy: 'optional' }
  held.servers = { crm: {}, erp: {} }
  // `crm` is required and needs no consent; `erp` is optional and does. Approval without commit
  // only looks, and commit without approval leaves `crm` off too, since it is all or none.
  const approved = { approvedConnectorKeys: ['erp'] }
  expect(await prepare(['report'], approved)).toEqual([false, 'crm inactive', 'erp inactive'])
  expect(await prepare(['report'], { commit: true })).toEqual([false, 'crm inactive', 'erp inactive'])
  expect(held.active.size).toBe(0)
  expect(await prepare(['report'], { ...approved, commit: true })).toEqual([true, 'crm ready', 'erp ready'])
  expect([...held.active]).toEqual([
    ['crm', 'skill-mention'],
    ['erp', 'skill-mention'],
  ])
  // `audit` sorts before `report` and needs only `erp`, which is why `erp` comes first here. Both
  // connectors are on by now, so it is ready without a commit.
  const request = { workspacePath: workspace, skillRefs: await refsTo('report', 'audit') }
  expect((await skills.prepareSkillInvocation(request)).dependencies[0]).toEqual({
    key: 'erp',
    skills: ['audit', 'report'],
    name: '连接器 erp',
    status: 'ready',
    policy: 'optional',
  })
})

const agent = (name: string, more = '') => markdown(`name: ${name}\ndescription: Checks it.${more}`, 'Check.')
const agentsOf = async (...names: string[]) => {
  const request = { workspacePath: workspace, skillRefs: await refsTo(...names) }
  return skills.buildSkillInvocationAgents(await skills.resolveSkillInvocations(request), workspace)
}

test('picked skills bring their sub-agents along for one run', async () => {
  // The stray comma after Grep must leave no empty tool name, and `hooks` without a value counts
  // as not given, so it doesn't stop the run.
  const given =
    '\ntools: Read, Grep ,\ndisallowedTools: [Bash]\nmaxTurns: 3\neffort: low\nmodel: fast\nhooks:'
  const folder = addSkill('audit', '', { 'agents/a.md': agent('checker', given) })
  expect(await agentsOf('audit')).toEqual({
    checker: {
      description: 'Checks it.',
      prompt: `技能资源目录：${folder}\n相对资源路径按此目录解析。\nCheck.`,
      tools: ['Read', 'Grep'],
      disallowedTools: ['Bash'],
      maxTurns: 3,
      effort: 'low',
      model: 'fast',
    },
  })

  // A mounted skill's sub-agents lie in the workspace already.
  writeFiles(places.workspace, { 'audit/SKILL.md': '', 'audit/agents/a.md': agent('checker') })
  // Once the workspace holds this skill's `checker`, it is left out of the result instead of being
  // reported as a conflict.
  reconcileWorkspaceSkillAgentsSync(workspace)
  expect(await agentsOf('audit')).toEqual({})
})

// An empty `hooks: {}` is still a value and is refused, unlike the bare key in the test above.
test.each([
  [
    '\nhooks: {}\nmemory: user',
    '子代理「checker」包含临时调用尚不支持的配置：hooks、memory。请先正式挂载该技能。',
  ],
  ['\nmaxTurns: 0', '子代理「checker」的 maxTurns 必须是正整数。'],
  ['\ntools: [1]', '子代理「checker」的工具清单必须是字符串或字符串数组。'],
  ['\neffort: odd', /^「audit」子代理定义不可用：agents\/a\.md: effort 只接受/],
])('a sub-agent that can’t run as written stops the message: %j', async (more, message) => {
  addSkill('audit', '', { 'agents/a.md': agent('checker', more) })
  // No commit is needed to see the failure: preparing builds the sub-agents before it looks at
  // connectors.
  await expect(prepare(['audit'])).rejects.toMatchObject({
    message: typeof message === 'string' ? message : expect.stringMatching(message),
    statusCode: 409,
  })
})

test('no sub-agent takes the name of another', async () => {
  addSkill('audit', '', { 'agents/a.md': agent('checker') })
  addSkill('report', '', { 'agents/a.md': agent('checker') })
  await expect(agentsOf('audit', 'report')).rejects.toThrow('所选技能存在同名子代理「checker」，请分别调用。')
  writeFiles(workspace, { '.claude/agents/checker.md': 'My own' })
  // Only `audit` is picked now, so the clash can come from nothing but the user's own file.
  await expect(agentsOf('audit')).rejects.toThrow('「audit」的子代理「checker」与工作空间已有定义冲突。')
})

test('a conversation must belong to the workspace', async () => {
  held.sessions = ['s-1', 's-449']
  const check = (sessionId?: unknown, workspacePath = workspace) =>
    skills.resolveSkillInvocationSession({ workspacePath, userId: '7', sessionId })
  expect(await check()).toBe('')
  expect(await check('s-449')).toBe('s-449')
  // The underscore breaks the allowed form, giving 400 before any lookup; well-formed ids that
  // aren't found in the workspace give 403.
  await expect(check('s_1')).rejects.toMatchObject({ message: '无效的会话标识。', statusCode: 400 })
  for (const asked of [check('s-450'), check('s-1', env.root)]) {
    await expect(asked).rejects.toMatchObject({ statusCode: 403 })
  }
})
