/*
 * Tests the switch for automatic updates as a table, then takes one update from a failed check to
 * its installation. The second test drives the shell through the page's bridge requests, with a
 * fake updater that hands out prepared answers in order.
 */
import { afterEach, expect, test } from 'vitest'
import type { PlatformUpdater } from '../platform/platform.ts'
import { createTestShell, type TestShell } from '../testShell.ts'
import { isAutoUpdateEnabled } from './index.ts'

let t: TestShell | undefined
// The table test starts no shell, so `t` may be undefined here.
afterEach(() => t?.end())

test.each([
  [{}, {}, true, true],
  [{}, {}, false, false],
  [{ autoUpdate: false }, {}, true, false],
  [{ autoUpdate: 0 }, { KAVRO_DISABLE_AUTO_UPDATE: 'true' }, true, true],
  [null, { KAVRO_DISABLE_AUTO_UPDATE: '1' }, true, false],
])('settings %j and variables %j, packaged %s', (settings, variables, isPackaged, expected) => {
  expect(isAutoUpdateEnabled(settings, variables, isPackaged)).toBe(expected)
})

test('an update is fetched, shown and installed without a question', async () => {
  // Each fetch takes the next answer: a failure, nothing new, then version 2.0.
  const found: (() => ReturnType<PlatformUpdater['fetchUpdate']>)[] = [
    () => Promise.reject(new Error('offline')),
    async () => null,
    async () => ({ version: '2.0' }),
  ]
  let loaded = 0
  let isInstalled = false
  const loadUpdater = async () => {
    loaded += 1
    return { fetchUpdate: () => found.shift()!(), quitAndInstall: () => (isInstalled = true) }
  }
  t = createTestShell({ isPackaged: true, loadUpdater })
  // Set before the start, because the server gets its variables then.
  t.variables.RUNNING = '{"count":1}'
  const window = await t.start()
  await t.shell.settings.writeDesktopSettings({ autoUpdate: false })
  expect(await window.request('updater:check-now')).toEqual({ state: 'off', version: null })
  // While the setting is off, the updater isn't even loaded.
  expect(loaded).toBe(0)

  await t.shell.settings.writeDesktopSettings({ autoUpdate: true })
  for (const state of ['idle', 'idle', 'ready']) {
    expect(await window.request('updater:quit-and-install')).toMatchObject({ success: false })
    // Both requests must share one fetch; a second one would use up the next round's answer.
    const checks = [window.request('updater:check-now'), window.request('updater:check-now')]
    expect(await Promise.all(checks)).toMatchObject([{ state }, { state }])
  }
  expect(t.logged().filter((line) => line.includes('offline'))).toHaveLength(1)
  expect(window.pushed.at(-1)).toEqual({
    channel: 'updater:status',
    message: { state: 'ready', version: '2.0' },
  })

  expect(await window.request('updater:quit-and-install')).toEqual({ success: true })
  // The fake installation only sets a flag, so the test ends the application itself.
  t.platform.quit()
  await t.platform.ended
  expect([isInstalled, t.platform.questions]).toEqual([true, []])
})
