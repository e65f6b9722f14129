import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestCatalogue, type TestCatalogue } from './testCatalogue.ts'

let it: TestCatalogue
let hear = (_workspaces: string) => {}
beforeEach(async () => {
  it = createTestCatalogue()
  it.needs.sockets.broadcastToUser = (_userId, message) =>
    hear(
      (message as { projects: { id: string }[] }).projects
        .map(({ id }) => id)
        .sort()
        .join(' '),
    )
  await it.catalogue.watchWorkspaceFolders()
})
afterEach(() => it.end())

/** Settles when a page is shown these workspaces. */
const shown = (expected: string) =>
  new Promise<void>((resolve) => {
    hear = (workspaces) => workspaces === expected && resolve()
  })

test('pages hear of a folder that is copied to the root, renamed there, or used for the first time', async () => {
  it.write('sales/a.txt')
  await shown('mivo sales')
  renameSync(join(it.root, 'sales'), join(it.root, 'orders'))
  await shown('mivo orders')
  mkdirSync(join(it.root, 'empty'))
  it.write('letters/b.txt')
  await shown('letters mivo orders')
  writeFileSync(join(it.root, 'empty', 'c.txt'), '')
  await shown('empty letters mivo orders')
  expect((await it.catalogue.getProjects('1')).map(({ displayName }) => displayName)).toContain('Oza')
})
