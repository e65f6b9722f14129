/*
 * Runs snapshot rotation against a real temporary workspace and checks the result through the
 * state folder and the snapshot calls. The variable `it` is replaced before each test and closed
 * after it, so no repository, archive or stubbed need carries over. Tests steer the outcome by
 * replacing functions under `it.needs`, by writing files, or by setting folder times, on which the
 * age of an archive depends.
 */
import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestWorkspace, type TestWorkspace } from './testWorkspace.ts'

let it: TestWorkspace
beforeEach(() => {
  it = createTestWorkspace()
})
afterEach(() => it.env.end())

/**
 * A limit of 0 makes a single commit one too many, so the repository's size never comes into it.
 */
const rotate = (maxCommits = 0) => it.snapshots.rotateIfNeeded(it.name, { maxCommits })
const archives = () => readdirSync(it.stateDir).filter((name) => name.startsWith('archived-'))

test('begins a new repository with the present state, after its readers have taken what they need', async () => {
  expect(await rotate()).toEqual({ rotated: false, removedArchives: [] })
  it.write({ a: '1' })
  const old = await it.take()
  let saved: unknown
  it.needs.versions.persistUnstoredVersionsBeforeRotation = async ({ readSnapshotBytes }) => {
    saved = await readSnapshotBytes({ ref: old, relPath: 'a' })
  }
  // What was last written to long ago has still only now become an archive.
  utimesSync(join(it.stateDir, 'snapshots.git'), 0, 0)

  const first = await rotate()
  expect(saved).toMatchObject({ exists: true, buffer: Buffer.from('1') })
  expect(first).toMatchObject({ rotated: true, seedCommit: await it.snapshots.headRef(it.name) })
  expect(await it.snapshots.listSnapshots(it.name)).toMatchObject([{ origin: 'rotate-seed' }])
  // The old commit went away with the archive, and the new repository can't resolve it.
  expect(await it.snapshots.fileBytesAtRef(it.name, old, 'a')).toEqual({ exists: false })
  // Had the first archive kept its time of 1970, this call would remove it as expired.
  const second = await rotate()
  expect(second).toMatchObject({ removedArchives: [] })
  // The second archive of a day gets `-1`, and it sorts first because '-' comes before '.'.
  expect(archives()).toEqual([
    expect.stringMatching(/^archived-snapshots-\d{8}-1\.git$/),
    expect.stringMatching(/^archived-snapshots-\d{8}\.git$/),
  ])
  expect(await rotate(500)).toMatchObject({ rotated: false })
})

test('stays where it is while a run or a delivery needs it', async () => {
  it.write({ a: '1' })
  const ref = await it.take()
  it.needs.runs.listActiveConversations = () => [{ projectName: it.name }]
  expect(await rotate()).toMatchObject({ rotated: false })

  it.needs.runs.listActiveConversations = () => []
  it.needs.deliveries.sealSnapshotInputsBeforeRotation = () => Promise.reject(new Error('禁止轮转'))
  await expect(rotate()).rejects.toThrow('禁止轮转')
  expect(await it.snapshots.headRef(it.name)).toBe(ref)
  expect(archives()).toEqual([])
})

test('a repository that is as large as its workspace would be no smaller if it began anew', async () => {
  // A limit of one byte is always exceeded, which leaves the decision to the comparison with the
  // workspace.
  const isRotated = async () => (await it.snapshots.rotateIfNeeded(it.name, { maxRepoBytes: 1 })).rotated
  it.write({ film: randomBytes(5_000_000), picture: randomBytes(1_000_000) })
  await it.take()
  expect(await isRotated()).toBe(false)
  // Random bytes don't compress: the files stay at 6 MB while the repository grows from about 6 to
  // 16 MB, past twice their size.
  it.write({ film: randomBytes(5_000_000) })
  await it.take()
  it.write({ film: randomBytes(5_000_000) })
  await it.take()
  expect(await isRotated()).toBe(true)
  expect(await isRotated()).toBe(false)
})

function leaveArchive(name: string, days: number): void {
  const then = new Date(Date.now() - days * 86_400_000)
  mkdirSync(join(it.stateDir, name), { recursive: true })
  utimesSync(join(it.stateDir, name), then, then)
}

test('the end of a run looks once a day, and not while another one works', async () => {
  const old = 'archived-snapshots-20250101.git'
  leaveArchive(old, 31)
  it.needs.runs.listActiveConversations = () => [{ projectPath: it.folder }]
  await it.snapshots.rotateDaily(it.name)
  expect(archives()).toEqual([old])
  it.needs.runs.listActiveConversations = () => []
  // The refused call above did not use up the day's look, so this one still removes the archive.
  await it.snapshots.rotateDaily(it.name)
  expect(archives()).toEqual([])
  leaveArchive(old, 31)
  await it.snapshots.rotateDaily(it.name)
  expect(archives()).toEqual([old])
  // Only `Date` is faked; real timers keep the asynchronous work going.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 })
  await it.snapshots.rotateDaily(it.name).finally(() => vi.useRealTimers())
  expect(archives()).toEqual([])
  await it.snapshots.rotateDaily('no such workspace')
})

test('removes archives after their time, also without a rotation', async () => {
  // 31 and 29 days lie on either side of the 30-day limit.
  leaveArchive('archived-snapshots-20250101.git', 31)
  leaveArchive('archived-snapshots-20250103.git', 29)
  expect(await rotate()).toEqual({ rotated: false, removedArchives: ['archived-snapshots-20250101.git'] })
  expect(archives()).toEqual(['archived-snapshots-20250103.git'])
})
