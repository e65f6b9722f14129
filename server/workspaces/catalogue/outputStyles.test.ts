/*
 * Checks what `createEnsureMivoOutputStyles` leaves on disk. Before each test a temporary
 * workspace `mivo` gets an empty styles folder, and a separate resources folder supplies a default
 * style of version 2. The tests then plant a style or settings file, call `ensure` and read back
 * the files, so they cover version comparison, style selection, damaged or linked settings, and
 * failure without an exception.
 */
import { mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import {
  createEnsureMivoOutputStyles,
  type EnsureMivoOutputStyles,
  readOutputStyleVersion,
} from './outputStyles.ts'

let env: TestEnvironment
let ensure: EnsureMivoOutputStyles
let resources: string
let claude: string

beforeEach(() => {
  env = createTestEnvironment()
  // `resources` lies beside the root, not in it. `mkdirSync` without `recursive` throws when the
  // folder exists, so the root's parent has to be new for each test.
  resources = join(env.root, '..', 'resources')
  claude = join(env.root, 'mivo', '.claude')
  mkdirSync(resources)
  mkdirSync(join(claude, 'output-styles'), { recursive: true })
  writeFileSync(join(resources, 'mivo-default.md'), '---\nversion: 2\n---\nnew')
  ensure = createEnsureMivoOutputStyles(env, { assistant: { resolveMivoImplementationDir: () => resources } })
})
afterEach(() => env.end())

const stylePath = () => join(claude, 'output-styles', 'mivo-default.md')
const settingsPath = () => join(claude, 'settings.local.json')

// The first case has Windows line ends and blanks around the value; in the others the `version:`
// line lies outside a leading block and doesn't count.
test.each([
  ['---\r\nname: x\r\nversion:  1.2 \r\n---\r\n', '1.2'],
  ['---\nname: x\n---\nversion: 3\n', null],
  ['version: 3\n', null],
])('the version of %j is %j', (text, version) => {
  expect(readOutputStyleVersion(text)).toBe(version)
})

test('a style of another version is replaced, one of the same version is the user’s', async () => {
  writeFileSync(stylePath(), '---\nversion: 2\n---\nmine')
  expect(await ensure(join(env.root, 'mivo'))).toBe(true)
  expect(readFileSync(stylePath(), 'utf8')).toContain('mine')
  // No version reads as null, which differs from "2", so the file is replaced.
  writeFileSync(stylePath(), 'without a version')
  await ensure(join(env.root, 'mivo'))
  expect(readFileSync(stylePath(), 'utf8')).toContain('new')
})

// "My Style" is tried as written, then as "my style", and matches at "my-style", the file planted
// below.
test.each([
  ['mivo-balanced', 'mivo-default'],
  ['My Style', 'my-style'],
  ['../../secret', 'mivo-default'],
  [7, 'mivo-default'],
])('the setting %j selects %s and keeps everything else', async (outputStyle, selected) => {
  writeFileSync(join(claude, 'output-styles', 'my-style.md'), '')
  writeFileSync(join(claude, 'secret.md'), '')
  writeFileSync(settingsPath(), JSON.stringify({ permissions: { allow: ['Read'] }, outputStyle }))
  await ensure(join(env.root, 'mivo'))
  const settings = JSON.parse(readFileSync(settingsPath(), 'utf8'))
  expect(settings).toEqual({ permissions: { allow: ['Read'] }, outputStyle: selected })
})

test('unreadable settings begin anew, and what they held is kept beside them', async () => {
  writeFileSync(settingsPath(), '{"permissions":')
  await ensure(join(env.root, 'mivo'))
  expect(JSON.parse(readFileSync(settingsPath(), 'utf8'))).toEqual({ outputStyle: 'mivo-default' })
  const copy = readdirSync(claude).find((name) => name.includes('.damaged-'))
  expect(readFileSync(join(claude, copy!), 'utf8')).toBe('{"permissions":')
})

// The link's target lies outside the workspace. Neither readable JSON nor plain text there may be
// copied into the workspace, and the link itself has to survive.
test.each(['{"apiKey":"sk-secret"}', 'a database'])('settings that lead to %j get no copy', async (text) => {
  const secrets = join(env.root, '.secrets')
  writeFileSync(secrets, text)
  symlinkSync(secrets, settingsPath())
  expect(await ensure(join(env.root, 'mivo'))).toBe(false)
  expect(readlinkSync(settingsPath())).toBe(secrets)
  expect(readdirSync(claude).join()).not.toContain('damaged')
})

test('without the persona’s files nobody is stopped', async () => {
  ensure = createEnsureMivoOutputStyles(env, {
    assistant: {
      resolveMivoImplementationDir() {
        throw new Error('unavailable')
      },
    },
  })
  // The two equal failures give one log line; null is turned away before anything is tried and
  // logs nothing.
  expect([await ensure(claude), await ensure(claude), await ensure(null)]).toEqual([false, false, false])
  expect(env.logged.filter((line) => line.includes('Failed to ensure output styles'))).toHaveLength(1)
})
