/*
 * Sends requests to the account routes through Fastify's `inject`, so no port is opened, and
 * checks status, body and what the accounts hold afterwards. Each test gets fresh accounts and a
 * fresh app. Tests reach behind the routes through `fixture`, to create users, issue tokens or
 * switch the cloud login on.
 */
import { hash } from '@node-rs/bcrypt'
import fastify, { type FastifyInstance } from 'fastify'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestAccounts } from './testAccounts.ts'

let fixture: Awaited<ReturnType<typeof createTestAccounts>>
let app: FastifyInstance

beforeEach(async () => {
  fixture = await createTestAccounts()
  app = fastify()
  app.register(fixture.accounts.openRoutes)
  // The scope of its own keeps the token check to the routes registered inside it; registering and
  // logging in must work without a token.
  app.register(async (closed) => {
    closed.addHook('onRequest', fixture.accounts.authenticateToken)
    closed.register(fixture.accounts.routes)
  })
})

afterEach(async () => {
  await app.close()
  await fixture.env.end()
})

async function post(url: string, payload: object, token = '') {
  const headers = { authorization: `Bearer ${token}` }
  const answer = await app.inject({ method: 'POST', url: `/api/auth/${url}`, payload, headers })
  // The body is spread beside the status, so one `toEqual` covers both. A body field called
  // `status` would replace the HTTP one.
  return { status: answer.statusCode, ...answer.json() }
}

const status = async () => (await app.inject('/api/auth/status')).json()
const ada = { username: 'ada', password: 'abcdef' }

test('an installation has one account, even when two people register at once', async () => {
  expect(await status()).toEqual({
    needsSetup: true,
    isAuthenticated: false,
    kavroCloudOAuth: { enabled: false },
  })
  const required = 'Username and password are required'
  expect(await post('register', { username: 'ada' })).toEqual({ status: 400, error: required })
  // A number is refused like a missing password and not turned into text.
  expect(await post('register', { username: 'ada', password: 123456 })).toEqual({
    status: 400,
    error: required,
  })
  const tooShort = 'Username must be at least 3 characters, password at least 6 characters'
  // Five characters for the password and two for the name are each one short of the minimum.
  expect(await post('register', { ...ada, password: 'abcde' })).toEqual({ status: 400, error: tooShort })
  expect(await post('register', { ...ada, username: 'ad' })).toEqual({ status: 400, error: tooShort })

  // Either request may win, so the answers are sorted by status, 200 before 403, and the winner's
  // name is taken from its own answer.
  const answers = await Promise.all([post('register', ada), post('register', { ...ada, username: 'bob' })])
  const [first, second] = answers.sort((a, b) => a.status - b.status)
  expect(first).toMatchObject({
    status: 200,
    success: true,
    user: { auth_mode: 'local', kavro_org_id: null },
  })
  expect(fixture.accounts.authenticateWebSocket(first.token)?.username).toBe(first.user.username)
  expect(second).toEqual({ status: 403, error: 'User already exists. This is a single-user system.' })
  expect((await status()).needsSetup).toBe(false)
})

test('a registration that can not be answered leaves no account', async () => {
  // With this lifetime the registration ends in an error. Setup must still be open afterwards,
  // since a remaining account would turn away the next attempt with 403.
  fixture.env.variables.LOCAL_SESSION_TTL = 'unreadable'
  expect(await post('register', ada)).toEqual({ status: 500, error: 'Internal server error' })
  expect(fixture.env.logged.at(-1)).toContain('Registration error:')
  expect((await status()).needsSetup).toBe(true)
})

test('the password lets in until it is changed, and a session outlives the change', async () => {
  const { userDb, generateToken } = fixture.accounts
  // The user is created directly, without the register route. 4 is the lowest cost bcrypt takes,
  // which keeps the test quick.
  const token = generateToken(userDb.createUser('ada', await hash('abcdef', 4)))
  const change = (currentPassword: string, newPassword: string) =>
    post('change-password', { currentPassword, newPassword }, token)
  expect((await change('abcdef', '')).error).toBe('Current and new password are required')
  expect((await change('abcdef', 'short')).error).toBe('Password must be at least 6 characters')
  expect((await change('wrong!', 'ghijkl')).error).toBe('Current password is incorrect')
  expect((await change('abcdef', 'abcdef')).error).toBe('New password must be different')
  // Both requests carry the password that is right when they are sent. Only one may succeed; the
  // other has to be judged by the password the first has set. Which one wins is left open.
  const atOnce = await Promise.all([change('abcdef', 'ghijkl'), change('abcdef', 'ghijkl')])
  expect(atOnce).toContainEqual({ status: 200, success: true })
  expect(atOnce).toContainEqual(expect.objectContaining({ error: 'Current password is incorrect' }))

  expect(await post('login', ada)).toEqual({ status: 401, error: 'Invalid username or password' })
  expect(await post('login', { ...ada, password: 'ghijkl' })).toMatchObject({ user: { username: 'ada' } })
  // The token dates from before the password change and is still accepted.
  expect(await post('logout', {}, token)).toMatchObject({ success: true })
  // The exact list also shows that neither the password change nor the logins added an entry.
  expect(fixture.cloud.forgottenFor).toEqual(['logout'])
  expect((await post('change-password', {})).status).toBe(401)
})

test('members of an organisation have no password here', async () => {
  const { userDb, generateToken } = fixture.accounts
  const member = userDb.upsertKavroUser({ sub: 's', org_id: 'o', email: 'bo@example.com' }, 'token')
  const token = generateToken(member)
  // The cloud login is still off here, so it is the existing member who blocks the registration,
  // and the login fails like one with a wrong password.
  expect((await post('register', ada)).status).toBe(403)
  expect((await post('login', { username: 'bo@example.com', password: 'abcdef' })).status).toBe(401)

  fixture.cloud.isConfigured = true
  // The empty bodies show the order of the checks: the 403 comes before any complaint about
  // missing fields.
  expect(await post('login', {})).toMatchObject({ status: 403, code: 'LOCAL_AUTH_DISABLED' })
  expect(await post('register', {})).toMatchObject({ status: 403, code: 'LOCAL_AUTH_DISABLED' })
  expect((await status()).kavroCloudOAuth.enabled).toBe(true)
  // The token is valid, but the account belongs to an organisation, and that is decided before the
  // empty body is looked at.
  expect(await post('change-password', {}, token)).toMatchObject({
    status: 403,
    code: 'PASSWORD_MANAGED_BY_IDP',
  })
  const answer = await app.inject({ url: '/api/auth/user', headers: { authorization: `Bearer ${token}` } })
  expect(answer.json().user).toMatchObject({ username: 'bo@example.com', orgName: 'Example Ltd' })
  // The member was stored with the text `token` as its second argument. Searching the raw body
  // finds it under whatever field name it might appear.
  expect(answer.body).not.toContain('token')
})
