/*
 * Runs the skill service against real folders: taking over the earlier pool at start, handing
 * skills out to users or leaving them to employees, and the rule for names. Each test gets its own
 * setup from createTestSkills.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSkills, writeFiles } from '../testSkills.ts'
import { validateSkillName } from './skillPool.ts'

let { env, places, skills, end } = {} as ReturnType<typeof createTestSkills>
beforeEach(() => {
  ;({ env, places, skills, end } = createTestSkills())
})
afterEach(() => end())

const installed = async () => (await skills.listInstalledSkills()).map(({ name }) => name).sort()

test('the earlier pool is taken over, and what is uninstalled doesn’t come back', async () => {
  // 'old' should be taken over; 'both' is in the pool already, 'no_name' has an underscore and
  // 'empty' lacks a SKILL.md, so those are passed over.
  writeFiles(places.legacyPool, {
    'old/SKILL.md': 'old',
    'both/SKILL.md': 'old',
    'no_name/SKILL.md': '',
    'empty/README.md': '',
  })
  writeFiles(places.pool, { 'both/SKILL.md': 'new' })
  await skills.putSkillsInOrder()
  expect(readdirSync(places.pool).sort()).toEqual(['both', 'old'])
  expect(readdirSync(places.user).sort()).toEqual(['both', 'old'])
  expect((await skills.getSkill('old'))?.content).toBe('old')

  // Uninstalling from the pool also removes the folder in the earlier pool; otherwise the next
  // putSkillsInOrder would link it again.
  for (const name of ['old', 'both']) await skills.uninstall(name)
  await expect(skills.uninstall('old')).rejects.toMatchObject({ code: 'SKILL_NOT_INSTALLED' })
  await skills.putSkillsInOrder()
  // 'no_name' was never taken over, yet it is listed, so the listing reads the earlier pool as
  // well.
  expect(await installed()).toEqual(['no_name'])
  expect(readdirSync(places.user)).toEqual([])
  expect(existsSync(join(places.legacyPool, 'empty'))).toBe(true)
})

test('what the organisation hands out reaches its employees, not each user', async () => {
  writeFiles(places.pool, { 'given/SKILL.md': '', 'given/.kavro-cloud.json': '{}', 'mine/SKILL.md': '' })
  const linked = async () => {
    await skills.syncExistingGlobalSkillsToClaude()
    return readdirSync(places.user).sort()
  }
  env.variables.KAVRO_EMPLOYEE_SKILL_PROJECTION_ENABLED = 'false'
  expect(await linked()).toEqual(['given', 'mine'])
  env.variables.KAVRO_EMPLOYEE_SKILL_PROJECTION_ENABLED = 'true'
  // The run before has linked 'given', so this also shows that switching the projection on takes
  // an existing link away.
  expect(await linked()).toEqual(['mine'])
})

test('a name says why it can’t be one', () => {
  const complain = (name: unknown) => {
    const answer = validateSkillName(name)
    return answer.valid || answer.error
  }
  // 64 characters pass and 65 don't; null gets the same words as the empty string.
  expect(['x'.repeat(64), 'x'.repeat(65), 'a_b', '周报', '', null].map(complain)).toEqual([
    true,
    '技能名称过长（最大64字符）',
    '技能名称只能包含字母、数字和连字符',
    '技能名称只能包含字母、数字和连字符',
    '技能名称不能为空',
    '技能名称不能为空',
  ])
})
