/*
 * Holds the built-in playbooks to the strict release rules and to the recorded history of their
 * skills. It lists them through the real library, validates each one, and then looks up every
 * skill folder by version and fingerprint.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { createSplitSkillFrontmatter } from '../skills/frontmatter/skillFrontmatter.ts'
import { BUILTIN_PLAYBOOKS_DIR, createPlaybookLibrary } from './manifest/playbookLibrary.ts'
import { directoryHash } from './release/directoryHash.ts'
import { validatePlaybookRelease } from './release/validateRelease.ts'

test('the playbooks that come with a release stand alone, and each version of their skills is known', async () => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const { skills: history } = JSON.parse(
    readFileSync(join(BUILTIN_PLAYBOOKS_DIR, 'bundled-skill-history.json'), 'utf8'),
  )
  const playbooks = await createPlaybookLibrary(env).listPlaybooks()
  // The list is exact, so adding or removing a built-in playbook means changing it here.
  expect(playbooks.map(({ id }) => id).sort()).toEqual(['starter-content-studio', 'starter-daily-assistant'])
  for (const playbook of playbooks) {
    if (!playbook.valid) throw new Error(playbook.error)
    const { ok, issues, environment } = await validatePlaybookRelease(playbook)
    expect({ ok, issues, environment }).toEqual({ ok: true, issues: [], environment: 'self-contained' })
    for (const name of readdirSync(join(playbook.dir, 'skills'))) {
      const folder = join(playbook.dir, 'skills', name)
      const text = readFileSync(join(folder, 'SKILL.md'), 'utf8')
      // Takes the rest of the line after "version: ", so "version: 1.2.0" gives "1.2.0".
      const version = /^version: (.+)$/m.exec(createSplitSkillFrontmatter(env.log)(text)!.yamlSource)?.[1]
      // A copy of a version that isn't listed would never be renewed.
      const lineage = `${playbook.id}/${name}`
      // Version and hash must stand in the same entry: a skill edited without a new entry fails
      // here.
      expect(history[lineage], lineage).toContainEqual(
        expect.objectContaining({ version, hash: await directoryHash(folder) }),
      )
    }
  }
})
