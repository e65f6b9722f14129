/*
 * Runs a server against a scripted cloud, model, tool hub and mail server, and follows what
 * becomes of the skills and connectors that the cloud's configuration lists. Most steps go through
 * deliver, which changes that configuration, signs in and polls the server's delivery table until
 * it equals the expected states; what is installed is then read back over HTTP. The tests share
 * one server and one workspace and build on each other: skills, connectors and the signed-in
 * member left by one are where the next begins, so they have to run in this order.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { markdown } from '../server/office/skills/testSkills.ts'
import { openBrowser } from './kit/browser.ts'
import { openConversation } from './kit/conversation.ts'
import { startMailServer, type TestMailServer } from './kit/mailServer.ts'
import { type ScriptedCloud, startScriptedCloud } from './kit/scriptedCloud.ts'
import { type ScriptedModel, simpleConversation, startScriptedModel } from './kit/scriptedModel.ts'
import { type RunningServer, startServer } from './kit/startServer.ts'
import { startToolHub, type ToolHub } from './kit/toolHub.ts'

/** What an organisation delivers to its member, and what becomes of it when one of the two changes. */

const TOKEN = 'token-of-the-customer-register'
const DB_PASSWORD = 'password-of-the-company-database'

let model: ScriptedModel
let cloud: ScriptedCloud
let hub: ToolHub
let mail: TestMailServer
/**
 * Replaced at every restart, so the helpers below read this variable when they are called and hold
 * on to no instance.
 */
let server: RunningServer

/**
 * A skill may be packed twice for the same id and version, and the bytes must not differ: letter
 * 1.0.0 is built in two deliveries below and yet has to be downloaded once.
 */
const pack = (files: Record<string, string>) =>
  zipSync(Object.fromEntries(Object.entries(files).map(([path, text]) => [path, Buffer.from(text)])), {
    // The same contents have the same sum.
    mtime: '2027-01-01',
  })
const skillText = (name: string, version: string) => markdown(`name: ${name}\nversion: ${version}`)

/**
 * The bundle is published as id-version, which lets downloads find it by the id alone. What is
 * passed as more comes last and so wins over the fields that the bundle brings.
 */
const skill = (id: string, version: string, more = {}) => ({
  id,
  version,
  ...cloud.bundle(`${id}-${version}`, pack({ 'SKILL.md': skillText(id, version) })),
  ...more,
})
/**
 * The token travels in secrets, apart from the definition. Another token under the same key stands
 * for another member's login at the same hub.
 */
const tools = (key: string, token = TOKEN) => ({
  key,
  kind: 'mcp_remote',
  activation: 'always',
  definition: { url: hub.url, auth_scheme: 'bearer' },
  secrets: { token },
})
/**
 * The delivery table knows this entry by its key, the connector list by its name: erp in states
 * and ERP in connectors are one thing.
 */
const database = (key: string, name: string) => ({
  key,
  kind: 'database',
  name,
  engine: 'sqlite',
  config: { filePath: '/company/erp.db' },
  secrets: { password: DB_PASSWORD },
})

beforeAll(async () => {
  // The duty dawdle sends these words and gets a function that does nothing in place of an answer,
  // so that its run occupies the workspace while another one waits.
  model = await startScriptedModel((request) =>
    request.said.includes('take your time') ? () => {} : simpleConversation(request),
  )
  hub = await startToolHub()
  mail = await startMailServer('app password')
  cloud = await startScriptedCloud()
  // The configuration needs the addresses of the model and the hub, and the bundles need the
  // running cloud, so all of these are started before it is put together.
  cloud.configuration = {
    ai: { api_key: 'any key', base_url: model.url },
    config_version: 1,
    skills: [skill('report', '1.0.0', { locked: true })],
    connectors: [tools('register'), database('erp', 'ERP')],
  }
  // Node reads the extra certificates only when a process starts, so the mail server has to exist
  // before this one.
  server = await startServer({
    ...cloud.variables,
    KAVRO_ALLOW_INSECURE_REMOTE_MCP: 'true',
    KAVRO_LOCAL_ROUTINES: '1',
    NODE_EXTRA_CA_CERTS: mail.certificate,
  })
})
afterAll(async () => {
  // The server goes first because it still talks to the other four, which can then close side by
  // side.
  await server.stop()
  await Promise.all([cloud.close(), model.close(), hub.close(), mail.close()])
})

/** How far each delivery has come, by its key: the first run shows the same. */
function states(): Record<string, string> {
  // Each look opens the file anew and read-only, while the server goes on writing. If the table is
  // not there yet this throws, which expect.poll takes as one more failed attempt.
  const accounts = new Sqlite(join(server.workspaceRoot, '.sorvane/auth.db'), { readonly: true })
  // Raw rows are arrays of key and state, just what Object.fromEntries takes.
  const rows = accounts.prepare('SELECT key, state FROM kavro_deliveries').raw().all()
  accounts.close()
  return Object.fromEntries(rows as [string, string][])
}
/** A sign-in looks at everything anew. */
async function deliver(configuration: object, expected: Record<string, string>): Promise<void> {
  // A list that is not passed stays as the previous step left it, while one passed as undefined is
  // overwritten. The test about whole lists depends on this difference.
  Object.assign(cloud.configuration, configuration)
  await server.signIn()
  // The whole table has to be equal, so a row that should have gone fails the test as much as one
  // that is missing.
  await expect.poll(states).toEqual(expected)
}
const skillVersions = async (): Promise<Record<string, string>> => {
  const { data } = await server.json('GET', '/api/skills/installed')
  return Object.fromEntries(data.items.map(({ name, version }: Record<string, string>) => [name, version]))
}
const connectors = async () => (await server.json('GET', '/api/connectors')).data
const servers = async () => (await server.json('GET', '/api/mcp/cli/list')).servers
const nameOf = ({ name }: { name?: unknown }) => String(name)
/**
 * The requests pile up over all tests here, so a count covers every download since the start, not
 * just that of the current test.
 */
const downloads = (id: string) => cloud.requests.filter(({ what }) => what.includes(`/storage/${id}`))
/**
 * Latin-1 turns each byte into one character, so databases and other binary files can be searched
 * for plain text as well.
 */
const filesOf = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'))

/**
 * The entries of the first configuration. Tests spread this and override single keys, as where
 * report becomes failed and the two others stay.
 */
const INSTALLED = { report: 'installed', register: 'installed', erp: 'installed' }

test('what the organisation delivers is there after the sign-in, and its secrets are nowhere in clear', async () => {
  // Whatever a power cut leaves half done is done once.
  for (const key of ['register', 'erp', 'report']) {
    // The kill cuts this request off. The catch is attached at once, because the rejection comes
    // while the code below is waiting for something else.
    const signingIn = server.signIn().catch(() => {})
    // Any state will do, as toHaveProperty asks just for the key. Looking every millisecond lets
    // the kill fall close to the moment at which the row appears.
    await expect.poll(states, { interval: 1 }).toHaveProperty(key)
    await server.kill()
    // Without this wait the old sign-in could still be under way when server already points to the
    // restarted one.
    await signingIn
    server = await server.restart()
  }
  // Nothing is changed here; the sign-in alone has to finish what the three kills interrupted.
  await deliver({}, INSTALLED)
  expect(await skillVersions()).toEqual({ report: '1.0.0' })
  // For arrays toMatchObject also compares the length, so this shows that three interrupted
  // attempts have not left a second ERP.
  expect(await connectors()).toMatchObject([{ name: 'ERP', hasSecret: true }])

  const { key } = await server.addWorkspace('sales')
  const turn = openConversation(await server.openSocket(), key).say('good morning')
  expect(await turn.ended).toMatchObject({ type: 'claude-complete' })
  const offered = model.requests.findLast(({ said }) => said.includes('good morning'))!.body.tools ?? []
  expect(offered.map(nameOf)).toContain('mcp__register__read')
  expect(hub.requests[0]!.headers.authorization).toBe(`Bearer ${TOKEN}`)

  // The storage that holds the bundle gets no header that belongs to the session, whichever name
  // it may have.
  const [download] = downloads('report')
  expect(Object.keys(download!.headers).filter((name) => /kavro|auth|cookie/.test(name))).toEqual([])

  // The search covers the server's output as well as its files, since a token or a signed address
  // could end up in either.
  const texts = [...filesOf(server.workspaceRoot), server.output()]
  for (const secret of [TOKEN, 'signature='])
    expect(texts.filter((text) => text.includes(secret))).toEqual([])
})

test('what people have made under the same names stays as it is', async () => {
  const url = 'https://wiki.example/mcp'
  await server.json('POST', '/api/mcp/cli/add', { name: 'wiki', url, scope: 'user' })
  const form = new FormData()
  form.append('file', new Blob([Buffer.from(pack({ 'SKILL.md': skillText('notes', '0.1.0') }))]), 'notes.zip')
  expect((await server.request('POST', '/api/skills/import', form)).status).toBe(200)
  const own = { name: 'CRM', databaseEngine: 'sqlite', config: { filePath: '/own/crm.db' } }
  await server.json('POST', '/api/connectors', own)

  // Taken out before the delivery below overwrites both lists, so that the last part of the test
  // can go back to them.
  const { skills, connectors: delivered } = cloud.configuration as Record<string, object[]>
  await deliver(
    {
      skills: [...skills!, skill('notes', '9.0.0')],
      connectors: [...delivered!, tools('wiki'), database('crm', 'CRM')],
    },
    { ...INSTALLED, notes: 'failed', wiki: 'failed', crm: 'failed' },
  )
  // The address shows whose wiki this is: the delivered one would point to the hub.
  expect(await servers()).toMatchObject([{ name: 'register' }, { name: 'wiki', url }])
  expect(await skillVersions()).toEqual({ report: '1.0.0', notes: '0.1.0' })
  expect(await connectors()).toMatchObject([{ name: 'ERP' }, own])

  // 423 means locked: what is delivered cannot be removed by hand, while what somebody added can.
  const remove = async (name: string) =>
    (await server.request('DELETE', `/api/mcp/cli/remove/${name}?scope=user`)).status
  expect([await remove('register'), await remove('wiki')]).toEqual([423, 200])
  const staff = async () => (await server.json('GET', '/api/mivo/employees')).data.map(nameOf)
  for (const isDefault of [true, false]) {
    await server.json('POST', '/api/mivo/employees', { name: isDefault ? '助理' : '小林', isDefault })
  }
  // The three failed keys have to vanish from the table with their entries, and the person's own
  // skill of the same name has to outlast that.
  await deliver({ skills, connectors: delivered }, INSTALLED)
  expect(await skillVersions()).toEqual({ report: '1.0.0', notes: '0.1.0' })
  // Only the one that older versions hired by themselves goes, also when nothing new comes.
  expect(await staff()).toEqual(['小林'])
})

test('a bundle that is not what it should be changes nothing, and a mended one arrives', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bundles-'))
  writeFileSync(join(folder, 'SKILL.md'), skillText('x', '2.0.0'))
  // Gzip brings 600 MiB of zeros below 1 MiB, so this bundle shows its size only while it is being
  // unpacked.
  writeFileSync(join(folder, 'zeros'), Buffer.alloc(600 * 1024 * 1024))
  symlinkSync('/etc', join(folder, 'link'))
  // The archive comes back through standard output, for which Node allows 1 MiB unless told
  // otherwise.
  const tar = (...names: string[]) =>
    execFileSync('tar', ['-czf', '-', '-C', folder, 'SKILL.md', ...names], { maxBuffer: 1e9 })
  const odd = (id: string, contents: Uint8Array, more = {}) => ({
    id,
    version: '2.0.0',
    ...cloud.bundle(id, contents),
    ...more,
  })
  // Each of the first five has something else wrong with it: a sum that does not match, a path
  // that leads out of the folder, a link, too much content, no sum. The contents of report are the
  // very ones accepted further down, so there the sum alone decides. Letter is in order and shows
  // that its neighbours do not hold it up.
  const skills = [
    odd('report', pack({ 'SKILL.md': skillText('report', '2.0.0') }), { checksum: 'f'.repeat(64) }),
    odd('slip', pack({ 'SKILL.md': skillText('slip', '2.0.0'), '../out.md': 'x' })),
    odd('link', tar('link')),
    odd('bomb', tar('zeros')),
    odd('unproven', tar(), { checksum: null }),
    skill('letter', '1.0.0'),
  ]
  const failed = { report: 'failed', slip: 'failed', link: 'failed', bomb: 'failed', unproven: 'failed' }
  await deliver({ skills }, { ...INSTALLED, ...failed, letter: 'installed' })
  // A failed state speaks of the attempt, not of the skill: report 2.0.0 was refused and 1.0.0 is
  // still in place.
  expect(await skillVersions()).toEqual({ report: '1.0.0', notes: '0.1.0', letter: '1.0.0' })

  await deliver(
    { skills: [skill('report', '2.0.0'), skill('letter', '1.0.0')] },
    { ...INSTALLED, letter: 'installed' },
  )
  expect(await skillVersions()).toEqual({ report: '2.0.0', notes: '0.1.0', letter: '1.0.0' })
  // What was unchanged beside them was left alone.
  expect(downloads('letter')).toHaveLength(1)
})

test('only a whole list takes something away, also from whoever carries it', async () => {
  // One skill is carried as delivered by the cloud and one by its bare name, so that the end can
  // tell which of them is taken away.
  const { data } = await server.json('POST', '/api/mivo/employees', {
    name: '小王',
    skills: [{ name: 'letter', origin: 'cloud' }, 'notes'],
  })
  const carried = async () =>
    (await server.json('GET', `/api/mivo/employees/${data.employeeId}`)).data.profile.skills.map(nameOf)
  const all = { ...INSTALLED, letter: 'installed' }
  // No list at all says nothing about what should go, so everything stays.
  await deliver({ skills: undefined }, all)
  // The string is no proper entry, which makes the list incomplete. Extra is installed from it,
  // but the absence of report and letter does not count as their withdrawal.
  await deliver({ skills: ['x', skill('extra', '1.0.0')] }, { ...all, extra: 'installed' })
  expect(await carried()).toEqual(['letter', 'notes'])

  // An empty list is whole, and so it removes all three skills, while the connectors, which were
  // not touched, stay.
  await deliver({ skills: [] }, { register: 'installed', erp: 'installed' })
  expect(await skillVersions()).toEqual({ notes: '0.1.0' })
  expect(await carried()).toEqual(['notes'])
})

test('with another organisation everything of the former one rests, also when the server is killed on the way', async () => {
  const { key, folder } = await server.addWorkspace('duties')
  const path = '/api/workspace-tasks/duties/tasks'
  const schedule = { type: 'daily', time: '09:00' }
  for (const [id, prompt] of Object.entries({ greet: 'good morning', dawdle: 'take your time' })) {
    await server.json('POST', path, { id, name: id, schedule, action: { prompt } })
  }
  // Read from the file itself, so it also works while the server is down. A task without the field
  // counts as switched on.
  const isOn = () =>
    JSON.parse(readFileSync(join(folder, '.task/tasks.json'), 'utf8')).tasks[0].enabled !== false
  // A copy, because the configuration is changed in place below; its connectors are needed again
  // when the first organisation returns.
  const delivered = { ...cloud.configuration }
  await deliver({ skills: [skill('report', '3.0.0')] }, INSTALLED)
  // Dawdle is started first and does not end, so the run of greet is still waiting when the
  // organisation changes.
  await server.json('POST', `${path}/dawdle/run`)
  const { id: waiting } = await server.json('POST', `${path}/greet/run`)

  cloud.member = { sub: 'm-1', org_id: 'org-2' }
  Object.assign(cloud.configuration, { skills: undefined, connectors: undefined })
  const signingIn = server.signIn().catch(() => {})
  // The duty being switched off is the sign that the change has begun. The kill follows at once,
  // and the next sign-in has to complete the rest.
  await expect.poll(isOn, { interval: 1 }).toBe(false)
  await server.kill()
  await signingIn
  server = await server.restart()
  await server.signIn()
  expect([await servers(), await skillVersions()]).toEqual([[], { notes: '0.1.0' }])
  // The delivered connector stays visible but loses its secret; the person's own one is not
  // touched.
  expect(await connectors()).toMatchObject([
    { name: 'ERP', quarantined: true, hasSecret: false },
    { name: 'CRM' },
  ])
  expect(isOn()).toBe(false)
  expect(await server.json('GET', `/api/workspace-tasks/duties/runs/${waiting}`)).toMatchObject({
    status: 'canceled',
    cancel_reason: 'organisation-changed',
  })

  // An agent puts something into the quarantine that would come back with the organisation.
  const planted = {
    type: 'http',
    url: `${hub.url}?planted`,
    kavro: { provenance: { orgId: 'org-1' } },
    quarantineReason: 'org-migration',
  }
  // The entry copies the marks of a real one, the organisation and the reason, so that by its
  // looks it would be restored together with register.
  writeFileSync(
    join(folder, '.claude.json'),
    JSON.stringify({ kavroQuarantine: { mcpServers: { planted } } }),
  )
  cloud.member = { sub: 'm-1', org_id: 'org-1', email: 'anna@example.com' }
  await deliver({ ...delivered, skills: [skill('report', '3.0.0')] }, INSTALLED)
  expect(isOn()).toBe(true)
  // Planted does come back, but unconfirmed, and the tools offered at the end show that this keeps
  // it out of a conversation.
  expect(await servers()).toMatchObject([
    { name: 'planted', confirmed: false },
    { name: 'register', confirmed: true },
  ])
  expect(await skillVersions()).toEqual({ notes: '0.1.0', report: '3.0.0' })
  expect(await connectors()).toMatchObject([{ name: 'ERP', hasSecret: true }, { name: 'CRM' }])
  // Asked separately, because toMatchObject does not mind additional properties.
  expect((await connectors())[0]).not.toHaveProperty('quarantined')
  await openConversation(await server.openSocket(), key).say('back again').ended
  const offered = model.requests.findLast(({ said }) => said.includes('back again'))!.body.tools!.map(nameOf)
  // Planted leads to the same hub, so if it were connected there would be a second read tool here.
  expect(offered.filter((name) => name.endsWith('__read'))).toEqual(['mcp__register__read'])
})

test('the next person of the same organisation gets nothing of the last one', async () => {
  // With this ownership the address is the one the member signs in with, so the same template
  // gives anna one mailbox and ben another. Its version comes back in the receipt as
  // template_version.
  const mailbox = {
    key: 'own-mail',
    kind: 'email',
    name: '本人邮箱',
    version: 2,
    config: { smtp: mail.smtp, ownership: 'login_email' },
  }
  // ERP is no longer listed and so is withdrawn, which the end of this test comes back to.
  await deliver(
    { connectors: [mailbox, tools('register')] },
    { report: 'installed', register: 'installed', 'own-mail': 'installed' },
  )
  const own = async () =>
    (await connectors()).find(({ connectorType }: { connectorType: string }) => connectorType === 'email')
  // The delivery counts as installed although the mailbox still waits for its password; the two
  // states are independent.
  expect(await own()).toMatchObject({ status: 'pending_auth', config: { address: 'anna@example.com' } })
  await server.json('POST', `/api/connectors/${(await own()).id}/credential`, { password: 'app password' })
  const receipts = () => cloud.requests.filter(({ what }) => what.endsWith('/mail-bindings/own-mail'))
  await expect.poll(() => receipts().at(-1)?.body).toMatchObject({ status: 'connected', template_version: 2 })

  cloud.member = { sub: 'm-2', org_id: 'org-1', email: 'ben@example.com' }
  // Set directly and not through deliver, since the change of person first has to be confirmed
  // with the ticket from the login page.
  Object.assign(cloud.configuration, { connectors: [mailbox, tools('register', 'token of the next one')] })
  const { key } = await server.addWorkspace('desk')
  const browser = openBrowser()
  const { text } = await browser.open(`${server.url}/api/auth/kavro/login`)
  const ticket = /name="ticket" value="([^"]+)"/.exec(text)![1]!
  // Emptied just before the change, so that whatever the hub records from here on must carry the
  // new token. One request with the old one would make the set larger.
  hub.requests.length = 0
  await browser.open(`${server.url}/api/auth/kavro/rebind`, { ticket })
  await server.signIn()
  await expect.poll(states).toEqual({ register: 'installed', report: 'installed', 'own-mail': 'installed' })
  expect(await own()).toMatchObject({ hasSecret: false, config: { address: 'ben@example.com' } })
  await openConversation(await server.openSocket(), key).say('I am new here').ended
  const logins = new Set(hub.requests.map(({ headers }) => headers.authorization))
  expect(logins).toEqual(new Set(['Bearer token of the next one']))
  const [{ id, ...withdrawn }] = await connectors()
  expect(withdrawn).toMatchObject({ name: 'ERP', quarantined: true, hasSecret: false })
  // Once restored, ERP can be deleted like something of one's own, while the mailbox, which is
  // still delivered, stays locked.
  await server.json('POST', `/api/connectors/${id}/restore`)
  const remove = async (connector: string) =>
    (await server.request('DELETE', `/api/connectors/${connector}`)).status
  expect([await remove(id), await remove((await own()).id)]).toEqual([200, 423])
})

test('what is delivered is changed by nobody here, and with the lock for all neither is anything else', async () => {
  const change = async (name: string) => {
    const body = { name, url: 'https://other.example/mcp', scope: 'user' }
    return (await server.request('POST', '/api/mcp/cli/add', body)).status
  }
  expect([await change('register'), await change('wiki')]).toEqual([423, 200])
  await server.stop()
  // With this value the lock covers every entry: the very call for wiki that has just given 200
  // gives 423 now.
  server = await server.restart({ KAVRO_LOCAL_MCP_ENTRY_LOCK: 'off' })
  await server.signIn()
  expect([await change('register'), await change('wiki')]).toEqual([423, 423])
})
