import { createCipheriv, randomBytes } from 'node:crypto'
import Fastify from 'fastify'
import { afterEach, expect, test } from 'vitest'
import type { Variables } from '../../base/processes.ts'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { createCloud } from './index.ts'

let env: TestEnvironment
afterEach(() => env.end())

function begin(variables: Variables = {}) {
  env = createTestEnvironment(variables)
  const names: Record<string, string> = { 'org-1': ' Example Ltd ', 'org-2': 'org-2' }
  const getOrg = (orgId: string) => {
    if (!names[orgId]) throw new Error('the database is closed')
    return { name: names[orgId] }
  }
  return createCloud(env, { identity: { kavroDb: { getOrg } } })
}

function encipher(text: string, key: Buffer): string {
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  const cipherText = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return [
    'kavro-gcm:v1',
    ...[iv, cipher.getAuthTag(), cipherText].map((part) => part.toString('base64url')),
  ].join('.')
}

test('deciphers only what was sealed with its key', () => {
  const key = randomBytes(32)
  const cloud = begin({ KAVRO_ENC_KEY: key.toString('hex') })
  const sealed = encipher('密钥 sk', key)
  expect(cloud.decryptKavroSecret(sealed)).toBe('密钥 sk')
  expect(cloud.decryptKavroSecret(' ')).toBe('')
  const [version, iv, tag, cipherText] = sealed.split('.') as [string, string, string, string]
  const shortTag = Buffer.from(tag, 'base64url').subarray(0, 4).toString('base64url')
  const refused = [
    ...['plain', `kavro-gcm:v2.${iv}.${tag}.${cipherText}`, [version, iv, tag].join('.')],
    ...[[version, iv, shortTag, cipherText].join('.'), encipher('x', randomBytes(32))],
  ]
  for (const text of refused) expect(() => cloud.decryptKavroSecret(text)).toThrow()

  env.variables.KAVRO_ENC_KEY = 'k'.repeat(32)
  expect(cloud.decryptKavroSecret(encipher('text key', Buffer.from('k'.repeat(32))))).toBe('text key')
  env.variables.KAVRO_ENC_KEY = 'k'.repeat(31)
  expect(() => cloud.decryptKavroSecret(sealed)).toThrow(
    'KAVRO_ENC_KEY must be 32 bytes or 64 hex characters',
  )
  delete env.variables.KAVRO_ENC_KEY
  expect(() => cloud.decryptKavroSecret(sealed)).toThrow('KAVRO_ENC_KEY is required')
})

test('a session ends with the entitlements, but lives a minute', () => {
  const cloud = begin()
  const cap = (entitlementsExp: number | null) =>
    cloud.capKavroSessionExp({ ttlExp: 700, entitlementsExp, nowSec: 100 })
  expect([500, 900, null, 95].map(cap)).toEqual([500, 700, 700, 160])
})

test('a company has a name only when somebody gave it one', () => {
  const cloud = begin()
  const nameOf = (kavro_org_id: string, auth_mode = 'kavro-cloud') =>
    cloud.resolveOrgDisplayName({ auth_mode, kavro_org_id })
  expect(nameOf('org-1')).toBe('Example Ltd')
  expect([nameOf('org-1', 'local'), nameOf('org-2'), nameOf('unreadable')]).toEqual([null, null, null])
  expect(env.logged.join()).toContain('Resolve org display name failed:')
})

test('connectors are parted by kind, and mailbox secrets do not stay with them', () => {
  const cloud = begin()
  const mail = {
    key: 'm',
    kind: 'email',
    password: 'p',
    config: { host: 'h', password: 'p' },
    secrets: { p: 'p' },
  }
  expect(
    cloud.splitConnectorsByKind({
      connectors: [{ key: 'a', kind: 'MCP-remote' }, mail],
      mcp_presets: [{ id: 'a' }, { name: 'without a key' }, { name: 'without a key' }],
      connector_presets: [{ presetId: 'm' }, { key: 'b', kind: 'mcp' }, { key: 'c' }],
    }),
  ).toEqual({
    mcpPresets: [{ key: 'a', kind: 'MCP-remote' }, { name: 'without a key' }, { name: 'without a key' }],
    connectorPresets: [mail, { key: 'c' }],
  })
  expect(cloud.stripEmailConnectorSecrets(mail)).toEqual({
    ...{ key: 'm', kind: 'email', config: { host: 'h' }, secrets: {} },
  })
  const other = { kind: 'database', password: 'p' }
  expect(cloud.stripEmailConnectorSecrets(other)).toBe(other)
})

test("an organisation's members don't change what it configures", async () => {
  const cloud = begin()
  const app = Fastify()
  app.addHook('onRequest', async (request) => {
    request.user = { auth_mode: request.headers['x-mode'] } as typeof request.user
  })
  app.post('/change', { preHandler: cloud.requireLocalConfigMutable }, async () => ({ changed: true }))
  const change = async (mode: string) =>
    (await app.inject({ method: 'POST', url: '/change', headers: { 'x-mode': mode } })).json()
  expect(await change('local')).toEqual({ changed: true })
  expect(await change('kavro-cloud')).toEqual({
    success: false,
    error: '当前配置由 Kavro Cloud 企业模板统一下发，不能在本实例手动修改。',
  })
})

test('what would need the cloud says that there is none', async () => {
  const cloud = begin({ KAVRO_CLOUD_URL: ' ' })
  expect(cloud.isKavroOAuthConfigured()).toBe(false)
  await expect(cloud.exchangeCloudHandoff('code')).rejects.toMatchObject({ code: 'KAVRO_CLOUD_UNAVAILABLE' })
  env.variables.KAVRO_CLOUD_URL = 'https://cloud.example'
  expect(cloud.isKavroOAuthConfigured()).toBe(true)
})
