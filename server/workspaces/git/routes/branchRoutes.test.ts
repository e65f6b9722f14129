/*
 * Drives the branch routes against a real repository with one committed file, `notes`. Remote
 * branches are faked by writing refs directly, so listing and counting need no remote. The last
 * test sets traps in the git settings and checks that looking at branches and remotes springs none
 * of them.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestGit, type TestGit } from '../testGit.ts'

let it: TestGit

beforeEach(async () => {
  it = await createTestGit()
  it.write({ notes: 'one\n' })
  await it.post('init')
})
afterEach(() => it.end())

test('branches are listed, made and changed without a file losing anything', async () => {
  for (const ref of ['origin/main', 'origin/dev', 'upstream/feature']) {
    it.run('.', 'update-ref', `refs/remotes/${ref}`, 'HEAD')
  }
  it.run('.', 'symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/remotes/origin/main')
  // `origin/main` merges with the local `main`, `origin/dev` loses its prefix, and `origin/HEAD`
  // is left out. A branch of another remote keeps its full name.
  expect(await it.get('branches')).toMatchObject({ branches: ['main', 'dev', 'remotes/upstream/feature'] })

  it.write({ notes: 'unsaved\n' })
  // No branch is called `notes`, but a file is; git must not take the name for a path and restore
  // that file.
  expect(await it.post('checkout', { branch: 'notes' })).toMatchObject({ status: 500 })
  expect(it.read('notes')).toBe('unsaved\n')
  expect(await it.post('create-branch', { branch: 'draft/one' })).toMatchObject({ status: 200 })
  expect(await it.post('checkout', { branch: 'main' })).toMatchObject({ status: 200 })
  expect(await it.post('checkout', { branch: '-f' })).toMatchObject({ error: 'Invalid branch name' })
  // Without a current branch the list must not gain an entry for the detached state.
  it.run('.', 'checkout', '-q', '--detach')
  expect((await it.get('branches')).branches).toEqual([
    'draft/one',
    'main',
    'dev',
    'remotes/upstream/feature',
  ])
  expect((await it.get('status')).branch).toBe('HEAD')
})

test('a branch knows how it stands against the one that it follows', async () => {
  const standing = () => it.get('remote-status')
  expect(await standing()).toMatchObject({ hasRemote: false, hasUpstream: false, remoteName: null })
  it.run('.', 'remote', 'add', 'team', 'https://host/a.git')
  expect(await standing()).toMatchObject({ hasRemote: true, hasUpstream: false, remoteName: 'team' })
  it.run('.', 'remote', 'add', 'origin', 'https://host/b.git')
  expect(await standing()).toMatchObject({ remoteName: 'origin' })

  // `team/main` keeps the commit `theirs`, while `main` steps back by one and gains two of its
  // own: ahead 2, behind 1.
  it.run('.', 'commit', '--allow-empty', '-qm', 'theirs')
  it.run('.', 'update-ref', 'refs/remotes/team/main', 'HEAD')
  it.run('.', 'reset', '-q', '--hard', 'HEAD~1')
  it.run('.', 'commit', '--allow-empty', '-qm', 'ours')
  it.run('.', 'commit', '--allow-empty', '-qm', 'ours too')
  expect(await it.post('set-upstream', { remote: 'team', branch: 'main' })).toMatchObject({ status: 200 })
  expect(await standing()).toEqual({
    status: 200,
    hasRemote: true,
    hasUpstream: true,
    branch: 'main',
    remoteBranch: 'team/main',
    remoteName: 'team',
    ahead: 2,
    behind: 1,
    isUpToDate: false,
  })
})

test('a look at branches and remotes starts nothing that a repository calls the way to its remote', async () => {
  // An `ext::` address makes git run the command in it, so the file `trap` appears as soon as git
  // contacts this remote.
  const trap = join(it.env.root, 'trap')
  const program = `ext::touch ${trap}`
  const settings = {
    'protocol.ext.allow': 'always',
    'remote.origin.url': program,
    'remote.origin.fetch': '+refs/heads/*:refs/remotes/origin/*',
    'remote.origin.promisor': 'true',
    'branch.main.remote': 'origin',
    'branch.main.merge': 'refs/heads/main',
    [`url.${program}.insteadOf`]: 'https://localhost/',
  }
  const gitDir = it.run('.', 'rev-parse', '--absolute-git-dir').trim()
  // The ref points to an object that does not exist. With a promisor remote, git would try to
  // fetch such an object merely on reading it.
  writeFileSync(join(gitDir, 'packed-refs'), `${'1'.repeat(40)} refs/remotes/origin/main\n`)
  // Git searches upwards for a repository, so the folder above gets the same settings, for
  // commands that run outside the workspace's own.
  it.run('..', 'init', '-q')
  for (const folder of ['.', '..']) {
    for (const [name, value] of Object.entries(settings)) it.run(folder, 'config', name, value)
  }
  await it.get('remote-status')
  await it.post('test-remote', { url: 'https://localhost/' })
  expect(existsSync(trap)).toBe(false)
})
