/*
 * Drives the sign-in routes over real HTTP, with a test installation on one side and a scripted
 * cloud on the other. The first test checks the browser's state and cookie by themselves; the
 * others put an installation into the shared `t`, which `afterEach` ends. Between requests they
 * change what the routes depend on, such as the member at the cloud, the environment's variables
 * or the stored credentials. Then they compare the answer with what the installation has stored.
 */
import { afterEach, expect, test } from 'vitest'
import { openBrowser } from '../../../../test/kit/browser.ts'
import { ownEarlierEpochs } from '../../../host/identity/epochIdentity.ts'
import { createTestCloud, restoreOlderBackup, type TestCloud } from '../testCloud.ts'
import { beginSignIn, findSignInSecret } from './browserState.ts'

test('a browser may take ten minutes, and proves only the sign-in that it began', () => {
  const begunAt = Date.now()
  const { state, setCookie } = beginSignIn(true, begunAt)
  expect(setCookie).toMatch(/; Path=\/api\/auth\/kavro\/handoff; .*HttpOnly; SameSite=Lax; Secure$/)
  const cookies = `other=1; ${setCookie.split(';')[0]}`
  // Moves the clock instead of waiting: `find(9)` asks 540,000 ms after the beginning, `find(10)`
  // at exactly 600,000 ms. The limit itself is already too late.
  const find = (minutes: number, of = state) => findSignInSecret(of, cookies, begunAt + minutes * 60_000)
  expect(find(9)).toMatch(/^\d+\.[\w-]{43}$/)
  // Refused in turn are the right state after ten minutes, the state of another sign-in, a state
  // that lacks its last character, and an empty one.
  expect([find(10), find(1, beginSignIn(true).state), find(1, state.slice(0, -1)), find(1, '')]).toEqual([
    ...[null, null, null, null],
  ])
})

let t: TestCloud | undefined
// The first test creates no installation, hence the `?.`.
afterEach(() => t?.env.end())

test('a sign-in that can’t begin says why', async () => {
  t = await createTestCloud()
  await t.signIn()
  const login = (headers = {}) => fetch(`${t?.url}/api/auth/kavro/login`, { redirect: 'manual', headers })
  // The credentials were stored under the earlier key, so `resolveInstanceCredentials` throws, and
  // `sendToCloud` answers before it has asked the cloud for anything.
  t.env.variables.KAVRO_ENC_KEY = 'another key'.padEnd(32)
  const unreadable = await login()
  expect(unreadable.status).toBe(409)
  const unreadableText = await unreadable.text()
  expect(unreadableText).toMatch(/保存的企业凭据无法读取.*name="ticket"/s)
  // The mere presence of this header makes `isAtThisMachine` false, even when it says localhost.
  // The page is the same failure, but without a ticket.
  expect(await (await login({ 'x-forwarded-host': 'localhost' })).text()).not.toContain('ticket')
  // A second tab takes nothing from the first.
  const ticketOf = (text: string) => /name="ticket" value="([^"]+)"/.exec(text)?.[1]
  // `issueTicket` gives out the same value while the binding is unchanged and no release has
  // begun, so the form in the first tab still works.
  expect(ticketOf(await (await login()).text())).toBe(ticketOf(unreadableText))

  // With nothing stored there is nothing to decrypt, so the sign-in can begin in spite of the
  // changed key.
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
  // A local account is enough for the installation to count as left behind. From then on
  // `sendToCloud` answers 403 to whoever isn't at the computer.
  accounts.userDb.createUser('ada', 'hash')
  expect(await openBrowser(overNetwork).open(`${url}/api/auth/kavro/login`)).toMatchObject({
    status: 403,
    text: expect.stringContaining('请在运行工作台的那台电脑上登录'),
  })

  // Begun at the computer itself, and ended by somebody else.
  const begun = await fetch(`${url}/api/auth/kavro/login`, { redirect: 'manual' })
  // Redirects are followed by hand, so that the cookie from the loopback request can be handed to
  // a request that seems to come over the network.
  const sentBack = await fetch(begun.headers.get('location')!, { redirect: 'manual' })
  const cookie = begun.headers.getSetCookie()[0]!.split(';')[0]!
  const headers = { ...overNetwork, cookie }
  // State and cookie are valid here. The refusal is therefore about where the request comes from,
  // and the next line shows that the code was never exchanged.
  expect((await fetch(sentBack.headers.get('location')!, { headers, redirect: 'manual' })).status).toBe(403)
  expect(scripted.requests.some(({ what }) => what === 'POST /api/auth/handoff')).toBe(false)
  await t.signIn()
})

test('with outdated credentials the installation’s own member connects it anew, and nothing else changes', async () => {
  t = await createTestCloud()
  await t.signIn()
  await restoreOlderBackup(t)
  const { url, kavroDb, identity, scripted, env } = t
  const [epoch, outdated] = [identity.currentEpoch()!, kavroDb.getInstanceCredentials()]
  // The empty form makes this a POST, the one method for which the route exists. A new browser
  // each time carries no cookies over from an earlier attempt.
  const reconnect = (headers = {}) => openBrowser(headers).open(`${url}/api/auth/kavro/reconnect`, {})

  const refusal = await openBrowser({ 'x-forwarded-for': '203.0.113.7' }).open(`${url}/api/auth/kavro/login`)
  expect(refusal).toMatchObject({
    status: 409,
    text: expect.stringContaining('action="/api/auth/kavro/reconnect"'),
  })
  const anna = scripted.member!
  // Another member of the same organisation doesn't count as the installation's own: they read
  // that it belongs to another account, and aren't offered to reconnect.
  scripted.member = { sub: 'm-2', org_id: 'org-1' }
  const { status, text } = await reconnect()
  expect([status, text.includes('属于另一个账号'), text.includes('reconnect')]).toEqual([409, true, false])
  scripted.member = anna
  // Cut off once the cloud has enrolled it.
  env.variables.KAVRO_ENTITLEMENTS_PATH = '/nowhere'
  expect((await reconnect()).status).toBe(401)
  delete env.variables.KAVRO_ENTITLEMENTS_PATH
  // An attempt that breaks off halfway must leave the old credentials and epoch in place, or the
  // installation would be stuck between two identities.
  expect([kavroDb.getInstanceCredentials(), identity.currentEpoch()]).toEqual([outdated, epoch])

  // Emptied in place, so that the exchanges counted below are those of the two tabs.
  scripted.requests.length = 0
  const tabs = await Promise.all([reconnect({ 'x-forwarded-for': '203.0.113.7' }), reconnect()])
  for (const { address } of tabs) expect(address).toContain('/app?token=')
  const exchanges = scripted.requests.filter(({ what }) => what === 'POST /api/auth/handoff')
  // The first exchange carries no instance id, and the second already has one. Two tabs at once
  // thus enrol the installation once, not twice.
  expect(exchanges.map(({ headers }) => Boolean(headers['x-kavro-instance-id']))).toEqual([false, true])
  const { instance_id: instanceId } = kavroDb.getInstanceCredentials()!
  expect(instanceId).not.toBe(outdated?.instance_id)
  expect(identity.currentEpoch()).toEqual({ ...epoch, instanceId })
  expect(await t.cloud.listGrantedPlaybooks()).toEqual([])
  await t.signIn()

  // They may have changed the organisation since, or the answer to that very sign-in was lost.
  await restoreOlderBackup(t)
  scripted.member = { ...anna, org_id: 'org-2' }
  expect((await reconnect()).address).toContain('/app?token=')
  expect(kavroDb.getBinding()).toMatchObject({ org_id: 'org-2', sub: anna.sub })
  scripted.member = anna
  await t.signIn()
  // Going to org-2 and back adds no epoch of org-2 here: the earlier one is that from before the
  // detour.
  expect(ownEarlierEpochs(identity.currentEpoch()!)).toEqual([epoch.localEpoch])
  // `release` would have told `departures.owner`. Reconnecting doesn't, not even with a change of
  // organisation.
  expect(t.released).toEqual([])
  // That its member was dismissed makes no credentials outdated.
  scripted.dismissed.add(anna.sub)
  scripted.member = { sub: 'm-2', org_id: 'org-1' }
  const ofAnother = (await openBrowser().open(`${url}/api/auth/kavro/login`)).text
  expect([ofAnother.includes('属于另一个账号'), ofAnother.includes('reconnect')]).toEqual([true, false])
})

test('credentials of the server’s environment can’t be renewed here', async () => {
  t = await createTestCloud()
  await t.signIn()
  const { instanceId } = t.cloud.resolveInstanceCredentials()!
  const own = t.kavroDb.getInstanceCredentials()
  // The environment now names the right instance with a token that isn't valid. Neither way may
  // offer a form, and the row in the database, read just before, must stay as it was.
  Object.assign(t.env.variables, { KAVRO_INSTANCE_ID: instanceId, KAVRO_INSTANCE_TOKEN: 'old' })
  for (const way of ['login', 'reconnect']) {
    const form = way === 'login' ? undefined : {}
    const { status, text } = await openBrowser().open(`${t.url}/api/auth/kavro/${way}`, form)
    expect([status, text.includes('<form')]).toEqual([401, false])
  }
  expect(t.kavroDb.getInstanceCredentials()).toEqual(own)
})
