/*
 * Checks that an upload gets a free path inside its workspace, under its own name or a numbered
 * one. A temporary workspace with a few taken names is built once and shared. Asking for a path
 * writes nothing, so the rows can't take names from one another; only the test with many numbers
 * adds files, all called `busy`.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative, resolve } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { ensurePathWithinProject } from './ensurePathWithinProject.ts'
import { decodeUploadName, resolveNonConflictingUploadPath } from './uploadPaths.ts'

let workspace: string
beforeAll(() => {
  // One folder down, so that the parent, which `..` reaches, belongs to this run too and goes with
  // the cleanup.
  workspace = join(mkdtempSync(join(tmpdir(), 'upload-')), 'ws')
  mkdirSync(workspace)
  for (const name of ['photo.png', 'photo-1.png', 'README', '.env', 'a.tar.gz']) {
    writeFileSync(join(workspace, name), '')
  }
})
afterAll(() => rmSync(join(workspace, '..'), { recursive: true }))

// Only the last extension is split off, and a leading dot starts none: hence `a.tar-1.gz` and
// `.env-1`.
test.each([
  ['new.png', 'new.png'],
  ['photo.png', 'photo-2.png'],
  ['README', 'README-1'],
  ['.env', '.env-1'],
  ['a.tar.gz', 'a.tar-1.gz'],
  ['sub\\deep/a.png', 'sub/deep/a.png'],
  ['//etc/passwd ', 'etc/passwd'],
])('%s is stored as %s', async (name, stored) => {
  const path = await resolveNonConflictingUploadPath(workspace, name)
  expect(relative(workspace, path)).toBe(join(stored))
})

test.each([
  ['../a.png', 'Path must stay within project directory'],
  // The workspace folder itself exists, and its free neighbour lies outside.
  ['.', 'Path must stay within project directory'],
  ['/ ', 'Upload file name is required'],
])('%j is refused', async (name, message) => {
  await expect(resolveNonConflictingUploadPath(workspace, name)).rejects.toMatchObject({
    statusCode: 400,
    message,
  })
})

// With `busy-1` to `busy-500` taken, attempt 501 stops counting and appends the time in
// milliseconds and six random characters.
test('after many taken numbers a free name is still found', async () => {
  writeFileSync(join(workspace, 'busy.txt'), '')
  for (let index = 1; index <= 500; index++) writeFileSync(join(workspace, `busy-${index}.txt`), '')
  expect(await resolveNonConflictingUploadPath(workspace, 'busy.txt')).toMatch(
    /busy-\d{13}-[a-z0-9]{6}\.txt$/,
  )
})

test('a path is confined by its text, relative ones below the working directory', () => {
  expect(ensurePathWithinProject('/w/proj', '/w/proj/a/../b/')).toBe(resolve('/w/proj/b'))
  expect(ensurePathWithinProject(process.cwd(), 'a')).toBe(resolve('a'))
  for (const path of ['/w/proj/..', '/w/proj-old/x', 'a']) {
    expect(() => ensurePathWithinProject('/w/proj', path)).toThrow(
      expect.objectContaining({ statusCode: 400 }),
    )
  }
})

// `été.png`, already decoded, is no valid UTF-8 when its characters are taken as bytes, so the
// decoder throws and the name stays.
test('an upload keeps its name, decoded by the parser already or not', () => {
  for (const name of ['凭证.png', 'été.png', 'plain (1).txt', '']) {
    expect(decodeUploadName(Buffer.from(name, 'utf8').toString('latin1'))).toBe(name)
    expect(decodeUploadName(name)).toBe(name)
  }
})
