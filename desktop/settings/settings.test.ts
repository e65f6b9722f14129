/*
 * Exercises the desktop settings on real files, through a shell made anew for each test. The tests
 * work out the paths of the file and its copy themselves, so that they can delete, damage or block
 * either one behind the settings' back. Nothing is remembered between calls, so each later reading
 * shows what the disk held and what was repaired.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { desktopSettingsPaths } from '../../server/host/settings/desktopSettings.ts'
import { createTestShell, type TestShell } from '../testShell.ts'

let t: TestShell
let home: string
let primary: string
let backup: string

beforeEach(() => {
  t = createTestShell()
  home = t.platform.folders.home
  ;({ primary, backup } = desktopSettingsPaths(t.platform.folders.userData, home))
})
afterEach(() => t.end())

test('a change keeps what others have stored, in the file and its copy', async () => {
  const { settings } = t.shell
  expect(await settings.readDesktopSettingsWithRecovery()).toBeNull()
  await settings.writeDesktopSettings({ autoUpdate: false, other: [1] })
  // This patch names only the folder; the other two keys come from the file, which is read again
  // before the merge.
  await settings.writeDesktopSettings({ workspaceRootPath: '~/work' })

  // The comparison is exact, so the order of the keys, the indentation and the final line break
  // count too. The "~" is stored as given and only resolved on reading.
  const text = '{\n  "autoUpdate": false,\n  "other": [\n    1\n  ],\n  "workspaceRootPath": "~/work"\n}\n'
  expect([readFileSync(primary, 'utf8'), readFileSync(backup, 'utf8')]).toEqual([text, text])
  expect(await settings.getWorkspacePath()).toBe(join(home, 'work'))
})

test('a lost or damaged file comes back from its copy, and what was left of it is kept', async () => {
  const { settings } = t.shell
  await settings.writeDesktopSettings({ workspaceRootPath: '/data' })
  rmSync(primary)
  expect(await settings.getWorkspacePath()).toBe('/data')

  // JSON that breaks off halfway stands for a damaged file. The next reading moves it aside under
  // a new name, then writes the copy in its place.
  writeFileSync(primary, '{"workspaceRootPath": "/da')
  expect(await settings.getWorkspacePath()).toBe('/data')
  expect(JSON.parse(readFileSync(primary, 'utf8'))).toEqual({ workspaceRootPath: '/data' })
  expect(readdirSync(dirname(primary)).filter((name) => name.includes('.damaged-'))).toHaveLength(1)
  const restored = `WARN desktop-settings.json missing; restored from backup: ${backup}`
  // One line for the deleted file and one for the damaged one: both are reported as missing.
  expect(t.logged().filter((line) => line === restored)).toHaveLength(2)
})

test('only the file itself has to be writable', async () => {
  // A plain file where the copy's folder should be makes writing the copy fail. The main file is
  // written first, so the change still succeeds with a warning.
  writeFileSync(dirname(backup), 'in the way')
  await t.shell.settings.writeDesktopSettings({ workspaceRootPath: '/data' })
  expect(await t.shell.settings.getWorkspacePath()).toBe('/data')
  expect(t.logged().at(-1)).toMatch(/^WARN desktop-settings.json backup write failed: /)

  rmSync(primary)
  // A folder in the file's place can't be replaced by a file, and a failure there isn't caught as
  // it is for the copy.
  mkdirSync(primary)
  await expect(t.shell.settings.writeDesktopSettings({})).rejects.toThrow()
})

test('the recent folders are whole paths, each once, the newest in front', async () => {
  const { settings } = t.shell
  // The first two are the same folder once "~" is resolved, while the empty text and the number
  // give no path.
  const stored = ['~/c', join(home, 'c'), '', 7, ...Array.from({ length: 9 }, (_, index) => `/old/${index}`)]
  await settings.writeDesktopSettings({ recentWorkspacePaths: stored })
  expect((await settings.getRecentWorkspacePaths()).slice(0, 2)).toEqual([join(home, 'c'), '/old/0'])

  const recent = await settings.buildRecentWorkspacePaths('/b', '/old/0/', null)
  // The stored list is already cut to eight and ends with /old/6. Two folders go in front, and
  // /old/0 is dropped from its former place, which makes nine, so /old/6 falls off.
  expect(recent).toEqual(['/b', '/old/0', join(home, 'c'), '/old/1', '/old/2', '/old/3', '/old/4', '/old/5'])
})
