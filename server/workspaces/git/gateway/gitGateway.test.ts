import { chmodSync, existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestGit, type TestGit } from '../testGit.ts'

let it: TestGit
const NOT_INSIDE = { ok: false, error: 'Current workspace is not inside a git work tree.' }

beforeEach(async () => {
  it = await createTestGit()
})
afterEach(() => it.end())

const at = (path: string) => ({ workspacePath: join(it.folder, path) })

test('a workspace in a larger repository sees its own part, whatever it is called', async () => {
  it.write({ '我的 项目/a -> b.md': 'a\n', '我的 项目/old.md': 'a long enough text\n', 'other/x.md': 'x\n' })
  it.run('.', 'init', '-q')
  it.run('.', 'add', '.')
  it.run('.', 'commit', '-qm', 'first\tone')
  it.write({ '我的 项目/a -> b.md': 'b\n', '我的 项目/新.md': 'new\n', 'other/x.md': 'y\n' })
  it.run('.', 'mv', '我的 项目/old.md', '我的 项目/moved.md')

  expect(await it.git.getGitSummary(at('我的 项目'))).toEqual({
    ok: true,
    branch: 'trunk',
    head: expect.stringMatching(/^[0-9a-f]{7}$/),
    clean: false,
    aheadBehind: { ahead: 0, behind: 0 },
    changedFileCount: 3,
    truncated: false,
    counts: { staged: 1, unstaged: 1, untracked: 1, renamed: 1, conflicted: 0 },
    files: [
      { path: 'a -> b.md', indexStatus: ' ', worktreeStatus: 'M', rawStatus: ' M' },
      { path: 'moved.md', indexStatus: 'R', worktreeStatus: ' ', rawStatus: 'R ' },
      { path: '新.md', indexStatus: '?', worktreeStatus: '?', rawStatus: '??' },
    ],
    workspaceRelativeRepoRoot: null,
    repoRootInsideWorkspace: false,
  })
  expect(await it.git.getDiffSummary(at('我的 项目'))).toMatchObject({
    staged: false,
    summary: '1 file changed, 1 insertion(+), 1 deletion(-)',
    fileCount: 1,
    files: [{ status: 'M', path: 'a -> b.md' }],
  })
  expect(await it.git.getDiffSummary({ ...at('我的 项目'), staged: true })).toMatchObject({
    files: [{ status: 'R100', path: 'moved.md' }],
  })
  expect(await it.git.getRecentCommits({ ...at('other'), limit: 500 })).toMatchObject({
    limit: 50,
    commits: [
      { authorName: 'Ada', subject: 'first\tone', authoredAt: expect.stringMatching(/^\d{4}-.*:\d\d/) },
    ],
  })
})

test('long lists are cut, and say so', async () => {
  for (let index = 0; index < 210; index++) it.write({ [`${index}.md`]: 'a' })
  it.run('.', 'init', '-q')
  it.run('.', 'add', '.')
  const shown = async (maxFiles?: unknown) => {
    const summary = await it.git.getGitSummary({ ...at('.'), maxFiles })
    const diff = await it.git.getDiffSummary({ ...at('.'), maxFiles, staged: true })
    if (!summary.ok || !diff.ok) throw new Error('no answer')
    expect([summary.changedFileCount, diff.fileCount]).toEqual([210, 200])
    return [summary.files.length, summary.truncated, diff.files.length, diff.truncated]
  }
  expect(await shown()).toEqual([50, true, 80, true])
  expect(await shown(-1)).toEqual([50, true, 80, true])
  expect(await shown(7.9)).toEqual([7, true, 7, true])
  expect(await shown(500)).toEqual([200, true, 200, false])
})

test('a repository without commits or changes, or none at all, is told as such', async () => {
  expect(await it.git.getGitSummary(at('.'))).toEqual(NOT_INSIDE)
  expect(await it.git.getRecentCommits(at('.'))).toEqual(NOT_INSIDE)
  expect(await it.git.getDiffSummary(at('.'))).toEqual(NOT_INSIDE)
  it.run('.', 'init', '-q')
  expect(await it.git.getGitSummary(at('.'))).toMatchObject({
    branch: 'trunk',
    head: null,
    clean: true,
    workspaceRelativeRepoRoot: '.',
  })
  expect(await it.git.getRecentCommits(at('.'))).toMatchObject({
    ok: false,
    error: expect.stringContaining('does not have any commits yet'),
  })
  expect(await it.git.getDiffSummary(at('.'))).toMatchObject({ summary: 'No diff.', fileCount: 0 })
  it.write({ file: '' })
  await expect(it.git.getGitSummary(at('file'))).rejects.toThrow('Workspace path is not a directory')
  await expect(it.git.getGitSummary(at('missing'))).rejects.toThrow('ENOENT')
})

test('a look starts no program of the repository, and sees the folder where it is now', async () => {
  it.write({ 'old/a.md': 'a\n', 'old/.gitattributes': '*.md diff=own\n' })
  await it.post('init', { repoPath: 'old' })
  const program = join(it.home, 'program')
  writeFileSync(program, `#!/bin/sh\ntouch ${join(it.home, 'started')}\n`)
  chmodSync(program, 0o755)
  for (const key of ['core.fsmonitor', 'diff.external', 'diff.own.textconv', 'diff.own.command']) {
    it.run('old', 'config', key, program)
  }
  renameSync(join(it.folder, 'old'), join(it.folder, 'new'))
  mkdirSync(join(it.folder, 'old'))
  it.write({ 'new/a.md': 'b\n' })
  expect(await it.git.getGitSummary(at('new'))).toMatchObject({ changedFileCount: 1, clean: false })
  expect(await it.git.getDiffSummary(at('new'))).toMatchObject({ fileCount: 1 })
  expect((await it.get('diff', { repoPath: 'new', file: 'a.md' })).diff).toContain('+b')
  expect(existsSync(join(it.home, 'started'))).toBe(false)
  it.run('new', 'diff')
  expect(existsSync(join(it.home, 'started'))).toBe(true)
})
