/*
 * Checks on real files what becomes of playbook state and of replaced skills when the installation
 * goes from one organisation to another. Each test plays a chain of switches in which every step
 * starts from the files the last one left, so their order matters. Settling is expected to be
 * reversible, forgetting is not.
 */
import { existsSync, readFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestEnvironment } from '../../../base/testEnvironment.ts'
import { createFormerOwners } from './formerOwners.ts'
import { createPlaybookStates } from './playbookStates.ts'

test('what an organisation’s playbooks have made waits for it, and nobody goes on with it meanwhile', async () => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const states = createPlaybookStates(env, {
    assistant: { applicationFact: () => null, flushFactJournal: async () => ({}) },
    identity: {
      currentEpoch: () => null,
      // Throws, so that a change which got as far as noting a fact would fail with this and not
      // with the code expected below.
      assertCurrentEpoch: () => {
        throw new Error('STALE_LOCAL_EPOCH')
      },
    },
  })
  const { forgetFormerOwner, settleOrganisation } = createFormerOwners(env)
  const folder = env.paths.getLocalPlaybooksStateDir()
  await mkdir(folder, { recursive: true })
  const cloud = { proactiveRecord: { source: 'cloud', cloud: { orgId: 'org-1' } } }
  await writeFile(join(folder, 'finance.json'), JSON.stringify(cloud))
  // It names no organisation, so it stays in place through every switch.
  await writeFile(join(folder, 'own.json'), '{}')

  await settleOrganisation('org-2')
  expect(await states.listAppliedIds()).toEqual(['own'])
  await expect(states.changeState('finance', () => {})).rejects.toMatchObject({ code: 'PLAYBOOK_STATE_GONE' })
  await settleOrganisation('org-1')
  expect(await states.loadState('finance')).toMatchObject(cloud)

  // Whoever takes the installation over may be of the same organisation.
  await settleOrganisation('org-2')
  // The state of org-1 is resting at this moment, so this has to reach the resting files too, or
  // the next line would bring them back.
  await forgetFormerOwner()
  await settleOrganisation('org-1')
  expect(await states.listAppliedIds()).toEqual(['own'])
})

test('an update that has stopped halfway gives its skills back to nobody else', async () => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const { forgetFormerOwner, settleOrganisation } = createFormerOwners(env)
  const journals = join(env.paths.getLocalPlaybooksStateDir(), 'updates')
  const skill = join(env.paths.getReplacedSkillsDir(), 'of-the-platform', 'count.md')
  const write = async (path: string, text: string) => {
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, text)
  }
  const beginUpdate = async (orgId: string) => {
    const playbook = { source: 'cloud', cloud: { orgId } }
    // The skills belong to this journal by its name without ".json"; that is how they are found
    // when it moves.
    await write(join(journals, 'of-the-platform.json'), JSON.stringify({ playbook }))
    // The text is the organisation's id, so reading the skill tells whose copy lies there.
    await write(skill, orgId)
  }
  await beginUpdate('org-1')
  await settleOrganisation('org-2')
  expect(existsSync(skill)).toBe(false)
  await beginUpdate('org-2')
  // Both have a journal and a skill of the same name; each round puts one aside before it brings
  // the other back.
  for (const orgId of ['org-1', 'org-2', 'org-1']) {
    await settleOrganisation(orgId)
    expect(readFileSync(skill, 'utf8')).toBe(orgId)
  }
  await forgetFormerOwner()
  await settleOrganisation('org-1')
  expect(existsSync(skill)).toBe(false)
})
