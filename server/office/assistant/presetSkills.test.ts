/*
 * Checks how the copy of a preset skill follows its source, in a temporary environment with a
 * source folder of its own, and that the release has the skill on board. The first test is one
 * story: each step builds on the files that the step before has left.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createEnsurePresetSkills, findPresetSkills } from './presetSkills.ts'

const SKILL = 'org-playbook-designer'

test('the assistant’s own skills follow the release until somebody changes them', async () => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const source = join(env.root, 'shipped')
  const ship = (text: string) => {
    mkdirSync(join(source, SKILL), { recursive: true })
    writeFileSync(join(source, SKILL, 'SKILL.md'), text)
  }
  // The version is the same throughout, so only the changed text can bring about the update below.
  const skills = { parseSkillMd: () => null, resolveSkillVersion: () => '1.0.0' }
  const variables = { MIVO_PRESET_SKILLS_SOURCE_DIR: source }
  const ensure = createEnsurePresetSkills({ ...env, variables }, { skills } as never)
  const actionOf = async () => (await ensure())[0]!.action
  expect(await actionOf()).toBe('missing-source')
  ship('one')
  expect([await actionOf(), await actionOf()]).toEqual(['installed', 'unchanged'])
  const copy = join(env.paths.getMivoRuntimeSkillsDir(), SKILL)
  // Litter in the copy doesn't count as a change by the user, and it goes when the folder is
  // replaced.
  writeFileSync(join(copy, '.DS_Store'), '')
  ship('two')
  expect(await actionOf()).toBe('updated')
  expect(readFileSync(join(copy, 'SKILL.md'), 'utf8')).toBe('two')
  expect(existsSync(join(copy, '.DS_Store'))).toBe(false)

  writeFileSync(join(copy, 'SKILL.md'), 'mine')
  expect(await actionOf()).toBe('skipped-modified')
  // Without its marker the folder counts as the user's, whatever is in it.
  rmSync(join(copy, '.kavro-preset.json'))
  expect(await actionOf()).toBe('skipped-unmanaged')
  expect(readFileSync(join(copy, 'SKILL.md'), 'utf8')).toBe('mine')
})

test('a release brings them along', () => {
  expect(existsSync(join(findPresetSkills()!, SKILL, 'SKILL.md'))).toBe(true)
})
