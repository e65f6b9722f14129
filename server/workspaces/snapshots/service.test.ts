/*
 * Calls the snapshot service directly, on a new workspace for each test. The tests follow points
 * around a run, many calls at once, an undo that holds the workspace, and a deletion that a
 * waiting point must not reverse. Where a case needs it, they replace a method in `it.needs` or
 * write into the state folder themselves.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestWorkspace, type TestWorkspace } from './testWorkspace.ts'

let it: TestWorkspace
beforeEach(() => {
  it = createTestWorkspace()
})
afterEach(() => it.env.end())

test('takes the points around a run, and lets the last one stand for an unchanged workspace', async () => {
  it.write({ a: '1' })
  const run = { sessionId: 's-1', runId: 'r-1', actor: 'ada' }
  const pre = await it.snapshots.createRunSnapshot(it.name, { ...run, phase: 'pre' })
  expect(pre).toMatchObject({ committed: true })
  const post = await it.snapshots.createRunSnapshot(it.name, { ...run, phase: 'post' })
  const headCommit = await it.snapshots.headRef(it.name)
  // Nothing changed since the first point, so none is added and its commit is named instead.
  expect(post).toEqual({ committed: false, reason: 'no_changes', headCommit })
  it.write({ a: '2' })
  await it.snapshots.createRunSnapshot(it.name, { ...run, phase: 'post' })
  expect(await it.snapshots.listSnapshots(it.name)).toMatchObject([
    { ...run, origin: 'run-post', reason: 'task finished' },
    { ...run, origin: 'run-pre', reason: 'task started' },
  ])
  // Each run point also goes through `createSnapshot`, hence three creations for one start and two
  // ends. The end without a change counts as a success, too.
  expect(it.env.metrics.getMetricsSummary().counters).toMatchObject({
    'workspace_snapshot.request{action=run_pre}': 1,
    'workspace_snapshot.request{action=create}': 3,
    'workspace_snapshot.success{action=run_post}': 2,
  })
})

test('many at once on a new workspace neither fail nor lose a point', async () => {
  const { snapshots, name } = it
  it.write({ a: '1' })
  // `allowEmpty` makes each call leave a point although the file stays the same, so a lost one
  // would show in the count of three.
  const take = () => snapshots.createSnapshot(name, { allowEmpty: true })
  const all = [take(), snapshots.warmSnapshotRepo(name), take(), snapshots.headRef(name), take()]
  const reads = [snapshots.listSnapshots(name), snapshots.fileHistory(name, 'a')]
  await Promise.all([...all, ...reads])
  expect(await snapshots.listSnapshots(name)).toHaveLength(3)
  expect(await snapshots.listSnapshots(name, { limit: 0 })).toHaveLength(1)
})

test('takes no point while an undo holds the workspace, and none of an unknown one', async () => {
  it.write({ a: '1' })
  // The service calls this under the lock, before it commits. This error isn't the kind after
  // which it tries again, so it reaches the caller.
  it.needs.deliveries.capturePublicationBaseline = () => {
    throw new Error('工作空间正在撤销或等待撤销恢复')
  }
  await expect(it.snapshots.createSnapshot(it.name)).rejects.toThrow('正在撤销')
  expect(await it.snapshots.headRef(it.name)).toBe(null)

  const notFound = { code: 'PROJECT_NOT_FOUND', statusCode: 404 }
  await expect(it.snapshots.createSnapshot('..')).rejects.toMatchObject(notFound)
  // The missing target is noticed before the workspace is looked up, so even an unknown one gets
  // this error.
  await expect(it.snapshots.rollbackSnapshot('..', '')).rejects.toMatchObject({ code: 'TARGET_REF_REQUIRED' })
})

test('a point that waits while its workspace is deleted brings nothing back', async () => {
  it.write({ a: '1' })
  await it.take()
  // The disk had no room for the point after an undo.
  writeFileSync(join(it.stateDir, 'unrecorded-rollback.json'), '{}')
  const waiting = Promise.withResolvers<unknown>()
  await it.snapshots.forgetProtectionPoints(it.name, it.folder, async () => {
    // Started but not awaited: the lock is held during this callback, and waiting here for a point
    // that needs it could block both. The handlers are attached at once, so a rejection is never
    // left unhandled.
    it.snapshots.createSnapshot(it.name).then(waiting.resolve, waiting.reject)
    rmSync(it.folder, { recursive: true })
  })
  await expect(waiting.promise).rejects.toMatchObject({ code: 'PROJECT_NOT_FOUND' })
  expect(readdirSync(it.stateDir)).toEqual([])

  // Nor does a removal that was cut off and goes on at the next start.
  mkdirSync(join(it.stateDir, 'snapshots.git/objects'), { recursive: true })
  // The folder is already gone, so there is nothing for the callback to do; the half-removed
  // repository must not stop the rest of the state from being cleared.
  await it.snapshots.forgetProtectionPoints(it.name, it.folder, async () => {})
  expect(readdirSync(it.stateDir)).toEqual([])
})
