/*
 * Checks what `/skill` answers, what a conversation remembers as loaded, the text it begins with
 * and the tokens that skills take up. The skills lie in a pool and in the workspace, and the
 * register that a test writes into the workspace decides which of them count. The cases differ
 * mainly in that register, while the skills on disk stay the same.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSkills, markdown, writeFiles } from '../testSkills.ts'

let { env, held, workspace, places, skills, end } = {} as ReturnType<typeof createTestSkills>
beforeEach(() => {
  ;({ env, held, workspace, places, skills, end } = createTestSkills())
  // Later tests rely on these sizes: `report` is estimated at 1050 tokens and `audit` at 1, which
  // makes 1051 together.
  writeFiles(places.pool, {
    'report/SKILL.md': markdown('title: 周报\ndescription: 写周报', 'x'.repeat(4156)),
    'audit/SKILL.md': '四',
    'loose/SKILL.md': '',
  })
  writeFiles(places.workspace, { 'own/SKILL.md': '' })
})
afterEach(() => end())

const register = (text: string) => writeFiles(workspace, { '.claude/workspace-skills.yaml': text })
/**
 * `audit` is named twice and counts once, and `hidden` is excluded although it is mounted. That
 * leaves `report`, `own` and `audit`, in this order.
 */
const mounted = 'skills: { mounted: [report, own, audit, audit, hidden], excluded: [hidden] }'
const command = (text: string) => skills.handleSkillCommand(text, workspace)

test('the command lists what is mounted for all workspaces, and loads one of it', async () => {
  register(mounted)
  // `own` is mounted but lies only in the workspace, so the lookup in the pool finds nothing and
  // `count` is 2, not 3.
  const list = {
    type: 'skill_list',
    skills: [
      { name: 'report', title: '周报', description: '写周报', tokens: 1050 },
      { name: 'audit', title: 'audit', description: '', tokens: 1 },
    ],
    count: 2,
  }
  // Without its slash, "skill report" doesn't match the pattern for loading and gets the list.
  // Nothing but spaces after the command is trimmed to an empty name, with the same result.
  for (const text of ['/skill', '/skill  ', 'skill report']) expect(await command(text)).toEqual(list)

  const loaded = { name: 'audit', title: 'audit', content: '四', tokens: 1 }
  expect(await command('/skill audit ')).toEqual({ type: 'skill_loaded', ...loaded })
})

test('a conversation knows what was loaded in it, until it is deleted', async () => {
  register(mounted)
  // The second `audit` adds nothing to the set, and `own` fails to load, so it isn't remembered.
  for (const name of ['audit', 'report', 'audit', 'own']) {
    await skills.handleSkillCommand(`/skill ${name}`, workspace, { sessionId: 'talk' })
  }
  const loadedIn = (sessionId: string) => [...skills.getSessionLoadedSkills(sessionId)]
  expect([loadedIn('talk'), loadedIn('other')]).toEqual([['audit', 'report'], []])
  await env.departures.conversation.tell({ projectName: 'sales-key', sessionIds: ['talk'], userId: 1 })
  expect(loadedIn('talk')).toEqual([])
})

test('users have what is mounted of their own skills, too', async () => {
  writeFiles(env.paths.getUserClaudeSkillsDir('7'), { 'mine/SKILL.md': '我的' })
  register('skills: { mounted: [mine] }')
  // Both users meet the same register; only the folder of user 7 holds the skill, so for user 8
  // the mounted name leads nowhere.
  for (const [userId, isTheirs] of [
    ['7', true],
    ['8', false],
  ] as const) {
    const ask = (text: string) => skills.handleSkillCommand(text, workspace, { userId })
    expect(await ask('/skill')).toMatchObject({ count: isTheirs ? 1 : 0 })
    expect(await ask('/skill mine')).toMatchObject({ type: isTheirs ? 'skill_loaded' : 'error' })
    expect(await skills.calculateTokenBudget(workspace, userId)).toMatchObject({ used: isTheirs ? 2 : 0 })
  }
})

test('what can’t be loaded is answered in words', async () => {
  register(mounted)
  const error = (message: string) => ({ type: 'error', message })
  // `loose` lies in the pool without being mounted, and `hidden` is taken out by its exclusion.
  // Both fail the first check, while `own` passes it and fails at the pool.
  expect(await command('/skill loose')).toEqual(error('技能 "loose" 未挂载到当前工作空间'))
  expect(await command('/skill hidden')).toEqual(error('技能 "hidden" 未挂载到当前工作空间'))
  expect(await command('/skill own')).toEqual(error('技能 "own" 不存在于全局技能池中'))
  // A register that can't be parsed also leads to an answer, not to a rejected promise.
  register('skills: [')
  expect(await command('/skill audit')).toMatchObject({ type: 'error' })
})

test('a conversation begins with what is mounted', async () => {
  const index = () => skills.generateSessionContext(workspace)
  expect(await index()).toBe('')
  register(mounted)
  // The budget of 10.0k comes from 2000 tokens per skill and a limit of five when the register
  // sets none.
  expect(await index()).toBe(
    [
      '## 当前工作空间已挂载技能',
      '',
      '- **report** (~1.1k tokens): 写周报',
      '- **audit** (~1 tokens): ',
      '',
      '使用 `/skill <name>` 加载完整技能内容',
      '',
      '---',
      '**Token 预算**: 1.1k / 10.0k',
    ].join('\n'),
  )
  // The order of the register decides who stays within the limit: `audit` comes first, so `report`
  // is cut off.
  register('skills: { mounted: [audit, report] }\ninjection: { mode: full, max_skills: 1 }')
  expect(await index()).toBe('## audit\n\n四')
  held.memories = '记得：周五交周报'
  expect(await index()).toBe('记得：周五交周报\n\n---\n\n## audit\n\n四')
  // This mode silences only the skills; the memories are still told.
  register('skills: { mounted: [audit] }\ninjection: { mode: none }')
  expect(await index()).toBe(held.memories)
})

test('skills take their part of what a conversation may be told', async () => {
  register(mounted)
  const budget = () => skills.calculateTokenBudget(workspace)
  // 1051 of 10,000 is 10.51 percent, rounded to 11.
  expect(await budget()).toEqual({ used: 1051, budget: 10_000, percentage: 11 })
  // With a budget of zero there is no share to work out, so the percentage is null instead of a
  // division by zero.
  register('injection: { max_skills: 0 }')
  expect(await budget()).toEqual({ used: 0, budget: 0, percentage: null })
})

test('the register says which skills belong to a workspace, or that nobody knows', () => {
  const read = () => {
    const { names, ok } = skills.readMountedSkillNamesSync(workspace)
    return [ok, ...names]
  }
  expect(read()).toEqual([true])
  // With no register in `.claude`, this older place is read. The blank name is dropped and the
  // number becomes a string.
  writeFiles(workspace, { '.agent/workspace.yaml': 'skills: { mounted: [old, " ", 7] }' })
  expect(read()).toEqual([true, 'old', '7'])
  // An empty register still takes precedence over the older file, so `old` is gone.
  register('')
  expect(read()).toEqual([true])
  // `ok` tells "no skills are mounted" apart from "the register can't be read"; the names are
  // empty in both cases.
  register('skills: [')
  expect(read()).toEqual([false])
  expect(env.logged[0]).toContain('[WorkspaceSkillMounts] 挂载册读取失败:')
  expect(skills.readMountedSkillNamesSync(null)).toMatchObject({ ok: true })
})
