/*
 * Runs the connector store against real files in a system directory that createTestConnectors sets
 * up anew for each test. The tests work from both sides: they call the store's methods, and they
 * read or damage the files under connectors by hand to see what truly lies on disk. Passwords are
 * followed through change, removal, enciphering and setting aside, then come the audit trail and
 * the kept query results. Where a test needs another key or organisation, it changes env.variables
 * or held midway, and the running store has to notice.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestConnectors } from '../testConnectors.ts'

/**
 * Stores start with a key for enciphering; the mailbox test takes it away and later puts it back.
 */
const KEY = { KAVRO_ENC_KEY: 'k'.repeat(32) }

let given: ReturnType<typeof createTestConnectors>
beforeEach(() => {
  given = createTestConnectors(KEY)
})
afterEach(() => given.end())

const fileOf = (name: string) => join(given.env.paths.getSystemDir(), 'connectors', name)
const read = (name: string) => readFileSync(fileOf(name), 'utf8')
const database = { host: 'db', database: 'crm', username: 'u', password: 'first secret' }
/**
 * Goes through the record, so a right answer shows that the record's reference and the stored
 * password still belong together.
 */
const secretOf = async (id: string) => {
  const { connectors } = given
  return connectors.getSecret((await connectors.getInstance(id))!)
}

test('a password goes where it was entered for, and nowhere else', async () => {
  const { connectors } = given
  const { id } = await connectors.createDatabaseInstance({ ...database, policy: { mode: 'readonly' } })
  // Another database on the same host keeps the password; another host, further down, loses it.
  await connectors.updateDatabaseInstance(id, { name: 'CRM', config: { database: 'other' } })
  expect(await secretOf(id)).toBe('first secret')
  // The new password gets a new reference, and changeInstance removes the old one once the record
  // is saved. That is why the first password must be gone from the file.
  await connectors.updateDatabaseInstance(id, { config: { port: 6543 }, password: 'second secret' })
  expect(await secretOf(id)).toBe('second secret')
  expect(read('secrets.json')).not.toContain('first secret')

  // A new host without a password: the old one is dropped, while port 6543, the database and the
  // policy are merged over from before.
  expect(await connectors.updateDatabaseInstance(id, { config: { host: 'elsewhere' } })).toMatchObject({
    hasSecret: false,
    config: { host: 'elsewhere', port: 6543, database: 'other' },
    policy: { mode: 'readonly', allowInsert: false, allowDdl: false },
  })
  // Each password used here ends in the word secret, so in JSON its value would end in exactly
  // these characters. Names such as secretRef do not match.
  expect(read('secrets.json') + read('instances.json') + read('audit.jsonl')).not.toContain('secret"')
  // Gives the record a password again, so that the empty file below shows that deleting the
  // connector takes its password along.
  await connectors.updateDatabaseInstance(id, { password: 'third secret' })
  expect(await connectors.deleteInstance(id)).toBe(true)
  expect(JSON.parse(read('secrets.json'))).toEqual({})
})

test('another name of the same length is seen, although the file keeps its time', async () => {
  const { connectors } = given
  const { id } = await connectors.createDatabaseInstance({ ...database, name: 'one' })
  expect(await connectors.getInstance(id)).toMatchObject({ name: 'one' })
  const file = fileOf('instances.json')
  const { atime, mtime } = statSync(file)
  writeFileSync(file, read('instances.json').replace('"one"', '"two"'))
  // With length and time both unchanged, only the contents tell the two versions apart; a cache
  // that compared size and time would still answer 'one'.
  utimesSync(file, atime, mtime)
  expect(await connectors.getInstance(id)).toMatchObject({ name: 'two' })
})

test('what is damaged is refused, byte for byte', async () => {
  const { connectors } = given
  mkdirSync(fileOf(''), { recursive: true })
  // Two kinds of damage: JSON that breaks off, and sound JSON that is an object where a list
  // belongs. Neither may be taken for an empty list, or the next save would wipe out the records.
  for (const contents of ['[{"id":"conn_1"', '{"id":"conn_1"}']) {
    writeFileSync(fileOf('instances.json'), contents)
    await expect(connectors.createDatabaseInstance(database)).rejects.toThrow('damaged')
    await expect(connectors.listPublicInstances()).rejects.toThrow('damaged')
    expect(read('instances.json')).toBe(contents)
  }
})

test('all databases of a workspace go with it, also when nobody can read where they served', async () => {
  const { connectors, env } = given
  const place = { scope: 'workspace', workspacePath: join(env.root, 'sales') }
  for (const name of ['CRM', 'ERP']) await connectors.createDatabaseInstance({ ...database, ...place, name })
  const bindings = join(env.paths.getSystemDir(), 'capabilities', 'bindings.json')
  mkdirSync(dirname(bindings), { recursive: true })
  // Unreadable bindings must not keep the connectors and their passwords from being removed.
  writeFileSync(bindings, '[{"half')
  await env.departures.workspace.tell({ projectName: 'sales', folder: place.workspacePath, users: ['1'] })
  expect(await connectors.listInstances()).toEqual([])
  expect(JSON.parse(read('secrets.json'))).toEqual({})
})

test('mailbox passwords are enciphered as soon as there is a key, and left-over ones go', async () => {
  const { connectors, env } = given
  // Without the key the password first lands in secrets.json, which gives the migration something
  // to move.
  delete env.variables.KAVRO_ENC_KEY
  const mailbox = { address: 'a@example.com', providerType: 'gmail', password: 'mail secret' }
  const { id, config } = await connectors.createEmailInstance(mailbox)
  expect(config).toMatchObject({ providerType: 'gmail', imap: { port: 993 } })
  await expect(connectors.createEmailInstance(mailbox)).rejects.toThrow('只能配置一个全局服务邮箱账号')
  // Adds an entry that no record names. It has to go even in the run that is skipped for want of a
  // key, while the mailbox's own password stays.
  writeFileSync(fileOf('secrets.json'), JSON.stringify({ ...JSON.parse(read('secrets.json')), left: 'over' }))
  expect(await connectors.migrateEmailSecretsToEncryptedStore()).toEqual({
    migrated: 0,
    skipped: 'no_encryption_key',
  })
  expect(read('secrets.json')).toContain('mail secret')
  expect(read('secrets.json')).not.toContain('over')

  env.variables.KAVRO_ENC_KEY = KEY.KAVRO_ENC_KEY
  // The first run moves the one password; the second finds secretBackend 'kavro' on the record and
  // has nothing to do.
  expect(await connectors.migrateEmailSecretsToEncryptedStore()).toEqual({ migrated: 1 })
  expect(await connectors.migrateEmailSecretsToEncryptedStore()).toEqual({ migrated: 0 })
  // The copy in the file lost its record when the reference changed, so the removal of orphans
  // took it.
  expect(JSON.parse(read('secrets.json'))).toEqual({})
  expect(await secretOf(id)).toBe('mail secret')
  // A later status clears the code of the earlier error as well.
  await connectors.markEmailCredentialError(id, 'auth_failed')
  expect(await connectors.setStatus(id, 'connected')).not.toHaveProperty('lastErrorCode')

  // When the owner leaves, the record stays but no longer names a password.
  await env.departures.owner.tell({ orgId: null, sub: null })
  expect(await connectors.getInstance(id)).not.toHaveProperty('secretRef')
})

test('what was set aside is gone from everywhere but its file, and comes back without its password', async () => {
  const { connectors, held } = given
  const { id } = await connectors.createDatabaseInstance(database)
  const provenance = { orgId: 'old', sub: null, sourceKey: null, materializedBy: null, materializedAt: null }
  await connectors.setStatus(id, 'connected')
  await connectors.quarantineInstance(id, { stripSecret: false })
  // Setting it aside twice must not overwrite the remembered status: 'connected' has to come back,
  // not 'quarantined'.
  await connectors.quarantineInstance(id, { stripSecret: false, reason: 'again' })
  expect(await connectors.restoreInstance(id)).toMatchObject({ status: 'connected', hasSecret: true })

  // This time stripSecret keeps its default of true, so the password goes and the restored
  // connector can only be 'disconnected'.
  await connectors.quarantineInstance(id, { provenance })
  expect(await connectors.listPublicInstances()).toEqual([])
  expect(await connectors.isInstanceAvailableInWorkspace(id, '/w')).toBe(false)
  expect(await connectors.listPublicInstances({ includeQuarantined: true })).toMatchObject([
    { id, hasSecret: false },
  ])
  expect(await connectors.restoreInstance(id)).toMatchObject({
    status: 'disconnected',
    credentialsStripped: true,
  })

  // The organisation delivers it: only whoever delivers may change it, and nobody may use that of a former one.
  const delivery = { allowCloudManaged: true }
  await connectors.updateDatabaseInstance(id, { metadata: { source: 'kavro-cloud' } }, {}, delivery)
  await expect(connectors.updateDatabaseInstance(id, { name: 'x' })).rejects.toMatchObject({
    statusCode: 423,
  })
  await expect(connectors.deleteInstance(id)).rejects.toMatchObject({ statusCode: 423 })
  // While a migration is pending, the stamp 'old' is compared with the bound organisation: 'new'
  // hides the connector, 'old' shows it again.
  held.isMigrating = true
  held.orgId = 'new'
  expect(await connectors.listPublicInstances()).toEqual([])
  held.orgId = 'old'
  expect(await connectors.listPublicInstances()).toHaveLength(1)
})

test('a mailbox that was set aside takes no password, and comes back only where no other has its place', async () => {
  const { connectors } = given
  const mailbox = { config: { kind: 'personal', providerType: 'gmail', address: 'a@example.com' } }
  const { id } = await connectors.createEmailInstance(mailbox)
  await connectors.quarantineInstance(id)
  await expect(connectors.authorizeMailbox(id, { password: 'p' })).rejects.toThrow('已被停用')

  // A mailbox that is set aside does not hold its place, so a second one of the same kind may be
  // created.
  const other = await connectors.createEmailInstance(mailbox)
  await expect(connectors.restoreInstance(id)).rejects.toThrow('只能绑定一个')
  // An update with revive is the other way back, and it has to meet the same refusal as
  // restoreInstance.
  const delivery = { allowCloudManaged: true, revive: true }
  await expect(connectors.updateEmailInstance(id, {}, {}, delivery)).rejects.toThrow('只能绑定一个')
  await connectors.deleteInstance(other.id)
  expect(await connectors.restoreInstance(id)).toMatchObject({ id, status: 'disconnected' })
})

test('a torn line of the audit trail costs only that line', async () => {
  const { connectors } = given
  await connectors.appendAuditEvent({ action: 'one' })
  // The torn piece has no line end, so the next event must not be glued to it and lost too.
  writeFileSync(fileOf('audit.jsonl'), `${read('audit.jsonl')}{"action":"to`)
  await connectors.appendAuditEvent({ action: 'two' })
  expect(await connectors.listAuditEvents()).toMatchObject([{ action: 'two' }, { action: 'one' }])
})

test('results are kept as long as there is room for them', async () => {
  const { connectors } = given
  mkdirSync(fileOf(''), { recursive: true })
  writeFileSync(fileOf('query-results.json'), '{"torn')
  const result = (queryId: string, size: number) => ({ queryId, rows: [{ a: 'x'.repeat(size) }] }) as never
  // Two results of 6,000,000 characters fit, three do not, so the oldest, 'a', has to give way.
  // Saving is not awaited, hence the polling.
  for (const id of ['a', 'b', 'c']) connectors.saveQueryResult(result(id, 6_000_000))
  await expect.poll(() => connectors.getQueryResult('a')).toBeNull()
  connectors.saveQueryResult(result('d', 1))
  // Closing writes out what is still pending; only then can the file be compared.
  await given.env.closing.closeAll()
  expect(Object.keys(JSON.parse(read('query-results.json')))).toEqual(['b', 'c', 'd'])
  // The torn file from the start was kept as a copy with 'damaged' in its name, its contents
  // unchanged.
  const [copy] = readdirSync(fileOf('')).filter((name) => name.includes('damaged'))
  expect(read(copy!)).toBe('{"torn')
  expect((await connectors.getQueryResult('c'))?.rows[0]?.a).toHaveLength(6_000_000)
})
