/*
 * Exercises what can be read back from protection points: summaries of changes, files as text or
 * bytes, the history and patch of a path, and the stored objects. The tests write files, call
 * take() for the id of a new point, write again, and then ask about the ids they kept. Calls that
 * take the workspace's name answer for whole files and points, while those that take its folder
 * and options work a level lower, on trees and object ids.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestWorkspace, type TestWorkspace } from './testWorkspace.ts'

let it: TestWorkspace
beforeEach(() => {
  it = createTestWorkspace()
})
afterEach(() => it.env.end())

/**
 * Has the form of an object id but names nothing here, so a failure comes from the lookup and not
 * from the form.
 */
const UNKNOWN = 'f'.repeat(40)

test('sums up what changed between two points, or since one', async () => {
  it.write({ 'old name': 'a\nb\n', picture: Buffer.from([0, 1]), 'temp/x': 'x', 'tab\there': '1\n' })
  const first = await it.take()
  // The renamed file keeps its content, yet the summary tells of a removal and an addition. With
  // the one line of .gitignore and the swapped line of the tabbed name that makes 1 + 2 + 1 = 4
  // insertions and 2 + 1 = 3 deletions; the binary file counts as zero.
  it.write({ 'old name': null, 'new name': 'a\nb\n', picture: Buffer.from([0, 2]), 'tab\there': '2\n' })
  it.write({ 'temp/x': null, '.gitignore': 'temp/\n' })
  const second = await it.take()

  const summary = {
    totalFiles: 5,
    totalInsertions: 4,
    totalDeletions: 3,
    truncated: false,
    files: [
      { path: '.gitignore', status: 'A', binary: false, insertions: 1, deletions: 0 },
      { path: 'new name', status: 'A', binary: false, insertions: 2, deletions: 0 },
      { path: 'old name', status: 'D', binary: false, insertions: 0, deletions: 2 },
      { path: 'picture', status: 'M', binary: true, insertions: 0, deletions: 0 },
      { path: 'tab\there', status: 'M', binary: false, insertions: 1, deletions: 1 },
    ],
  }
  // The option names the later of the two points: going from first to second is what makes the new
  // name an addition.
  expect(await it.snapshots.diffSnapshot(it.name, first, { base: second })).toEqual(summary)
  expect(await it.snapshots.diffSnapshot(it.name, first)).toEqual(summary)
  expect(await it.snapshots.diffSnapshot(it.name, first, { maxFiles: 1 })).toEqual({
    ...summary,
    files: summary.files.slice(0, 1),
    truncated: true,
  })
  // The plain list tells also of what is ignored by now.
  expect(await it.snapshots.listSnapshotChanges(it.folder, first, second, it.options)).toContainEqual({
    status: 'D',
    path: 'temp/x',
  })
})

test('reads a file as it was, within limits', async () => {
  // As a pattern, a* would match ab too. Its text has seven bytes, two characters of three and a
  // line break, since sizes count bytes.
  it.write({ 'a*': '报表\n', ab: 'b', large: 'x'.repeat(20_000), binary: Buffer.from('a\0b'), empty: '' })
  const ref = await it.take()
  const text = (path: string, options = {}) => it.snapshots.fileAtRef(it.name, ref, path, options)
  const bytes = (path: string, options = {}, at = ref) =>
    it.snapshots.fileBytesAtRef(it.name, at, path, options)

  expect(await text('a*')).toEqual({
    exists: true,
    path: 'a*',
    ref,
    binary: false,
    size: 7,
    truncated: false,
    content: '报表\n',
  })
  expect(await text('large', { maxBytes: 10_000 })).toEqual({
    exists: true,
    path: 'large',
    ref,
    binary: false,
    size: 20_000,
    truncated: true,
  })
  // The zero byte comes second, so the file is known as binary even when the limit is a single
  // byte.
  expect(await text('binary', { maxBytes: 1 })).toMatchObject({ binary: true, size: 3 })
  expect(await text('missing')).toEqual({ exists: false, path: 'missing', ref })
  await expect(it.snapshots.fileAtRef(it.name, UNKNOWN, 'ab')).rejects.toThrow()
  await expect(text('../ab')).rejects.toMatchObject({ code: 'INVALID_PATH' })

  expect(await bytes('binary')).toMatchObject({ tooLarge: false, buffer: Buffer.from('a\0b') })
  // One byte is more than zero, so the buffer is withheld; the empty file below just fits the same
  // limit.
  expect(await bytes('ab', { maxBytes: 0 })).toEqual({ exists: true, tooLarge: true, size: 1 })
  expect(await bytes('empty', { maxBytes: 0 })).toMatchObject({ tooLarge: false, size: 0 })
  // The text reader rejects an unknown point; this one answers that nothing exists.
  expect(await bytes('ab', {}, UNKNOWN)).toEqual({ exists: false })
})

test('tells the history of one path and its patch, cut between two characters', async () => {
  it.write({ 'a*': '一\n', ab: '1' })
  const first = await it.take('第一版')
  it.write({ ab: '2' })
  await it.take()
  it.write({ 'a*': '二二二\n' })
  const last = await it.take('第二版')
  expect(await it.snapshots.fileHistory(it.name, 'a*')).toMatchObject([
    { commitId: last, reason: '第二版', actor: 'system', runId: null },
    { commitId: first, reason: '第一版' },
  ])
  // A limit below one is raised to one.
  expect(await it.snapshots.fileHistory(it.name, 'a*', { limit: -3 })).toHaveLength(1)

  const whole = await it.snapshots.filePatch(it.name, first, last, 'a*')
  expect(whole.patch).toMatch(/^diff --git a\/a\* b\/a\*\n[\s\S]*\n-一\n\+二二二\n$/)
  expect(whole).toMatchObject({ truncated: false, size: Buffer.byteLength(whole.patch) })
  // The patch ends in a character of three bytes and a line break of one. Two bytes less would
  // split that character, so it goes whole: the text loses two characters, while size still tells
  // of the full patch.
  const cut = await it.snapshots.filePatch(it.name, first, last, 'a*', { maxBytes: whole.size - 2 })
  expect(cut).toEqual({ ...whole, truncated: true, patch: whole.patch.slice(0, -2) })
})

test('streams an object whole, however late its reader comes, and fails with a missing one', async () => {
  const large = Buffer.alloc(3 * 1024 * 1024, 'x')
  it.write({ small: 'x'.repeat(741), large })
  await it.take()
  it.write({ later: 'z' })
  const tree = await it.snapshots.listSnapshotTree(it.folder, await it.take(), null, it.options)
  const open = (path: string) => {
    const { oid } = tree.find((entry) => entry.path === path)!
    return it.snapshots.openSnapshotBlobStream(it.folder, oid, it.options)
  }
  for (const path of ['small', 'large']) {
    const stream = await open(path)
    // By now git may have finished the small object or filled the pipe with the large one; neither
    // may cost a byte.
    await wait(100)
    expect(Buffer.concat(await stream.toArray()).length).toBe(path === 'small' ? 741 : large.length)
  }

  const { oid } = tree.find(({ path }) => path === 'later')!
  // An unpacked object lies in a folder named by the first two digits of its id. The tree that was
  // listed before still names it.
  rmSync(join(it.stateDir, 'snapshots.git/objects', oid.slice(0, 2), oid.slice(2)))
  // Opening succeeds; the failure arrives while the stream is read.
  await expect((await open('later')).toArray()).rejects.toMatchObject({ code: 'SNAPSHOT_READ_FAILED' })
  await expect(it.snapshots.openSnapshotBlobStream(it.folder, '--help', it.options)).rejects.toMatchObject({
    code: 'INVALID_OBJECT',
  })
  await expect(it.snapshots.listSnapshotTree(it.folder, UNKNOWN, null, it.options)).rejects.toMatchObject({
    code: 'SNAPSHOT_REF_UNAVAILABLE',
  })
})

test('many objects are read at once, and a missing one fails', async () => {
  const large = 'x'.repeat(200_000)
  it.write({ a: 'one\n', b: '', c: large })
  const ids = (await it.snapshots.listSnapshotTree(it.folder, await it.take(), null, it.options)).map(
    ({ oid }) => oid,
  )
  const readAll = async (wanted: string[]) => {
    const texts: string[] = []
    for await (const { size, bytes } of it.snapshots.readSnapshotBlobs(it.folder, wanted, it.options)) {
      // Drains one object before the next is asked for. Comparing characters with a size in bytes
      // works since these texts are ASCII.
      const text = String(Buffer.concat(await Array.fromAsync(bytes)))
      expect(text).toHaveLength(size)
      texts.push(text)
    }
    return texts
  }
  expect(await readAll(ids)).toEqual(['one\n', '', large])
  const failure = { code: 'SNAPSHOT_READ_FAILED' }
  // The first object can be read, so the failure comes midway and must not pass for the end of the
  // list.
  await expect(readAll([ids[0]!, UNKNOWN])).rejects.toMatchObject(failure)
  await expect(readAll(['--help'])).rejects.toMatchObject({ code: 'INVALID_OBJECT' })
})
