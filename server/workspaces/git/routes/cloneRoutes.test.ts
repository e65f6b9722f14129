/*
 * Runs both clone routes against a local test remote that asks for a login, and checks which files
 * end up in the workspace and which survive there. The races are made real: tests wait until the
 * remote has seen a login, then act while the clone is still under way. The last test calls
 * `replaceEmptyRepository` directly, to move files between two disks.
 */
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { replaceEmptyRepository } from '../repositories/replaceEmptyRepository.ts'
import { createTestGit, type TestGit } from '../testGit.ts'
import { startTestRemote, type TestRemote } from '../testRemote.ts'

/**
 * The `@` and the space would break an address if left as they are; encoded they become `%40` and
 * `%20`.
 */
const login = { authType: 'userpass', username: "o'brien@host", credential: 'pass word' }
let it: TestGit
let remote: TestRemote

beforeEach(async () => {
  it = await createTestGit()
  remote = await startTestRemote({ username: login.username, password: login.credential })
  // The commit is put together from git's low-level commands, without a work tree. All its files
  // share one empty blob, so a file that came from the clone reads as empty text.
  const blob = remote.git('hash-object', '-w', '/dev/null').trim()
  remote.git('update-index', '--add', '--cacheinfo', `100644,${blob},README.md`)
  // Nobody who clones it shall do its duties.
  for (const path of ['src/a.js', '.task/tasks.json']) {
    remote.git('update-index', '--add', '--cacheinfo', `100644,${blob},${path}`)
  }
  const commit = remote.git('commit-tree', '-m', 'theirs', remote.git('write-tree').trim()).trim()
  remote.git('update-ref', 'refs/heads/main', commit)
})
afterEach(async () => {
  await remote.end()
  await it.end()
})

test('a clone becomes a workspace of its own', async () => {
  // The person's own means, not what the system keeps.
  const secret = `${encodeURIComponent(login.username)}:${encodeURIComponent(login.credential)}`
  // Git's `store` helper reads the login from this file, as the request carries none.
  writeFileSync(join(it.home, '.git-credentials'), `https://${secret}@${remote.host}\n`)
  it.run('.', 'config', '--global', 'credential.helper', 'store')
  const clone = (projectName: string, url = remote.url) => it.post('clone-new-project', { url, projectName })
  const folder = join(it.env.root, 'app')
  const cloning = clone('app')
  // A login at the remote shows that the clone has begun, which makes the next check meaningful.
  await expect.poll(() => remote.logins, { interval: 1 }).not.toEqual([])
  // A kill would leave half a workspace, whose name nobody could use again.
  expect(existsSync(folder)).toBe(false)
  expect(await cloning).toMatchObject({ status: 200, projectPath: folder, projectName: 'app' })
  // `.task` is in the commit but must not arrive in the workspace.
  expect(readdirSync(folder).sort()).toEqual(['.git', 'README.md', 'src'])
  // `.git` is a file that points to the repository, which lies in the system's folder.
  expect(readFileSync(join(folder, '.git'), 'utf8')).toBe('gitdir: ../.system/projects/app/git\n')

  expect(await clone('app')).toEqual({ status: 400, error: 'Project directory already exists' })
  // The first name leads out of the home folder, the second into a subfolder of it; both are
  // refused before anything is cloned.
  expect(await clone('../outside')).toMatchObject({
    error: 'Clone failed',
    details: 'Invalid repository path',
  })
  expect(await clone('.system/x')).toMatchObject({ status: 500, details: 'Invalid repository path' })
  expect(await clone('b', '-x')).toMatchObject({ error: 'Clone failed', details: 'Invalid remote URL' })
  expect(await clone('b', `https://${remote.host}/none.git`)).toMatchObject({ error: 'Repository not found' })
  expect(existsSync(join(it.env.root, 'b'))).toBe(false)
})

test('a clone moves into a workspace that has nothing to lose', async () => {
  const clone = () => it.post('clone', { url: remote.url, ...login })
  // One file of each kind: `README.md` may be replaced, `src` blocks the clone's folder of that
  // name, and `notes.md` has no counterpart in the clone.
  it.write({ 'README.md': 'made for the workspace', src: 'in the way', 'notes.md': 'mine' })
  it.run('.', 'init', '-q')
  expect(await clone()).toMatchObject({ status: 500, error: 'The workspace already has src' })
  // The refusal comes before the protecting step, so nothing was recorded for it.
  expect(it.protectedBefore).toEqual([])

  it.write({ src: null })
  expect(await clone()).toMatchObject({ status: 200 })
  expect(it.protectedBefore).toEqual(['auto pre-clone'])
  expect([it.read('README.md'), it.read('src/a.js'), it.read('notes.md')]).toEqual(['', '', 'mine'])
  expect(await it.get('status')).toMatchObject({ branch: 'main', untracked: ['notes.md'] })
  // This request brings no login, so it depends on the one saved by the clone.
  expect(await it.post('fetch')).toMatchObject({ status: 200 })
  expect(readdirSync(it.env.paths.getProjectStateDir(it.project))).toEqual(['git'])
  expect(await clone()).toMatchObject({ status: 400, error: expect.stringContaining('already has commits') })
})

test('whoever is quicker than a clone keeps what they have', async () => {
  it.run('.', 'init', '-q')
  // The workspace is still empty when the clone starts. The commit arrives during the transfer, so
  // only the second check for commits can notice it.
  const cloning = it.post('clone', { url: remote.url, ...login })
  await expect.poll(() => remote.logins, { interval: 1 }).not.toEqual([])
  it.run('.', 'commit', '--allow-empty', '-qm', 'mine')
  expect(await cloning).toMatchObject({ status: 400, error: expect.stringContaining('already has commits') })
  expect(it.run('.', 'log', '--format=%s')).toBe('mine\n')

  const cloneAnew = () => it.post('clone-new-project', { url: remote.url, projectName: 'app', ...login })
  // Three clones compete for one folder: one wins, and the others are told that it exists.
  const answers = await Promise.all([cloneAnew(), cloneAnew(), cloneAnew()])
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 400, 400])
  expect(it.run('../app', 'log', '--format=%s')).toBe('theirs\n')
})

test.runIf(existsSync('/dev/shm'))('also into a workspace on another disk', async () => {
  // Where `/dev/shm` is a file system of its own, `rename` fails with `EXDEV` and `move` has to
  // copy.
  const folder = mkdtempSync('/dev/shm/workspace-test-')
  try {
    it.write({ 'clone/.git/HEAD': 'ref', 'clone/README.md': 'theirs', 'clone/link': { link: 'README.md' } })
    writeFileSync(join(folder, 'README.md'), 'made for the workspace')
    await replaceEmptyRepository(folder, join(it.folder, 'clone'), () => true)
    expect(readdirSync(folder)).toEqual(['.git', 'README.md', 'link'])
    // The link must keep its relative target. A plain `cp` would rewrite it to an absolute path
    // into the source folder.
    expect([readlinkSync(join(folder, 'link')), readFileSync(join(folder, 'link'), 'utf8')]).toEqual([
      'README.md',
      'theirs',
    ])
  } finally {
    rmSync(folder, { recursive: true })
  }
})
