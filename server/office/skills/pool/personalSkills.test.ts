/*
 * Checks how a pool skill reaches a user's folder: by a fresh link, on a repeated call, and where
 * the name is already taken by something else. The last part moves the whole root and reads the
 * skill again.
 */
import { mkdirSync, readlinkSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestSkills, writeFiles } from '../testSkills.ts'

let { env, places, skills, end } = {} as ReturnType<typeof createTestSkills>
beforeEach(() => {
  ;({ env, places, skills, end } = createTestSkills())
})
afterEach(() => end())

test('a skill is linked for a user, and whatever stands in its place stays', async () => {
  const source = writeFiles(join(places.pool, 'report'), { 'SKILL.md': '# 周报' })
  const ensure = (name = 'report') => skills.ensureClaudePersonalSkill(name, source)
  expect(await ensure()).toEqual({ method: 'symlink', existed: false })
  expect(await ensure()).toEqual({ method: 'symlink', existed: true })

  // A marker with `{}` is enough for 'copy' to count as a managed copy; the empty marker in
  // 'marked' isn't, so it ends as a conflict like the unmarked 'mine'.
  writeFiles(places.user, {
    'mine/SKILL.md': '',
    'copy/.kavro-skill-managed.json': '{}',
    'marked/.kavro-skill-managed.json': '',
  })
  symlinkSync(places.pool, join(places.user, 'other'))
  for (const name of ['mine', 'marked', 'other']) {
    expect(await ensure(name), name).toEqual({ method: 'conflict', existed: true })
  }
  expect(await ensure('copy')).toEqual({ method: 'copy', existed: true })
  expect(readlinkSync(join(places.user, 'other'))).toBe(places.pool)

  // The whole root may move.
  const moved = join(env.root, '..', 'moved')
  // Link and source move together; an absolute link would still name the old root, which no longer
  // exists here.
  renameSync(env.root, moved)
  env.variables.WORKSPACE_PATH = moved
  expect(await skills.getSkill('report')).toMatchObject({ type: 'claude', content: '# 周报' })
  mkdirSync(env.root)
})
