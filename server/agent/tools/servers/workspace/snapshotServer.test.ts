/*
 * Runs the snapshot tools on a workspace whose files the tests write, change and read back, with
 * the consent of the user played by server.approve. The tests follow a point from its making
 * through the comparison to the way back, then turn to what is refused. Workspace and permissions
 * have to exist before the server, which is made from both, and the server ends before them.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestWorkspace, type TestWorkspace } from '../../../../workspaces/snapshots/testWorkspace.ts'
import { createTestPermissions } from '../../../permissions/testPermissions.ts'
import { startTestToolServer } from '../frame/testToolServer.ts'
import { createSnapshotServer } from './snapshotServer.ts'

const RESTORE = 'restore_protection_point'

let workspace: TestWorkspace
let given: ReturnType<typeof createTestPermissions>
let server: Awaited<ReturnType<typeof serve>>
beforeEach(async () => {
  workspace = createTestWorkspace()
  given = createTestPermissions()
  server = await serve(workspace.name)
})
afterEach(async () => {
  await server.end()
  await given.end()
  await workspace.env.end()
})

/**
 * With null as projectName the run has no workspace for snapshots, though a folder is still given.
 */
function serve(projectName: string | null) {
  const { snapshots, folder: workspacePath } = workspace
  const makeTools = createSnapshotServer(given.env.log, { snapshots, permissions: given.permissions })
  const employee = { employeeId: 'e1', name: '小李', skills: [], directiveVersion: 1 }
  return startTestToolServer('snapshot', makeTools, { workspacePath, projectName, employee })
}

it('saves, lists and compares the states of the workspace', async () => {
  workspace.write({ 'a.md': 'one' })
  const { data: first } = await server.call('create_protection_point', { reason: '批量改名之前' })
  expect(first).toEqual({ created: true, protectionPointId: expect.stringMatching(/^[0-9a-f]{40}$/) })
  // No file has changed since, so no second point comes about and headCommit names the first.
  expect(await server.call('create_protection_point', { reason: 'again' })).toMatchObject({
    ok: true,
    data: { created: false, reason: 'no_changes', headCommit: first.protectionPointId },
  })
  expect((await server.call('list_protection_points')).data.snapshots).toMatchObject([
    {
      commitId: first.protectionPointId,
      actor: '小李',
      reason: '批量改名之前',
      sessionId: 'talk',
      origin: 'agent',
    },
  ])
  workspace.write({ 'a.md': 'two', 'b.md': 'b' })
  const ref = first.protectionPointId
  // Two files differ, a.md changed and b.md new; maxFiles cuts the list to one, while totalFiles
  // still counts both.
  expect(await server.call('diff_protection_point', { ref, maxFiles: 1 })).toMatchObject({
    data: { files: [{ path: 'a.md', status: 'M' }], totalFiles: 2, truncated: true },
  })
  expect(given.env.logged.at(-1)).toMatch(/diff_protection_point.*resultSize: 2/)
})

it('goes back only when the user has agreed to just that', async () => {
  workspace.write({ 'a.md': 'one' })
  const ref = await workspace.take()
  workspace.write({ 'a.md': 'two' })
  // Here the call claims the consent itself, with a made-up token; it must get the preview, and
  // nothing may be restored.
  const forged = { ref, dryRun: false, confirmed: true, confirmationToken: `pc_${'0'.repeat(36)}` }
  expect(await server.call(RESTORE, forged)).toMatchObject({
    ok: true,
    executed: false,
    stage: 'preview',
    requiresConfirmation: true,
    data: {
      action: RESTORE,
      restored: false,
      ref,
      affected: { totalFiles: 1 },
      userFacingNotes: [expect.stringContaining('影响 1 个文件')],
    },
  })
  // The line ends with dryRun: true though the call said false: it tells what happened, not what
  // was asked.
  expect(given.env.logged.at(-1)).toMatch(/resultSize: 1, dryRun: true.*'read_write'/)

  const approved = await server.approve(given.permissions, RESTORE, { ref })
  // The user agreed to a plan without this file, so the approval no longer fits and a.md stays as
  // it is.
  workspace.write({ 'b.md': 'written while the card was open' })
  expect(await server.call(RESTORE, approved)).toMatchObject({ isError: true, error: { code: 'PLAN_STALE' } })
  expect(workspace.read()).toMatchObject({ 'a.md': 'two' })

  const answer = await server.call(RESTORE, await server.approve(given.permissions, RESTORE, { ref }))
  expect(answer).toMatchObject({ ok: true, executed: true, data: { restored: true, warnings: [] } })
  // b.md did not exist at the point, so going back removes it.
  expect(workspace.read()).toEqual({ 'a.md': 'one' })
  // The state saved before the restoring is a point as well; going there brings both files back.
  const undo = { ref: answer.data.backupRef }
  await server.call(RESTORE, await server.approve(given.permissions, RESTORE, undo))
  expect(workspace.read()).toEqual({ 'a.md': 'two', 'b.md': 'written while the card was open' })
})

it('takes nothing but the id of a point for one, and needs a workspace', async () => {
  // One character too short, capital letters, a branch and an option.
  for (const ref of ['abc123', 'ABCDEF1', 'main', '--all']) {
    const text = 'Invalid ref: expected a protection point id (7-40 hex chars)'
    expect(await server.call(RESTORE, { ref })).toEqual({ isError: true, text })
  }
  workspace.write({ 'a.md': 'one' })
  const ref = await workspace.take()
  expect(await server.call('diff_protection_point', { ref, base: 'HEAD' })).toMatchObject({
    isError: true,
    text: expect.stringContaining('Invalid base'),
  })
  // Well formed, so it passes the check of the id and fails when the changes are looked up; no
  // plan may be held for it.
  expect(await server.call(RESTORE, { ref: 'f'.repeat(40) })).toMatchObject({ isError: true })
  expect(given.held.plans.size).toBe(0)

  const nowhere = await serve(null)
  expect(await nowhere.call('list_protection_points')).toMatchObject({
    isError: true,
    text: expect.stringContaining('workspace-bound session'),
  })
  await nowhere.end()
})
