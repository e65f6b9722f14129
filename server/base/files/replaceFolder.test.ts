/*
 * Runs replacement, removal and the tidying at a start on real folders, each test in a temporary
 * parent of its own. Listing that parent also shows whether the workshop folder `.replacing` has
 * gone again. The second test lays out by hand what a killed process would leave there.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { finishReplacements, removeFolder, replaceFolder } from './replaceFolder.ts'

let parent: string
beforeEach(() => {
  parent = mkdtempSync(join(tmpdir(), 'replace-'))
})
afterEach(() => rmSync(parent, { recursive: true, force: true }))

const write = (path: string, text: string) => {
  mkdirSync(dirname(join(parent, path)), { recursive: true })
  writeFileSync(join(parent, path), text)
}
const read = (path: string) => readFileSync(join(parent, path), 'utf8')
const fill = (text: string) => async (staging: string) => writeFileSync(join(staging, 'a'), text)

test('a folder is replaced and removed as a whole, and what fails changes nothing', async () => {
  const target = join(parent, 'skill')
  await replaceFolder(target, fill('1'))
  await replaceFolder(target, fill('2'))
  // Fails after writing into the staging folder but before the old folder is moved, so the target
  // must still hold '2'.
  const half = replaceFolder(target, async (staging) => {
    await fill('3')(staging)
    throw new Error('no room')
  })
  await expect(half).rejects.toThrow('no room')
  expect(read('skill/a')).toBe('2')
  expect(readdirSync(parent)).toEqual(['skill'])
  // The second call finds nothing to rename, which counts as false and not as an error.
  expect([await removeFolder(target), await removeFolder(target)]).toEqual([true, false])
  expect(readdirSync(parent)).toEqual([])
})

test('the next start finishes what a kill has interrupted', async () => {
  // Far above the process ids that systems hand out, so asking for this process finds none and its
  // leftovers may go.
  const dead = 2 ** 30
  // `lost` has no folder in its place and gets the old one back, while its half-written `new-`
  // copy is deleted. `done` already has its new folder, so the old one goes. `gone-` is never put
  // back: that removal was wanted.
  write(`.replacing/old-${dead}-00000000-lost/a`, 'old')
  write(`.replacing/new-${dead}-00000000-lost/a`, 'half')
  write(`.replacing/old-${dead}-00000000-done/a`, 'old')
  write(`.replacing/gone-${dead}-00000000-removed/a`, 'old')
  write('done/a', 'new')
  // Another server is still writing there.
  write(`.replacing/new-${process.ppid}-00000000-other/a`, 'half')
  // The parent process is alive during the test, so its entry stays, and with it the workshop,
  // since `rmdir` takes only empty folders.
  await finishReplacements(parent)
  expect([read('lost/a'), read('done/a'), existsSync(join(parent, 'removed'))]).toEqual(['old', 'new', false])
  expect(readdirSync(join(parent, '.replacing'))).toEqual([`new-${process.ppid}-00000000-other`])
})
