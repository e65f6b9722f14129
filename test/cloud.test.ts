/*
 * Runs servers against a scripted cloud and a scripted model, and checks who may sign in, whose
 * keys are used, and what happens to an installation when its member is dismissed, replaced or
 * restored from a backup. Sign-ins go from the server to the cloud and back with a token; the
 * agent's requests go to the model, which records their headers. Most tests share one server and
 * steer the cloud through member, isDown and dismissed, so a test that changes these affects the
 * ones after it. The order counts: the second test expects the first enrolment, and the last needs
 * an installation that already has an owner.
 */
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import jwt from 'jsonwebtoken'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openBrowser } from './kit/browser.ts'
import { openConversation } from './kit/conversation.ts'
import { pairPhone, phoneWith } from './kit/pairedPhone.ts'
import { type ScriptedCloud, startScriptedCloud } from './kit/scriptedCloud.ts'
import {
  type Script,
  type ScriptedModel,
  simpleConversation,
  startScriptedModel,
} from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'

const SECRET = 'a secret that only this test knows, and long'
const ORG_KEY = 'sk-of-the-organisation'
const MEMORY_KEY = 'key-of-the-company-memory'
const PRESET_KEY = 'key-of-a-tool-server'

const ENDLESS = 'Think about it for ever'
/**
 * One flag for all endless requests: it holds whatever happened last to one of them, not a state
 * for each.
 */
let endless: 'begun' | 'broken off' | undefined

const script: Script = (request) =>
  request.said.endsWith(ENDLESS)
    ? (response) => {
        endless = 'begun'
        response.once('close', () => {
          endless = 'broken off'
        })
      }
    : simpleConversation(request)

let model: ScriptedModel
let cloud: ScriptedCloud
let server: RunningServer

beforeAll(async () => {
  model = await startScriptedModel(script)
  // The organisation's model and the company memory share the address of the scripted model, so
  // the requests to both end up in model.requests. The preset key sits in the url as well as in a
  // header, two places from which it could leak.
  cloud = await startScriptedCloud({
    company_name: 'Example Ltd',
    config_version: 7,
    // What a cloud gets wrong in one place harms nothing else.
    ai: { api_key: ORG_KEY, base_url: model.url, model: 'scripted-large', quota: '100' },
    skills: ['x'],
    context_plane: { base_url: model.url, api_key: MEMORY_KEY },
    connectors: [
      null,
      {
        key: 'search',
        kind: 'mcp',
        activation: 'on_demand',
        url: `https://hub.example/?key=${PRESET_KEY}`,
        headers: { 'X-Own': PRESET_KEY },
      },
    ],
  })
  // The machine has a key of its own, which no member may use.
  const machine = { ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'sk-of-the-machine' }
  // The secret is fixed so that the tests can sign session tokens which the server accepts as its
  // own.
  server = await startServer({
    ...cloud.variables,
    ...machine,
    JWT_SECRET: SECRET,
    KAVRO_LOCAL_ROUTINES: '1',
  })
})
afterAll(async () => {
  await server.stop()
  await Promise.all([cloud.close(), model.close()])
})

const login = (prompt = '') => `${server.url}/api/auth/kavro/login${prompt}`
/**
 * Tells how the server takes a token. The header carries a new token when the server has renewed
 * the session; without it, renewed is null.
 */
const ask = async (token: string) => {
  const answer = await fetch(`${server.url}/api/auth/user`, { headers: { authorization: `Bearer ${token}` } })
  return { status: answer.status, renewed: answer.headers.get('x-kavro-session-token') }
}
/**
 * Signs the same claims again with an end 1,000,000 seconds, about 11.6 days, earlier. The
 * signature stays valid, so the expiry is the one thing wrong with the token.
 */
const expired = (token: string) => {
  const { exp, ...claims } = jwt.decode(token) as jwt.JwtPayload
  return jwt.sign({ ...claims, exp: exp! - 1e6 }, SECRET)
}

test('without a key to encipher with, no server starts', async () => {
  await expect(startServer({ KAVRO_CLOUD_URL: cloud.url })).rejects.toThrow(
    'KAVRO_ENC_KEY is required when Kavro Cloud OAuth is configured',
  )
})

test('a member signs in, the installation is theirs, and the agent answers on behalf of the organisation', async () => {
  const token = await server.signIn()
  expect(await server.json('GET', '/api/auth/user')).toMatchObject({
    user: { auth_mode: 'kavro-cloud', kavro_sub: 'm-1', display_name: '安娜', orgName: 'Example Ltd' },
  })
  const { key } = await server.addWorkspace('letters')
  const turn = openConversation(await server.openSocket(), key).say('good morning')
  expect(await turn.ended).toMatchObject({ type: 'claude-complete' })
  // The company memory has the same address here.
  const asked = model.requests.filter(({ path }) => path.startsWith('/v1/messages'))
  // Compared as sets: however many requests there were, the organisation's key must be the single
  // one used. The machine's key would show up as a second element, and no request at all would
  // fail too.
  expect(new Set(asked.map(({ headers }) => headers['x-api-key']))).toEqual(new Set([ORG_KEY]))

  // Later sign-ins name the installation that the first has enrolled.
  await server.signIn()
  const exchanges = cloud.requests.filter(({ what }) => what === 'POST /api/auth/handoff')
  // The first exchange carries no installation token, the second does. This holds only while no
  // earlier test has signed in through this cloud.
  expect(exchanges.map(({ headers }) => Boolean(headers['x-kavro-instance-token']))).toEqual([false, true])

  // Not what is just being written: it gets its own name at any moment.
  const files = readdirSync(server.workspaceRoot, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.name.includes('.tmp-'))
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
  // Read from the second exchange, since the first was made before the installation had a token.
  const own = exchanges[1]!.headers['x-kavro-instance-token'] as string
  for (const secret of [ORG_KEY, MEMORY_KEY, PRESET_KEY, own, token]) {
    expect([...files, server.output()].some((text) => text.includes(secret))).toBe(false)
  }
})

test('whoever has worked here alone finds the conversations as a member, and after going back', async () => {
  const alone = await startServer({ ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'any key' })
  await alone.signIn()
  const { key } = await alone.addWorkspace('diary')
  const talk = openConversation(await alone.openSocket(), key)
  await talk.say('dear diary').ended
  let running = alone
  // Each round restarts the same installation with other variables and signs in anew. An array in
  // toMatchObject must also agree in length, so the conversation has to be there exactly once.
  for (const variables of [cloud.variables, { KAVRO_CLOUD_URL: '' }]) {
    await running.stop()
    running = await running.restart(variables)
    await running.signIn()
    const { sessions } = await running.json('GET', `/api/projects/${key}/sessions`)
    expect(sessions).toMatchObject([{ id: talk.sessionId }])
  }
  await running.stop()
})

test('a sign-in ends in the browser that began it, once', async () => {
  // Redirects are followed by hand, because the test needs the cookie of the first answer and the
  // callback address before anyone opens it.
  const theirs = await fetch(login(), { redirect: 'manual' })
  const sentBack = await fetch(theirs.headers.get('location')!, { redirect: 'manual' })
  const callback = sentBack.headers.get('location')!
  expect(callback).toContain(`${server.url}/api/auth/kavro/handoff?`)
  // A browser without the cookie is refused, and its attempt must not use up the callback: the
  // right browser still succeeds with it below.
  expect(await openBrowser().open(callback)).toMatchObject({ status: 400, address: callback })

  // Keeps the name=value part before the first semicolon, which is all that a browser sends back.
  const cookie = theirs.headers.getSetCookie()[0]!.split(';')[0]!
  const end = () => fetch(callback, { headers: { cookie }, redirect: 'manual' })
  expect((await end()).headers.get('location')).toMatch(/^\/app\?token=/)
  expect((await end()).status).toBe(400)

  const { member } = cloud
  // A cloud without a member declines the sign-in. The member is put back at once, since later
  // tests sign in with it.
  cloud.member = null
  const declined = await openBrowser({ 'accept-language': 'en-GB,zh;q=0.5' }).open(login('?prompt=login'))
  cloud.member = member
  expect(declined).toMatchObject({ status: 400, text: expect.stringContaining('was not completed') })
  // The login page is the last thing the cloud was asked for: after a declined sign-in the server
  // attempts no exchange.
  expect(cloud.requests.at(-1)?.what).toBe('GET /login')
})

test('an expired session goes on for as long as the cloud accepts the member', async () => {
  const old = expired(await server.signIn())
  cloud.isDown = true
  // While the cloud cannot be asked, an expired session is refused but not lost: the same token is
  // renewed as soon as the cloud is back.
  expect(await ask(old)).toEqual({ status: 403, renewed: null })
  cloud.isDown = false
  const { status, renewed } = await ask(old)
  expect(status).toBe(200)
  // A token that has not expired is accepted as it is, without another renewal.
  expect(await ask(renewed!)).toEqual({ status: 200, renewed: null })
  // The entitlements end before the session would.
  expect((jwt.decode(renewed!) as jwt.JwtPayload).exp! * 1000).toBeLessThanOrEqual(Date.now() + 3_600_000)

  cloud.dismissed.add('m-1')
  // The token that could be renewed a moment ago no longer can be, and a new sign-in fails too,
  // with 401 instead of 403.
  expect(await ask(old)).toEqual({ status: 403, renewed: null })
  expect(await openBrowser().open(login())).toMatchObject({ status: 401 })
  cloud.dismissed.clear()
})

test('nothing runs by itself for a member whom the organisation has dismissed', async () => {
  await server.signIn()
  await server.addWorkspace('duties')
  const path = '/api/workspace-tasks/duties'
  const schedule = { type: 'daily', time: '09:00' }
  await server.json('POST', `${path}/tasks`, {
    id: 'greet',
    name: 'greet',
    schedule,
    action: { prompt: 'good morning' },
  })
  // Starts the task by hand and waits for either outcome, so that the caller can tell success from
  // failure.
  const run = async () => {
    const { id } = await server.json('POST', `${path}/tasks/greet/run`)
    const find = () => server.json('GET', `${path}/runs/${id}`)
    await expect.poll(async () => (await find()).status).toMatch(/success|failed/)
    return find()
  }
  cloud.dismissed.add('m-1')
  expect(await run()).toMatchObject({ status: 'failed', error_message: expect.stringContaining('不再接受') })
  cloud.dismissed.clear()

  await server.signIn()
  cloud.isDown = true
  // An outage is not a dismissal: the task runs although the cloud cannot be reached, whereas an
  // expired session is refused in the same situation.
  expect(await run()).toMatchObject({ status: 'success' })
  cloud.isDown = false
})

test('somebody else takes the installation over only after they have confirmed it', async () => {
  const first = await server.signIn()
  const page = await server.openSocket()
  const { key, folder } = await server.addWorkspace('reports')
  await server.json('POST', '/api/git/init', { project: key })
  const remote = { project: key, name: 'origin', url: 'https://git.example/a.git' }
  await server.json('POST', '/api/git/add-remote', { ...remote, authType: 'token', credential: 'hers' })
  const savedLogins = async () =>
    (await server.json('GET', `/api/git/credentials?${new URLSearchParams({ project: key })}`)).credentials
  expect(await savedLogins()).toHaveLength(1)
  // The secret stands in the url, a header and the arguments, next to harmless values such as
  // X-Team. The release has to take out the former and keep the latter.
  const tool = {
    name: 'crm',
    url: 'https://crm.example/mcp?token=hers',
    headers: { 'X-Api-Key': 'hers', 'X-Team': 'sales' },
    args: ['--api-key', 'hers', '--quiet'],
    scope: 'project',
    workspacePath: folder,
  }
  await server.json('POST', '/api/mcp/cli/add', tool)
  // Without a project scope, this one ends up in the file of the user's own tools, where the value
  // is stored sealed.
  await server.json('POST', '/api/mcp/cli/add', { name: 'own', command: 'true', env: { TOKEN: 'only hers' } })
  const { id: userId } = (await server.json('GET', '/api/auth/user')).user
  const ownTools = join(server.workspaceRoot, `.system/users/${userId}/claude-home/.claude.json`)
  expect(readFileSync(ownTools, 'utf8')).toContain('kavro-sealed:')
  const mailbox = { kind: 'personal', address: 'anna@example.com', smtp: { host: 'smtp.example.com' } }
  await server.json('POST', '/api/connectors', { connectorType: 'email', config: mailbox })
  const duties = `/api/workspace-tasks/${key}`
  // Two task runs and a conversation are started on the endless prompt, so the installation
  // changes hands while work is still going on.
  const runs: string[] = []
  for (const id of ['first', 'second']) {
    const schedule = { type: 'daily', time: '09:00' }
    await server.json('POST', `${duties}/tasks`, { id, name: id, schedule, action: { prompt: ENDLESS } })
    runs.push((await server.json('POST', `${duties}/tasks/${id}/run`)).id)
  }
  openConversation(page, key).say(ENDLESS)
  await expect.poll(() => endless).toBe('begun')
  cloud.member = { sub: 'm-2', org_id: 'org-2', email: 'ben@example.com' }
  const browser = openBrowser()
  const refusal = await browser.open(login())
  expect(refusal).toMatchObject({ status: 409, text: expect.stringContaining('属于另一个账号') })
  // The refusal alone changes nothing: the first member's session goes on until the takeover is
  // confirmed.
  expect(await ask(first)).toMatchObject({ status: 200 })

  const secrets = join(server.workspaceRoot, '.sorvane', 'kavro-secrets.json')
  // A damaged secrets file must not block the takeover, which is expected to remove it.
  writeFileSync(secrets, '{ "damaged": ')
  const ticket = /name="ticket" value="([^"]+)"/.exec(refusal.text)?.[1] ?? ''
  const rebind = `${server.url}/api/auth/kavro/rebind`
  // The wrong ticket and the wrong origin come before the real confirmation, and neither may use
  // up the ticket.
  expect(await browser.open(rebind, { ticket: `${ticket}x` })).toMatchObject({ status: 400 })
  const otherSite = openBrowser({ origin: 'https://elsewhere.example' })
  expect(await otherSite.open(rebind, { ticket })).toMatchObject({ status: 403 })
  const { address } = await browser.open(rebind, { ticket })
  const second = new URL(address).searchParams.get('token')!
  // The second click of a double one releases nobody: it only leads to the sign-in again.
  expect((await browser.open(rebind, { ticket })).address).toContain('/app?token=')
  expect(await ask(second)).toMatchObject({ status: 200 })

  // The takeover ends the session itself, its open socket and the turn that was still waiting for
  // the model.
  expect(await ask(first)).toMatchObject({ status: 401 })
  expect(await page.closed).toMatchObject({ reason: 'Signed out' })
  await expect.poll(() => endless).toBe('broken off')
  // What was said before stays with whoever said it.
  await server.signIn()
  expect(await server.json('GET', `/api/projects/${key}/sessions`)).toMatchObject({ sessions: [] })
  expect(await savedLogins()).toEqual([])
  expect(existsSync(secrets)).toBe(false)
  expect(readFileSync(join(folder, '.claude.json'), 'utf8')).not.toContain('hers')
  const { servers } = await server.json('GET', '/api/mcp/cli/list')
  // The first member's own tool is gone, while the one of the project stays but counts as
  // unconfirmed. toMatchObject would let an extra header pass, so it is the check of .claude.json
  // above that rules out the secret one.
  expect(servers.filter(({ cloudManaged }: { cloudManaged?: true }) => !cloudManaged)).toMatchObject([
    { name: 'crm', confirmed: false, headers: { 'X-Team': 'sales' } },
  ])
  expect(readFileSync(ownTools, 'utf8')).not.toContain('kavro-sealed:')
  expect((await server.json('GET', '/api/connectors')).data).toEqual([])
  for (const run of runs) {
    expect(await server.json('GET', `${duties}/runs/${run}`)).toMatchObject({
      status: 'canceled',
      cancel_reason: 'installation-released',
    })
  }
})

test('a backup that is older than the last sign-in is connected anew by its member, and nothing is lost', async () => {
  let house = await startServer(cloud.variables)
  cloud.member = { sub: 'm-4', org_id: 'org-4' }
  await house.signIn()
  const phone = await pairPhone(house, cloud.url)
  const { key } = await house.addWorkspace('letters')
  await house.json('POST', '/api/git/init', { project: key })
  const remote = { project: key, name: 'origin', url: 'https://git.example/a.git' }
  await house.json('POST', '/api/git/add-remote', { ...remote, authType: 'token', credential: 'theirs' })
  // Replaces house, and refresh below reads house when it is called, so it reaches the server that
  // is running at that moment.
  const restart = async (variables = {}) => {
    await house.stop()
    house = await house.restart(variables)
  }

  // Copied while the server is stopped, so that no file changes halfway through the copy.
  await house.stop()
  const backup = `${house.workspaceRoot}-backup`
  cpSync(house.workspaceRoot, backup, { recursive: true })
  house = await house.restart()
  // This sign-in is missing from the backup. Putting the copy in place of the folder therefore
  // leaves the installation with a state older than the cloud's.
  await house.signIn()
  await house.stop()
  rmSync(house.workspaceRoot, { recursive: true })
  renameSync(backup, house.workspaceRoot)

  // By then the member's own sign-in may have ended, too: a phone waits, and keeps its place.
  house = await house.restart({ KAVRO_ENTITLEMENTS_PATH: '/ended' })
  const refresh = () => {
    const { refreshToken } = phone
    return phoneWith(house, phone).json('POST', '/auth/refresh', { refreshToken })
  }
  // The phone is told to wait, not that its token is invalid. The same refresh token must yield an
  // access token at the end.
  expect(await refresh()).toMatchObject({ error: { code: 'instance_busy' } })
  await restart({ KAVRO_ENTITLEMENTS_PATH: '' })

  const browser = openBrowser()
  expect(await browser.open(`${house.url}/api/auth/kavro/login`)).toMatchObject({
    status: 409,
    text: expect.stringContaining('重新连接并登录'),
  })
  // In contrast to a takeover, no ticket is handed over here, and nothing is released: the saved
  // git login and the paired phone must both outlast it.
  const { address } = await browser.open(`${house.url}/api/auth/kavro/reconnect`, {})
  expect(address).toContain('/app?token=')
  await house.signIn()
  const saved = await house.json('GET', `/api/git/credentials?${new URLSearchParams({ project: key })}`)
  expect(saved.credentials).toHaveLength(1)
  expect(await refresh()).toMatchObject({ accessToken: expect.any(String) })
  await house.stop()
})

test('over a network nobody can take an installation over', async () => {
  cloud.member = { sub: 'm-3', org_id: 'org-3' }
  // The header makes the request look as if it came from another machine. The server still belongs
  // to the member who took it over above, so the sign-in is refused, and without a ticket in the
  // page there is nothing to confirm a takeover with.
  const stranger = openBrowser({ 'x-forwarded-for': '203.0.113.7' })
  const refusal = await stranger.open(login())
  expect(refusal.status).toBe(409)
  expect(refusal.text).not.toContain('ticket')
})
