/*
 * Runs the file store on real files, the keychain store against a small script named `security`
 * that is put first on the PATH, and the layer above them while a key changes in the middle of a
 * read. The tests look past the answers at what is left on disk: file modes, copies of damaged
 * files, the arguments the script was given and the lines logged. Each test has to assign the
 * shared `env` before using it, because the hook ends whatever environment it holds.
 */
import { chmod, mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterEach, describe, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { secretRefOf } from './providerEntry.ts'
import { createProviderSecrets } from './providerSecrets.ts'
import { createFileSecretStore, createKeychainSecretStore } from './secretStores.ts'

let env: TestEnvironment
afterEach(() => env.end())

describe('the file store', () => {
  // The mask drops the bits for the file type, so a plain file's 0o100600 reads as '600'.
  const modeOf = async (path: string) => ((await stat(path)).mode & 0o777).toString(8)

  test('keeps every secret of overlapping writes, for its owner only', async () => {
    env = createTestEnvironment()
    const path = join(env.root, 'private', 'secrets.json')
    const store = createFileSecretStore(env, path)
    // The three writes start together. Each must build on the record as it is when its turn comes;
    // working from an earlier read, the last would drop the other names.
    await Promise.all(['a', 'b', 'c'].map((name) => store.setSecret(name, `secret of ${name}`)))
    await store.deleteSecret('b')
    expect(await Promise.all(['a', 'b', 'c'].map(store.getSecret))).toEqual([
      'secret of a',
      null,
      'secret of c',
    ])
    expect([await modeOf(dirname(path)), await modeOf(path)]).toEqual(['700', '600'])

    // Deleting an unknown name makes the store's change answer undefined, which must write
    // nothing: the inode stays the same. The mode is loosened first to show that the next real
    // write brings back 600.
    await chmod(path, 0o644)
    const before = await stat(path)
    await store.deleteSecret('never stored')
    expect((await stat(path)).ino).toBe(before.ino)
    await store.setSecret('a', 'changed')
    expect(await modeOf(path)).toBe('600')
  })

  test('never replaces secrets that it could not read', async () => {
    env = createTestEnvironment()
    const damaged = join(env.root, 'damaged.json')
    await writeFile(damaged, '{"a": "precious", ')
    const store = createFileSecretStore(env, damaged)
    // A reader gets null for the cut-off JSON, but the write that follows must first set the old
    // text aside, under a name that begins with `damaged.json.`.
    expect(await store.getSecret('a')).toBeNull()
    await store.setSecret('b', 'new')
    const copy = (await readdir(env.root)).find((name) => name.startsWith('damaged.json.'))
    expect(await readFile(join(env.root, copy!), 'utf8')).toContain('precious')

    // A directory can't be read as a file at all, which differs from damaged text: there is
    // nothing to set aside, so the write has to fail.
    const unreadable = join(env.root, 'unreadable.json')
    await mkdir(unreadable)
    await expect(createFileSecretStore(env, unreadable).setSecret('a', 'new')).rejects.toThrow('EISDIR')
  })
})

describe('the keychain store', () => {
  /** Keeps one file an item, named after its service and account, and fails as the real tool does. */
  const TOOL = `#!${process.execPath}
const { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } = require('node:fs')
const home = process.env.HOME
appendFileSync(home + '/arguments', process.argv.slice(2).join(' ') + '\\n')
const words = (line) => [...line.matchAll(/"((?:\\\\.|[^"\\\\])*)"/g)].map(([, word]) => word.replace(/\\\\(.)/g, '$1'))
const [command, ...args] = process.argv[2] === '-i' ? words(readFileSync(0, 'utf8')) : process.argv.slice(2)
const valueOf = (name) => args[args.indexOf(name) + 1]
const item = home + '/' + valueOf('-s') + '-' + valueOf('-a')
const fail = (code, words) => { console.error(words); process.exit(code) }
if (existsSync(home + '/locked')) fail(36, 'User interaction is not allowed: ' + valueOf('-w'))
if (command === 'add-generic-password') writeFileSync(item, valueOf('-w'))
else if (!existsSync(item)) fail(44, 'The item could not be found.')
else if (command === 'find-generic-password') console.log(readFileSync(item, 'utf8'))
else rmSync(item)
`

  async function keychain() {
    env = createTestEnvironment()
    const home = env.variables.HOME!
    await mkdir(home)
    await writeFile(join(home, 'security'), TOOL, { mode: 0o755 })
    // The script's folder comes first, so it is found before a real `security` on a Mac.
    env.variables.PATH = `${home}:${env.variables.PATH}`
    return { home, store: createKeychainSecretStore(env) }
  }

  test('keeps each secret as an item of its own', async () => {
    const { home, store } = await keychain()
    expect(await store.getSecret('ref')).toBeNull()
    // The reference is trimmed, hence the item `KavroTembry-ref`. The quote in the value is
    // escaped for the tool's input line, and `$(id)` arrives unchanged because no shell reads it.
    await store.setSecret(' ref ', 'se"cret $(id)')
    expect(await readFile(join(home, 'KavroTembry-ref'), 'utf8')).toBe('se"cret $(id)')
    expect(await store.getSecret('ref')).toBe('se"cret $(id)')
    // Which everybody on the machine can read.
    expect(await readFile(join(home, 'arguments'), 'utf8')).not.toContain('cret')
    await store.deleteSecret('ref')
    // The second time the script exits with 44 and "could not be found", which the store takes for
    // success.
    await store.deleteSecret('ref')
    expect(await store.hasSecret('ref')).toBe(false)
    expect(await store.getSecret(' ')).toBeNull()
    await expect(store.setSecret(' ', 'x')).rejects.toThrow('secretRef is required')
  })

  test('tells why a write failed without telling the secret', async () => {
    const { home, store } = await keychain()
    // While this file exists the script exits with 36 and repeats the password in its message, so
    // the store has to mask it before passing the reason on.
    await writeFile(join(home, 'locked'), '')
    const refused = await store.setSecret('ref', 'sk-precious').catch((error: unknown) => error)
    // Now the tool can't even be started, which takes the other path to an error: there only the
    // code, ENOENT, is told.
    env.variables.PATH = join(home, 'nowhere')
    const missing = await store.setSecret('ref', 'sk-precious').catch((error: unknown) => error)
    expect(String(refused)).toContain('User interaction is not allowed')
    expect(String(missing)).toContain('ENOENT')
    for (const error of [refused, missing]) {
      // Spreading the error also logs its own fields, not just its message. A `cause` would bring
      // the first failure along with whatever it holds.
      env.log.error('failed', error, { ...(error as Error) })
      expect((error as Error).cause).toBeUndefined()
    }
    expect(env.logged.join()).not.toContain('precious')
  })
})

test('a token that is replaced while it is being read is not remembered as the old one', async () => {
  env = createTestEnvironment({ KAVRO_SECRET_STORE: 'file' })
  let now = 0
  const secrets = createProviderSecrets(env, { now: () => now })
  const provider = { id: 'p', baseUrl: 'https://p.example' }
  const entry = { ...provider, secretRef: secretRefOf(provider) }
  const put = (token: string) =>
    secrets.changeKeys(
      async () => null,
      async (keys) => keys.set(entry.secretRef, token),
    )
  await put('old')
  const store = secrets.getSecretStore()
  // Reads 'old' and then replaces the key before handing the value over, so the caller receives a
  // value that is already out of date.
  const slow = {
    ...store,
    async getSecret(ref: string) {
      const value = await store.getSecret(ref)
      await put('new')
      return value
    },
  }
  expect(await secrets.getProviderSecret(entry, slow)).toBe('old')
  expect(await secrets.getProviderSecret(entry)).toBe('new')

  // Written past `changeKeys`, so nothing tells the memory: 'new' is still answered until the
  // test's clock has moved on by five minutes.
  await store.setSecret(entry.secretRef, 'changed by another program')
  expect(await secrets.getProviderSecret(entry)).toBe('new')
  now += 5 * 60_000
  expect(await secrets.getProviderSecret(entry)).toBe('changed by another program')
})
