/*
 * Tests what `deleteProject` takes away and what it must leave. Without `deleteWorkspace` a
 * workspace is only archived: it leaves the list, but its files and sessions stay. With it, the
 * folder, sessions, rooms and entry go, provided that the folder is the workspace's own, and
 * sessions require `force`. Obstacles are put on the disk or into the neighbours in `it.needs`; a
 * deletion then either leaves things as they were or can be finished by `finishDeletions` or
 * another try.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../base/errors.ts'
import { turnOf } from '../sessions/testSessions.ts'
import { agentFolderName } from '../sessions/transcriptFolders.ts'
import { encodeProjectKey } from './projectKey.ts'
import { digestOf } from './remnants.ts'
import { createTestCatalogue, type TestCatalogue } from './testCatalogue.ts'

let it: TestCatalogue
beforeEach(() => {
  it = createTestCatalogue()
})
afterEach(async () => {
  // The count has to be back at 0 after each test, also where a deletion was refused or broke off.
  // It is checked before `end`, while the catalogue is still in use.
  expect(it.held.now).toBe(0)
  await it.end()
})

const listed = async () => (await it.catalogue.listProjectsMetadata('1')).map((project) => project.id)

test('a workspace with sessions goes only by force, and then whole', async () => {
  const { name, id, fullPath } = await it.catalogue.createProjectAutomatically('sales')
  const transcript = it.addSession(id, 's1', '1')
  const whole = { deleteWorkspace: true, userId: 1 }
  await expect(it.catalogue.deleteProject(name, whole)).rejects.toThrow(
    'Cannot delete project with existing sessions. Use force delete to override.',
  )
  expect(existsSync(transcript)).toBe(true)

  // Both start at the same time. The first takes the workspace away, and the second has to find
  // nothing left instead of deleting a second time.
  const deletions = [1, 2].map(() => it.catalogue.deleteProject(name, { ...whole, force: true }))
  expect(await Promise.allSettled(deletions)).toMatchObject([
    { status: 'fulfilled' },
    { reason: { code: 'PROJECT_NOT_FOUND' } },
  ])
  expect(existsSync(transcript)).toBe(false)
  expect(existsSync(fullPath)).toBe(false)
  // The deletion was asked for with the number 1, while the rooms are cleared for the text "1":
  // both mean the same user.
  expect(it.roomsDeleted).toContainEqual({ workspaceId: name, userId: '1' })
  expect(await it.catalogue.loadProjectConfig()).toEqual({})
})

test('a workspace goes whole although its folder got another name while somebody was at work there', async () => {
  const { name, fullPath } = await it.catalogue.createProjectAutomatically('sales')
  const { promise: atRest, resolve: endRuns } = Promise.withResolvers<void>()
  // The runs come to rest only once `clearRuns` is called, so a deletion that merely waited for
  // them would hang here.
  Object.assign(it.needs.runs, { untilAtRest: () => atRest, clearRuns: async () => endRuns() })
  renameSync(fullPath, join(it.root, 'orders'))
  await it.catalogue.deleteProject(name, { deleteWorkspace: true, force: true, userId: 1 })
  expect(await listed()).toEqual(['mivo'])
  // The folder is gone under its new name too, so the deletion followed it there instead of being
  // content that the old path was empty.
  expect([fullPath, join(it.root, 'orders')].filter(existsSync)).toEqual([])

  // In its place somebody has made another one, which nobody has seen yet.
  const again = await it.catalogue.createProjectAutomatically('sales')
  // This time the runs never come to rest, and the old path holds a folder with somebody else's
  // file. The path in the entry alone must not be enough to delete what lies there now.
  it.needs.runs.untilAtRest = () => new Promise<void>(() => {})
  renameSync(again.fullPath, join(it.root, 'orders'))
  it.write(`${again.id}/mine.txt`)
  const deletion = it.catalogue.deleteProject(again.name, { deleteWorkspace: true, force: true, userId: 1 })
  await expect(deletion).rejects.toMatchObject({ code: 'PROJECT_NOT_FOUND' })
  expect(existsSync(join(again.fullPath, 'mine.txt'))).toBe(true)
})

test('a workspace belongs to everybody who has a session in it', async () => {
  const { name, id } = await it.catalogue.createProjectAutomatically('sales')
  const transcript = it.addSession(id, 's1', '1')
  // User 2 has no session here, but the one of user 1 counts against the deletion all the same.
  // With `force` it goes as well, and so do the rooms of user 1.
  const byOther = { deleteWorkspace: true, userId: 2 }
  await expect(it.catalogue.deleteProject(name, byOther)).rejects.toThrow('with existing sessions')
  await it.catalogue.deleteProject(name, { ...byOther, force: true })
  expect(existsSync(transcript)).toBe(false)
  expect(it.roomsDeleted).toContainEqual({ workspaceId: name, userId: '1' })
})

test('an archived workspace takes its sessions along when it goes for good', async () => {
  it.write('费用/a.txt')
  const [key, cwd] = [it.keyOf('费用'), join(it.root, '费用')]
  const transcripts = join(it.env.paths.getUserClaudeProjectsDir('1'), agentFolderName(cwd))
  const transcript = join(transcripts, 's1.jsonl')
  mkdirSync(transcripts, { recursive: true })
  writeFileSync(transcript, `${JSON.stringify(turnOf('s1', 'words', { cwd })[0])}\n`)
  // The first call archives and the second deletes for good. By then the workspace is off the
  // list, yet its sessions still have to be found.
  await it.catalogue.deleteProject(key, { force: true, userId: '1' })
  await it.catalogue.deleteProject(key, { deleteWorkspace: true, force: true, userId: '1' })
  expect(existsSync(transcript)).toBe(false)
})

test('an archived workspace keeps its files and sessions and stays off the list', async () => {
  it.write('found/a.txt')
  const made = await it.catalogue.createProjectAutomatically('made', '做好的', { description: 'd' })
  // One folder was merely lying below the root, the other was made by the system; archiving treats
  // both alike.
  for (const id of ['found', made.id]) {
    const transcript = it.addSession(id, 's1', '1')
    await it.catalogue.deleteProject(it.keyOf(id), { force: true, userId: '1' })
    expect(existsSync(transcript)).toBe(true)
    expect(existsSync(join(it.root, id))).toBe(true)
  }
  expect(await listed()).toEqual(['mivo'])
  // Nor does it come back under another name.
  renameSync(join(it.root, 'found'), join(it.root, 'renamed'))
  expect(await listed()).toEqual(['mivo'])
  // The folder gets its old name back because further down it is registered again under its
  // original path.
  renameSync(join(it.root, 'renamed'), join(it.root, 'found'))
  // The entry stays as a mark that keeps the folder off the list. It holds on to the name and
  // description for a return, but `type`, `autoCreated` and `projectId` are gone.
  expect((await it.catalogue.loadProjectConfig())[made.name]).toEqual({
    displayName: '做好的',
    description: 'd',
    originalPath: made.fullPath,
    folderId: expect.any(String),
    deleted: true,
    deletedAt: expect.any(String),
  })
  // With an id such as `made-0a1b2c3d` this is the folder `made/0a1b2c3d`, whose key is the same.
  // It must not take over the entry of the archived workspace, whose original path is a different
  // one.
  const sharesKey = join(it.root, made.id.replace('-', '/'))
  mkdirSync(sharesKey, { recursive: true })
  await expect(it.catalogue.addProjectManually(sharesKey)).rejects.toThrow('already configured')
  for (const id of ['found', made.id]) await it.catalogue.addProjectManually(join(it.root, id))
  // The folder `made` is new on the list: it came into being as the parent of `made/…` above and
  // is found like any other below the root.
  expect(await listed()).toEqual(['found', 'made', made.id, 'mivo'].sort())
  expect(await it.catalogue.getProjectByName(made.name)).toMatchObject({ displayName: '做好的' })
})

test('a folder that the system didn’t make stays, but doesn’t come back with the next scan', async () => {
  it.write('found/a.txt')
  // Neither `force` nor a session is involved: the folder stays because the system didn't make it.
  // Its entry has to remember the deletion, or the next scan would list the folder again.
  await it.catalogue.deleteProject(it.keyOf('found'), { deleteWorkspace: true })
  expect(existsSync(join(it.root, 'found/a.txt'))).toBe(true)
  expect(await listed()).toEqual(['mivo'])
})

test('no deletion removes a folder that isn’t the workspace’s own', async () => {
  const outside = join(it.root, '..', 'outside')
  mkdirSync(join(outside, 'docs'), { recursive: true })
  writeFileSync(join(outside, 'docs', 'letter.txt'), '')
  it.write('sales/a.txt', 'mivo/templates/t.md', 'a-b/x.txt', 'a/b/y.txt')
  // Seen as text, `sales/link/docs` lies below the root, but the link leads outside, so comparing
  // paths alone would not protect it.
  symlinkSync(outside, join(it.root, 'sales', 'link'))
  const folders = [outside, it.root, join(it.root, '.sorvane'), join(it.root, 'mivo/templates')]
  // `a/b` is here because it shares its key with the neighbouring workspace `a-b`.
  for (const folder of [...folders, join(it.root, 'sales/link/docs'), join(it.root, 'a/b')]) {
    const name = encodeProjectKey(folder)
    await it.catalogue.updateProjectConfig((config) => {
      // The entry is written directly, past the checks of `addProjectManually`, so that the
      // deletion has to refuse by itself.
      config[name] = { manuallyAdded: true, originalPath: folder }
    })
    const deletion = it.catalogue.deleteProject(name, { deleteWorkspace: true, force: true })
    await expect(deletion, folder).rejects.toThrow('Failed to delete workspace directory')
    expect(readdirSync(folder).length, folder).toBeGreaterThan(0)
    // The name stands in an array so that a dot in it is not read as a step into a nested
    // property.
    expect(await it.catalogue.loadProjectConfig(), folder).toHaveProperty([name])
  }
  // The assistant's workspace can't even be archived, whether forced or not.
  await expect(it.catalogue.deleteProject(it.keyOf('mivo'), { force: true })).rejects.toThrow('不能归档')

  // In the list they stand side by side: who deletes the one means only that.
  it.write('clients/ali/letter.txt')
  const [clients, ali] = await Promise.all(
    ['clients', 'clients/ali'].map((folder) => it.catalogue.addProjectManually(join(it.root, folder))),
  )
  const whole = { deleteWorkspace: true, force: true }
  // The folder of `clients` contains that of `ali`, so removing the outer one would take the inner
  // workspace along.
  await expect(it.catalogue.deleteProject(clients!.name, whole)).rejects.toThrow('a workspace of its own')
  await it.catalogue.deleteProject(ali!.name, { force: true })
  // Archiving the inner one is not enough, since an archived workspace keeps its files. Only when
  // it has been deleted for good may the outer one go.
  await expect(it.catalogue.deleteProject(clients!.name, whole)).rejects.toThrow('an archived workspace')
  // The last path is the beginning of `clients/ali` as text, but no folder above it. It has to
  // yield false, so whole path segments must be compared.
  const places = ['clients', 'clients/ali', 'clients/al'].map((path) => join(it.root, path))
  expect(await Promise.all(places.map(it.catalogue.holdsWorkspace))).toEqual([true, true, false])
  await it.catalogue.deleteProject(ali!.name, whole)
  await it.catalogue.deleteProject(clients!.name, whole)
  await expect(it.catalogue.deleteProject('../users', { force: true })).rejects.toThrow(
    'Invalid project name',
  )
})

test('sessions that could not all be removed keep the workspace and its rooms', async () => {
  const { name, id, fullPath } = await it.catalogue.createProjectAutomatically('sales')
  const transcript = it.addSession(id, 's1', '1')
  // A file where there should be a folder can't be listed.
  writeFileSync(join(dirname(dirname(transcript)), `-${name}`), '')
  const deletion = it.catalogue.deleteProject(name, { deleteWorkspace: true, force: true, userId: '1' })
  await expect(deletion).rejects.toThrow('Could not delete every session')
  // The session that could have been removed is still there too: one obstacle stops the deletion
  // before any of them goes.
  expect([fullPath, transcript].map(existsSync)).toEqual([true, true])
  expect(it.roomsDeleted).toEqual([])
})

test('a folder that can’t be moved away keeps its conversations', async () => {
  const { name, id, fullPath } = await it.catalogue.createProjectAutomatically('sales')
  const transcript = it.addSession(id, 's1')
  // The name that the folder would get is longer than any may be.
  const options = { deleteWorkspace: true, force: true, userId: 'u'.repeat(250) }
  // The user's 250 characters become part of that name and push it over the limit of the file
  // system. The move is tried before the sessions are removed, so its failure costs nothing.
  await expect(it.catalogue.deleteProject(name, options)).rejects.toThrow('ENAMETOOLONG')
  expect([fullPath, transcript].map(existsSync)).toEqual([true, true])
})

test('nothing is removed while the configuration can’t be written', async () => {
  // This overwrites the configuration with contents that can't be read as one.
  it.write('sales/a.txt', '.sorvane/project-config.json')
  const transcript = it.addSession('sales', 's1', '1')
  const options = { deleteWorkspace: true, force: true, userId: '1' }
  await expect(it.catalogue.deleteProject(it.keyOf('sales'), options)).rejects.toThrow('damaged')
  expect(existsSync(transcript)).toBe(true)
})

test('a session that begins while the workspace is being taken down stops that', async () => {
  const { name, id, fullPath } = await it.catalogue.createProjectAutomatically('sales')
  // The session appears after the first look for sessions and just before the removal itself.
  // Without `force` they therefore have to be counted again inside `purge`.
  it.needs.playbooks.executeWorkspaceLifecycle = ({ purge }) => {
    it.addSession(id, 's1', '1')
    return purge()
  }
  const deletion = it.catalogue.deleteProject(name, { deleteWorkspace: true, userId: 1 })
  await expect(deletion).rejects.toThrow('(1 sessions found)')
  expect(existsSync(fullPath)).toBe(true)
})

test('while the protection points are busy nothing is removed', async () => {
  const { name, id, fullPath } = await it.catalogue.createProjectAutomatically('sales')
  const transcript = it.addSession(id, 's1', '1')
  // The protection points have to be dealt with before the folder and the sessions are touched;
  // otherwise a lock that is held too long would leave half a workspace.
  it.needs.snapshots.forgetProtectionPoints = () => Promise.reject(new AppError('SNAPSHOT_LOCK_TIMEOUT', ''))
  const deletion = it.catalogue.deleteProject(name, { deleteWorkspace: true, force: true, userId: '1' })
  await expect(deletion).rejects.toThrow('保护点还在处理')
  expect([fullPath, transcript].map(existsSync)).toEqual([true, true])
})

test('a deletion that was cut off anywhere is finished by the next start, or by another try', async () => {
  const { needs, catalogue } = it
  /** What is kept of a workspace elsewhere, in the order in which it goes. */
  const steps = [
    [needs.sessions, 'forgetWorkspace'],
    [it.env.departures.workspace, 'tell'],
    [needs.progress.progressEventStore, 'deleteProject'],
  ] as [Record<string, (...args: unknown[]) => unknown>, string][]
  const whole = { deleteWorkspace: true, force: true, userId: '1' }
  // The two ways to finish take turns: the first and third round use the next start, the second
  // another try.
  const finish = [() => catalogue.finishDeletions(), (name: string) => catalogue.deleteProject(name, whole)]
  for (const [at, [neighbour, operation]] of steps.entries()) {
    const { name, id, fullPath } = await catalogue.createProjectAutomatically('sales')
    const transcript = it.addSession(id, 's1', '1')
    // Only the first call throws; after that the spy passes calls on to the real function, so the
    // second attempt can succeed.
    const cutOff = vi.spyOn(neighbour, operation).mockImplementationOnce(() => {
      throw new Error('killed')
    })
    await expect(catalogue.deleteProject(name, whole), operation).rejects.toThrow('killed')
    const later = steps.slice(at).map(([owner, each]) => vi.spyOn(owner, each))
    // Forgets the call that threw. `spyOn` gives back the same spy for this step, and the old call
    // would otherwise satisfy the check below.
    cutOff.mockClear()
    await finish[at % 2]!(name)
    // The step that was cut off and those after it have to run; the ones before it need not run
    // again.
    for (const each of later) expect(each, operation).toHaveBeenCalled()
    vi.restoreAllMocks()
    expect([fullPath, transcript].map(existsSync), operation).toEqual([false, false])
    expect(await catalogue.loadProjectConfig(), operation).not.toHaveProperty([name])
    expect(readdirSync(it.root).filter((left) => left.startsWith('.deleted'))).toEqual([])
  }
})

test('a kill while it is tried whether the folder can go leaves the workspace as it was', async () => {
  const { fullPath } = await it.catalogue.createProjectAutomatically('sales')
  writeFileSync(join(fullPath, 'a.txt'), '')
  // Rebuilds by hand what such a kill leaves: the folder under a passing name that carries the
  // digest of its own path. From that the next start can tell where it belongs.
  renameSync(fullPath, join(it.root, `.moving-${digestOf(fullPath)}-1`))
  await it.catalogue.finishDeletions()
  expect(readdirSync(fullPath)).toContain('a.txt')
})

test('what is left of a deleted workspace takes nothing of a new one in its place', async () => {
  const { name, fullPath } = await it.catalogue.createProjectAutomatically('sales')
  const told = vi.fn().mockImplementationOnce(() => {
    throw new Error('killed')
  })
  it.env.departures.workspace.add(told)
  await expect(it.catalogue.deleteProject(name, { deleteWorkspace: true })).rejects.toThrow('killed')
  // This would fail if the folder were still there, so it had already been moved away when the
  // deletion broke off.
  mkdirSync(fullPath)
  writeFileSync(join(fullPath, 'new.txt'), '')
  await it.catalogue.finishDeletions()
  expect(readdirSync(fullPath)).toEqual(['new.txt'])
  // The one call is the one that threw. With a new folder in the old place, the departure is not
  // told again, since listeners could take it to mean the new workspace.
  expect(told).toHaveBeenCalledOnce()
})
