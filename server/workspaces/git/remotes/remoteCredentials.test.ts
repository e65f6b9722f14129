import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openingsBehindWall } from '../../../base/files/openPlaces.ts'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createAskpass } from './askpass.ts'
import { convertHttpsToSsh } from './hostingServices.ts'
import { takeLoginOut } from './loginInAddress.ts'
import { createRemoteCredentials } from './remoteCredentials.ts'
import { resolveRemoteAuth } from './remoteLogins.ts'

let env: TestEnvironment
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(() => env.end())

const token = { authType: 'token', username: null, credential: '秘密 token' }
const keyPath = () => join(env.paths.getSorvaneDir(), '.credential-key')

test('a secret comes back after a restart, and lies nowhere in the clear', async () => {
  await createRemoteCredentials(env).saveRemoteCredential('p', 'origin', 'https://host/a', token)
  expect(readFileSync(keyPath(), 'utf8')).toMatch(/^[0-9a-f]{64}$/)
  expect(statSync(keyPath()).mode & 0o777).toBe(0o600)
  const file = join(env.paths.getSorvaneDir(), 'git-credentials.db')
  env.databases.close(file)
  expect(readFileSync(file).includes('秘密')).toBe(false)

  const restarted = createRemoteCredentials(env)
  expect(await restarted.getRemoteCredential('p', 'origin')).toMatchObject({ ...token, remoteName: 'origin' })
  expect(await restarted.getRemoteCredential('q', 'origin')).toBeNull()

  // The key is never written over, whatever has happened to it.
  writeFileSync(keyPath(), 'damaged')
  const damaged = createRemoteCredentials(env)
  expect(await damaged.getRemoteCredential('p', 'origin')).toMatchObject({ credential: null })
  expect(readFileSync(keyPath(), 'utf8')).toBe('damaged')
})

test('a remote has one entry, found by its address however that is written', async () => {
  const store = createRemoteCredentials(env)
  await store.saveRemoteCredential('p', 'origin', 'https://host/a.git', token)
  const [first] = await store.getProjectCredentials('p')
  await store.saveRemoteCredential('p', 'origin', 'https://Host/b', { ...token, credential: '' })
  await store.saveRemoteCredential('p', 'fork', 'https://host/b.git', token)
  expect(await store.getProjectCredentials('p')).toMatchObject([
    { remoteName: 'fork', hasCredential: true },
    { id: first!.id, remoteUrl: 'https://Host/b', hasCredential: false },
  ])
  const nameOf = async (url: string) => (await store.getCredentialByUrl('p', url))?.remoteName
  expect(await nameOf('https://host/b.git')).toBe('fork')
  expect(await nameOf('https://HOST/b.git')).toBe('origin')
  expect(await nameOf('https://host/b.git/')).toBeUndefined()
})

test.each([
  ['https://host/a.git', token, { username: token.credential, password: '' }],
  ['https://Gitee.com/a.git', token, { username: 'oauth2', password: token.credential }],
  ['https://gitee.com/a.git', { ...token, username: 'ada' }, { username: 'ada', password: token.credential }],
  ['https://host/a', { ...token, authType: 'userpass', username: 'ada' }, { username: 'ada' }],
  ['http://host/a.git', token, null],
  ['https://host/a.git', { ...token, authType: 'ssh' }, null],
  ['https://[host/a.git', token, null],
  ['https://host/a.git', null, null],
])('%s with %j', (url, saved, expected) => {
  const login = resolveRemoteAuth(env.variables, url, saved)
  if (expected) expect(login).toMatchObject(expected)
  else expect(login).toBeNull()
})

test('git finds its answers behind the wall, too', async () => {
  const login = { url: 'https://host/a.git', username: 'ada', password: 'x' }
  const { GIT_ASKPASS: program } = await createAskpass(env)(login)
  const open = openingsBehindWall(null).map(({ place }) => join(env.root, place))
  expect(open).toContain(program)
})

test('only the questions of the remote itself are answered', async () => {
  const answersFor = async (url: string, ...questions: string[]) => {
    const variables = await createAskpass(env)({ url, username: 'to/ken', password: '' })
    const answers: (string | null)[] = []
    for (const question of questions) {
      const { code, stdout } = await env.processes.run(variables.GIT_ASKPASS!, [question], { variables })
      answers.push(code === 0 ? stdout.toString() : null)
    }
    return answers
  }
  expect(
    await answersFor(
      'https://host:8443/a.git',
      "Username for 'https://host:8443': ",
      "Password for 'https://to/ken@host:8443': ",
      "Password for 'https://to%2Fken@host:8443/a.git': ",
      "Username for 'https://host': ",
      "Username for 'https://evil/host:8443': ",
      "Username for 'http://host:8443': ",
    ),
  ).toEqual(['to/ken\n', '\n', '\n', null, null, null])
  // Git doesn't ask for a name that it has, so the token has to be the password.
  expect(await answersFor('https://ada@host/a.git', "Password for 'https://ada@host': ")).toEqual([
    'to/ken\n',
  ])
})

test.each([
  ['https://github.com/ada/app', 'git@github.com:ada/app.git'],
  ['https://github.com/ada/app.git', 'git@github.com:ada/app.git'],
  ['https://gitlab.com/group/sub/app.git', 'git@gitlab.com:group/sub/app.git'],
  ['https://github.com/ada', 'https://github.com/ada'],
  ['https://host/ada/app', 'https://host/ada/app'],
])('%s is reached with a key as %s', (url, expected) => {
  expect(convertHttpsToSsh({}, url)).toBe(expected)
})

test.each([
  [
    'https://o%27brien:p%40ss%3A1@host:8443/a.git',
    null,
    { authType: 'userpass', username: "o'brien", credential: 'p@ss:1' },
  ],
  [
    'https://ghp:x-oauth-basic@host:8443/a.git',
    null,
    { authType: 'token', username: null, credential: 'ghp' },
  ],
  [
    'https://ghp:@host:8443/a.git',
    { ...token, authType: 'none' },
    { authType: 'token', username: null, credential: 'ghp' },
  ],
  ['https://bo:old@host:8443/a.git', token, token],
])('the login in %s is kept beside it', (url, given, credential) => {
  expect(takeLoginOut(url, given)).toEqual({ address: 'https://host:8443/a.git', credential })
})

test.each(['https://bo@host/a.git', 'https://host/a:b@c.git', 'http://bo:pw@host/a.git', 'git@host:a/b.git'])(
  '%s stays as it is',
  (address) => expect(takeLoginOut(address, null)).toEqual({ address, credential: null }),
)
