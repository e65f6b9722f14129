import { afterEach, expect, test } from 'vitest'
import { openBrowser } from '../../../../test/kit/browser.ts'
import { createTestCloud, type TestCloud } from '../testCloud.ts'
import { beginSignIn, findSignInSecret } from './browserState.ts'

test('a browser may take ten minutes, and proves only the sign-in that it began', () => {
  const begunAt = Date.now()
  const { state, setCookie } = beginSignIn(true, begunAt)
  expect(setCookie).toMatch(/; Path=\/api\/auth\/kavro\/handoff; .*HttpOnly; SameSite=Lax; Secure$/)
  const cookies = `other=1; ${setCookie.split(';')[0]}`
  const find = (minutes: number, of = state) => findSignInSecret(of, cookies, begunAt + minutes * 60_000)
  expect(find(9)).toMatch(/^\d+\.[\w-]{43}$/)
  expect([find(10), find(1, beginSignIn(true).state), find(1, state.slice(0, -1)), find(1, '')]).toEqual([
    ...[null, null, null, null],
  ])
})

let t: TestCloud | undefined
afterEach(() => t?.env.end())

test('a sign-in that can’t begin says why', async () => {
  t = await createTestCloud()
  await t.signIn()
  const login = (headers = {}) => fetch(`${t?.url}/api/auth/kavro/login`, { redirect: 'manual', headers })
  t.env.variables.KAVRO_ENC_KEY = 'another key'.padEnd(32)
  const unreadable = await login()
  expect(unreadable.status).toBe(409)
  expect(await unreadable.text()).toMatch(/保存的企业凭据无法读取.*name="ticket"/s)
  expect(await (await login({ 'x-forwarded-host': 'localhost' })).text()).not.toContain('ticket')

  t.kavroDb.clearInstanceCredentials()
  expect((await login()).status).toBe(302)
  t.env.variables.KAVRO_CLOUD_URL = ''
  const failed = await login()
  expect([failed.status, await failed.json()]).toEqual([500, { error: 'Kavro Cloud 登录初始化失败' }])
})

test('two tabs may begin with the installation at once', async () => {
  t = await createTestCloud()
  const [one, other] = await Promise.all([t.signIn(), t.signIn()])
  expect(one).toEqual(other)
})

test('what others have left here goes to nobody who comes over a network', async () => {
  t = await createTestCloud()
  const { url, accounts, scripted } = t
  const overNetwork = { 'x-forwarded-for': '203.0.113.7' }
  accounts.userDb.createUser('ada', 'hash')
  expect(await openBrowser(overNetwork).open(`${url}/api/auth/kavro/login`)).toMatchObject({
    status: 403,
    text: expect.stringContaining('请在运行工作台的那台电脑上登录'),
  })

  // Begun at the computer itself, and ended by somebody else.
  const begun = await fetch(`${url}/api/auth/kavro/login`, { redirect: 'manual' })
  const sentBack = await fetch(begun.headers.get('location')!, { redirect: 'manual' })
  const cookie = begun.headers.getSetCookie()[0]!.split(';')[0]!
  const headers = { ...overNetwork, cookie }
  expect((await fetch(sentBack.headers.get('location')!, { headers, redirect: 'manual' })).status).toBe(403)
  expect(scripted.requests.some(({ what }) => what === 'POST /api/auth/handoff')).toBe(false)
  await t.signIn()
})
