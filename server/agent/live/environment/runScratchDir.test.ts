/*
 * Checks the scratch folder on a real file system: its name and access rights, the refusal of
 * links, the paths that count as inside, and the weekly cleanup. Each test gets a temporary root
 * that is itself a link, so a folder has two valid paths, one through `tmp` and one through
 * `private`. The cleanup test ages nothing; it moves the clock forward and gives later times to
 * the files that should survive.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createTestEnvironment, type TestEnvironment } from '../../../base/testEnvironment.ts'
import { createRunScratchDir, type RunScratchDir } from './runScratchDir.ts'
import { createScratchCleanup } from './scratchCleanup.ts'
import { createToolLogs } from './toolLogs.ts'

const run = { userId: 'u1', workingDir: '/work/a' }
let env: TestEnvironment
let tmpRoot: string
let scratch: RunScratchDir
beforeEach(() => {
  env = createTestEnvironment()
  // As on macOS, the temporary folder is reached through a link.
  mkdirSync(join(env.root, 'private'))
  tmpRoot = join(env.root, 'tmp')
  symlinkSync('private', tmpRoot)
  scratch = createRunScratchDir(env, { tmpRoot: () => tmpRoot })
})
afterEach(() => env.end())

it('gives each user one folder for a working directory, and keeps others out', () => {
  const folder = scratch.ensureRunScratchDir(run)!
  expect(relative(tmpRoot, folder)).toMatch(/^kavro\/[0-9a-f]{10}$/)
  // The working directory is resolved before it is hashed, so a relative spelling of the same
  // place gives the same folder.
  expect(scratch.ensureRunScratchDir({ ...run, workingDir: relative('.', '/work/a') })).toBe(folder)
  // An owner without fields falls back to `default` and the current directory. With `run` itself
  // that makes four owners, and four different ids.
  const others = [{ ...run, userId: 'u2' }, { ...run, workingDir: '/work/b' }, {}]
  expect(new Set([run, ...others].map(scratch.runScratchDirId)).size).toBe(4)

  // 0o755 leaves bits for group and others (0o755 & 0o077 is 0o055), so the next call has to set
  // both levels back to 0o700.
  for (const path of [dirname(folder), folder]) chmodSync(path, 0o755)
  scratch.ensureRunScratchDir(run)
  for (const path of [dirname(folder), folder]) expect(statSync(path).mode & 0o777).toBe(0o700)
})

it.each(['kavro', 'kavro/folder'])('does without when somebody has put a link at %s', (place) => {
  // The first case has nothing to replace and puts the link at the shared parent; the second puts
  // it at the folder of this very owner.
  const path = join(tmpRoot, place.replace('folder', scratch.runScratchDirId(run)))
  mkdirSync(dirname(path), { recursive: true })
  symlinkSync(env.root, path)
  const folder = scratch.ensureRunScratchDir(run)
  expect(folder).toBeNull()
  // `mkdir` meets the link as an existing entry, and `lstat` then looks at the link itself, not at
  // the directory it leads to, so it is refused.
  expect(env.logged.join()).toMatch(/RunScratchDir.*不是真实目录/)

  const variables = { TMPDIR: '/tmp' }
  // The null from above must be harmless to the other methods: variables stay as they were, and
  // there are neither aliases nor a prompt.
  expect(scratch.applyRunScratchDirEnv(variables, folder)).toEqual({ TMPDIR: '/tmp' })
  expect(scratch.runScratchDirAliases(folder)).toEqual([])
  expect(scratch.renderRunScratchDirPrompt(folder)).toBeNull()
})

it('tells the agent and its programs about the folder', () => {
  const folder = scratch.ensureRunScratchDir(run)!
  const id = scratch.runScratchDirId(run)
  expect(scratch.runScratchDirAliases(folder)).toEqual([folder, join(env.root, 'private', 'kavro', id)])
  const variables: Record<string, string> = {}
  scratch.applyRunScratchDirEnv(variables, folder)
  expect(variables).toEqual({ TMPDIR: folder, TMP: folder, TEMP: folder })
  expect(scratch.renderRunScratchDirPrompt(folder)?.split('\n')).toEqual([
    '# 临时文件',
    expect.stringContaining(folder),
    expect.any(String),
  ])
  // Once the folder is gone its real path can't be found, and only the path that was given
  // remains.
  rmSync(folder, { recursive: true })
  expect(scratch.runScratchDirAliases(folder)).toEqual([folder])
})

it('counts what lies in a scratch folder, neither the folder nor what a link in it leads to', () => {
  const folder = scratch.ensureRunScratchDir(run)!
  writeFileSync(join(folder, 'draft'), '')
  symlinkSync(env.root, join(folder, 'link'))
  // Nothing exists under this id. The id is judged by its form, ten lowercase hex digits, so files
  // that are yet to be written count as well.
  const real = join(env.root, 'private', 'kavro', '0123456789')
  const inside = [
    join(folder, 'draft'),
    join(folder, 'link'),
    join(folder, 'new', 'file'),
    join(real, 'file'),
  ]
  expect(inside.filter(scratch.isInsideRunScratchDir)).toEqual(inside)
  // `link/file` is outside because its parent directory really is `env.root`, while the link
  // itself lies in the folder. The other cases fail on the form of the id (capitals, eleven
  // characters, `other`), on depth, or on being relative.
  const outside = [
    ...[folder, dirname(folder), tmpRoot, join(folder, '..', 'other', 'file'), join(folder, 'link', 'file')],
    ...[join(tmpRoot, 'kavro', 'ABCDEF0123', 'file'), join(tmpRoot, 'kavro', '0123456789a', 'file')],
    relative('.', join(folder, 'draft')),
  ]
  expect(outside.filter(scratch.isInsideRunScratchDir)).toEqual([])
})

it('loses what nobody has touched for a week, and keeps what is at work', async () => {
  const folder = scratch.ensureRunScratchDir(run)!
  const write = (path: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), '')
  }
  write('script.py')
  write('unpacked/read/daily.txt')
  write('unpacked/never.txt')
  write('claude-0/-work-a/old-session/tasks/1.output')
  write('claude-0/-work-a/present/tasks/2.output')
  // An empty folder at this level is removed itself, whereas one with contents is judged entry by
  // entry.
  mkdirSync(join(folder, 'claude-0/fswatch-probe-1'))
  mkdirSync(join(folder, 'cc-socks'))
  const abandoned = scratch.ensureRunScratchDir({ ...run, userId: 'u2' })!
  // The cleanup passes over `cc-socks` only inside a folder that is still in use; a folder
  // untouched as a whole goes with everything in it.
  mkdirSync(join(abandoned, 'cc-socks'))
  const logs = join(env.paths.getUserClaudeHomeDir('1'), '.cache/claude-cli-nodejs')
  for (const place of ['-work-a/mcp-logs-crm', '-work-b/mcp-logs-crm']) {
    mkdirSync(join(logs, place), { recursive: true })
    writeFileSync(join(logs, place, 'old.jsonl'), '')
  }
  writeFileSync(join(logs, '-work-b/mcp-logs-crm/new.jsonl'), '')
  // With the clock eight days ahead and seven days kept, the limit falls one day after now:
  // everything just written is too old, and only what `utimesSync` dates later survives.
  const inAWeek = Date.now() + 8 * 24 * 60 * 60 * 1000
  const present = ['unpacked/read/daily.txt', 'claude-0/-work-a/present/tasks/2.output'].map((path) =>
    join(folder, path),
  )
  for (const path of [...present, join(logs, '-work-b/mcp-logs-crm/new.jsonl')]) {
    utimesSync(path, inAWeek / 1000, inAWeek / 1000)
  }
  const toolLogs = createToolLogs(env)
  const cleanup = createScratchCleanup(env, toolLogs, { tmpRoot: () => tmpRoot, now: () => inAWeek })
  await cleanup.startScratchCleanup()
  expect(existsSync(abandoned)).toBe(false)
  expect(readdirSync(logs, { recursive: true })).toEqual([
    ...['-work-b', '-work-b/mcp-logs-crm', '-work-b/mcp-logs-crm/new.jsonl'],
  ])
  // `never.txt` stays because `unpacked` is kept or removed as one, and `daily.txt` in it is
  // recent. Sessions are judged singly, so `old-session` goes while `present` stays.
  expect(readdirSync(folder, { recursive: true }).sort()).toEqual([
    'cc-socks',
    'claude-0',
    'claude-0/-work-a',
    'claude-0/-work-a/present',
    'claude-0/-work-a/present/tasks',
    'claude-0/-work-a/present/tasks/2.output',
    ...['unpacked', 'unpacked/never.txt', 'unpacked/read', 'unpacked/read/daily.txt'],
  ])
})
