/*
 * Checks in which order the resolver tries its roots, by installing folders step by step in a
 * temporary tree that each test gets anew.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { resolveMivoImplementationDir } from './implementationDir.ts'

let root: string

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'resources-'))
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

function install(name: string): string {
  const folder = join(root, name, 'docs', 'mivo', 'implementation')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'mivo-default.md'), '')
  return folder
}

test('the packaged texts come first, and the source folder’s are found from anywhere', () => {
  const roots = { resourceRoot: join(root, 'app'), cwd: join(root, 'here'), sourceRoot: join(root, 'source') }
  // Has to come before the first install, while none of the three roots holds the persona file.
  expect(() => resolveMivoImplementationDir(roots)).toThrow('Mivo implementation resources unavailable')
  const source = install('source')
  expect(resolveMivoImplementationDir(roots)).toBe(source)
  const here = install('here')
  expect(resolveMivoImplementationDir({ ...roots, resourceRoot: '' })).toBe(here)
  expect(resolveMivoImplementationDir({ ...roots, cwd: '' })).toBe(source)
  // Both folders are installed by now, so this answer shows that resourceRoot goes before
  // sourceRoot.
  expect(resolveMivoImplementationDir({ ...roots, resourceRoot: join(root, 'here'), cwd: '' })).toBe(here)
  // Without a sourceRoot the default applies, worked out from the resolver's own URL, so this
  // leans on the real texts in the source tree.
  expect(resolveMivoImplementationDir({ cwd: '/' })).toMatch(/implementation$/)
})
