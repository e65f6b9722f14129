/*
 * Runs fetch, pull, push, publish and the routes that manage remotes against a remote that asks
 * for a login. Before each test a new workspace with one commit and a new remote are made, and the
 * helpers read both at the moment they are called. A test adds the remote through its route, lets
 * the two sides drift apart where needed, and then checks the answer together with what lies on
 * disk, in git's configuration and in the remote's list of logins.
 */
import { existsSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestGit, type TestGit } from '../testGit.ts'
import { startTestRemote, type TestRemote } from '../testRemote.ts'

/**
 * The slash, the quote and the unfinished percent escape all have a meaning in addresses or in
 * quoted text. Pasted somewhere without escaping, the token would arrive changed and the
 * comparison of logins would fail.
 */
const TOKEN = "to/ken'%1"
const askedForNothing = expect.stringContaining('Authentication failed')
let it: TestGit
let remote: TestRemote

beforeEach(async () => {
  it = await createTestGit()
  // The token is the user name and the password is empty, which is why the logins further down
  // read as the token followed by a bare colon.
  remote = await startTestRemote({ username: TOKEN, password: '' })
  // Has to come before init, whose first commit takes this file in. The push test later finds that
  // commit on the remote as "Initial commit".
  it.write({ 'a.txt': 'one\n' })
  await it.post('init')
})
afterEach(async () => {
  await remote.end()
  await it.end()
})

const addRemote = (credential: string, url = remote.url) =>
  it.post('add-remote', { name: 'origin', url, authType: 'token', credential })

/** Everything that a secret must never reach. */
function traces(...answers: unknown[]): string {
  // With --show-origin the list covers the configuration files git reads, not just the
  // repository's own. JSON leaves the slash, quote and percent of the token as they are, so a
  // plain text search would find it.
  const config = it.run('.', 'config', '--list', '--show-origin')
  return JSON.stringify([answers, it.env.logged, config])
}

test('commits go to a remote that wants a token, and others come back', async () => {
  // The person's own store would be given the token.
  const kept = join(it.home, 'kept')
  it.run('.', 'config', '--global', 'credential.helper', `store --file=${kept}`)
  expect(await addRemote(TOKEN)).toMatchObject({ status: 200, hasAuth: true })
  // Taken after the remote was added, so a difference later can only come from the fetch. The
  // login travels with that one git call and must not stay behind in the configuration.
  const before = it.run('.', 'config', '--list')
  const first = await it.post('fetch')
  expect(first).toMatchObject({ status: 200, remoteName: 'origin' })
  expect(it.run('.', 'config', '--list')).toBe(before)

  // The first push has no upstream yet and sets one. The pull below depends on it, as it refuses a
  // branch without a tracking branch.
  expect(await it.post('push')).toMatchObject({ status: 200, remoteName: 'origin', branch: 'main' })
  expect(remote.git('log', '--format=%s')).toBe('Initial commit\n')
  // Makes a commit on the remote without a working tree: same content as main, with main as its
  // parent. Once main points to it, the remote is one commit ahead and the pull is a fast-forward.
  const theirs = remote.git('commit-tree', '-p', 'main', '-m', 'theirs', 'main^{tree}').trim()
  remote.git('update-ref', 'refs/heads/main', theirs)
  expect(await it.post('pull')).toMatchObject({
    status: 200,
    output: expect.stringContaining('Fast-forward'),
  })
  expect(await it.get('remote-status')).toMatchObject({ isUpToDate: true, remoteBranch: 'origin/main' })

  // Compared as a set, because the number of requests git makes does not matter, only that no
  // other login was ever sent.
  expect(new Set(remote.logins)).toEqual(new Set([`${TOKEN}:`]))
  expect(traces(first)).not.toContain(TOKEN)
  // The store helper writes its file when git tells it to keep a login, so a missing file shows
  // that it was never told.
  expect(existsSync(kept)).toBe(false)
})

test('a token that is refused shows nowhere', async () => {
  await addRemote('wrong-token')
  const answer = await it.post('fetch')
  expect(answer).toEqual({ status: 500, error: 'Fetch failed', details: askedForNothing })
  // Exactly one entry: a refused token is not tried again.
  expect(remote.logins).toEqual(['wrong-token:'])
  expect(traces(answer)).not.toContain('wrong-token')
})

test('without a saved credential git fails instead of waiting for somebody', async () => {
  await it.post('add-remote', { name: 'origin', url: remote.url })
  expect(await it.post('fetch')).toMatchObject({ status: 500, details: askedForNothing })
  // The list of known publish failures has no entry for a refused sign-in, so the general title is
  // expected here.
  expect(await it.post('publish', { branch: 'main' })).toMatchObject({ error: 'Publish failed' })
  expect(await it.post('publish', { branch: 'other' })).toMatchObject({
    status: 400,
    error: 'Branch mismatch. Current branch is main, but trying to publish other',
  })
})

test('what was changed on both sides is not merged half way', async () => {
  await addRemote(TOKEN)
  await it.post('push')
  it.write({ 'a.txt': 'theirs\n' })
  await it.post('commit', { message: 'theirs', files: ['a.txt'] })
  await it.post('push')
  // Takes main back to the commit both sides share, while the remote keeps "theirs". The commit of
  // "ours" then makes the two histories diverge in the same line.
  it.run('.', 'reset', '-q', '--hard', 'HEAD~1')
  it.write({ 'a.txt': 'ours\n' })
  await it.post('commit', { message: 'ours', files: ['a.txt'] })

  expect(await it.post('push')).toMatchObject({ status: 500, error: 'Push rejected' })
  expect(await it.post('publish', { branch: 'main' })).toMatchObject({ status: 500 })
  expect(await it.post('pull')).toMatchObject({ status: 500, error: 'Pull stopped' })
  // The merge did start and met a conflict. The text without marks and the empty status show that
  // it was taken back completely.
  expect(it.read('a.txt')).toBe('ours\n')
  expect(it.run('.', 'status', '--porcelain')).toBe('')
  // A merge that the user has begun is the user's own.
  expect(() => it.run('.', 'merge', 'origin/main')).toThrow()
  // Refused before anything is fetched. Otherwise the pull would take this merge for its own and
  // abort it.
  expect(await it.post('pull')).toMatchObject({ status: 400 })
  expect(await it.post('discard', { file: 'a.txt' })).toMatchObject({ status: 400 })
  expect(it.read('a.txt')).toContain('=======')

  // Ends the merge and drops "ours" as well, so origin/main is now a plain fast-forward. Only the
  // unsaved text stands in the way, and git refuses before a merge begins.
  it.run('.', 'reset', '-q', '--hard', 'HEAD~1')
  it.write({ 'a.txt': 'unsaved\n' })
  expect(await it.post('pull')).toMatchObject({ details: expect.stringContaining('would be overwritten') })
  expect(it.read('a.txt')).toBe('unsaved\n')
})

test('a remote that never answers is given up', async () => {
  // Git gives up a transfer that stays below its speed limit for this many seconds, so one second
  // keeps the wait short.
  it.env.variables.GIT_HTTP_LOW_SPEED_TIME = '1'
  // Closing a server only stops new connections. The open ones are kept here to be destroyed at
  // the end, or they would hold it open.
  const sockets: Socket[] = []
  const silent = createServer((socket) => sockets.push(socket))
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => silent.listen(0, '127.0.0.1', resolve))
  const { port } = silent.address() as { port: number }
  const url = `http://127.0.0.1:${port}/a.git`
  try {
    await it.post('add-remote', { name: 'origin', url })
    expect(await it.post('fetch')).toMatchObject({
      status: 500,
      details: expect.stringContaining('too slow'),
    })
    expect(await it.post('clone-new-project', { url, projectName: 'never' })).toMatchObject({ status: 500 })
    expect(existsSync(join(it.env.root, 'never'))).toBe(false)
  } finally {
    for (const socket of sockets) socket.destroy()
    silent.close()
  }
})

test('remotes are added, tested, listed and removed together with what is saved for them', async () => {
  expect(await addRemote(TOKEN)).toMatchObject({ status: 200 })
  expect(await addRemote('another')).toMatchObject({ error: 'Remote already exists' })
  // An ext:: address makes git run the command that follows it, so it is refused before git gets
  // to see it.
  expect(await it.post('add-remote', { name: 'x', url: 'ext::sh -c id' })).toMatchObject({
    error: 'Failed to add remote',
    details: 'Invalid remote URL',
  })
  expect(await it.get('remotes')).toMatchObject({
    remotes: [{ name: 'origin', fetch: remote.url, push: remote.url }],
  })
  // Works only with the first token, so the refused second add has not replaced what was saved.
  expect(await it.post('test-remote', { name: 'origin' })).toMatchObject({ success: true })
  // What is saved never goes to an address that the request names.
  expect(await it.post('test-remote', { url: remote.url })).toMatchObject({ success: false })
  // Somebody may have added one by hand, with its login in the address.
  it.run('.', 'remote', 'add', 'own', remote.url.replace('//', `//${encodeURIComponent(TOKEN)}:@`))
  const { remotes } = await it.get('remotes')
  expect(remotes[1]).toEqual({ name: 'own', fetch: remote.url, push: remote.url })
  // The address alone failed above. Together with the name of a remote that has this address, the
  // login in git's configuration is used.
  expect(await it.post('test-remote', { name: 'own', url: remote.url })).toMatchObject({ success: true })
  it.run('.', 'remote', 'remove', 'own')
  const { credentials } = await it.get('credentials')
  expect(credentials).toMatchObject([{ remoteName: 'origin', hasCredential: true }])
  expect(JSON.stringify(credentials)).not.toContain(TOKEN)

  expect(await it.post('use-ssh', { name: 'origin' })).toMatchObject({ status: 400 })
  // The same request was just refused for the local test address. With a host that has a known SSH
  // form, the address is rewritten.
  it.run('.', 'remote', 'set-url', 'origin', 'https://github.com/team/app')
  expect(await it.post('use-ssh', { name: 'origin' })).toMatchObject({ url: 'git@github.com:team/app.git' })
  expect(await it.post('remove-remote', { name: 'origin' })).toMatchObject({ status: 200 })
  expect((await it.get('credentials')).credentials).toEqual([])
  expect(await it.post('push')).toMatchObject({ status: 400, error: expect.stringContaining('No remote') })
})
