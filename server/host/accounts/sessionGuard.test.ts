/*
 * Drives the guards through a real Fastify app and, for sockets, by direct calls, with one
 * database and one switchable cloud behind them all. The first hook creates a local account and a
 * member, whom the tests sign in either with tokens that the accounts issue or with claims signed
 * by hand. Only the cloud is reset before each test: rows, stored grants and variables last to the
 * end of the run, so a test that changes them has to leave the two shared accounts usable.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import Sqlite from 'better-sqlite3'
import fastify from 'fastify'
import jwt, { type JwtPayload } from 'jsonwebtoken'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { RequestUser } from '../../base/http/requestUser.ts'
import { createTestAccounts } from './testAccounts.ts'
import type { AccountIdentity } from './userDb.ts'

/**
 * The `exp` of a token counts whole seconds, while `Date.now()` counts milliseconds.
 */
const now = () => Math.floor(Date.now() / 1000)
const HOUR = 3600
const app = fastify()
let fixture: Awaited<ReturnType<typeof createTestAccounts>>
let local: AccountIdentity
let member: RequestUser

beforeAll(async () => {
  fixture = await createTestAccounts()
  const { accounts } = fixture
  local = accounts.userDb.createUser('ada', 'hash')
  // Stored without a refresh token, so that nothing caps the member's session until a test grants
  // something.
  member = accounts.userDb.upsertKavroUser({ sub: 's-1', org_id: 'o-1', email: 'bo@example.com' }, null)
  app.get('/who', { onRequest: accounts.authenticateToken }, async ({ user }) => user.username)
  app.get('/key', { onRequest: accounts.validateApiKey }, async () => 'in')
  app.get('/admin', { onRequest: accounts.adminTokenAuth }, async () => 'in')
})

afterAll(async () => {
  await app.close()
  await fixture.env.end()
})

beforeEach(() => {
  fixture.cloud.isConfigured = false
  fixture.cloud.renewal = async () => null
})

/**
 * Goes past `generateToken`, so claims may be missing or wrong. They are spread after the default
 * `exp`, which lets a case put its own in.
 */
const sign = (claims: object, secret = fixture.accounts.jwtSecret) =>
  jwt.sign({ exp: now() + HOUR, ...claims }, secret)

async function ask(token: string) {
  const { statusCode, body, headers } = await app.inject({
    url: '/who',
    headers: { authorization: `Bearer ${token}` },
  })
  return {
    status: statusCode,
    body,
    reauth: headers['x-kavro-reauth'],
    renewed: headers['x-kavro-session-token'],
  }
}

test('a token opens the account that it names, over HTTP and for a socket', async () => {
  const token = fixture.accounts.generateToken(local)
  expect(await ask(token)).toMatchObject({ status: 200, body: 'ada' })
  expect(fixture.accounts.authenticateWebSocket(token)).toMatchObject({
    id: local.id,
    userId: local.id,
    authMode: 'local',
    orgId: null,
  })
})

test('forged, foreign and outdated tokens are told apart, and none opens a socket', async () => {
  const named = { userId: local.id, username: 'ada' }
  const unsigned = jwt.sign({ ...named, exp: now() + HOUR }, '', { algorithm: 'none' })
  const mismatch = 'Session identity mismatch. Please sign in again.'
  // 403 means that the token could not be read or renewed; 401 means that its signature holds but
  // the account is refused. The expired one names no cloud mode, so it is turned away with the
  // header and without asking the cloud. The mismatch asks for a new sign-in in its body instead.
  const cases: [string, string, object][] = [
    ['another secret', sign(named, 'another'), { status: 403, reauth: undefined }],
    ['no signature', unsigned, { status: 403, reauth: undefined }],
    ['expired', sign({ ...named, exp: now() - 1 }), { status: 403, reauth: '1' }],
    [
      'no such account',
      sign({ userId: 99 }),
      { status: 401, body: expect.stringContaining('User not found') },
    ],
    [
      'another name',
      sign({ ...named, username: 'eve' }),
      { body: JSON.stringify({ error: mismatch, reauth: true }) },
    ],
    ['a member on a local account', sign({ userId: local.id, authMode: 'kavro-cloud' }), { status: 401 }],
    ['another member', sign({ userId: member.id, authMode: 'kavro-cloud', sub: 's-2' }), { status: 401 }],
  ]
  for (const [name, token, expected] of cases) {
    expect(await ask(token), name).toMatchObject(expected)
    expect(fixture.accounts.authenticateWebSocket(token), name).toBeNull()
  }
  expect((await app.inject('/who')).json()).toEqual({ error: 'Access denied. No token provided.' })
})

test('a session ends at once with its account, whoever deactivates it', async () => {
  const { accounts, env } = fixture
  const { id } = accounts.userDb.createUser('eve', 'hash')
  const token = accounts.generateToken({ ...local, id, username: 'eve' })
  const isIn = () => accounts.authenticateWebSocket(token) !== null
  // Flips between 1 and 0, so the same statement deactivates the account and brings it back. The
  // token works again afterwards, because nothing about it was revoked.
  const change = `UPDATE users SET is_active = 1 - is_active WHERE id = ${id}`

  expect(isIn()).toBe(true)
  accounts.db.exec(change)
  expect(isIn()).toBe(false)
  accounts.db.exec(change)
  expect([isIn(), (await ask(token)).status]).toEqual([true, 200])

  // A second connection to the same file changes the row without passing through anything that
  // `accounts` holds. Such a change has to show after one turn of the event loop; one made through
  // `accounts.db`, as above, has to show at once.
  const anotherProcess = new Sqlite(accounts.db.name)
  anotherProcess.exec(change)
  anotherProcess.close()
  await nextTurn()
  expect([isIn(), (await ask(token)).status]).toEqual([false, 401])
  expect(env.logged.join()).not.toContain(token)
})

test('either the local account has a session or the members of the cloud have', async () => {
  const { accounts, cloud } = fixture
  const tokens = [accounts.generateToken(local), accounts.generateToken(member)]
  // Names no `sub`, which `tokenMatchesUser` accepts for a member: only a `sub` that differs is
  // refused.
  tokens.push(sign({ userId: member.id, authMode: 'kavro-cloud' }))
  for (const isConfigured of [false, true]) {
    cloud.isConfigured = isConfigured
    const refused = { status: 401, body: expect.stringContaining('"reauth":true') }
    const letIn = { status: 200 }
    // All three signatures are right in both rounds. What changes is the kind of account that may
    // work here, so the same tokens swap between 200 and 401.
    expect(await Promise.all(tokens.map(ask))).toMatchObject(
      isConfigured ? [refused, letIn, letIn] : [letIn, refused, refused],
    )
    const sockets = tokens.map((token) => accounts.authenticateWebSocket(token) !== null)
    expect(sockets).toEqual([!isConfigured, isConfigured, isConfigured])
  }
})

test('an open socket is worth no more than its session', async () => {
  const { accounts, cloud } = fixture
  cloud.isConfigured = true
  const lasting = accounts.followWebSocket(accounts.generateToken(member))
  // Following an expired token doesn't fail by itself: the token is read only when the returned
  // function is called.
  const expired = accounts.followWebSocket(
    sign({ userId: member.id, authMode: 'kavro-cloud', exp: now() - 1 }),
  )
  expect([await lasting(), await expired()]).toMatchObject([{ userId: member.id }, null])

  // Renewed once, and good for as long as the new session is.
  cloud.renewal = async () => member
  expect(await expired()).toMatchObject({ userId: member.id })
  cloud.renewal = async () => null
  expect(await expired()).toMatchObject({ userId: member.id })
  cloud.isConfigured = false
  // Neither token has expired by now. Both are refused because members may not work here without
  // the cloud.
  expect([await lasting(), await expired()]).toEqual([null, null])
})

test('an expired member session goes on for as long as the cloud accepts the member', async () => {
  fixture.cloud.isConfigured = true
  // Carries the `sub`, so that the renewal can compare the person in the token with the one whom
  // the cloud answers.
  const expired = sign({ userId: member.id, authMode: 'kavro-cloud', sub: 's-1', exp: now() - 1 })
  expect(await ask(expired)).toMatchObject({ status: 403, reauth: '1', renewed: undefined })

  fixture.cloud.renewal = async () => member
  const { status, renewed } = await ask(expired)
  expect(status).toBe(200)
  expect((await ask(String(renewed))).body).toBe('bo@example.com')

  // The numeric id still fits, but the cloud now answers for another person: no token is issued.
  fixture.cloud.renewal = async () => ({ ...member, kavro_sub: 's-2' })
  expect(await ask(expired)).toMatchObject({ status: 403, reauth: '1' })
  // `renew` turns the rejection into null, so a network failure is answered just like a refusal.
  fixture.cloud.renewal = () => Promise.reject(new Error('no network'))
  expect(await ask(expired)).toMatchObject({ status: 403, reauth: '1' })
})

test('a session lasts as its kind says, and a member no longer than the cloud has granted', () => {
  const { accounts, env } = fixture
  // `iat` is set at signing, so the difference is the lifetime in seconds, whatever the clock
  // says.
  const lifetime = (user: AccountIdentity) => {
    const { exp, iat } = jwt.decode(accounts.generateToken(user)) as JwtPayload
    return exp! - iat!
  }
  expect(lifetime(local)).toBe(30 * 24 * HOUR)
  expect(lifetime(member)).toBe(7 * 24 * HOUR)

  // The signature may come from any secret, since the stored token is only decoded for its `exp`.
  // The prefix is what the cloud of the fixture strips off.
  const grant = (exp: number) =>
    accounts.userDb.updateKavroRefreshToken(member.id, `enciphered:${jwt.sign({ exp }, "the cloud's")}`)
  grant(now() + HOUR)
  // A precision of -1 allows a difference of less than 5 seconds, for the time that passes between
  // granting and signing.
  expect(lifetime(member)).toBeCloseTo(HOUR, -1)
  grant(now() - 5)
  // The grant ended 5 seconds ago, yet the cloud of the fixture never caps below 60 seconds from
  // now.
  expect(lifetime(member)).toBeCloseTo(60, -1)

  env.variables.LOCAL_SESSION_TTL = '2 hours'
  expect(lifetime(local)).toBe(2 * HOUR)
  // Digits in a text without a unit count as milliseconds: 7200000 / 1000 = 7200 seconds, which is
  // two hours.
  env.variables.LOCAL_SESSION_TTL = '7200000'
  expect(lifetime(local)).toBe(2 * HOUR)
  env.variables.LOCAL_SESSION_TTL = 'soon'
  expect(() => lifetime(local)).toThrow()
  delete env.variables.LOCAL_SESSION_TTL
})

test('the key of the API is optional, the token of the administrator is not', async () => {
  const { variables } = fixture.env
  const ask = async (url: string, headers = {}) => (await app.inject({ url, headers })).statusCode
  expect([await ask('/key'), await ask('/admin', { 'x-admin-token': '' })]).toEqual([200, 503])

  // Both guards read the variables at each request, so the running app obeys the new values at
  // once.
  variables.API_KEY = 'k'
  variables.ADMIN_TOKEN = 't'
  expect([await ask('/key'), await ask('/admin')]).toEqual([401, 401])
  // A key has to match to the letter, capitals included, and the key of the API doesn't open the
  // administrator's gate.
  expect([await ask('/key', { 'x-api-key': 'K' }), await ask('/admin', { 'x-admin-token': 'k' })]).toEqual([
    401, 401,
  ])
  expect([await ask('/key', { 'x-api-key': 'k' }), await ask('/admin', { 'x-admin-token': 't' })]).toEqual([
    200, 200,
  ])
})
