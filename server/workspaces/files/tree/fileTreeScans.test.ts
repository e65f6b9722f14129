/*
 * Tests when walks of a folder are shared, reused or repeated, by counting them while real files
 * come and go. Each test starts with new scans, an empty `sub` folder and a count of zero. `scan`
 * goes straight to the walks, whereas `read` also passes through the cache and its check for
 * changes.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createLog } from '../../../base/log.ts'
import { createFileTreeScans, type FileTreeScans } from './fileTreeScans.ts'

let folder: string
let scans: FileTreeScans
let walks: number
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tree-'))
  mkdirSync(join(folder, 'sub'))
  // A folder changed less than 20 ms before a walk began counts as changed since. Without this
  // pause the new folders could cause a second walk and upset the counts.
  await wait(50)
  walks = 0
  const variables = {
    // Every walk asks for its depth once, when it begins.
    get FILE_TREE_MAX_DEPTH() {
      walks++
      // Not a number, so the walks fall back to the default depth of 10.
      return 'abc'
    },
  }
  scans = createFileTreeScans({ variables, log: createLog(() => {}) })
})
afterEach(() => rmSync(folder, { recursive: true }))

const scan = (options?: { fresh: boolean }) => scans.scanProjectFileTree('p\0', folder, true, options)

async function read(options = { showHidden: true, fresh: false }): Promise<string[]> {
  // Folders sort first, so `sub` leads, and it has children even when empty. What is returned is
  // the paths inside it, then the files at the top.
  const [sub, ...files] = await scans.readProjectFileTree('p', folder, options)
  return [...sub!.children!, ...files].map((node) => node.relativePath!)
}

test('readers share a walk, and those who want a fresh tree share the next one', async () => {
  const running = [scan(), scan()]
  // A walk begins one microtask after it is asked for. This lets the first one start, so the file
  // written next comes after its beginning and the fresh readers need another.
  await Promise.resolve()
  writeFileSync(join(folder, 'sub/new'), '')
  const fresh = await Promise.all([scan({ fresh: true }), scan({ fresh: true }), scan({ fresh: true })])
  expect(fresh.map(([sub]) => sub!.children!.length)).toEqual([1, 1, 1])
  await Promise.all(running)
  expect(walks).toBe(2)
})

test('a quiet workspace is walked once, and what another program adds is seen at once', async () => {
  // `walks` stands last because the elements are evaluated in order, after both reads have ended.
  expect([await read(), await read(), walks]).toEqual([[], [], 1])
  expect([await read({ showHidden: false, fresh: false }), walks]).toEqual([[], 2])
  writeFileSync(join(folder, 'sub/a'), '')
  // Unpackers give a folder back the time that it had elsewhere.
  utimesSync(join(folder, 'sub'), 0, 0)
  expect(await read()).toEqual(['sub/a'])
  rmSync(join(folder, 'sub/a'))
  expect(await read()).toEqual([])
})

test('a clock that was set back hides no new file', async () => {
  // The cached tree gets a timestamp one hour ahead. Back on the real clock its age is negative,
  // so it counts as expired; otherwise the new file's folder would look older than the tree.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 })
  try {
    expect(await read()).toEqual([])
  } finally {
    vi.useRealTimers()
  }
  writeFileSync(join(folder, 'sub/a'), '')
  expect(await read()).toEqual(['sub/a'])
})

test('no reader gets a tree from before the last change', async () => {
  const running = read()
  await Promise.resolve()
  scans.clearProjectFileCache('other')
  // Marks the running walk as outdated, so its result is not kept. Both readers wait for it, find
  // nothing cached and share a second walk, which makes two.
  scans.clearProjectFileCache('p')
  await Promise.all([running, read()])
  expect(walks).toBe(2)
  await read()
  expect(walks).toBe(2)
  scans.clearProjectFileCache('p')
  await read()
  expect(walks).toBe(3)
})
