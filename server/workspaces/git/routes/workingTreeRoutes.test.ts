/*
 * Checks status, diff, commit, discard and delete-untracked on a repository whose four files are
 * committed before each test. A test changes files on disk, stages some of them with git directly,
 * calls a route, and then compares the answer with the files and the status that are left. Several
 * tests put a save exactly between two steps of a discard, to show that newer text is either in a
 * protection point or still in its file. The last ones use nested repositories and folders that
 * are none.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { SnapshotResult } from '../../snapshots/takeSnapshot.ts'
import { createTestGit, type TestGit } from '../testGit.ts'

let it: TestGit

beforeEach(async () => {
  it = await createTestGit()
  // Init commits these, so every status code in the tests is relative to them. In later writes
  // null removes a file.
  it.write({ 'a.md': 'a\n', 'b.md': 'b\n', 'c.md': 'c\n', 'old.md': 'a long enough text\n' })
  await it.post('init')
})
afterEach(() => it.end())

test('every file stands in the list of what happened to it, under its real name', async () => {
  it.write({
    'a.md': 'x\n',
    'b.md': null,
    '新 "文件".md': 'new\n',
    'staged.md': 'new\n',
    'docs/x.md': 'new\n',
  })
  it.run('.', 'add', 'staged.md')
  // With -z a staged rename is listed as two names, the new one and then the old. The old one must
  // not be read as an entry of its own, or everything after it would shift.
  it.run('.', 'mv', 'old.md', 'moved.md')
  // Git names an untracked folder once, as docs/, and not the files in it. The name with quotes
  // and Chinese characters has to come back without git's escapes.
  expect(await it.get('status')).toEqual({
    status: 200,
    branch: 'main',
    modified: ['a.md'],
    added: ['staged.md'],
    deleted: ['b.md'],
    untracked: ['docs/', '新 "文件".md'],
  })
})

test('a difference is shown for every kind of file', async () => {
  // The link is there to show that a diff gives the path a link points to and never the content
  // behind it.
  it.write({ 'a.md': 'x\n', 'new.md': 'one\ntwo\n', 'b.md': 'staged\n', secret: { link: '/etc/passwd' } })
  it.run('.', 'add', 'b.md')
  const diffOf = async (file: string) => (await it.get('diff', { file })).diff
  expect(await diffOf('a.md')).toContain('\n-a\n+x\n')
  expect(await diffOf('b.md')).toContain('\n-b\n+staged\n')
  // Two line ends give three lines, because the empty rest after the last one counts too. That is
  // the lone plus at the end.
  expect(await diffOf('new.md')).toBe('--- /dev/null\n+++ b/new.md\n@@ -0,0 +1,3 @@\n+one\n+two\n+')
  expect(await diffOf('secret')).toMatch(/\n\+\/etc\/passwd$/)
  expect(await diffOf('missing.md')).toBe('')
  // This route answers failures with status 200 and an error field. A missing field in the
  // request, as in the next check, is still a 400.
  expect(await it.get('diff', { file: '../x' })).toEqual({ status: 200, error: 'Invalid file path' })
  expect(await it.get('diff')).toEqual({ status: 400, error: 'Project name and file path are required' })
})

test('names that look like patterns touch no other file', async () => {
  // As a pattern, report[1].md matches report1.md and *.md matches every file here. All of them
  // are changed, so a name taken as a pattern would show up as a second restored or committed
  // file.
  it.write({ 'report[1].md': 'one\n', 'report1.md': 'one\n', '*.md': 'star\n' })
  it.run('.', 'add', '.')
  it.run('.', 'commit', '-qm', 'reports')
  it.write({ 'report[1].md': 'two\n', 'report1.md': 'two\n', '*.md': 'two\n', 'a.md': 'two\n' })

  await it.post('discard', { file: '*.md' })
  await it.post('commit', { message: 'one report', files: ['report[1].md'] })
  expect([it.read('*.md'), it.read('a.md')]).toEqual(['star\n', 'two\n'])
  expect(it.run('.', 'show', '--format=', '--name-only')).toBe('report[1].md\n')
  expect(await it.get('status')).toMatchObject({ modified: ['a.md', 'report1.md'] })
})

test('changes are thrown away only after a protection point', async () => {
  it.write({ 'a.md': 'x\n', 'b.md': 'x\n', 'c.md': null, 'new.md': 'x\n', 'added.md': 'x\n' })
  // Together with the write above this gives five cases: a changed, b changed and staged, c
  // removed and staged, new.md untracked, added.md newly staged.
  it.run('.', 'add', 'b.md', 'c.md', 'added.md')
  const discard = (file: string) => it.post('discard', { file })
  for (const file of ['a.md', 'b.md', 'c.md', 'new.md', 'added.md']) {
    expect(await discard(file)).toEqual({
      status: 200,
      success: true,
      message: `Changes discarded for ${file}`,
    })
  }
  // added.md keeps its text: discarding a newly staged file only takes it out of the index, so it
  // is untracked afterwards. new.md was untracked and is gone.
  expect(['a.md', 'b.md', 'c.md', 'added.md'].map(it.read)).toEqual(['a\n', 'b\n', 'c\n', 'x\n'])
  expect(await it.get('status')).toMatchObject({
    modified: [],
    added: [],
    deleted: [],
    untracked: ['added.md'],
  })
  // One point for each of the five. The refused request that follows makes none, as there is
  // nothing to protect.
  expect(it.protectedBefore).toEqual(Array(5).fill('auto pre-discard'))
  expect(await discard('a.md')).toEqual({ status: 400, error: 'No changes to discard for this file' })

  it.write({ 'a.md': 'y\n' })
  // When no protection point can be made, the discard must fail and leave the text alone.
  it.refuseProtection()
  expect((await discard('a.md')).status).toBe(500)
  expect(it.read('a.md')).toBe('y\n')
})

// Each row has the route, the file and what should be left of it, with null for a file that is
// gone.
test.each([
  ['discard', 'a.md', 'a\n'],
  ['discard', 'new.md', null],
  ['delete-untracked', 'new.md', null],
])(
  'what is saved between the protection point and %s of %s is in a point, too',
  async (route, file, left) => {
    it.write({ [file]: 'old' })
    const held: string[] = []
    it.needs.snapshots.createSnapshot = async () => {
      held.push(it.read(file))
      // Saves new text right after the first point has been taken. The discard must notice this
      // and have a second point made, which then holds "saved"; with only one point that text
      // would be lost.
      if (held.length === 1) it.write({ [file]: 'saved' })
      return {} as SnapshotResult
    }
    expect(await it.post(route, { file })).toMatchObject({ status: 200 })
    expect(held).toEqual(['old', 'saved'])
    expect(existsSync(join(it.folder, file)) ? it.read(file) : null).toBe(left)
  },
)

test('what is saved while git brings the committed file back stays', async () => {
  const git = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  // Just before git runs checkout-index, the script writes a.md. The old file has been removed by
  // then, so this is a save in the narrowest gap of a discard. All other calls pass through
  // unchanged.
  const saving = `case "$*" in *checkout-index*) echo saved > '${join(it.folder, 'a.md')}';; esac`
  writeFileSync(join(it.home, 'git'), `#!/bin/sh\n${saving}\nexec '${git}' "$@"\n`, { mode: 0o755 })
  it.env.variables.PATH = `${it.home}:${it.env.variables.PATH}`
  it.write({ 'a.md': 'old' })
  expect(await it.post('discard', { file: 'a.md' })).toMatchObject({ status: 200 })
  expect(it.read('a.md')).toBe('saved\n')
})

test('only an untracked file can be deleted', async () => {
  // " new.md" and "new.md" differ only in the leading space. Trimming the name would delete the
  // wrong one.
  it.write({ 'a.md': 'x\n', 'new.md': 'x\n', ' new.md': 'x\n', 'docs/x.md': 'x\n' })
  const remove = (file: string) => it.post('delete-untracked', { file })
  expect(await remove('a.md')).toEqual({
    status: 400,
    error: 'File is not untracked. Use discard for tracked files.',
  })
  expect(await remove('b.md')).toEqual({ status: 400, error: 'File is not untracked or does not exist' })
  // The folder is untracked as well and passes the check of its code, but only single files are
  // removed, so the request fails and docs/ is still listed below.
  expect(await remove('docs')).toMatchObject({ status: 500, error: expect.stringContaining('docs') })
  expect(await remove(' new.md')).toMatchObject({ status: 200 })
  expect(await it.get('status')).toMatchObject({ modified: ['a.md'], untracked: ['docs/', 'new.md'] })
})

test('a commit takes the chosen files, also one whose removal is staged', async () => {
  it.run('.', 'rm', '-q', 'b.md')
  it.write({ 'a.md': 'x\n', 'c.md': 'x\n' })
  // The good path comes first and is staged before the bad one ends the request. Nothing is
  // committed.
  expect(await it.post('commit', { message: 'no', files: ['a.md', '../x'] })).toEqual({
    status: 500,
    error: 'Invalid file path',
  })
  // b.md is neither on disk nor in the index any more, so git add cannot find it. It has to be
  // left out of the add and still be part of the commit.
  expect(await it.post('commit', { message: '两个文件', files: ['a.md', 'b.md'] })).toMatchObject({
    status: 200,
    output: expect.stringContaining('2 files changed'),
  })
  expect(await it.get('status')).toMatchObject({ modified: ['c.md'], added: [], deleted: [] })
  expect(await it.post('commit', { message: 'again', files: ['a.md'] })).toMatchObject({
    status: 500,
    error: expect.stringContaining('no changes added to commit'),
  })
})

test('a repository without commits is worked with like any other', async () => {
  it.write({ 'sub/.gitignore': 'ignored\n', 'sub/ignored': 'one', 'sub/x.md': 'x\n' })
  // A repository of its own inside the other one, without a commit. Its branch is trunk while the
  // outer one is on main, which shows whose status is answered.
  it.run('sub', 'init', '-q')
  it.run('sub', 'add', 'x.md')
  const repoPath = 'sub'
  expect(await it.get('status', { repoPath })).toMatchObject({ branch: 'trunk', added: ['x.md'] })
  expect((await it.get('diff', { repoPath, file: 'x.md' })).diff).toContain('\n+x\n')
  // An ignored file has no status and no place in the index, so its text comes from the last
  // fallback of the diff route.
  expect((await it.get('diff', { repoPath, file: 'ignored' })).diff).toContain('\n+one')
  expect(await it.post('discard', { repoPath, file: 'x.md' })).toMatchObject({ status: 200 })
  expect(await it.get('status', { repoPath })).toMatchObject({ untracked: ['.gitignore', 'x.md'] })
  expect(await it.get('commits', { repoPath })).toMatchObject({ status: 200, error: expect.any(String) })
})

test('a folder is answered for by its own repository or by none', async () => {
  // Git looks for a repository in the folders above when it finds none. The outer repository must
  // not answer for plain or damaged, and a link must not lead out of the project.
  it.write({ 'plain/x.md': 'x', 'damaged/.git/HEAD': 'nonsense', outside: { link: it.home } })
  const errorOf = async (repoPath: string) => {
    const { error, details } = await it.get('status', { repoPath })
    return `${error}: ${details}`
  }
  expect(await errorOf('plain')).toMatch(/^Git operation failed: .*Not a git repository\./)
  expect(await errorOf('damaged')).toContain('not a git repository')
  expect(await errorOf('missing')).toContain('Project path not found: ')
  expect(await errorOf('../x')).toContain('Invalid repository path')
  expect(await errorOf('outside')).toContain('Invalid repository path')
  expect(await it.get('status', { project: 'nobody' })).toMatchObject({ error: 'Git operation failed' })
})
