/*
 * Checks containment by text alone, then against real links in a temporary workspace, and last the
 * rule for single names. The link test asks about paths that don't exist yet, since a new file
 * would be written wherever the links lead.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isPathInside, isPlainName, isRealPathInside } from './pathInside.ts'

// The way from the folder decides: `..notes` merely begins with two dots and is inside, while
// `/w/proj-old/x` becomes `../proj-old/x` and is outside.
test.each([
  ['/w/proj', true],
  ['/w/proj/a/../b', true],
  ['/w/proj/..notes', true],
  ['/w/proj/..', false],
  ['/w/proj-old/x', false],
  ['/w', false],
])('%s inside /w/proj: %s', (path, isInside) => {
  expect(isPathInside('/w/proj', path)).toBe(isInside)
})

test.skipIf(process.platform === 'win32')('links are followed, also where nothing exists yet', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'path-inside-'))
  const workspace = join(folder, 'workspace')
  mkdirSync(join(workspace, 'real'), { recursive: true })
  symlinkSync('real', join(workspace, 'within'))
  symlinkSync('..', join(workspace, 'up'))
  // Its target doesn't exist, so `realpath` fails with ENOENT and the link has to be read by
  // itself to see that it leads out.
  symlinkSync(join(folder, 'missing'), join(workspace, 'dangling'))
  const inside = (path: string) => isRealPathInside(workspace, join(workspace, path))
  expect(await inside('new/deep/file')).toBe(true)
  expect(await inside('within/new')).toBe(true)
  expect(await inside('up/new')).toBe(false)
  expect(await inside('dangling')).toBe(false)
  expect(await inside('dangling/new')).toBe(false)
  rmSync(folder, { recursive: true })
})

test('a plain name never leads anywhere else', () => {
  // 1025 characters are one more than a name may have.
  const refused = ['', '.', '..', 'a/b', 'a\\b', 'a\0', 'x'.repeat(1025), null, 7]
  expect(refused.filter(isPlainName)).toEqual([])
  expect(['a', '..a', '合同 (1).pdf'].every(isPlainName)).toBe(true)
})
