/*
 * Runs the takeover of an older mailbox against real JSON files in a test environment. Before each
 * test a settings record with an address and a password in the file store are written, so
 * `migrate` has all it needs to make a connector. The tests then read back the settings, the
 * secrets and the connectors.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { writeJsonFileAtomic } from '../../../base/files/atomicFile.ts'
import { createFileSecretStore } from '../../../host/settings/secretStores.ts'
import { createTestConnectors } from '../../connectors/testConnectors.ts'
import { createLegacyMailbox } from './legacyMailbox.ts'

/**
 * The settings record below has no `auth`, so the lookup falls back to this default reference.
 */
const SECRET = 'secret://email/default/password'

let test: ReturnType<typeof createTestConnectors>
let legacy: ReturnType<typeof createLegacyMailbox>
let secretsFile: string
const settingsFile = () => join(test.env.paths.getSorvaneDir(), 'app-settings.json')
const readSettings = () => JSON.parse(readFileSync(settingsFile(), 'utf8'))
const migrate = () => legacy.migrateLegacyEmailSettingsToConnector()

beforeEach(async () => {
  test = createTestConnectors()
  const { env, connectors, held } = test
  // Asked on macOS alone; a file takes its place, so the tests leave the real keychain untouched.
  const keychain = createFileSecretStore(env, join(env.root, 'keychain.json'))
  legacy = createLegacyMailbox(env, {
    connectors,
    identity: { isMigrationPending: () => held.isMigrating },
    settings: {
      createFileSecretStore: (path) => createFileSecretStore(env, path),
      createKeychainSecretStore: () => keychain,
    },
  })
  secretsFile = join(env.paths.getSorvaneDir(), 'secrets', 'email.json')
  const runtime = { enabled: true, checkInterval: 5000 }
  const email = { providerType: 'gmail', address: 'desk@gmail.com', label: 'Desk', runtime }
  await writeJsonFileAtomic(settingsFile(), { version: 1, agent: { providerMode: 'custom' }, email })
  await writeJsonFileAtomic(secretsFile, { [SECRET]: 'app password' })
})
afterEach(() => test.end())

it('makes a connector of the mailbox of an older format, once', async () => {
  const { connectors } = test
  // Without a password nothing is noted as done, so a later attempt can still succeed.
  await writeJsonFileAtomic(secretsFile, {})
  expect(await migrate()).toBe(false)
  await writeJsonFileAtomic(secretsFile, { [SECRET]: 'app password' })
  // The calls run in turn: the second finds `migratedAt` and returns false.
  expect(await Promise.all([migrate(), migrate()])).toEqual([true, false])
  const found = await connectors.resolveEmailConnectorConfig()
  expect(found).toMatchObject({
    address: 'desk@gmail.com',
    imap: { host: 'imap.gmail.com' },
    runtime: { enabled: true, checkInterval: 5000 },
    password: 'app password',
    configured: true,
  })
  expect(readFileSync(secretsFile, 'utf8')).not.toContain('app password')
  expect(readSettings()).toMatchObject({ agent: { providerMode: 'custom' }, email: { label: 'Desk' } })

  // Its owner removes it for good, also where a kill came before the note.
  const { email, ...others } = readSettings()
  // `JSON.stringify` drops the undefined `migratedAt`, which gives the state between making the
  // connector and noting it.
  writeFileSync(settingsFile(), JSON.stringify({ ...others, email: { ...email, migratedAt: undefined } }))
  await writeJsonFileAtomic(secretsFile, { [SECRET]: 'app password' })
  expect(await migrate()).toBe(false)
  // The call before has written the note again, so the removed mailbox stays away.
  await connectors.deleteInstance(found!.connectorInstanceId)
  expect(await migrate()).toBe(false)
  expect(await connectors.listInstances()).toEqual([])
})

it('leaves it to nobody who has the installation later', async () => {
  await legacy.forgetLegacy()
  expect(await migrate()).toBe(false)
  expect(readFileSync(secretsFile, 'utf8')).not.toContain('app password')
})
