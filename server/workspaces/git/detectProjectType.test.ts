/*
 * Tests the guess at a project's type, and the reading of git remotes, on real folders in a
 * temporary environment. Most cases create empty files, because the guess goes by names alone. The
 * last test runs the real git to set up a repository.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../base/testEnvironment.ts'
import { detectProjectType } from './detectProjectType.ts'
import { getRemoteInfo, hasGitRepository } from './gitRemotes.ts'

let env: TestEnvironment
let workspaces = 0
beforeEach(() => {
  env = createTestEnvironment()
})
afterEach(() => env.end())

function workspaceWith(files: string[]): string {
  const folder = join(env.root, `workspace-${workspaces++}`)
  mkdirSync(folder)
  for (const file of files) {
    mkdirSync(dirname(join(folder, file)), { recursive: true })
    writeFileSync(join(folder, file), '')
  }
  return folder
}

/**
 * Ten documents and one picture give 10 points over 11 files, about 91 percent.
 */
const tenPapers = Array.from({ length: 10 }, (_, index) => `合同-${index}.pdf`)

// Points may exceed the number of files: package.json (3) and two scripts (2 each) make 7 for 3
// files, capped at 100. In the last row just a.pdf counts, as the other files lie too deep or in
// ignored folders.
test.each([
  [[], { type: 'unknown', subType: null, confidence: 0 }, 'local'],
  [['package.json', 'a.js', 'b.js'], { type: 'programming', subType: 'web', confidence: 100 }, 'remote'],
  [['Foo.csproj', 'Program.cs'], { type: 'programming', subType: 'csharp' }, 'remote'],
  [['README.md', 'LICENSE', 'src/tool.py'], { type: 'programming', subType: 'python' }, 'remote'],
  [[...tenPapers, 'seal.png'], { type: 'document', confidence: (10 / 11) * 100 }, 'local'],
  [['a.MP4', 'b.jpg', 'notes.xyz'], { type: 'media', confidence: (1 / 3) * 100 }, 'local'],
  [['a.pdf', 'deep/er/main.go', '.hidden/main.go', 'node_modules/x.js'], { type: 'document' }, 'local'],
])('%j', async (files, expected, gitMode) => {
  const analysis = await detectProjectType(workspaceWith(files), env.log)
  expect(analysis).toMatchObject({ ...expected, recommendation: { gitMode } })
})

test('every file is counted for what it is, a link for nothing', async () => {
  const folder = workspaceWith(['vite.config.js', 'notes.md', 'sub/logo.svg', 'sub/.env'])
  if (process.platform !== 'win32') symlinkSync('notes.md', join(folder, 'link.md'))
  const { fileStats, indicators } = await detectProjectType(folder, env.log)
  // vite.config.js counts twice as programming, once for its name and once for ".js", and also as
  // configuration, like ".env". The link is missing even from the total.
  expect(fileStats).toEqual({ total: 4, programming: 2, documents: 1, media: 1, config: 2 })
  expect(indicators).toEqual([{ type: 'programming', file: 'vite.config.js', language: 'web', weight: 3 }])
})

test('a folder that cannot be read is unknown, and the log says why', async () => {
  const missing = join(env.root, 'missing')
  // The failed listing is logged and treated as an empty folder, so "unknown" comes from the
  // normal analysis.
  expect(await detectProjectType(missing, env.log)).toMatchObject({ type: 'unknown', confidence: 0 })
  expect(env.logged.join()).toContain(`读取目录失败 ${missing}:`)
})

test('remotes are told with both of their addresses', async () => {
  const folder = workspaceWith(['a.txt'])
  expect([await hasGitRepository(folder), await getRemoteInfo(folder, env.processes)]).toEqual([false, []])
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: folder, env: env.processes.baseVariables() })
  git('init', '-q')
  git('remote', 'add', 'my-origin', 'https://host/a.git')
  git('remote', 'add', 'backup', '/mnt/my disk/b.git')
  // Gives one remote a push address of its own; the other must repeat its fetch address. The space
  // in "my disk" must not cut the address short.
  git('remote', 'set-url', '--push', 'backup', 'ssh://host/b.git')
  expect(await hasGitRepository(folder)).toBe(true)
  expect(await getRemoteInfo(folder, env.processes)).toEqual([
    { name: 'backup', fetch: '/mnt/my disk/b.git', push: 'ssh://host/b.git' },
    { name: 'my-origin', fetch: 'https://host/a.git', push: 'https://host/a.git' },
  ])
})
