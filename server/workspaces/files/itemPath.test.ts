/*
 * Pins down how paths named by clients are cleaned up, and which of them are refused.
 */
import { expect, test } from 'vitest'
import { normalizeWorkspaceRelativePath, resolveProjectPath } from './itemPath.ts'

test.each([
  ['\\sub\\file.txt', 'sub/file.txt'],
  ['sub//file.txt ', 'sub/file.txt'],
  ['/etc/passwd', 'etc/passwd'],
  ['a/../b', 'b'],
  ['..hidden', '..hidden'],
  ['./', './'],
  ['', 'Path is required'],
  [' ', 'Path is required'],
  ['a/..', 'Path is required'],
  ['a/../../b', 'Invalid path'],
  ['..', 'Invalid path'],
  ['a\0b', 'Invalid path'],
])('%j names %j', (input, expected) => {
  const normalize = () => normalizeWorkspaceRelativePath(input, { allowEmpty: false })
  // An expected value that begins with a capital letter is taken for the message of a refusal, so
  // no path expected in the table may begin with one.
  if (/^[A-Z]/.test(expected)) expect(normalize).toThrow(expected)
  else expect(normalize()).toBe(expected)
})

test('an absolute path is taken as it is, as long as it lies in the workspace', () => {
  const resolve = (path: string, allowEmpty = false) => resolveProjectPath('/w/proj', path, { allowEmpty })
  expect(resolve('/w/proj/../proj/x/y')).toEqual({ absolutePath: '/w/proj/x/y', relativePath: 'x/y' })
  expect(resolve('/w/proj/', true)).toEqual({ absolutePath: '/w/proj', relativePath: '' })
  expect(resolve('.', true)).toEqual({ absolutePath: '/w/proj', relativePath: '' })
  expect(() => resolve('/w/proj')).toThrow('Path is required')
  // The neighbour's name begins with that of the workspace, so a mere comparison of the beginnings
  // would let it through.
  expect(() => resolve('/w/proj-old/x')).toThrow('Path must stay within project directory')
})
