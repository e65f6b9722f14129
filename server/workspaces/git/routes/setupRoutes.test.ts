/*
 * Tests how repositories are made, taken over and found again, with requests to the routes and git
 * commands run directly in the same folders. What lies in a workspace as `.git` is a small file
 * that points to a folder among the project's state, and that folder names its work tree in turn.
 * Several tests rename, copy or break one end of this pair and expect the next request to set it
 * right. The last two cover the project analysis and the SSH status. Each test has its own
 * workspace, made before it and ended after it.
 */
import { chmodSync, chownSync, cpSync, lstatSync, mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestGit, type TestGit } from '../testGit.ts'

let it: TestGit

beforeEach(async () => {
  it = await createTestGit()
})
afterEach(() => it.end())

const stateDir = () => it.env.paths.getProjectStateDir(it.project)
/**
 * Git follows a `.git` file to the folder that it names, so this tells where a repository really
 * lies.
 */
const gitDirOf = (path: string) => it.run(path, 'rev-parse', '--absolute-git-dir').trim()
const historyOf = (path: string) => it.run(path, 'log', '--format=%s').trim().split('\n')

test('an empty workspace becomes a repository whose inside lies elsewhere', async () => {
  // An earlier try found the disk full.
  it.write({ '.git': '' })
  // The address is a plain path, which doesn't become a remote; the requests succeed all the same,
  // and the list of remotes stays empty.
  const click = () => it.post('init', { withRemote: true, remoteUrl: '/local/path' })
  const answer = { status: 200, withRemote: true, remoteUrl: '/local/path' }
  // The three requests run at the same time on one folder, and the later ones must accept the
  // repository that the first has made.
  expect(await Promise.all([click(), click(), click()])).toMatchObject([answer, answer, answer])
  expect(await it.get('status')).toMatchObject({ branch: 'main', untracked: [] })
  expect(await it.get('remotes')).toMatchObject({ remotes: [] })
  // The pointer is relative, while the way back in `core.worktree` is an absolute path.
  expect(it.read('.git')).toMatch(/^gitdir: \.\.\/\.system\/projects\/[^/]+\/git\n$/)
  expect(gitDirOf('.')).toBe(join(stateDir(), 'git'))
  expect(it.run('.', 'config', 'core.worktree')).toBe(`${it.folder}\n`)
})

test('what the system keeps in a workspace is in no commit', async () => {
  it.write({ 'a.md': '', '.claude.json': 'a key', '.task/tasks.db': '', '.workspace/service.json': 'a code' })
  it.write({ '.claude/agents/a.md': '', '.claude/settings.local.json': 'a key' })
  it.run('.', 'init', '-q')
  // The user's own pattern has to survive `init`. It ends without a line break, so whatever is
  // added after it must start on a new line, or `b.tmp` would turn up among the files.
  writeFileSync(join(it.folder, '.git/info/exclude'), '*.tmp')
  await it.post('init')
  // Written after `init`, so they are kept out by lasting rules and not merely left out of the
  // first commit.
  it.write({ 'b.tmp': '', '.kavro/x': '' })
  it.run('.', 'add', '--all')
  expect(it.run('.', 'ls-files')).toBe('.claude/agents/a.md\na.md\n')
})

// Only the administrator can give a folder to another user. Git refuses to work in a repository
// whose folder belongs to somebody else unless told otherwise, so each of these requests would
// fail without such a permission.
test.runIf(process.getuid?.() === 0)('the administrator works in a folder of somebody else', async () => {
  it.write({ 'a.md': 'a' })
  chownSync(it.folder, 1234, 1234)
  expect(await it.post('init')).toMatchObject({ status: 200 })
  it.write({ 'a.md': 'b' })
  expect(await it.get('status')).toMatchObject({ branch: 'main', modified: ['a.md'] })
  await it.post('add-remote', { name: 'origin', url: 'https://host/a.git' })
  expect(await it.get('remotes')).toMatchObject({ remotes: [{ name: 'origin' }] })
})

test('repositories in a workspace are kept apart and found', async () => {
  // The first two paths become the same name when the slash is replaced by a dash. The other two
  // look like repositories but lie in folders that the search passes over.
  it.write({ 'docs/site/x': '', 'docs-site/x': '', 'node_modules/x/.git/HEAD': '', '.hidden/.git/HEAD': '' })
  for (const repoPath of ['', 'docs/site', 'docs-site']) await it.post('init', { repoPath })
  expect(gitDirOf('docs/site')).toBe(join(stateDir(), 'git-repos', 'docs-site'))
  // `docs/site` came first and has the name `docs-site`, so the folder really called that must be
  // given another.
  expect(gitDirOf('docs-site')).not.toBe(gitDirOf('docs/site'))
  expect((await it.get('repositories')).repos).toEqual([
    { relativePath: '.', displayName: '项目根目录' },
    { relativePath: 'docs-site', displayName: 'docs-site' },
    { relativePath: 'docs/site', displayName: 'docs/site' },
  ])
})

test('a repository that is there already is taken over with its history and its changes', async () => {
  it.write({ 'a.md': 'a', 'sub/b.md': 'b' })
  for (const path of ['.', 'sub']) {
    it.run(path, 'init', '-q')
    it.run(path, 'add', '*.md')
    it.run(path, 'commit', '-qm', 'mine')
  }
  // Git doesn't clone submodules from local paths by default, hence the setting for this one
  // command.
  it.run('.', '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', './sub', 'part')
  it.write({ 'sub/b.md': 'changed' })
  await it.post('init', { repoPath: 'sub' })
  // The second request meets a repository that has been moved already and must leave it as it is.
  await it.post('init', { repoPath: 'sub' })
  expect(lstatSync(join(it.folder, 'sub', '.git')).isFile()).toBe(true)
  expect(historyOf('sub')).toEqual(['mine'])
  // The branch keeps its name instead of becoming `main`, and the changed file isn't swept into a
  // commit.
  expect(await it.get('status', { repoPath: 'sub' })).toMatchObject({ branch: 'trunk', modified: ['b.md'] })

  // Its submodules wouldn't find their repositories if it moved.
  expect(await it.post('init')).toMatchObject({ status: 200 })
  expect(historyOf('part')).toEqual(['mine'])
})

test('a repository follows its folder, and no other folder gets hold of it', async () => {
  it.write({ 'old/a.md': 'a' })
  await it.post('init', { repoPath: 'old' })
  renameSync(join(it.folder, 'old'), join(it.folder, 'new'))
  it.write({ 'old/b.md': 'b' })
  // The new folder has the path under which the renamed repository was first stored, and still
  // needs a store of its own.
  await it.post('init', { repoPath: 'old' })
  // If the repository still looked at the path `old`, it would report `a.md` as deleted and `b.md`
  // as untracked.
  expect(await it.get('status', { repoPath: 'new' })).toMatchObject({ untracked: [], deleted: [] })
  expect(it.run('new', 'ls-files')).toBe('a.md\n')
  expect(it.run('old', 'ls-files')).toBe('b.md\n')

  // A copy goes its own way from here.
  cpSync(join(it.folder, 'new'), join(it.folder, 'copy'), { recursive: true })
  it.write({ 'copy/a.md': 'changed' })
  const arrival = { projectName: 'copy', folder: join(it.folder, 'copy') }
  // The request and the news of the arrival meet the copy at the same moment; whichever comes
  // first, the copy must end up with one working repository.
  const [seen] = await Promise.all([
    it.get('status', { repoPath: 'copy' }),
    it.env.arrivals.workspace.tell(arrival),
  ])
  expect(seen).toMatchObject({ modified: ['a.md'] })
  expect(it.run('copy', 'status', '--short')).toBe(' M a.md\n')
  await it.post('commit', { repoPath: 'copy', message: 'there', files: ['a.md'] })
  // The commit shows in the copy alone, so the two no longer share a history.
  expect([historyOf('copy'), historyOf('new')]).toEqual([['there', 'Initial commit'], ['Initial commit']])
  expect(it.run('new', 'status', '--short')).toBe('')

  // A further work tree is none.
  it.run('new', 'worktree', 'add', '-q', 'tree')
  // The `.git` of a further work tree is a file too, but it belongs to the repository of `new`,
  // whose own `core.worktree` must not be turned towards `tree`.
  expect(await it.get('status', { repoPath: 'new/tree' })).toMatchObject({ branch: 'tree' })
  expect(it.run('new', 'config', 'core.worktree')).toBe(`${join(it.folder, 'new')}\n`)
})

test('a repository is found again when the state folders have new names', async () => {
  it.write({ 'a.md': 'a' })
  await it.post('init')
  // As after a move of the data folder, which gives every workspace another key.
  writeFileSync(join(it.folder, '.git'), 'gitdir: ../.system/projects/earlier-key/git\n')
  // This request has to come before the check below: git itself can't follow the outdated pointer
  // until it has been mended.
  expect(await it.get('commits')).toMatchObject({ commits: [{ message: 'Initial commit' }] })
  expect(gitDirOf('.')).toBe(join(stateDir(), 'git'))
})

test('a workspace is analysed with and without a repository', async () => {
  it.write({ 'package.json': '{}', 'a.js': '' })
  // The kind of project is judged by its files, so the advice is there before any repository is.
  const without = await it.get('project-analysis')
  expect(without).toMatchObject({
    hasGit: false,
    currentBranch: null,
    remotes: [],
    projectType: { type: 'programming' },
    recommendations: { shouldUseGit: true, shouldUseRemote: true, gitMode: 'remote' },
  })
  await it.post('init')
  expect(await it.get('project-analysis')).toMatchObject({ hasGit: true, currentBranch: 'main' })
})

test('SSH keys are tried at the hosting service', async () => {
  expect(await it.get('ssh-status')).toMatchObject({
    hasSSHKeys: false,
    githubSSHTest: null,
    recommendations: { needsSetup: true },
  })
  const keys = join(it.home, '.ssh')
  mkdirSync(keys)
  // `id_rsa` has no public half beside it and is therefore missing from the keys expected below.
  for (const name of ['id_rsa', 'id_ed25519', 'id_ed25519.pub']) writeFileSync(join(keys, name), '')
  const programs = join(it.home, 'bin')
  mkdirSync(programs)
  const answer = (greeting: string) => {
    // The script prints its arguments, so the answer shows which host was asked. It ends with 255
    // in both cases, which leaves only the words to tell success from failure.
    writeFileSync(join(programs, 'ssh'), `#!/bin/sh\necho "${greeting}" "$@" >&2\nexit 255\n`)
    chmodSync(join(programs, 'ssh'), 0o755)
  }
  // Put in front, the folder's `ssh` is found before the one of the system.
  it.env.variables.PATH = `${programs}:${it.env.variables.PATH}`

  answer('Hi ada, you have successfully authenticated')
  expect(await it.get('ssh-status')).toEqual({
    status: 200,
    hasSSHKeys: true,
    sshKeys: [{ type: 'ed25519', publicPath: join(keys, 'id_ed25519.pub') }],
    githubSSHTest: { success: true, message: expect.stringContaining('git@github.com') },
    recommendations: { shouldUseSSH: true, needsSetup: false, needsConfiguration: false },
  })
  answer('ssh: Connection refused')
  expect(await it.get('ssh-status')).toMatchObject({
    githubSSHTest: { success: false, isConnectionError: true },
    recommendations: { shouldUseSSH: false, needsConfiguration: true },
  })
})
