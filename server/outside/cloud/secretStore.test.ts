/*
 * Runs the secret store as the test cloud exposes it, against a real file on disk. Before each
 * test a cloud is created and somebody signs in, so the store starts out with a bound person, and
 * `file` points at its JSON file. The tests go from references and placeholders, over the binding
 * of a secret to one server, to what stays on disk when the organisation or the person changes.
 * The last one damages the file and then spoils the key, in that order.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestCloud, type TestCloud } from './testCloud.ts'

let t: TestCloud
let file: string
beforeEach(async () => {
  t = await createTestCloud()
  await t.signIn()
  file = join(t.env.paths.getSorvaneDir(), 'kavro-secrets.json')
})
afterEach(() => t.env.end())

const refOf = (id: string, orgId = 'org-1') =>
  t.cloud.buildKavroSecretRef({ orgId, kind: 'mcp', id, field: 'authorization' })

test('names of other scripts keep their secrets apart', async () => {
  // Both Chinese names become "--" once their letters are replaced, so only the digest behind it
  // keeps them apart. ' crm ' is trimmed first and ends up with the same reference as 'crm'.
  const servers = ['财务', '人事', 'crm', ' crm '].map((id) => refOf(id))
  expect(servers.slice(2)).toEqual(['kavro:org-1:mcp:crm:authorization', 'kavro:org-1:mcp:crm:authorization'])
  // Three writes at once to one file: each builds on what is stored, so if they didn't take turns,
  // a later one would drop an earlier secret.
  await Promise.all(servers.slice(0, 3).map((ref, i) => t.cloud.setKavroSecret(ref, `secret ${i}`)))
  const kept = await Promise.all(servers.slice(0, 3).map((ref) => t.cloud.getKavroSecret(ref)))
  expect(kept).toEqual(['secret 0', 'secret 1', 'secret 2'])
  for (const ref of servers) expect(t.cloud.buildKavroSecretPlaceholder(ref)).toBe(`\${kavro-secret:${ref}}`)
  // The brace would close the placeholder early, so the reference could not be read back out of
  // it.
  expect(() => t.cloud.buildKavroSecretPlaceholder('a}b')).toThrow('Invalid Kavro secret ref: a}b')
  expect(() => refOf(' ')).toThrow('Kavro secret ref requires orgId / kind / id / field')

  // Deleting a reference that isn't there has to succeed quietly.
  await Promise.all([t.cloud.deleteKavroSecret(servers[0]!), t.cloud.deleteKavroSecret('never there')])
  expect(await t.cloud.getKavroSecret(servers[0]!)).toBeNull()
  expect(await t.cloud.getKavroSecret(servers[1]!)).toBe('secret 1')
})

test('a delivered secret goes to the address that it was delivered for, and nowhere else', async () => {
  // The capitals matter: parsing the address lowercases its host, so the secret sealed here opens
  // for crm.example below.
  const crm = { cloudManaged: true, url: 'https://CRM.example/mcp' }
  const program = { cloudManaged: true, command: join(t.env.root, 'bin/crm'), args: ['--stdio'] }
  const [bearer, key, password] = ['bearer', 'key', 'password'].map((id) => refOf(id)) as [
    string,
    string,
    string,
  ]
  await t.cloud.setKavroSecret(bearer, 'Bearer hush', crm)
  await t.cloud.setKavroSecret(key, 'hush', program)
  await t.cloud.setKavroSecret(password, 'hush')
  // Authorization is a placeholder with blanks around it, which are trimmed before matching. Note
  // has text in front of its placeholder, so it has to come through unchanged.
  const resolve = (server: object, ref = bearer) =>
    t.cloud.resolveKavroSecretPlaceholders(
      { Authorization: ` \${kavro-secret:${ref}} `, Accept: '*/*', Note: `see \${kavro-secret:${ref}}` },
      { mcpServer: 'crm', server },
    )
  const rest = { Accept: '*/*', Note: expect.stringMatching(/^see \$/) }
  expect(resolve({ ...crm, url: 'https://crm.example/mcp' })).toEqual({
    Authorization: 'Bearer hush',
    ...rest,
  })
  expect(resolve(program, key)).toEqual({ Authorization: 'hush', ...rest })
  // One reason each: not delivered by the cloud, another host, an address that can't be parsed,
  // other arguments, sealed for a program, sealed for no server, and a name that plain objects
  // inherit, which must not pass for a stored secret.
  const strangers: [server: object, ref?: string][] = [
    [{ ...crm, cloudManaged: false }],
    [{ ...crm, url: 'https://elsewhere.example/mcp' }],
    [{ ...crm, url: 'no address' }],
    [{ ...program, args: ['--print-environment'] }, key],
    [crm, key],
    [crm, password],
    [crm, 'constructor'],
  ]
  for (const [server, ref] of strangers) expect(resolve(server, ref)).toEqual(rest)
  // One warning for each of the seven strangers, and none for the two servers that got their
  // secret.
  expect(t.env.logged.filter((line) => line.includes('crm goes without its Authorization'))).toHaveLength(7)
  expect(t.env.logged.join()).not.toContain('hush')
})

test('secrets are never on disk in clear, and belong to nobody else after a release', async () => {
  await t.cloud.setKavroSecret(refOf('crm'), 'a delivered secret', { url: 'https://crm.example' })
  await t.cloud.setKavroSecret('mailbox-1', 'a mailbox password')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  // Latin-1 turns every byte into one character, so files that aren't text can be searched as
  // well.
  const texts = readdirSync(t.env.root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
  // References are stored in clear. Finding one shows that the search has reached the store;
  // otherwise the empty result below would prove nothing.
  expect(texts.some((text) => text.includes('mailbox-1'))).toBe(true)
  expect(texts.filter((text) => /a delivered secret|a mailbox password/.test(text))).toEqual([])

  // The same person in another organisation keeps what is their own.
  t.scripted.member = { sub: 'm-1', org_id: 'org-2' }
  // What goes is chosen by the start of the reference, here "kavro:org-1:". 'mailbox-1' has no
  // such start and stays.
  await t.signIn()
  expect(await t.cloud.getKavroSecret(refOf('crm'))).toBeNull()
  expect(await t.cloud.getKavroSecret('mailbox-1')).toBe('a mailbox password')

  // Now the person changes too, so the whole file goes, and the release names the former member
  // with the organisation they had last, org-2.
  await t.takeOver({ sub: 'm-2', org_id: 'org-2' })
  expect(t.identity.resolveBoundIdentity()).toMatchObject({ sub: 'm-2' })
  expect([existsSync(file), t.released]).toEqual([false, [{ sub: 'm-1', orgId: 'org-2' }]])
})

test('a damaged store is said to be damaged and stays, without a key nothing is kept', async () => {
  writeFileSync(file, '{"mailbox-1": ')
  await expect(t.cloud.getKavroSecret('mailbox-1')).rejects.toMatchObject({ code: 'STATE_FILE_DAMAGED' })
  await expect(t.cloud.setKavroSecret('x', 'y')).rejects.toMatchObject({ code: 'STATE_FILE_DAMAGED' })
  // The refused write must not have replaced the damaged content, which may still be of use to
  // somebody.
  expect(readFileSync(file, 'utf8')).toBe('{"mailbox-1": ')

  expect(t.cloud.canUseEncryptedSecretStore()).toBe(true)
  t.env.variables.KAVRO_ENC_KEY = 'short'
  expect(t.cloud.canUseEncryptedSecretStore()).toBe(false)
  // The file is still damaged here, yet the complaint is about the key: a secret is sealed before
  // the file is opened.
  await expect(t.cloud.setKavroSecret('x', 'y')).rejects.toThrow('KAVRO_ENC_KEY must be')
})
