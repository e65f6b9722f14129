/*
 * Checks that bringing back one path changes that path and nothing beside it. The tests take a
 * protection point, change the workspace, restore from the point's id and compare what read()
 * finds. A restore first records the current state as a backup and returns its id, which some
 * tests use to go back or to see what was recorded.
 */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestWorkspace, type TestWorkspace } from './testWorkspace.ts'

let it: TestWorkspace
beforeEach(() => {
  it = createTestWorkspace()
})
afterEach(() => it.env.end())

test('restores one file after a backup of everything, and nothing else', async () => {
  it.write({ '文档/a | b.txt': '一\r\n', other: '1' })
  const ref = await it.take()
  it.write({ '文档/a | b.txt': 'changed', other: '2' })

  const path = '文档/a | b.txt'
  // The leading ./ is dropped before the path is looked up, recorded and returned.
  const restored = await it.snapshots.restoreFile(it.name, ref, `./${path}`, {
    actor: 'ada',
    origin: 'manual',
  })
  expect(restored).toMatchObject({ restored: true, removed: false, path })
  expect(it.read()).toEqual({ [path]: Buffer.from('一\r\n').toString('latin1'), other: '2' })
  const [result, backup] = await it.snapshots.listSnapshots(it.name)
  expect(result).toMatchObject({ type: 'restore-file', targetRef: ref, actor: 'ada', origin: 'manual' })
  // The bar in the file name becomes a slash in the recorded reason.
  expect(result!.reason).toBe('文档/a / b.txt')
  expect(backup).toMatchObject({ reason: 'pre-restore backup', origin: 'pre-rollback' })
  const changes = await it.snapshots.listSnapshotChanges(
    it.folder,
    backup!.commitId,
    result!.commitId,
    it.options,
  )
  expect(changes).toEqual([{ status: 'M', path }])

  // Nothing has changed since the first restore, so the backup step makes no new point and answers
  // the current head, which is the point of that restore.
  expect(await it.snapshots.restoreFile(it.name, ref, path)).toEqual({
    restored: false,
    reason: 'no_changes',
    removed: false,
    backupRef: result!.commitId,
    path,
  })
})

test('removes a file that the protection point did not have, with the folders that it leaves empty', async () => {
  it.write({ a: '1' })
  const ref = await it.take()
  it.write({ 'new/deep/file': 'x' })
  const { backupRef, ...result } = await it.snapshots.restoreFile(it.name, ref, 'new/deep/file')
  expect(result).toMatchObject({ restored: true, removed: true })
  expect(existsSync(join(it.folder, 'new'))).toBe(false)
  // The backup was taken while the file was still there, so it leads back although no earlier
  // point held the file.
  await it.snapshots.restoreFile(it.name, backupRef, 'new/deep/file')
  expect(it.read()).toEqual({ a: '1', 'new/deep/file': 'x' })
})

test('brings a file back into a folder that became a repository', async () => {
  it.write({ 'app/main.js': '1' })
  const ref = await it.take()
  it.git('app', 'init', '-q')
  it.write({ 'app/main.js': null })
  await it.take()
  await it.snapshots.restoreFile(it.name, ref, 'app/main.js')
  expect(it.read()).toEqual({ 'app/main.js': '1' })
})

test('never touches what no backup holds, nor anything outside', async () => {
  it.write({ '.gitignore': 'secret\n', secret: 'x', 'folder/a': '1', plain: '1' })
  const ref = await it.take()
  it.write({ '.gitignore': null, 'folder/b': '2', 'repo/file': 'own', plain: null })
  it.write({ 'plain/logs/x': 'ignored', 'plain/held': '' })
  it.git('repo', 'init', '-q')
  it.git('repo', 'add', '.')
  it.git('repo', 'commit', '-qm', 'first')
  const before = it.read()
  const restore = (path: string) => it.snapshots.restoreFile(it.name, ref, path)

  // Ignored at the time, and a file of a nested repository: both may have been there.
  for (const path of ['secret', 'repo/file']) {
    // The target holds neither path, which for other files means removal. As they stay where they
    // are, removed must be false too.
    expect(await restore(path)).toMatchObject({ restored: false, removed: false })
  }
  await expect(restore('.task/tasks.db')).rejects.toMatchObject({ code: 'SYSTEM_STATE_PATH' })
  await expect(restore('../other/file')).rejects.toMatchObject({ code: 'INVALID_PATH' })
  await expect(restore('.')).rejects.toMatchObject({ code: 'INVALID_PATH' })
  expect(it.read()).toEqual(before)

  // Of a folder the files come back, and what was added stays.
  rmSync(join(it.folder, 'folder/a'))
  // The target's folder holds a alone. For a folder, changes that would remove something are
  // filtered out, so a returns and b, added later, stays: the same files as before.
  await restore('folder')
  expect(it.read()).toEqual(before)
  await expect(restore('repo')).resolves.toMatchObject({ restored: false, removed: false })
  await expect(restore('plain')).rejects.toThrow('plain could not be restored')
  expect(it.read()).toEqual(before)
  // Also where a protection point holds all of the folder.
  rmSync(join(it.folder, 'plain/logs'), { recursive: true })
  // With the ignored file gone the backup holds everything in the folder, so nothing would be
  // lost, and the restore is refused all the same.
  await expect(restore('plain')).rejects.toThrow('it is a folder now')
  expect(it.read()).toMatchObject({ 'plain/held': '' })
})
