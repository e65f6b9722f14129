/*
 * Runs the whole snapshot service against a temporary workspace, to hold the storage of large
 * files to its promises: little added per change, exact bytes back, and no damaged or half-written
 * result. Each test writes files, takes points and then reads, compares or rolls back through the
 * public methods, and some disturb the state folder in between. The shared workspace is made anew
 * before each test, so no state passes from one to the next. The last test runs in a process of
 * its own, on a disk with little room.
 */
import { createCipheriv, randomBytes } from 'node:crypto'
import {
  chmodSync,
  closeSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findSmallDisk, onSmallDisk } from '../../../test/kit/smallDisk.ts'
import { createSnapshots } from './index.ts'
import { createTestWorkspace, type TestWorkspace } from './testWorkspace.ts'

let it: TestWorkspace
beforeEach(() => {
  it = createTestWorkspace()
})
afterEach(() => it.env.end())

const MB = 1024 * 1024
const film = '片 1/film.mp4'
const read = (path = film) => readFileSync(join(it.folder, path))
/**
 * Entries of a recursive listing carry just their last name, so the folder comes from parentPath.
 */
const sizeOfPoints = () =>
  readdirSync(it.stateDir, { recursive: true, withFileTypes: true }).reduce(
    (sum, entry) => sum + (entry.isFile() ? statSync(join(entry.parentPath, entry.name)).size : 0),
    0,
  )

test('a change of a large file adds little, and every version comes back byte for byte', async () => {
  // Without a pattern, but the same each time: how much is kept anew depends on the bytes.
  const first = createCipheriv('aes-128-ctr', Buffer.alloc(16), Buffer.alloc(16)).update(
    Buffer.alloc(20 * MB),
  )
  it.write({ [film]: first, note: '1' })
  const before = await it.take()
  const kept = sizeOfPoints()
  // Everything behind the new bytes has another place in the file.
  const second = Buffer.concat([first.subarray(0, 5 * MB), Buffer.from('inserted'), first.subarray(5 * MB)])
  // Pieces in front of the insertion keep their digests, and so do those behind it once the cuts
  // fall on the same bytes again. Two files are read at once, each by its own worker, so the new
  // piece around the insertion may be stored for both; the limit below leaves room for that.
  it.write({ [film]: second, copy: second })
  chmodSync(join(it.folder, film), 0o755)
  const after = await it.take()
  expect(sizeOfPoints() - kept).toBeLessThan(3 * MB)
  expect(await it.snapshots.createSnapshot(it.name)).toMatchObject({ committed: false })

  // Git sorts by bytes: "note" begins with an ASCII letter and comes before the film's folder.
  const [small, entry] = await it.snapshots.listSnapshotTree(it.folder, before, null, it.options)
  expect(entry).toMatchObject({ path: film, mode: '100644', type: 'blob', size: 20 * MB })
  // The same id twice shows that a repeated object is answered again, in its place.
  const ids = [entry!.oid, small!.oid, entry!.oid]
  for await (const { size, bytes } of it.snapshots.readSnapshotBlobs(it.folder, ids, it.options)) {
    const contents = Buffer.concat(await Array.fromAsync(bytes))
    expect([size, contents.equals(size === 1 ? Buffer.from('1') : first)]).toEqual([contents.length, true])
  }
  const stored = await buffer(await it.snapshots.openSnapshotBlobStream(it.folder, entry!.oid, it.options))
  expect(stored.equals(first)).toBe(true)
  const { files } = await it.snapshots.diffSnapshot(it.name, before, { base: after })
  expect(files).toMatchObject([
    { path: 'copy', status: 'A', binary: true, insertions: 0 },
    { path: film, status: 'M', binary: true, insertions: 0 },
  ])

  const { backupRef } = await it.snapshots.rollbackSnapshot(it.name, before)
  expect(read().equals(first)).toBe(true)
  expect(await it.snapshots.rollbackSnapshot(it.name, backupRef)).toMatchObject({ partial: false })
  expect([read().equals(second), read('copy').equals(second)]).toEqual([true, true])
  expect(statSync(join(it.folder, film)).mode & 0o111).not.toBe(0)
})

test('whatever becomes of a large file is seen, also by a new server, one without its list and a new repository', async () => {
  const pathsNow = async () => {
    const ref = (await it.snapshots.headRef(it.name))!
    const tree = await it.snapshots.listSnapshotTree(it.folder, ref, null, it.options)
    return Object.fromEntries(tree.map(({ path, size }) => [path, size]))
  }
  // 5 MB is above the 4 MB limit, and random bytes practically always have a zero among the first
  // 8000, so none of these passes for text.
  it.write({ a: randomBytes(5 * MB), b: randomBytes(5 * MB), c: randomBytes(5 * MB), d: randomBytes(5 * MB) })
  await it.take()
  // Smaller, a folder, gone and under another name.
  it.write({ a: 'small', b: null, c: null })
  // A second write, because b has to be gone as a file before it can be a folder.
  it.write({ 'b/inside': '1' })
  renameSync(join(it.folder, 'd'), join(it.folder, 'e'))
  await it.take()
  expect(await pathsNow()).toEqual({ a: 5, 'b/inside': 1, e: 5 * MB })

  // A new instance has no notes in memory and has to compare the files with the list on the disk.
  it.snapshots = createSnapshots(it.env, it.needs)
  expect(await it.snapshots.createSnapshot(it.name)).toMatchObject({ committed: false })
  const index = join(it.stateDir, 'snapshots.git/index')
  const older = readFileSync(index)
  it.write({ e: randomBytes(6 * MB) })
  await it.take()
  // As a power cut leaves it.
  writeFileSync(index, older)
  it.snapshots = createSnapshots(it.env, it.needs)
  // The tree should equal that of the last point; allowEmpty asks for a new one all the same, so
  // that what is read next was made from the repaired index.
  await it.snapshots.createSnapshot(it.name, { allowEmpty: true })
  expect(await pathsNow()).toMatchObject({ e: 6 * MB })

  // Without the list the index is thrown away, and git has to look at every file again.
  rmSync(join(it.stateDir, 'snapshots.git/large/present'))
  it.snapshots = createSnapshots(it.env, it.needs)
  it.write({ e: randomBytes(7 * MB), '.gitignore': 'f\n', f: randomBytes(5 * MB) })
  await it.take()
  expect(await pathsNow()).toMatchObject({ e: 7 * MB })

  const kept = read('e')
  expect(await it.snapshots.rotateIfNeeded(it.name, { maxCommits: 0 })).toMatchObject({ rotated: true })
  // With the old repository gone, the new one must hold the pieces and notes itself, under their
  // second names.
  for (const name of readdirSync(it.stateDir)) {
    if (name.startsWith('archived-')) rmSync(join(it.stateDir, name), { recursive: true })
  }
  const seed = (await it.snapshots.headRef(it.name))!
  it.write({ e: 'small', '.gitignore': 'e\nf\n' })
  await it.take()
  it.write({ '.gitignore': null })
  await it.snapshots.restoreFile(it.name, seed, 'e')
  expect(read('e').equals(kept)).toBe(true)
  expect(Object.keys(await pathsNow())).toEqual(['a', 'b/inside', 'e', 'f'])
})

test('long texts are compared line by line', async () => {
  // About 5.9 million bytes: more than 4 MB, less than 32 MB and without a zero byte, so git keeps
  // the text itself and can count its lines.
  const lines = Array.from({ length: 400_000 }, (_, index) => `row ${index},一`)
  it.write({ 'a.csv': lines.join('\n') })
  const ref = await it.take()
  it.write({ 'a.csv': lines.with(7, 'changed').join('\n') })
  const { files } = await it.snapshots.diffSnapshot(it.name, ref)
  expect(files).toMatchObject([{ path: 'a.csv', binary: false, insertions: 1, deletions: 1 }])
})

test('a piece that is damaged is told, and nothing of the file is written', async () => {
  it.write({ a: randomBytes(5 * MB) })
  const ref = await it.take()
  const changed = randomBytes(5 * MB)
  it.write({ a: changed })
  await it.take()
  const pieces = join(it.stateDir, 'snapshots.git/large/pieces')
  for (const name of readdirSync(pieces)) {
    // Opened with r+, the bundle keeps its length and place; just four bytes inside a piece
    // change, which its digest reveals.
    const bundle = openSync(join(pieces, name), 'r+')
    writeSync(bundle, 'torn', 1 * MB)
    closeSync(bundle)
  }
  await expect(it.snapshots.rollbackSnapshot(it.name, ref)).rejects.toThrow(
    'a piece of a large file is damaged',
  )
  expect(read('a').equals(changed)).toBe(true)
})

test('while the notes can’t be looked through, none of them is written in the place of its file', async () => {
  it.write({ a: randomBytes(5 * MB) })
  const ref = await it.take()
  it.write({ a: 'changed' })
  await it.take()
  const notes = join(it.stateDir, 'snapshots.git/large')
  renameSync(notes, `${notes}-elsewhere`)
  // A path that leads through a plain file fails with ENOTDIR. ENOENT would mean that the object
  // has no note, and the note's own text would pass for the contents.
  writeFileSync(notes, '')
  await expect(it.snapshots.rollbackSnapshot(it.name, ref)).rejects.toThrow('ENOTDIR')
  expect(read('a').toString()).toBe('changed')
})

test('after the clock was set back, a new large file is in the next point as well', async () => {
  it.write({ [film]: Buffer.alloc(5 * MB) })
  // The file's times now lie an hour ahead of the clock. Just Date is faked, so real waiting goes
  // on.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 })
  try {
    expect(await it.snapshots.createSnapshot(it.name)).not.toHaveProperty('leftOut')
  } finally {
    vi.useRealTimers()
  }
})

const disk = findSmallDisk()

// The worker begins no bundle with less than 128 MB free (2 * 64), so the film is left out while
// the small note goes to git.
test.skipIf(!disk)('a film that would fill the disk keeps nothing else out', () => {
  const script = `
    import { createTestWorkspace } from ${JSON.stringify(new URL('testWorkspace.ts', import.meta.url))}
    const it = createTestWorkspace()
    it.write({ film: Buffer.alloc(${5 * MB}), note: '1' })
    const { commitId, leftOut } = await it.snapshots.createSnapshot(it.name)
    const tree = await it.snapshots.listSnapshotTree(it.folder, commitId, null, it.options)
    console.log(...leftOut, '/', ...tree.map(({ path }) => path))
    await it.env.end()`
  const program = [process.execPath, '--input-type=module', '-e', script]
  const { stdout, stderr } = onSmallDisk(100, disk!, 'env', `TMPDIR=${disk}`, ...program)
  // Left out stands before the slash, kept behind it; anything on stderr fails the comparison too.
  expect(`${stdout}${stderr}`).toBe('film / note\n')
})
