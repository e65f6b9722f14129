/*
 * Pins down how keys and the workspace root turn into places on disk: folder names for arbitrary
 * keys, separate state folders for workspaces, the unpacked twin of a path inside an archive, and
 * getters that follow the variables. These tests only compute strings; the last one creates
 * folders in a temporary environment.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { basename, isAbsolute, join, resolve } from 'node:path'
import { expect, test } from 'vitest'
import { createAppPaths, sanitizeSystemPathSegment } from './appPaths.ts'
import { resolveUnpackedResourcePath } from './files/resolveUnpackedResourcePath.ts'
import { createTestEnvironment } from './testEnvironment.ts'

test('any key becomes one plain folder name, and the same one again', () => {
  const long = 'k'.repeat(121)
  // In '财务-2024' both characters become underscores, the run shrinks to one, and that one is
  // stripped from the start. The key of 121 characters is cut to 107, and a hyphen and 12 digits
  // bring it to 120.
  const names: [string | undefined, string][] = [
    [undefined, 'default'],
    ['  ', 'default'],
    ['__', 'default'],
    ['-Users-me-ws', '-Users-me-ws'],
    [' a/b\\c:d ', 'a_b_c_d'],
    ['财务-2024', '-2024'],
    ['..', '--'],
    ['k'.repeat(120), 'k'.repeat(120)],
    [long, `${'k'.repeat(107)}-9431515afae4`],
  ]
  for (const [key, name] of names) expect(sanitizeSystemPathSegment(key)).toBe(name)
  // The 500 dots exceed the limit and so get a digest, which means the name no longer consists of
  // dots alone. The emoji key shrinks to a single underscore, is stripped to nothing and ends as
  // 'default'.
  for (const key of [...names.map(([key]) => key), '.'.repeat(500), '😀/'.repeat(90)]) {
    const name = sanitizeSystemPathSegment(key)
    expect(name).toMatch(/^(?!\.+$)[\w.-]{1,120}$/)
    expect(sanitizeSystemPathSegment(name)).toBe(name)
  }
})

test.each([
  ['/opt/App/resources/app.asar/server/lessons', '/opt/App/resources/app.asar.unpacked/server/lessons'],
  ['C:\\App\\app.asar\\lessons', 'C:\\App\\app.asar.unpacked\\lessons'],
  ['/opt/App/app.asar.unpacked/lessons', '/opt/App/app.asar.unpacked/lessons'],
  ['/srv/server/lessons', '/srv/server/lessons'],
])('others find the files of %s at %s', (path, place) => {
  expect(resolveUnpackedResourcePath(path)).toBe(place)
})

test('no two workspaces share a state folder', () => {
  const paths = createAppPaths({ WORKSPACE_PATH: '/data' })
  // Several of these collide once sanitised: the first three all become 'data-', and '财务' and '人事'
  // both become 'default'. Only the digest of the raw key separates them.
  const keys = [
    'data-财务',
    'data-人事',
    'data-',
    'data_a',
    'data__a',
    '财务',
    '人事',
    'default',
    'k'.repeat(130),
    'k'.repeat(131),
  ]
  const folders = keys.map((key) => paths.getProjectStateDir(key))
  expect(new Set(folders).size).toBe(keys.length)
  // A long key gets a digest twice, yet stays at 120, because the name is cut to 107 before the
  // second one is added.
  expect(Math.max(...folders.map((folder) => basename(folder).length))).toBe(120)
  expect(paths.getProjectStateDir('data-sales')).toBe(resolve('/data/.system/projects/data-sales'))
})

test('every path follows the workspace root, whatever it is set to', () => {
  const variables: Record<string, string> = { HOME: '/home/me', MIVO_PLAYBOOKS_DIR: 'books' }
  const paths = createAppPaths(variables)
  expect(paths.getAppHomeDir()).toBe(resolve('workspace'))
  // Changed after the paths were created, to show that the root isn't remembered.
  variables.WORKSPACE_PATH = 'elsewhere'
  expect(paths.getUserClaudeProjectsDir('7')).toBe(
    resolve('elsewhere/.system/users/7/claude-home/.claude/projects'),
  )
  // Getters without a parameter ignore the 'x'. The relative 'books' from above has to come out
  // absolute, too.
  for (const [name, path] of Object.entries(paths)) {
    if (name.startsWith('get')) expect(isAbsolute((path as (key: string) => string)('x')), name).toBe(true)
  }
})

test('the folders are made once, and a root that cannot be used stops the start', async () => {
  const env = createTestEnvironment()
  env.paths.ensureAppHomeStructure()
  env.paths.ensureUserClaudeHomeStructure('7')
  env.paths.ensureUserClaudeHomeStructure('7')
  // The first call has made this folder, so it can be removed; a plain file then takes its place
  // and folder creation must fail on it.
  rmSync(env.paths.getSorvaneDir(), { recursive: true })
  writeFileSync(join(env.root, '.sorvane'), '')
  expect(() => env.paths.ensureAppHomeStructure()).toThrow(/EEXIST|ENOTDIR/)
  await env.end()
})
