/*
 * Runs the three path and address guards against tables of input and expected result, where null
 * means that the guard must throw.
 */
import { expect, test } from 'vitest'
import { assertSafeRemoteUrl, assertSafeRepoRelativePath, resolveRepoPath } from './guards.ts'

/**
 * Pads to the total length, so 2048 and 2049 lie on either side of the longest URL allowed.
 */
const long = (length: number) => 'https://host/'.padEnd(length, 'a')

test.each([
  [' HTTPS://host/a ', 'HTTPS://host/a'],
  ['git@host:team/a.git', 'git@host:team/a.git'],
  [long(2048), long(2048)],
  [long(2049), null],
  ['', null],
  [undefined, null],
  ['-oProxyCommand=x@host:a', null],
  ['/local/a.git', null],
  ['file:///local/a.git', null],
  ['ext::sh -c id', null],
  ['https://host/a b', null],
])('the remote URL %j', (value, expected) => {
  if (expected) expect(assertSafeRemoteUrl(value)).toBe(expected)
  else expect(() => assertSafeRemoteUrl(value)).toThrow('Invalid remote URL')
})

// Paths are judged after resolving: `a/../b.md` passes as `/w/b.md`, while `a/../.task/tasks.db`
// is refused for where it ends up.
test.each([
  ['a/../b.md', '/w/b.md'],
  [' a.md', '/w/ a.md'],
  ['.', null],
  [' ', null],
  ['-f', null],
  ['..notes', null],
  ['../w2/a', null],
  ['a/../.task/tasks.db', null],
  ['/etc/passwd', null],
  ['a'.repeat(4097), null],
])('the file path %j', (value, expected) => {
  if (expected) expect(assertSafeRepoRelativePath('/w', value)).toBe(expected)
  else expect(() => assertSafeRepoRelativePath('/w', value)).toThrow('Invalid file path')
})

// Here `.` and a missing path mean the workspace itself, whereas the file guard refuses `.`.
test.each([
  [undefined, '/w'],
  ['.', '/w'],
  ['a/../b', '/w/b'],
  ['../x', null],
  ['/x', null],
  ['a\0', null],
])('the repository path %j', (value, expected) => {
  if (expected) expect(resolveRepoPath('/w', value)).toBe(expected)
  else expect(() => resolveRepoPath('/w', value)).toThrow('Invalid repository path')
})
