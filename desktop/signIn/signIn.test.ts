/*
 * Plays the sign-in on a started shell with a fake platform. Requests go through the main window,
 * as the page would send them, and the tests then call the sign-in window's handlers themselves to
 * stand for navigation.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { FakeWindow } from '../platform/fakePlatform.ts'
import { createTestShell, type TestShell } from '../testShell.ts'

let t: TestShell
let main: FakeWindow
let base: string

beforeEach(async () => {
  t = createTestShell()
  main = await t.start()
  base = t.shell.server.getServerBaseUrl()
})
afterEach(() => t.end())

async function openSignIn(): Promise<FakeWindow> {
  expect(await main.request('kavro-auth:start-login')).toEqual({ success: true })
  return t.platform.windows.at(-1)!
}

test('the main window takes over the token, and the sign-in window never loads it', async () => {
  const window = await openSignIn()
  expect(window.loaded).toEqual([`${base}/api/auth/kavro/login`])
  expect(window.options).not.toHaveProperty('bridge')
  const { navigate, newWindow } = window.options.on

  // Near misses, all let through: another origin, a token that isn't the first parameter, an
  // origin with one more character, and another path.
  for (const url of [
    'https://cloud/?token=a',
    `${base}/app?x=1&token=a`,
    `${base}1/?token=a`,
    `${base}/api/?token=a`,
  ]) {
    expect(navigate?.(url)).toBe(true)
  }
  newWindow?.('https://cloud/help')
  newWindow?.('javascript:alert(1)')
  expect(t.platform.opened).toEqual(['https://cloud/help'])

  expect(navigate?.(`${base}/?token=abc&next=1`)).toBe(false)
  // The hand-over goes on after the handler has answered, so its last step, the closing, is waited
  // for.
  await expect.poll(() => window.isOpen()).toBe(false)
  expect(main.loaded.at(-1)).toBe(`${base}/app?token=abc&next=1`)
  expect(main.timesInFront).toBe(1)
  expect(t.platform.hasEnded()).toBe(false)
})

test('there is one window, and each has a storage of its own', async () => {
  // The second request starts before the first has finished, yet both end at the same window,
  // which is raised once. The other window counted is the main one.
  const requests = [openSignIn(), openSignIn()]
  const [first] = await Promise.all(requests)
  expect(t.platform.windows).toHaveLength(2)
  expect(first?.timesInFront).toBe(1)

  await first?.close()
  // The session's name contains the time in milliseconds; without the wait both could get the
  // same.
  await new Promise((resolve) => setTimeout(resolve, 2))
  const second = await openSignIn()
  expect(second.session.name).toMatch(/^kavro-cloud-oauth-\d+$/)
  expect(second.session.name).not.toBe(first?.session.name)
})

test('nobody signs in while the server is away', async () => {
  await t.shell.server.stopEmbeddedServerAndWait()
  expect(await main.request('kavro-auth:start-login')).toEqual({
    success: false,
    error: 'KavroTembry 服务尚未就绪，请稍后重试。',
  })
  // The request fails before a window is created, so only the main one is there.
  expect(t.platform.windows).toHaveLength(1)
})
