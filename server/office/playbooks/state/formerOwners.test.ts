import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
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
  await writeFile(join(folder, 'own.json'), '{}')

  await settleOrganisation('org-2')
  expect(await states.listAppliedIds()).toEqual(['own'])
  await expect(states.changeState('finance', () => {})).rejects.toMatchObject({ code: 'PLAYBOOK_STATE_GONE' })
  await settleOrganisation('org-1')
  expect(await states.loadState('finance')).toMatchObject(cloud)

  // Whoever takes the installation over may be of the same organisation.
  await settleOrganisation('org-2')
  await forgetFormerOwner()
  await settleOrganisation('org-1')
  expect(await states.listAppliedIds()).toEqual(['own'])
})
