/*
 * Tries out two ways of closing a workspace: the lock held in memory while turns run or the
 * organisation changes, and the archive blocks that lie on disk. The block tests alter the files
 * or folders behind the guards and then call `renameAfterMove`, after which the archived names
 * must still be refused.
 */
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createAppPaths } from '../../base/appPaths.ts'
import { createTestEnvironment } from '../../base/testEnvironment.ts'
import { encodeProjectKey } from '../../workspaces/catalogue/projectKey.ts'
import { repairWorkspaceRootState } from '../../workspaces/place/rootState.ts'
import { createLifecycleGuards } from './lifecycle/guards.ts'
import { createOrganisationLock } from './organisationLock.ts'

test('turns share a workspace with one another, and with no change of the organisation', () => {
  const lock = createOrganisationLock(() => {})
  // A repeated, an empty and a null name are accepted, and one release covers the whole call.
  const first = lock.enterOrganizationRun(['/desk', '/desk', '', null])
  const second = lock.enterOrganizationRun(['/desk'])
  first()
  // The second turn still holds /desk after the first has left, so the update is refused until
  // both are gone.
  expect(() => lock.lockOrganizationUpdate(['playbook:a', '/desk'])).toThrow('PLAYBOOK_WORKSPACE_BUSY')
  second()
  // Whoever was refused has kept nothing.
  const release = lock.lockOrganizationUpdate(['playbook:a', '/desk'])
  // While the update holds /desk, neither a turn nor a lifecycle change gets in.
  expect(() => lock.enterOrganizationRun(['/desk'])).toThrow('组织配置正在更新')
  expect(() => lock.lockLifecycleChange(['/desk'])).toThrow('PLAYBOOK_WORKSPACE_BUSY')
  release()
  lock.enterOrganizationRun(['/desk'])
})

test('an archived workspace stays closed when the data folder moves', async () => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const folder = join(env.root, 'sales')
  // The workspace is known by its path and by a key encoded from it. Both depend on where the data
  // folder lies, so both have to follow the move.
  const key = encodeProjectKey(folder)
  await env.stateFiles.update(join(env.paths.getSorvaneDir(), 'project-config.json'), () => ({
    [key]: { originalPath: folder, displayName: '销售', deleted: true },
  }))
  await createLifecycleGuards(env).block([folder, key])

  // Notes where it lies.
  await repairWorkspaceRootState({ workspaceDir: env.root })
  const moved = `${env.root}-moved`
  renameSync(env.root, moved)
  await repairWorkspaceRootState({ workspaceDir: moved })
  // New guards on the new root have just the moved files to go by, nothing remembered from before.
  const guards = createLifecycleGuards({ paths: createAppPaths({ WORKSPACE_PATH: moved }) })
  // Has to come before the checks, which ask for names under the new root while the blocks were
  // made under the old.
  await guards.renameAfterMove()
  const place = join(moved, 'sales')
  for (const name of [place, encodeProjectKey(place)]) {
    expect(() => guards.assertWorkspaceAvailable([name]), name).toThrow('WORKSPACE_ARCHIVED')
  }
  await guards.lift([place, encodeProjectKey(place)])
  // Throws if either name is still blocked, which would fail the test.
  guards.assertWorkspaceAvailable([place, encodeProjectKey(place)])
})

test('archived workspaces that have changed places stay closed, both of them', async () => {
  const env = createTestEnvironment()
  onTestFinished(env.end)
  const guards = createLifecycleGuards(env)
  await guards.block(['one', 'two'])
  const folder = join(env.paths.getWorkspaceLifecycleDir(), 'blocked')
  // Swaps the keys inside the two files and leaves the file names alone, so each new name is one
  // that the other block held.
  for (const name of readdirSync(folder)) {
    const { key } = JSON.parse(readFileSync(join(folder, name), 'utf8'))
    writeFileSync(join(folder, name), JSON.stringify({ key: key === 'one' ? 'two' : 'one' }))
  }
  // Each has told of its new name.
  await Promise.all([guards.renameAfterMove(), guards.renameAfterMove()])
  for (const key of ['one', 'two']) {
    // The key is given as the message, so a failure tells which of the two was lost.
    expect(() => guards.assertWorkspaceAvailable([key]), key).toThrow('WORKSPACE_ARCHIVED')
  }
})
