/*
 * Renames, moves and fills real folders and checks what the running watch makes of it. Before each
 * test the broadcast is led to `hear` and the watch is started; `shown` then puts its own listener
 * into `hear` and settles once the broadcast list is exactly the expected one. Where timing
 * matters, tests replace members of `it.needs` with promises that they settle themselves, so that
 * a rename stays half done for as long as they need.
 */
import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestCatalogue, type TestCatalogue } from './testCatalogue.ts'

let it: TestCatalogue
/**
 * Does nothing until `shown` replaces it, so a broadcast that comes earlier is lost.
 */
let hear = (_workspaces: string) => {}
beforeEach(async () => {
  it = createTestCatalogue()
  // Set before the watch starts, so that no list is missed. Ids are sorted and joined, which makes
  // one comparable text, such as "mivo sales".
  it.needs.sockets.broadcastToUser = (_userId, message) =>
    hear(
      (message as { projects: { id: string }[] }).projects
        .map(({ id }) => id)
        .sort()
        .join(' '),
    )
  await it.catalogue.watchWorkspaceFolders()
})
afterEach(async () => {
  vi.restoreAllMocks()
  await it.end()
})

/** Settles when a page is shown these workspaces. */
const shown = (expected: string) =>
  new Promise<void>((resolve) => {
    // A list in between, with only some of the changes, is passed over. There is one listener at a
    // time: a second call takes the place of the first.
    hear = (workspaces) => workspaces === expected && resolve()
  })

test('pages hear of a folder that is copied to the root, renamed there, or used for the first time', async () => {
  it.write('sales/a.txt')
  await shown('mivo sales')
  renameSync(join(it.root, 'sales'), join(it.root, 'orders'))
  await shown('mivo orders')
  // An empty folder is no workspace yet: the next expected list lacks it, although the watch has
  // to notice its first file.
  mkdirSync(join(it.root, 'empty'))
  it.write('letters/b.txt')
  await shown('letters mivo orders')
  // Even a file without content counts, since only its name is looked at.
  writeFileSync(join(it.root, 'empty', 'c.txt'), '')
  await shown('empty letters mivo orders')
  expect((await it.catalogue.getProjects('1')).map(({ displayName }) => displayName)).toContain('Oza')
})

test('the list has a renamed workspace once, and who speaks of its old name finds it at rest', async () => {
  const { fullPath, name } = await it.catalogue.createProjectAutomatically('sales')
  await it.catalogue.getProjects('1')
  // `isSeen` tells that the catalogue has begun to wait for the runs; `work` keeps it waiting
  // until the test lets go.
  const [isSeen, work] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  it.needs.runs.untilAtRest = () => {
    isSeen.resolve()
    return work.promise
  }
  // While the name is kept, the renamed folder still answers to its old key.
  const letGo = it.catalogue.keepName(name)
  renameSync(fullPath, join(it.root, 'orders'))
  // Somebody is at work there.
  expect(await it.catalogue.findKeyAtRest(name)).toBe(name)
  letGo()
  await isSeen.promise
  const isReading = Promise.withResolvers<void>()
  // Tells that a listing is under way, so that the rename is completed in the middle of it and
  // could show the workspace twice.
  it.needs.assistant.resolveMivoImplementationDir = () => {
    isReading.resolve()
    throw new Error('not needed')
  }
  const listed = it.catalogue.getProjects('1')
  const present = it.catalogue.findKeyAtRest(name)
  await isReading.promise
  work.resolve()
  expect((await listed).map(({ id }) => id).sort()).toEqual(['mivo', 'orders'])
  expect(await present).toBe(it.keyOf('orders'))
  expect(await it.catalogue.findKeyAtRest(name)).toBe(it.keyOf('orders'))
})

test('a workspace within another one is followed, too, and never deleted with that', async () => {
  it.write('sales/a.txt', 'sales/orders/b.txt')
  await shown('mivo sales')
  await it.catalogue.addProjectManually(join(it.root, 'sales'))
  // A scan of the root doesn't reach this deep; only the registered path makes it known.
  await it.catalogue.addProjectManually(join(it.root, 'sales/orders'), 'Orders')
  renameSync(join(it.root, 'sales/orders'), join(it.root, 'sales/bills'))
  await shown('bills mivo sales')
  // Not waited for: the deletion right after has to find the newest name by itself.
  renameSync(join(it.root, 'sales/bills'), join(it.root, 'sales/letters'))
  const options = { deleteWorkspace: true, force: true }
  await expect(it.catalogue.deleteProject(it.keyOf('sales'), options)).rejects.toThrow('workspace of its own')
  expect(await it.catalogue.getProjectByName(it.keyOf('sales/letters'))).toMatchObject({
    displayName: 'Orders',
  })
})

test('a workspace that was moved into another one has all that it had once it is added there', async () => {
  const { id, fullPath } = await it.catalogue.createProjectAutomatically('orders', '订单')
  it.addSession(id, 's1', '1')
  it.write('sales/a.txt')
  const folder = join(it.root, 'sales/orders')
  // Out of the root's own level, so it is no longer found there and has to be added by its path.
  renameSync(fullPath, folder)
  const { name } = await it.catalogue.addProjectManually(folder)
  expect(await it.catalogue.getProjectByName(name)).toMatchObject({ displayName: '订单' })
  expect(await it.needs.sessions.getSessions(name, 5, 0, '1')).toMatchObject({ total: 1 })
})

test('however long somebody was at work in a renamed folder, whoever asks for it afterwards gets it', async () => {
  const { fullPath } = await it.catalogue.createProjectAutomatically('sales')
  await it.catalogue.getProjects('1')
  const [isSeen, work] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  it.needs.runs.untilAtRest = () => {
    isSeen.resolve()
    return work.promise
  }
  const isMoving = Promise.withResolvers<void>()
  const { followRenamed } = it.needs.place
  // Slowed by 20 ms, so that the last look-up arrives while the move is still going on.
  it.needs.place.followRenamed = async (...given) => {
    isMoving.resolve()
    await new Promise((resolve) => setTimeout(resolve, 20))
    return followRenamed(...given)
  }
  const folder = join(it.root, 'orders')
  renameSync(fullPath, folder)
  await isSeen.promise
  // Bound before the spy is set, as the mocked clock would otherwise call itself without end.
  const now = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => now() + 60_000)
  // By this clock a minute has passed while the work goes on, so the answer is null instead of a
  // further wait.
  expect(await it.catalogue.findProjectByWorkspacePath(folder)).toBeNull()
  work.resolve()
  await isMoving.promise
  expect(await it.catalogue.findProjectByWorkspacePath(folder)).toMatchObject({ id: 'orders' })
})
