import { randomBytes } from 'node:crypto'
import Fastify from 'fastify'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createCloudSecrets } from './cloudSecrets.ts'
import { createTestCloud, type TestCloud } from './testCloud.ts'

let t: TestCloud
beforeEach(async () => {
  t = await createTestCloud()
})
afterEach(() => t.env.end())

test('deciphers only what was sealed with its key', () => {
  const key = randomBytes(32)
  const variables: Record<string, string> = { KAVRO_ENC_KEY: key.toString('hex') }
  const { encryptKavroSecret, decryptKavroSecret } = createCloudSecrets(variables)
  const sealed = encryptKavroSecret('密钥 sk')
  expect(sealed).toMatch(/^kavro-gcm:v1(\.[\w-]+){3}$/)
  expect(encryptKavroSecret('密钥 sk')).not.toBe(sealed)
  expect([decryptKavroSecret(sealed), decryptKavroSecret(' ')]).toEqual(['密钥 sk', ''])
  const [version, iv, tag, cipherText] = sealed.split('.') as [string, string, string, string]
  const shortTag = Buffer.from(tag, 'base64url').subarray(0, 4).toString('base64url')
  const ofAnother = createCloudSecrets({ KAVRO_ENC_KEY: 'k'.repeat(32) }).encryptKavroSecret('x')
  const refused = [
    ...['plain', `kavro-gcm:v2.${iv}.${tag}.${cipherText}`, [version, iv, tag].join('.')],
    ...[[version, iv, shortTag, cipherText].join('.'), ofAnother],
  ]
  for (const text of refused) expect(() => decryptKavroSecret(text)).toThrow()

  variables.KAVRO_ENC_KEY = 'k'.repeat(32)
  expect(decryptKavroSecret(ofAnother)).toBe('x')
  variables.KAVRO_ENC_KEY = 'k'.repeat(31)
  expect(() => decryptKavroSecret(sealed)).toThrow('KAVRO_ENC_KEY must be 32 bytes or 64 hex characters')
})

test('a session ends with the entitlements, but lives a minute', () => {
  const cap = (entitlementsExp: number | null) =>
    t.cloud.capKavroSessionExp({ ttlExp: 700, entitlementsExp, nowSec: 100 })
  expect([500, 900, null, 95].map(cap)).toEqual([500, 700, 700, 160])
})

test('a company has a name only when somebody gave it one', () => {
  t.kavroDb.upsertOrg('org-1', { company_name: ' Example Ltd ' })
  t.kavroDb.upsertOrg('org-2', {})
  const nameOf = (kavro_org_id: string, auth_mode = 'kavro-cloud') =>
    t.cloud.resolveOrgDisplayName({ auth_mode, kavro_org_id })
  expect(nameOf('org-1')).toBe('Example Ltd')
  expect([nameOf('org-1', 'local'), nameOf('org-2'), nameOf('org-3')]).toEqual([null, null, null])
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
    ...{ key: 'm', kind: 'email', config: { host: 'h' }, secrets: {} },
  })
  const other = { kind: 'database', password: 'p' }
  expect(t.cloud.stripEmailConnectorSecrets(other)).toBe(other)
})

test("an organisation's members don't change what it configures", async () => {
  const app = Fastify()
  app.addHook('onRequest', async (request) => {
    request.user = { auth_mode: request.headers['x-mode'] } as typeof request.user
  })
  app.post('/change', { preHandler: t.cloud.requireLocalConfigMutable }, async () => ({ changed: true }))
  const change = async (mode: string) =>
    (await app.inject({ method: 'POST', url: '/change', headers: { 'x-mode': mode } })).json()
  expect(await change('local')).toEqual({ changed: true })
  expect(await change('kavro-cloud')).toEqual({
    success: false,
    error: '当前配置由 Kavro Cloud 企业模板统一下发，不能在本实例手动修改。',
  })
})
