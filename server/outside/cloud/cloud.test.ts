/*
 * Checks the smaller rules of the cloud's side: sealed secrets, the length of sessions, company
 * names, the sorting of connectors and the lock on delivered settings. Most are called directly on
 * a fresh test cloud. The secrets get variables of their own, and the lock is tried through a
 * small web server, because it works as handlers in front of routes.
 */
import { randomBytes } from 'node:crypto'
import Fastify from 'fastify'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { answerErrors } from '../../base/http/errorAnswers.ts'
import { createCloudSecrets } from './cloudSecrets.ts'
import { createTestCloud, type TestCloud } from './testCloud.ts'

let t: TestCloud
beforeEach(async () => {
  t = await createTestCloud()
})
afterEach(() => t.env.end())

test('deciphers only what was sealed with its key', () => {
  const key = randomBytes(32)
  // Kept as an object that can change: the key is read at each call, so the assignments further
  // down take effect on the functions already made.
  const variables: Record<string, string> = { KAVRO_ENC_KEY: key.toString('hex') }
  const { encryptKavroSecret, decryptKavroSecret } = createCloudSecrets(variables)
  const sealed = encryptKavroSecret('密钥 sk')
  expect(sealed).toMatch(/^kavro-gcm:v1(\.[\w-]+){3}$/)
  // A new random initialisation vector goes into each sealing, so equal texts look different.
  expect(encryptKavroSecret('密钥 sk')).not.toBe(sealed)
  expect([decryptKavroSecret(sealed), decryptKavroSecret(' ')]).toEqual(['密钥 sk', ''])
  // The prefix ends with a dot, so splitting leaves "kavro-gcm:v1" in front of the three parts.
  const [version, iv, tag, cipherText] = sealed.split('.') as [string, string, string, string]
  // Four of the 16 bytes. A shortened tag would be easier to hit by chance, so it must be refused
  // even though its bytes are right.
  const shortTag = Buffer.from(tag, 'base64url').subarray(0, 4).toString('base64url')
  const ofAnother = createCloudSecrets({ KAVRO_ENC_KEY: 'k'.repeat(32) }).encryptKavroSecret('x')
  // In order: no prefix, another version, a missing part, a short tag, and a text sealed with
  // another key.
  const refused = [
    ...['plain', `kavro-gcm:v2.${iv}.${tag}.${cipherText}`, [version, iv, tag].join('.')],
    ...[[version, iv, shortTag, cipherText].join('.'), ofAnother],
  ]
  for (const text of refused) expect(() => decryptKavroSecret(text)).toThrow()

  variables.KAVRO_ENC_KEY = 'k'.repeat(32)
  expect(decryptKavroSecret(ofAnother)).toBe('x')
  // One byte short of the 32 that a key in plain characters needs.
  variables.KAVRO_ENC_KEY = 'k'.repeat(31)
  expect(() => decryptKavroSecret(sealed)).toThrow('KAVRO_ENC_KEY must be 32 bytes or 64 hex characters')
})

test('a session ends with the entitlements, but lives a minute', () => {
  const cap = (entitlementsExp: number | null) =>
    t.cloud.capKavroSessionExp({ ttlExp: 700, entitlementsExp, nowSec: 100 })
  // With now at 100 and the usual end at 700, the earlier end wins: 500 stays and 900 becomes 700.
  // Without an end of the entitlements 700 holds, and 95, already past, becomes 100 + 60 = 160.
  expect([500, 900, null, 95].map(cap)).toEqual([500, 700, 700, 160])
})

test('a company has a name only when somebody gave it one', () => {
  t.kavroDb.upsertOrg('org-1', { company_name: ' Example Ltd ' })
  t.kavroDb.upsertOrg('org-2', {})
  const nameOf = (kavro_org_id: string, auth_mode = 'kavro-cloud') =>
    t.cloud.resolveOrgDisplayName({ auth_mode, kavro_org_id })
  expect(nameOf('org-1')).toBe('Example Ltd')
  // A local account, an organisation without a name and an unknown one get no name.
  expect([nameOf('org-1', 'local'), nameOf('org-2'), nameOf('org-3')]).toEqual([null, null, null])
  // Makes the lookup itself fail: the caller still gets null, and the reason goes to the log.
  t.accounts.db.exec('DROP TABLE kavro_orgs')
  expect(nameOf('org-1')).toBeNull()
  expect(t.env.logged.join()).toContain('Resolve org display name failed:')
})

test('connectors are parted by kind, and mailbox secrets do not stay with them', () => {
  const mail = {
    key: 'm',
    kind: 'email',
    password: 'p',
    config: { host: 'h', password: 'p' },
    secrets: { p: 'p' },
  }
  // "MCP-remote" counts as MCP despite its capitals. Presets whose key is already taken by a
  // connector drop out, here `a` and `m`, while those without a key are kept even when alike. The
  // MCP entry `b` among the connector presets lands in neither list.
  expect(
    t.cloud.splitConnectorsByKind({
      connectors: [{ key: 'a', kind: 'MCP-remote' }, mail],
      mcp_presets: [{ id: 'a' }, { name: 'without a key' }, { name: 'without a key' }],
      connector_presets: [{ presetId: 'm' }, { key: 'b', kind: 'mcp' }, { key: 'c' }],
    }),
  ).toEqual({
    mcpPresets: [{ key: 'a', kind: 'MCP-remote' }, { name: 'without a key' }, { name: 'without a key' }],
    connectorPresets: [mail, { key: 'c' }],
  })
  expect(t.cloud.stripEmailConnectorSecrets(mail)).toEqual({
    key: 'm',
    kind: 'email',
    config: { host: 'h' },
    secrets: {},
  })
  const other = { kind: 'database', password: 'p' }
  // The very same object comes back for other kinds, password included.
  expect(t.cloud.stripEmailConnectorSecrets(other)).toBe(other)
})

test("an organisation's members change entries of their own, and nothing that it configures", async () => {
  const { id } = await t.signIn()
  const member = t.accounts.userDb.getUserById(id)!
  const app = Fastify()
  answerErrors(app, 'settings', t.env.log)
  // The header chooses per request whether the same member counts as a local account.
  app.addHook('onRequest', async (request) => {
    request.user = request.headers.local ? { ...member, auth_mode: 'local' } : member
  })
  app.post('/all', { preHandler: t.cloud.requireLocalConfigMutable }, async () => 'changed')
  // Two checks in turn: the handler in front decides whether the member may change entries at all,
  // then the body shows whether this one was delivered.
  app.post('/entry', { preHandler: t.cloud.requireMutableEntry }, async ({ body }) => {
    t.cloud.assertBindingMutable(body as object)
    return 'changed'
  })
  const change = async (url: string, payload = {}, headers = {}) => {
    const { statusCode, body } = await app.inject({ method: 'POST', url, payload, headers })
    return [statusCode, statusCode === 200 ? body : JSON.parse(body).error]
  }
  const locked = '当前配置由 Kavro Cloud 企业模板统一下发，不能在本实例手动修改。'
  const [own, delivered] = [
    { id: 'own', source: 'manual' },
    { id: 'crm', source: 'kavro-cloud' },
  ]
  expect(await change('/all')).toEqual([423, locked])
  expect(await change('/all', {}, { local: 'yes' })).toEqual([200, 'changed'])
  expect(await change('/entry', own)).toEqual([200, 'changed'])
  expect(await change('/entry', delivered)).toEqual([423, `${locked}（crm）`])

  // Spaces and capitals do not matter. With the lock per entry off, own entries are refused too,
  // and the message lacks "crm" because the refusal no longer depends on the entry.
  t.env.variables.KAVRO_LOCAL_MCP_ENTRY_LOCK = ' Off '
  expect([await change('/entry', own), await change('/entry', delivered)]).toEqual([
    [423, locked],
    [423, locked],
  ])
  expect(await change('/entry', own, { local: 'yes' })).toEqual([200, 'changed'])
})
