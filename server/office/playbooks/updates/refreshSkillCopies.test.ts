/*
 * Runs the refresh of skill copies on real folders under a test environment's root. `createHouse`
 * ships playbooks that each carry a skill named `report`, writes the history of their earlier
 * fingerprints, loads the lineages and hands back a `run` together with the folders to look at. A
 * test then puts its own copy into the workspace, calls `run` and checks the outcome, the copy's
 * text and the backups.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { markdown, writeFiles } from '../../skills/testSkills.ts'
import { directoryHash } from '../release/directoryHash.ts'
import { createWorkspaceMarkers } from '../state/workspaceMarkers.ts'
import { createRefreshSkillCopies } from './refreshSkillCopies.ts'

/**
 * The version stands in the frontmatter and the text in the body, so two skills can share version
 * 0.5.0 and still have different fingerprints.
 */
const skill = (version: string, text = `第 ${version} 版`) => ({
  'SKILL.md': markdown(`name: report\nversion: ${version}`, text),
})

/** Playbooks that carry a skill, each with its present version and those that it had before. */
async function createHouse(playbooks: Record<string, { now: object; before: Record<string, string>[] }>) {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const shipped = join(env.root, 'shipped')
  const skills: Record<string, object[]> = {}
  for (const [id, { now, before }] of Object.entries(playbooks)) {
    writeFiles(join(shipped, id, 'skills', 'report'), now as Record<string, string>)
    // Earlier versions are written outside `shipped` and only to be hashed: the history knows
    // their fingerprints, while the release carries just the present one.
    skills[`${id}/report`] = await Promise.all(
      before.map(async (files, at) => ({
        hash: await directoryHash(writeFiles(join(env.root, 'old', id, String(at)), files)),
      })),
    )
  }
  writeFileSync(join(shipped, 'bundled-skill-history.json'), JSON.stringify({ schemaVersion: 1, skills }))
  const markers = createWorkspaceMarkers(env)
  const needs = {
    catalogue: { listProjectsMetadata: async () => [] },
    skills: { syncWorkspaceSkillAgents: () => true },
  }
  const refresh = createRefreshSkillCopies(env, needs, markers)
  // This reads the history, so the file has to be written before.
  const lineages = await refresh.loadBundledSkillLineages(shipped)
  const backupRoot = join(env.root, 'backups')
  const workspace = join(env.root, 'sales')
  const copy = join(workspace, '.claude', 'skills', 'report')
  return {
    markers,
    workspace,
    copy,
    // The folder doesn't exist until the first backup is made, and that counts as no backups.
    backups: () => (existsSync(backupRoot) ? readdirSync(backupRoot) : []),
    backupRoot,
    run: () => refresh.refreshBundledWorkspaceSkills(workspace, { lineages, backupRoot }),
  }
}

test('a copy that nobody has touched follows the release, and the old one is kept', async () => {
  const house = await createHouse({
    office: { now: skill('0.5.0'), before: [skill('0.3.0'), skill('0.4.0')] },
  })
  // The additional mark doesn't make this a changed copy: its fingerprint still has to match that
  // of the plain 0.4.0 in the history.
  writeFiles(house.copy, { ...skill('0.4.0'), '.kavro-origin.json': '{"from":"office"}' })
  expect(await house.run()).toMatchObject({ refreshed: [{ name: 'report', from: '0.4.0', to: '0.5.0' }] })
  expect(readFileSync(join(house.copy, 'SKILL.md'), 'utf8')).toContain('第 0.5.0 版')
  expect(readFileSync(join(house.copy, '.kavro-origin.json'), 'utf8')).toBe('{"from":"office"}')
  const [backup] = house.backups()
  expect(readFileSync(join(house.backupRoot, backup!, 'report', 'SKILL.md'), 'utf8')).toContain('第 0.4.0 版')
  // The copy now has the fingerprint of the present version, so a second run leaves it alone and
  // makes no second backup.
  expect(await house.run()).toMatchObject({ refreshed: [], keptModified: [], failed: [] })
  expect(house.backups()).toHaveLength(1)
})

// The number is how many copies are reported as kept. The withdrawn 0.6.0 is in the history, so it
// is no user's change, but it isn't older than 0.5.0 either. The last two carry a mark and are
// passed over before they are hashed.
test.for<[string, Record<string, string>, number]>([
  ['a changed one', skill('0.4.0', '我的版本'), 1],
  ['one with a file more', { ...skill('0.4.0'), 'mine.md': '…' }, 1],
  ['a later one that was taken back', skill('0.6.0'), 0],
  ['a copy of the pool', { ...skill('0.4.0'), '.kavro-skill-managed.json': '{}' }, 0],
  ['an employee’s', { ...skill('0.4.0'), '.kavro-employee-skill.json': '{}' }, 0],
])('%s stays as it is', async ([, files, keptModified]) => {
  const before = [skill('0.4.0'), skill('0.6.0')]
  const house = await createHouse({ office: { now: skill('0.5.0'), before } })
  writeFiles(house.copy, files)
  const outcome = await house.run()
  expect([outcome.refreshed, outcome.failed, outcome.keptModified.length]).toEqual([[], [], keptModified])
  expect(readFileSync(join(house.copy, 'SKILL.md'), 'utf8')).toBe(files['SKILL.md'])
  expect(house.backups()).toEqual([])
})

test('of two playbooks that have gone different ways, that of the workspace counts', async () => {
  const before = [skill('0.4.0')]
  const house = await createHouse({
    office: { now: skill('0.5.0', '办公'), before },
    studio: { now: skill('0.5.0', '工作室'), before },
  })
  // Both playbooks have shipped this 0.4.0, so both are candidates. Their present versions differ,
  // and without a marker nothing decides between them.
  writeFiles(house.copy, skill('0.4.0'))
  expect(await house.run()).toMatchObject({ refreshed: [], ambiguous: [{ name: 'report' }] })
  // The marker names `studio`, which leaves a single candidate.
  await house.markers.writePlaybookMarker(house.workspace, { playbookId: 'studio', workspaceSlug: 'desk' })
  expect(await house.run()).toMatchObject({ refreshed: [{ lineage: 'studio/report' }] })
  expect(readFileSync(join(house.copy, 'SKILL.md'), 'utf8')).toContain('工作室')
})
